#pragma once

#include "LongTexts.h"

#include <QWebEngineUrlSchemeHandler>

// Serves the files of the folder `webRoot` as app://webui/…, and long texts beside them. A file
// stays as it was first read: the folder may be moved or built anew while the program runs.
class WebUISchemeHandler : public QWebEngineUrlSchemeHandler {
public:
    explicit WebUISchemeHandler(const QString& webRoot) : m_webRoot(webRoot) { }
    LongTexts& longTexts() { return m_longTexts; }

    void requestStarted(QWebEngineUrlRequestJob* job) override;

private:
    QString m_webRoot;
    std::map<QString, QByteArray> m_files;
    LongTexts m_longTexts;
};

// The file that a request's decoded path names, or nothing when it lies outside the root.
std::optional<QString> containedWebUIFileURL(const QString& path, const QString& webRoot);
QString webUIMimeType(const QString& extension);
