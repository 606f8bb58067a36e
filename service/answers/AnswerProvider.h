#pragma once

#include "base/Clock.h"
#include "base/HttpClient.h"
#include "base/JsonRecord.h"

#include <QStringList>

// A key of the user's own for one of the providers.
struct ProviderKey {
    enum class Provider { Gemini, OpenAI };
    Provider provider = Provider::Gemini;
    QUrl baseURL;
    QString key;
};

struct ProviderQuestion {
    enum class Effort { Low, Medium, High };

    QString instructions;
    Json schema; // of the answer; null for a plain text
    QString text;
    QString image; // a JPEG in Base64, or empty
    bool searchesWeb = false;
    Effort effort = Effort::Medium;
    std::chrono::seconds timeLimit{55}; // for all models that are asked
};

struct ProviderAnswer {
    struct Source {
        QString title;
        QString url;
    };
    using Sources = std::vector<Source>;

    QString model;
    Json value; // as the schema wants it, or a text
    QStringList searches;
    // Pages that the provider's search found, each once
    Sources citedPages; // in the order of the text
    Sources consultedPages;

    const Sources& sources() const { return citedPages.empty() ? consultedPages : citedPages; }
};

// No answer came that can be used.
struct ProviderFailure : std::runtime_error {
    enum class Kind { Refused, Late, Unreadable };
    ProviderFailure(Kind kind, const QString& reason, int status = 0)
        : runtime_error(reason.toStdString())
        , kind(kind)
        , status(status)
    {
    }
    Kind kind;
    int status; // of the reply that refused, else 0
};

// Asks a provider's text models one question at a time.
class AnswerProvider {
public:
    AnswerProvider(ProviderKey key, Clock& clock) : m_key(std::move(key)), m_clock(clock) { }

    // Fails with a ProviderFailure.
    Task<ProviderAnswer> ask(ProviderQuestion question, std::stop_token stop);

private:
    bool isGemini() const { return m_key.provider == ProviderKey::Provider::Gemini; }
    Task<ProviderAnswer> askModels(ProviderQuestion question, std::stop_token stop);
    Task<ProviderAnswer> askModel(QString model, ProviderQuestion question, std::stop_token stop);
    Task<Json> send(HttpRequest request, std::stop_token stop);

    const ProviderKey m_key;
    Clock& m_clock;
    HttpClient m_http;
};
