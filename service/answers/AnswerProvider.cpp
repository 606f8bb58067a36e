#include "AnswerProvider.h"

#include "backend/Backend.h"
#include "base/Failure.h"
#include "base/JsonText.h"
#include "service/JsonMembers.h"

#include <QRegularExpression>

using Effort = ProviderQuestion::Effort;
using Kind = ProviderFailure::Kind;
using Sources = ProviderAnswer::Sources;

namespace {

// One after the other, for models are switched off, and each has a quota of its own. The last two
// names are Google's for its newest: the small one has the larger quota and answers sooner.
const QStringList geminiModels{
    "gemini-3.6-flash", "gemini-flash-lite-latest", "gemini-flash-latest"};
const QStringList openAIModels{"gpt-5.4", "gpt-5.6-terra"};

bool mayAnotherModelAnswer(int status) { return status == 404 || status == 429 || status == 503; }
// A key without billing may not search.
bool mayBeForSearch(int status) { return status == 400 || status == 429; }

QString effortName(Effort effort)
{
    switch (effort) {
    case Effort::Low:
        return "low";
    case Effort::Medium:
        return "medium";
    case Effort::High:
        return "high";
    }
    Q_UNREACHABLE();
}

Json geminiBody(const ProviderQuestion& question)
{
    Json parts = Json::array();
    if (!question.image.isEmpty())
        parts.push_back(
            {{"inlineData", {{"mimeType", "image/jpeg"}, {"data", toJson(question.image)}}}});
    parts.push_back({{"text", toJson(question.text)}});
    Json config{
        {"thinkingConfig", {{"thinkingLevel", toJson(effortName(question.effort).toUpper())}}}};
    if (!question.schema.is_null()) {
        config["responseMimeType"] = "application/json";
        config["responseJsonSchema"] = question.schema;
    }
    Json body{{"systemInstruction",
                  {{"parts", Json::array({{{"text", toJson(question.instructions)}}})}}},
        {"contents", Json::array({{{"role", "user"}, {"parts", parts}}})},
        {"generationConfig", config}, {"store", false}};
    if (question.searchesWeb) {
        body["tools"] = Json::array({{{"googleSearch", Json::object()}}});
        // Beside a schema it doesn't search otherwise.
        if (!question.schema.is_null())
            body["toolConfig"] = {{"includeServerSideToolInvocations", true}};
    }
    return body;
}

Json openAIBody(const ProviderQuestion& question, const QString& model)
{
    Json content = Json::array({{{"type", "input_text"}, {"text", toJson(question.text)}}});
    if (!question.image.isEmpty())
        content.push_back({{"type", "input_image"}, {"detail", "high"},
            {"image_url", toJson("data:image/jpeg;base64," + question.image)}});
    Json body{{"model", toJson(model)}, {"store", false},
        {"instructions", toJson(question.instructions)},
        {"input", Json::array({{{"role", "user"}, {"content", content}}})},
        {"reasoning", {{"effort", toJson(effortName(question.effort))}}}};
    if (!question.schema.is_null())
        body["text"]["format"] = {{"type", "json_schema"}, {"name", "answer"}, {"strict", true},
            {"schema", question.schema}};
    if (question.searchesWeb) {
        body["tools"] = Json::array({{{"type", "web_search"}}});
        body["include"] = Json::array({"web_search_call.action.sources"});
    }
    return body;
}

void addSource(Sources& sources, const QString& url, const QString& title = {})
{
    const bool isKnown = std::ranges::count(sources, url, &ProviderAnswer::Source::url);
    if (!url.isEmpty() && !isKnown)
        sources.push_back({title.isEmpty() ? QUrl(url).host() : title, url});
}

QString readGemini(const Json& reply, ProviderAnswer& answer)
{
    if (const QString model = textOf(reply, "modelVersion"); !model.isEmpty()) answer.model = model;
    QString text;
    const Json& candidates = objectList(reply, "candidates");
    if (candidates.empty()) return text;
    const Json& candidate = candidates.front();
    if (const Json* content = objectValue(candidate, {"content"}))
        for (const Json& part : objectList(*content, "parts"))
            if (!lenientBoolean(part, "thought").value_or(false)) text += textOf(part, "text");

    const Json* report = objectValue(candidate, {"groundingMetadata"});
    if (!report) return text;
    answer.searches = fromJson<QStringList>(report->value("webSearchQueries", Json::array()));
    std::vector<Json> pages;
    for (const Json& chunk : objectList(*report, "groundingChunks")) {
        pages.push_back(chunk.value("web", Json::object()));
        addSource(
            answer.consultedPages, textOf(pages.back(), "uri"), textOf(pages.back(), "title"));
    }
    for (const Json& support : objectList(*report, "groundingSupports"))
        for (const Json& index : support.value("groundingChunkIndices", Json::array()))
            if (const auto number = index.get<std::size_t>(); number < pages.size())
                addSource(answer.citedPages, textOf(pages[number], "uri"),
                    textOf(pages[number], "title"));
    return text;
}

// After a search GPT puts its sources between the words: as marks, which its own program shows as
// links, or as links in Markdown, whose addresses name it or whose words only the site. Other links
// are the answer's own.
QString withoutSourceMarks(QString text)
{
    static const QRegularExpression mark(" ?\\x{E200}[^\\x{E201}]*\\x{E201}");
    static const QString address =
        R"(\(https?://(?:[^()\s"]|\([^()\s"]*\))*utm_source=openai[^()\s"]*\))";
    static const QString site =
        R"(\[(?:www\.)?([\w.-]+)\]\(https?://(?:www\.)?\g{-1}(?:[/?#](?:[^()\s"]|\([^()\s"]*\))*)?\))";
    static const QRegularExpression source(
        R"( ?\((?:(?:\[[^][]*\])" + address + "|" + site + R"()[,;]? ?)+\))");
    static const QRegularExpression linkedWords(R"(\[([^][]*)\])" + address);
    return text.remove(mark).remove(source).replace(linkedWords, "\\1");
}

// Some models put it into a fence, or words around it, or give it twice.
QByteArray objectIn(const QString& text)
{
    static const QRegularExpression object(R"(^(\{(?:[^{}"]++|"(?:[^"\\]++|\\.)*+"|(?1))*+\}))");
    return object.match(text.mid(text.indexOf('{'))).captured().toUtf8();
}

QString readOpenAI(const Json& reply, ProviderAnswer& answer)
{
    QString text, commentary;
    for (const Json& item : objectList(reply, "output")) {
        for (const Json& part : objectList(item, "content")) {
            if (textOf(part, "type") != "output_text") continue;
            (textOf(item, "phase") == "commentary" ? commentary : text) +=
                withoutSourceMarks(textOf(part, "text"));
            for (const Json& citation : objectList(part, "annotations"))
                if (textOf(citation, "type") == "url_citation")
                    addSource(
                        answer.citedPages, textOf(citation, "url"), textOf(citation, "title"));
        }
        const Json* search = objectValue(item, {"action"});
        if (!search || textOf(item, "type") != "web_search_call") continue;
        Json queries = search->value("queries", Json());
        if (!queries.is_array()) queries = Json::array({search->value("query", Json())});
        for (const Json& query : queries)
            if (query.is_string()) answer.searches += fromJson<QString>(query);
        for (const Json& source : objectList(*search, "sources"))
            addSource(answer.consultedPages, textOf(source, "url"));
    }
    return text.isEmpty() ? commentary : text;
}

}

Task<ProviderAnswer> AnswerProvider::ask(ProviderQuestion question, std::stop_token stop)
{
    Deadline deadline(m_clock, question.timeLimit, stop);
    try {
        co_return co_await askModels(std::move(question), deadline.token());
    } catch (const Cancelled&) {
        if (!deadline.hasPassed()) throw;
        throw ProviderFailure(Kind::Late, "The request timed out.");
    }
}

Task<ProviderAnswer> AnswerProvider::askModels(ProviderQuestion question, std::stop_token stop)
{
    QStringList models = isGemini() ? geminiModels : openAIModels;
    while (true) {
        try {
            co_return co_await askModel(models.front(), question, stop);
        } catch (const ProviderFailure& refusal) {
            // A question without a schema is nothing but a search.
            if (isGemini() && question.searchesWeb && !question.schema.is_null()
                && mayBeForSearch(refusal.status)) {
                question.searchesWeb = false;
                question.instructions +=
                    "\nYou can't search the web now: say so where something may have changed.";
            } else if (models.size() > 1 && mayAnotherModelAnswer(refusal.status)) {
                const QString model = models.takeFirst();
                qWarning("%s doesn't answer, so %s is asked: %s", qPrintable(model),
                    qPrintable(models.front()), qPrintable(loggedFailureText(refusal)));
            } else {
                throw;
            }
        }
    }
}

Task<ProviderAnswer> AnswerProvider::askModel(
    QString model, ProviderQuestion question, std::stop_token stop)
{
    HttpRequest request{.url = m_key.baseURL,
        .headers = {{"Content-Type", "application/json"}},
        .body = jsonText(isGemini() ? geminiBody(question) : openAIBody(question, model)),
        .timeout = question.timeLimit,
        .mayGoTwice = true}; // it stores nothing, and providers close connections that are idle
    if (isGemini()) {
        request.url.setPath(QString("/v1beta/models/%1:generateContent").arg(model));
        request.headers.emplace_back("x-goog-api-key", m_key.key.toUtf8());
    } else {
        request.url.setPath("/v1/responses");
        request.headers.emplace_back("Authorization", "Bearer " + m_key.key.toUtf8());
    }
    const Json reply = co_await send(std::move(request), stop);
    ProviderAnswer answer{.model = model};
    try {
        const QString text = isGemini() ? readGemini(reply, answer) : readOpenAI(reply, answer);
        if (text.trimmed().isEmpty())
            throw ProviderFailure(Kind::Unreadable, "The provider gave no answer");
        answer.value = question.schema.is_null() ? toJson(text) : parseJson(objectIn(text));
    } catch (const JsonError&) {
        throw ProviderFailure(Kind::Unreadable, "The provider's answer can't be read");
    } catch (const Json::exception&) {
        throw ProviderFailure(Kind::Unreadable, "The provider's answer can't be read");
    }
    co_return answer;
}

Task<Json> AnswerProvider::send(HttpRequest request, std::stop_token stop)
{
    HttpReply reply;
    try {
        reply = co_await m_http.send(std::move(request), stop);
    } catch (const HttpFailure& failure) {
        qWarning("The provider gave no answer: %s", qPrintable(loggedFailureText(failure)));
        throw ProviderFailure(failure.kind == HttpFailure::TimedOut ? Kind::Late : Kind::Refused,
            failureText(failure));
    }
    if (!reply.isSuccess())
        throw ProviderFailure(Kind::Refused, BackendRefusal(reply).reason, reply.status);
    try {
        co_return parseJson(reply.body);
    } catch (const JsonError&) {
        throw ProviderFailure(Kind::Unreadable, "The provider's reply can't be read");
    }
}
