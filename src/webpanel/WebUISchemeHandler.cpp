#include "WebUISchemeHandler.h"

#include <QBuffer>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QMimeDatabase>
#include <QWebEngineUrlRequestJob>

void WebUISchemeHandler::requestStarted(QWebEngineUrlRequestJob* job)
{
    const QUrl url = job->requestUrl();
    if (!url.isValid()) return job->fail(QWebEngineUrlRequestJob::UrlInvalid);

    QString path = url.path(QUrl::FullyDecoded);
    if (path.isEmpty() || path == "/") path = "/index.html";
    if (auto text = m_longTexts.take(path)) {
        auto* buffer = new QBuffer(job);
        buffer->setData(*std::move(text));
        buffer->open(QIODevice::ReadOnly);
        return job->reply("application/json", buffer);
    }
    const auto name = containedWebUIFileURL(path, m_webRoot);
    auto* file = new QFile(name.value_or(QString()), job);
    if (!name || !file->open(QIODevice::ReadOnly))
        return job->fail(QWebEngineUrlRequestJob::UrlNotFound);
    job->reply(webUIMimeType(QFileInfo(*name).suffix()).toLatin1(), file);
}

std::optional<QString> containedWebUIFileURL(const QString& path, const QString& webRoot)
{
    const QString root = QDir::cleanPath(webRoot);
    const QString file = QDir::cleanPath(root + "/" + path);
    const bool isContained = file == root || file.startsWith(root + "/");
    if (!isContained || path.contains(QChar::Null)) return std::nullopt;
    return file;
}

QString webUIMimeType(const QString& extension)
{
    static const std::map<QString, QString> ofThePages = {
        {"js", "text/javascript"},
        {"mjs", "text/javascript"},
        {"css", "text/css"},
        {"html", "text/html"},
        {"json", "application/json"},
        {"svg", "image/svg+xml"},
    };
    const auto found = ofThePages.find(extension.toLower());
    if (found != ofThePages.end()) return found->second;
    return QMimeDatabase().mimeTypeForFile("x." + extension, QMimeDatabase::MatchExtension).name();
}
