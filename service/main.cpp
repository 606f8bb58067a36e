#include "OwnUserServer.h"
#include "Service.h"

#include "app/Configuration.h"
#include "app/WebUILocale.h"
#include "base/Environment.h"

#include <QCommandLineParser>
#include <QCoreApplication>
#include <QDir>
#include <QStandardPaths>

#include <csignal>
#include <cstdio>
#include <unistd.h>

// Gemini answers where there is a key for both.
static std::optional<ProviderKey> keyOfTheUser()
{
    using enum ProviderKey::Provider;
    const auto environment = QProcessEnvironment::systemEnvironment();
    if (const auto key = environmentText(environment, "GEMINI_API_KEY"))
        return ProviderKey{Gemini, geminiBaseURL(environment), *key};
    if (const auto key = environmentText(environment, "OPENAI_API_KEY"))
        return ProviderKey{OpenAI, openAIBaseURL(environment), *key};
    return std::nullopt;
}

int main(int argc, char** argv)
{
    QCoreApplication application(argc, argv);
    QCoreApplication::setApplicationName("quillfern-service");
    // Its pages speak the desktop's language, as the program does.
    const auto texts = programTexts(preferredWebUILocale());
    QCoreApplication::installTranslator(texts.get());

    QCommandLineParser parser;
    parser.setApplicationDescription("Quillfern's local service: all that the program asks of the "
                                     "outside, on this computer.");
    parser.addHelpOption();
    const QCommandLineOption port("port",
        "The port to listen on; 0 lets the system choose. By default 54321, or another when that "
        "is "
        "taken.",
        "number", "54321");
    const QCommandLineOption data("data", "The file that keeps what people store.", "file",
        QStandardPaths::writableLocation(QStandardPaths::AppDataLocation) + "/service.sqlite");
    const QCommandLineOption hooks("test-hooks",
        "Let tests spoil replies by POST /test/rules, and steer the live sockets by POST "
        "/test/live.");
    const QCommandLineOption keeper("open-socket-for",
        "Only open the port, and run this program with the socket's number as its argument.",
        "program");
    const QCommandLineOption keptSocket(
        "socket", "Listen on this socket, which is open already, instead of a port.", "number");
    parser.addOptions({port, data, hooks, keeper, keptSocket});
    parser.process(application);

    auto socket = parser.isSet(keptSocket) ? parser.value(keptSocket).toInt()
                                           : openListeningSocket(parser.value(port).toUShort());
    if (!socket && !parser.isSet(port)) socket = openListeningSocket(0);
    if (!socket) {
        std::fprintf(stderr,
            "Port %s is in use by another program, or needs more rights. End "
            "that program, or choose another port with --port.\n",
            qPrintable(parser.value(port)));
        return 1;
    }
    if (parser.isSet(keeper)) {
        const QByteArray program = QFile::encodeName(parser.value(keeper));
        execl(program, program.data(), QByteArray::number(*socket).data(), nullptr);
        std::perror(program);
        return 1;
    }

    try {
        QDir().mkpath(QFileInfo(parser.value(data)).path());
        Service service(parser.value(data), keyOfTheUser());
        if (const auto key = environmentText("SUPABASE_PUBLISHABLE_KEY"))
            service.signIn().requireKey(*key);
        if (parser.isSet(hooks)) {
            service.http().route("POST", "/test/rules", [&service](const ServiceRequest& request) {
                service.http().addRule(fromJson<ServiceRule>(request.json()));
                return ServiceReply::json(Json::object());
            });
            service.http().route("POST", "/test/live", [&service](const ServiceRequest& request) {
                service.live().apply(fromJson<LiveHook>(request.json()));
                return ServiceReply::json(Json::object());
            });
        }
        const quint16 listening = service.http().listenOn(*socket);
        if (listening == 0) throw std::runtime_error("That is no socket to listen on.");
        std::printf("Quillfern's local service listens on http://127.0.0.1:%d\n", listening);
        std::fflush(stdout);
        return QCoreApplication::exec();
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
