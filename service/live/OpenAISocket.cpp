#include "OpenAISocket.h"

#include "base/Ids.h"
#include "base/JsonText.h"

#include <QUrlQuery>

using namespace std::chrono_literals;

namespace {
// The service refuses less than a tenth of a second.
constexpr qsizetype shortestUtterance = Voice::sampleRate * 2 / 10;
// Between an item's end and its response's end. Who asks for the next response too early is
// refused.
constexpr auto endOfResponse = 20ms;

std::string utteranceID(int number) { return "item_utterance_" + std::to_string(number); }
}

OpenAISocket::OpenAISocket(std::unique_ptr<QWebSocket> newSocket, Clock& clock, LiveOrders& orders,
    const LiveTokens& tokens, SpeechRecognizer& recognizer)
    : LiveSocket(std::move(newSocket), Frames::Text, clock, orders)
    , m_ear(recognizer, Voice::sampleRate)
{
    const QByteArray authorization = socket().request().rawHeader("Authorization");
    const bool isAllowed = tokens.opensOpenAI(authorization.mid(qstrlen("Bearer ")));
    if (!isAllowed || !QUrlQuery(socket().requestUrl()).hasQueryItem("model")) {
        // Not before the handshake has gone out
        later(&socket(), [this, isAllowed] {
            close(3000, isAllowed ? "A model is required" : "Incorrect client secret");
        });
        return;
    }
    m_ear.onStart = [this] { speechStarted(); };
    m_ear.onEnd = [this] { speechStopped(); };
    sendEvent("session.created", {{"session", m_session}});
}

const std::map<std::string, OpenAISocket::Handler> OpenAISocket::handlers = {
    {"session.update", &OpenAISocket::updateSession},
    {"input_audio_buffer.append", &OpenAISocket::appendAudio},
    {"input_audio_buffer.clear", &OpenAISocket::clearAudio},
    {"input_audio_buffer.commit", &OpenAISocket::commitAudio},
    {"conversation.item.create", &OpenAISocket::createItem},
    {"conversation.item.truncate", &OpenAISocket::truncateItem},
    {"response.create", &OpenAISocket::createResponse},
    {"response.cancel", &OpenAISocket::cancelResponse},
};

void OpenAISocket::receive(const Json& event)
{
    m_eventID = textOf(event, "event_id");
    const QString type = textOf(event, "type");
    const auto handler = handlers.find(type.toStdString());
    if (handler == handlers.end()) throw LiveRefusal("Invalid value for \"type\": " + type);
    (this->*handler->second)(event);
}

void OpenAISocket::refuse(const LiveRefusal& refusal)
{
    sendEvent("error",
        {{"error",
            {{"type", "invalid_request_error"}, {"code", refusal.code}, {"message", refusal.what()},
                {"event_id", toJson(m_eventID)}}}});
}

void OpenAISocket::updateSession(const Json& event)
{
    const Json& session = event.at("session");
    if (textOf(session, "type") != "realtime")
        throw LiveRefusal("The session must be \"realtime\"");
    const Json audio = session.value("audio", Json::object());
    for (const char* direction : {"input", "output"}) {
        const Json format = audio.value(direction, Json::object()).value("format", Json::object());
        if (format.value("rate", 24000) != 24000) throw LiveRefusal("Unsupported sample rate");
    }
    std::set<QString> tools;
    for (const Json& tool : session.value("tools", Json::array())) {
        if (textOf(tool, "type") != "function" || textOf(tool, "name").isEmpty()
            || !tool.contains("parameters"))
            throw LiveRefusal("A tool needs its type, name and parameters");
        tools.insert(textOf(tool, "name"));
    }
    m_session.update(session);
    m_model->prepare(textOf(session, "instructions"), std::move(tools));
    if (const Json input = audio.value("input", Json::object()); input.contains("turn_detection"))
        m_ear.detectsSpeech = !input["turn_detection"].is_null();
    setupAccepted();
}

void OpenAISocket::confirmSetup() { sendEvent("session.updated", {{"session", m_session}}); }

void OpenAISocket::appendAudio(const Json& event)
{
    const QByteArray sound = bytesIn(event, "audio");
    m_bufferedBytes += sound.size();
    // With a talk key all that is sent belongs to an utterance.
    if (!m_ear.detectsSpeech && !m_ear.isInUtterance()) m_ear.begin();
    m_ear.hear(sound);
}

void OpenAISocket::clearAudio(const Json&)
{
    m_bufferedBytes = 0;
    m_ear.forget();
    sendEvent("input_audio_buffer.cleared");
}

void OpenAISocket::commitAudio(const Json&)
{
    if (m_bufferedBytes < shortestUtterance)
        throw LiveRefusal(
            "The buffer holds less than 100 ms of audio", "input_audio_buffer_commit_empty");
    takeUtterance();
}

void OpenAISocket::createItem(const Json& event)
{
    const Json& item = event.at("item");
    const QString type = textOf(item, "type");
    if (type == "function_call_output") {
        const QString id = textOf(item, "call_id");
        const auto isCall = [&id](const LiveToolCall& call) { return call.id == id; };
        if (!m_calling || std::ranges::none_of(m_calling->calls, isCall))
            throw LiveRefusal("There is no tool call with the id " + id, "invalid_tool_call_id");
        m_outputs[id] = parseJson(textOf(item, "output").toUtf8());
    } else if (type == "message") {
        for (const Json& part : item.at("content")) {
            if (textOf(part, "type") == "input_image"
                && !textOf(part, "image_url").startsWith("data:image/jpeg;base64,"))
                throw LiveRefusal("Unsupported image");
            if (textOf(part, "type") != "input_text") continue;
            if (auto turn = turnForText(*m_model, textOf(part, "text"))) {
                m_next = std::move(turn);
                m_utterance.reset();
            }
        }
    } else {
        throw LiveRefusal("Unknown kind of item: " + type);
    }
    sendEvent("conversation.item.done", {{"item", item}});
}

void OpenAISocket::truncateItem(const Json& event)
{
    const auto item = m_spokenItems.find(textOf(event, "item_id"));
    if (item == m_spokenItems.end()) throw LiveRefusal("There is no such spoken item");
    const std::chrono::milliseconds end(event.at("audio_end_ms").get<int>());
    if (end > item->second) throw LiveRefusal("The audio is already shorter than that");
    item->second = end;
    sendEvent("conversation.item.truncated",
        {{"item_id", event["item_id"]}, {"content_index", 0}, {"audio_end_ms", end.count()}});
}

void OpenAISocket::cancelResponse(const Json&)
{
    if (!m_response.isRunning())
        throw LiveRefusal(
            "Cancellation failed: no active response found", "response_cancel_not_active");
    stopResponse();
}

void OpenAISocket::createResponse(const Json&)
{
    if (m_response.isRunning())
        throw LiveRefusal("Conversation already has an active response in progress: " + m_responseID
                + ". Wait until the response is finished before creating a new one.",
            "conversation_already_has_active_response");
    respond();
}

void OpenAISocket::speechStarted()
{
    m_ear.begin();
    sendEvent("input_audio_buffer.speech_started");
    stopResponse();
}

void OpenAISocket::speechStopped()
{
    sendEvent(
        "input_audio_buffer.speech_stopped", {{"item_id", utteranceID(m_utteranceCount + 1)}});
    takeUtterance();
    stopResponse(); // one that was asked for while the user spoke
    respond();
}

void OpenAISocket::takeUtterance()
{
    m_bufferedBytes = 0;
    m_utterance = m_ear.end();
    sendEvent("input_audio_buffer.committed", {{"item_id", utteranceID(++m_utteranceCount)}});
}

void OpenAISocket::stopResponse()
{
    if (!m_response.isRunning()) return;
    m_response.cancel();
    finishResponse(m_responseID, "cancelled", Json::array());
}

void OpenAISocket::respond()
{
    m_responseID = "resp_" + newUuidText();
    m_response.start([this, id = m_responseID](std::stop_token stop) { return perform(id, stop); });
}

Task<> OpenAISocket::perform(QString responseID, std::stop_token stop)
{
    sendEvent("response.created", {{"response", {{"id", toJson(responseID)}}}});
    // What is typed while it still listens is for the next response.
    std::optional<LiveTurn> next = std::exchange(m_next, std::nullopt);
    if (const auto utterance = std::exchange(m_utterance, std::nullopt)) {
        const std::string id = utteranceID(m_utteranceCount);
        next = co_await turnForSpeech(m_model, *utterance, stop);
        sendEvent("conversation.item.input_audio_transcription.completed",
            {{"item_id", id}, {"transcript", toJson(next->heard)}});
    }
    QString speech;
    if (next) {
        LiveTurn& turn = *next;
        m_outputs.clear();
        Json output = Json::array();
        for (LiveToolCall& call : turn.calls) {
            call.id = "call_" + newUuidText();
            output.push_back({{"type", "function_call"}, {"call_id", toJson(call.id)},
                {"name", toJson(call.name)},
                {"arguments", toJson(QString(jsonText(call.arguments)))}});
        }
        m_calling = turn;
        if (!output.empty()) {
            for (const Json& item : output)
                sendEvent("response.output_item.done", {{"item", item}});
            co_await clock().sleep(endOfResponse, stop);
            finishResponse(responseID, "completed", output);
            co_return;
        }
        speech = turn.speech;
    } else if (m_calling && !m_outputs.empty()) {
        std::vector<Json> responses;
        for (const LiveToolCall& call : m_calling->calls) responses.push_back(m_outputs[call.id]);
        speech = m_model->speechAfter(*m_calling, responses);
        m_outputs.clear();
    }
    co_await speak(responseID, speech, stop);
}

Task<> OpenAISocket::speak(QString responseID, QString speech, std::stop_token stop)
{
    if (speech.isEmpty()) {
        finishResponse(responseID, "completed", Json::array());
        co_return;
    }
    const QByteArray sound = co_await Voice::soundOf(speech, stop);
    const QString itemID = "item_" + newUuidText();
    m_spokenItems[itemID] = Voice::duration(sound);
    const auto sendPiece = [this, responseID, itemID](
                               const QByteArray& piece, const QString& words) {
        const Json response{
            {"response_id", toJson(responseID)}, {"item_id", toJson(itemID)}, {"content_index", 0}};
        const auto sendDelta = [&](const char* type, const QString& delta) {
            Json event = response;
            event["delta"] = toJson(delta);
            if (!delta.isEmpty()) sendEvent(type, event);
        };
        sendDelta("response.output_audio_transcript.delta", words);
        sendDelta("response.output_audio.delta", piece.toBase64());
    };
    co_await stream(speech, sound, Voice::Pieces::Letters, sendPiece, stop);
    const Json item{{"id", toJson(itemID)}, {"type", "message"}, {"role", "assistant"},
        {"content", Json::array({{{"type", "output_audio"}, {"transcript", toJson(speech)}}})}};
    sendEvent("response.output_item.done", {{"item", item}});
    co_await clock().sleep(endOfResponse, stop);
    finishResponse(responseID, "completed", Json::array({item}));
}

void OpenAISocket::finishResponse(const QString& responseID, const char* status, const Json& output)
{
    sendEvent("response.done",
        {{"response",
            {{"id", toJson(responseID)}, {"status", status}, {"output", output},
                {"usage", {{"total_tokens", jsonText(output).size() / 4}}}}}});
}

void OpenAISocket::sendEvent(const char* type, Json event)
{
    event["type"] = type;
    event["event_id"] = toJson("event_" + newUuidText());
    send(event);
}
