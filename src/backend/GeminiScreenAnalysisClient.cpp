#include "GeminiScreenAnalysisClient.h"

#include "base/Dates.h"
#include "base/Environment.h"
#include "base/JsonText.h"
#include "base/Localized.h"
#include "base/Text.h"
#include "live/values/LenientValues.h"

namespace {

QString directPrompt(const QString& prompt, const ScreenQuestion& question)
{
    const QString languageRule =
        question.responseLanguage == GeminiResolvedResponseLanguage::English
        ? "Respond in English unless the user explicitly asks for another language or clearly asks "
          "in another language."
        : "Respond in Taiwan Traditional Chinese (zh-Hant-TW) with natural Taiwanese phrasing "
          "unless the user explicitly asks for another language. Preserve commands, URLs, code, "
          "file paths, product names, app names, keyboard shortcut names, and exact visible UI "
          "labels when accuracy depends on them.";
    return "You are quillfern's precise screenshot analyst. Answer the user's question using only "
           "the current screenshot unless the question asks for general reasoning. Be concrete, "
           "mention uncertainty, and avoid inventing hidden state. Quillfern's own windows and "
           "those that the user hides are not in the screenshot. "
        + todayText(question.askedAt) + "\n\n" + languageRule
        + "\n\n"
          "Return JSON with:\n"
          "- answer_text: one concise answer or next action under 420 characters.\n"
          "- detail_text: the full answer, preserving useful UI labels, visible errors, or exact "
          "text when relevant.\n"
          "- confidence: high, medium, or low.\n"
          "\n"
          "User question:\n"
        + prompt;
}

const char answerSchema[] = R"({
    "type": "object",
    "properties": {
        "answer_text": {
            "type": "string",
            "description": "Concise answer or next action for a small native card."
        },
        "detail_text": {
            "type": "string",
            "description": "Full answer the app can show in a scrollable answer view."
        },
        "confidence": {"type": "string", "enum": ["high", "medium", "low"]}
    },
    "required": ["answer_text", "detail_text", "confidence"]
})";

Json directBody(const GeminiScreenAnalysisRequest& request, const ScreenQuestion& question)
{
    const Json image = {{"inline_data", toJson(request.image)}};
    const Json text = {{"text", toJson(directPrompt(request.prompt, question))}};
    const Json format = {{"mimeType", "APPLICATION_JSON"}, {"schema", parseJson(answerSchema)}};
    return {{"store", false}, {"contents", Json::array({{{"parts", Json::array({image, text})}}})},
        {"generationConfig",
            {{"temperature", 0.2},
                {"thinkingConfig", {{"thinkingLevel", toJson(request.thinkingLevel)}}},
                {"responseFormat", {{"text", format}}}}}};
}

// The texts of all parts of all candidates, a line each.
QString answerText(const Json& reply)
{
    const Json* const candidates = firstPresent(reply, {"candidates"});
    if (!candidates || !candidates->is_array()
        || !std::ranges::all_of(*candidates, &Json::is_object))
        throw GeminiScreenAnalysisClientError(
            localized("Deep Thinking returned an invalid response."));
    QStringList texts;
    for (const Json& candidate : *candidates) {
        const Json* const content = objectValue(candidate, {"content"});
        const Json* const parts = content ? firstPresent(*content, {"parts"}) : nullptr;
        if (!parts || !parts->is_array()) continue;
        for (const Json& part : *parts)
            if (const auto text = textValue(part, {"text"})) texts += *text;
    }
    const QString answer = texts.join('\n').trimmed();
    if (answer.isEmpty())
        throw GeminiScreenAnalysisClientError(localized("Deep Thinking did not return text."));
    return answer;
}

}

GeminiScreenAnalysisClient::GeminiScreenAnalysisClient(
    Backend backend, const QProcessEnvironment& environment)
    : m_backend(std::move(backend))
    , m_localGeminiAPIKey(environmentText(environment, "GEMINI_API_KEY"))
    , m_directModel(environmentText(environment, "GEMINI_SCREEN_ANALYSIS_MODEL")
              .value_or("gemini-flash-latest"))
{
    if (m_directModel.startsWith("models/")) m_directModel.remove(0, 7);
    m_directURL = QUrl(geminiBaseURL(environment).toString() + "/v1beta/models/" + m_directModel
            + ":generateContent",
        QUrl::StrictMode);
}

Task<GeminiScreenAnalysisResult> GeminiScreenAnalysisClient::analyze(
    ScreenQuestion question, std::optional<QString> accessToken, std::stop_token stop) const
{
    const auto body = GeminiScreenAnalysisRequest::from(question, m_backend.context);
    if (m_localGeminiAPIKey) co_return co_await analyzeDirectly(body, question, stop);
    co_return fromJson<GeminiScreenAnalysisResult>(
        co_await send(m_backend.request("gemini-screen-analysis", accessToken, toJson(body)),
            localizable("Deep Thinking request"), stop));
}

Task<GeminiScreenAnalysisResult> GeminiScreenAnalysisClient::analyzeDirectly(
    GeminiScreenAnalysisRequest request, ScreenQuestion question, std::stop_token stop) const
{
    if (!m_directURL.isValid())
        throw GeminiScreenAnalysisClientError(localized("Could not build Deep Thinking URL."));
    const Json reply =
        co_await send({.url = m_directURL,
                          .headers = {{"x-goog-api-key", m_localGeminiAPIKey->toUtf8()},
                              {"Content-Type", "application/json"}},
                          .body = jsonText(directBody(request, question))},
            localizable("Direct Deep Thinking request"), stop);
    auto result = fromJson<GeminiScreenAnalysisResult>(parseJson(answerText(reply).toUtf8()));
    result.model = m_directModel;
    co_return result;
}

Task<Json> GeminiScreenAnalysisClient::send(
    HttpRequest request, const char* label, std::stop_token stop) const
{
    const HttpReply reply = co_await m_backend.http.send(std::move(request), stop);
    if (reply.isSuccess()) co_return parseJson(reply.body);
    const BackendRefusal refusal(reply, localized("Unknown Deep Thinking error"));
    throw GeminiScreenAnalysisClientError(fillFormat(localized("%@ failed (%d): %@"),
                                              {localized(label), refusal.status, refusal.reason}),
        refusal.failure);
}
