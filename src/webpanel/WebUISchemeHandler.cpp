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
    const auto reply = [job](const QByteArray& type, const QByteArray& text) {
        auto* buffer = new QBuffer(job);
        buffer->setData(text);
        buffer->open(QIODevice::ReadOnly);
        job->reply(type, buffer);
    };
    if (const auto text = m_longTexts.take(path)) return reply("application/json", *text);

    const auto name = containedWebUIFileURL(path, m_webRoot);
    if (!name) return job->fail(QWebEngineUrlRequestJob::UrlNotFound);
    if (!m_files.contains(*name)) {
        QFile file(*name);
        if (!file.open(QIODevice::ReadOnly)) return job->fail(QWebEngineUrlRequestJob::UrlNotFound);
        m_files[*name] = file.readAll();
    }
    reply(webUIMimeType(QFileInfo(*name).suffix()).toLatin1(), m_files[*name]);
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
