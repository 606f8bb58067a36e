#pragma once

#include "LongTexts.h"

#include <QWebEngineUrlSchemeHandler>

// Serves the files of the folder `webRoot` as app://webui/…, and long texts beside them.
class WebUISchemeHandler : public QWebEngineUrlSchemeHandler {
public:
    explicit WebUISchemeHandler(const QString& webRoot) : m_webRoot(webRoot) { }
    LongTexts& longTexts() { return m_longTexts; }

    void requestStarted(QWebEngineUrlRequestJob* job) override;

private:
    QString m_webRoot;
    LongTexts m_longTexts;
};

// The file that a request's decoded path names, or nothing when it lies outside the root.
std::optional<QString> containedWebUIFileURL(const QString& path, const QString& webRoot);
QString webUIMimeType(const QString& extension);
