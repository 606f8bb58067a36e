#pragma once

#include "GeminiScreenAnalysis.h"

// Answers a question about one screenshot: through the backend or, where the user has a key for
// the model's provider, by asking there.
class GeminiScreenAnalysisClient {
public:
    // The environment may hold the key, the model to use with it, and the provider's address.
    explicit GeminiScreenAnalysisClient(Backend backend,
        const QProcessEnvironment& environment = QProcessEnvironment::systemEnvironment());

    Task<GeminiScreenAnalysisResult> analyze(
        ScreenQuestion question, std::optional<QString> accessToken, std::stop_token stop) const;

private:
    Task<GeminiScreenAnalysisResult> analyzeDirectly(
        GeminiScreenAnalysisRequest request, ScreenQuestion question, std::stop_token stop) const;
    // `label` names the request in the error.
    Task<Json> send(HttpRequest request, const char* label, std::stop_token stop) const;

    Backend m_backend;
    std::optional<QString> m_localGeminiAPIKey;
    QString m_directModel;
    QUrl m_directURL;
};
