#include "GeminiSocket.h"

#include "base/Ids.h"
#include "base/JsonText.h"

#include <QUrlQuery>

namespace {

LiveRefusal policyRefusal(const QString& reason)
{
    return LiveRefusal(reason, "", QWebSocketProtocol::CloseCodePolicyViolated);
}

Json part(const QByteArray& sound)
{
    return {{"inlineData",
        {{"mimeType", "audio/pcm;rate=24000"}, {"data", toJson(QString(sound.toBase64()))}}}};
}

// The instruction and the tools of a setup, for the model.
void prepare(LiveModel& model, const Json& setup, bool mayBeTold)
{
    QString instructions;
    const Json instruction = setup.value("systemInstruction", Json::object());
    for (const Json& part : instruction.value("parts", Json::array()))
        instructions += textOf(part, "text");
    std::set<QString> tools;
    for (const Json& tool : setup.value("tools", Json::array())) {
        if (tool.contains("googleSearch")) tools.insert("googleSearch");
        for (const Json& function : tool.value("functionDeclarations", Json::array())) {
            const QString name = textOf(function, "name");
            if (name.isEmpty() || textOf(function, "description").isEmpty())
                throw policyRefusal("A function needs a name and a description");
            if (!mayBeTold && function.contains("behavior"))
                throw policyRefusal("This model calls functions only blocking");
            tools.insert(name);
        }
    }
    model.prepare(instructions, std::move(tools));
}

}

GeminiSocket::GeminiSocket(std::unique_ptr<QWebSocket> socket, Clock& clock, LiveOrders& orders,
    LiveTokens& tokens, ResumableSessions& sessions, SpeechRecognizer& recognizer)
    : LiveSocket(std::move(socket), Frames::Binary, clock, orders)
    , m_tokens(tokens)
    , m_sessions(sessions)
    , m_ear(recognizer, 16000)
{
    m_ear.onStart = [this] { activityStarted(); };
    m_ear.onEnd = [this] { activityEnded(); };
}

void GeminiSocket::announceGoAway(double seconds)
{
    send({{"goAway", {{"timeLeft", toJson(QString::number(seconds) + "s")}}}});
    m_goAway.start([this, seconds](std::stop_token stop) -> Task<> {
        co_await clock().sleep(std::chrono::milliseconds(qint64(seconds * 1000)), stop);
        close(QWebSocketProtocol::CloseCodeGoingAway, "The session has ended");
    });
}

void GeminiSocket::receive(const Json& message)
{
    if (!message.is_object() || message.size() != 1)
        throw LiveRefusal("A message holds exactly one of its kinds");
    const std::string kind = message.begin().key();
    const Json& value = message.begin().value();
    if (m_state == State::New) {
        if (kind != "setup") throw LiveRefusal("The first message must be the setup");
        setUp(value);
    } else if (m_state == State::SettingUp) {
        throw LiveRefusal("The setup has not been confirmed yet");
    } else if (kind == "realtimeInput") {
        takeInput(value);
    } else if (kind == "toolResponse") {
        takeToolResponses(value.at("functionResponses"));
    } else {
        throw LiveRefusal("Unexpected message: " + QString::fromStdString(kind));
    }
}

void GeminiSocket::refuse(const LiveRefusal& refusal)
{
    m_turn.cancel();
    m_playback.cancel();
    close(refusal.closeCode, refusal.what());
}

void GeminiSocket::setUp(const Json& setup)
{
    const QString model = textOf(setup, "model");
    if (!model.startsWith("models/")) throw policyRefusal("The model is not found: " + model);
    if (setup.at("generationConfig").at("responseModalities") != Json::array({"AUDIO"}))
        throw policyRefusal("This model answers by audio only");
    const bool is31 = model.startsWith("models/gemini-3.1-flash-live");
    m_isBlocking = !model.startsWith("models/gemini-2");
    if (m_isBlocking && !is31 && setup["generationConfig"].contains("thinkingConfig"))
        throw policyRefusal("This model takes no thinkingConfig");
    const Json detection = setup.value("realtimeInputConfig", Json::object())
                               .value("automaticActivityDetection", Json::object());
    m_ear.detectsSpeech = detection.value("disabled", false) == false;
    resumeOrStart(textOf(setup.value("sessionResumption", Json::object()), "handle"));
    prepare(*m_model, setup, !is31);
    m_state = State::SettingUp;
    setupAccepted();
}

void GeminiSocket::resumeOrStart(const QString& handle)
{
    const QString token =
        QUrlQuery(socket().requestUrl()).queryItemValue("access_token", QUrl::FullyDecoded);
    if (handle.isEmpty()) {
        if (!m_tokens.startsSession(token))
            throw policyRefusal("The token is unknown, used or too old");
        return;
    }
    const auto session = m_sessions.find(handle);
    const bool isRefused = orders().resumptionsToRefuse > 0;
    if (isRefused) --orders().resumptionsToRefuse;
    if (isRefused || session == m_sessions.end() || !m_tokens.resumesSession(token))
        throw policyRefusal("The session can't be resumed");
    m_model = session->second;
}

void GeminiSocket::confirmSetup()
{
    m_state = State::Ready;
    send({{"setupComplete", Json::object()}});
    sendHandle();
}

void GeminiSocket::takeInput(const Json& input)
{
    for (const auto& [kind, value] : input.items()) {
        if (m_isSoundMissing && kind != "audio") throw LiveRefusal("Precondition check failed.");
        const bool isBoundary = kind == "activityStart" || kind == "activityEnd";
        if (m_ear.detectsSpeech ? isBoundary : kind == "audioStreamEnd")
            throw LiveRefusal(m_ear.detectsSpeech
                    ? "Activities are detected automatically in this session"
                    : "The end of the stream counts only with automatic detection");
        if (kind == "audio") {
            if (textOf(value, "mimeType") != "audio/pcm;rate=16000")
                throw LiveRefusal("Unsupported audio");
            const QByteArray sound = bytesIn(value, "data");
            m_heardBytes += sound.size();
            m_isSoundMissing = false;
            m_ear.hear(sound);
        } else if (kind == "video") {
            if (textOf(value, "mimeType") != "image/jpeg") throw LiveRefusal("Unsupported image");
            bytesIn(value, "data");
            ++m_frames;
        } else if (kind == "text") {
            const QString text = fromJson<QString>(value);
            m_readCharacters += text.size();
            answer(text);
        } else if (kind == "activityStart") {
            m_isSoundMissing = true;
            activityStarted();
        } else if (kind == "activityEnd") {
            if (!m_isActive) throw LiveRefusal("An activity ends that has not started");
            activityEnded();
        } else if (kind == "audioStreamEnd") {
            m_ear.pause();
        } else {
            throw LiveRefusal("Unknown input: " + QString::fromStdString(kind));
        }
    }
}

void GeminiSocket::takeToolResponses(const Json& responses)
{
    for (const Json& response : responses) {
        const QString id = textOf(response, "id");
        if (m_cancelledCallIDs.erase(id) > 0) continue;
        if (m_callIDs.erase(id) == 0) throw LiveRefusal("A response to no open call: " + id);
        if (m_isBlocking && response.contains("scheduling"))
            throw LiveRefusal("This model schedules no responses");
        m_responses[id] = response.at("response");
    }
    if (m_callIDs.empty()) m_allAnswered.resolve(true);
}

// Whoever speaks interrupts the model.
void GeminiSocket::activityStarted()
{
    m_isActive = true;
    m_ear.begin();
    m_turn.cancel();
    m_playback.cancel();
    m_inputs.clear();
    if (!std::exchange(m_isModelTurn, false)) return;
    if (!m_callIDs.empty()) {
        send({{"toolCallCancellation", {{"ids", toJson(m_callIDs)}}}});
        m_cancelledCallIDs.merge(m_callIDs);
    }
    send({{"serverContent", {{"interrupted", true}}}});
    send({{"serverContent", {{"turnComplete", true}}}, {"usageMetadata", usage()}});
}

void GeminiSocket::activityEnded()
{
    m_isActive = false;
    answer(m_ear.end());
}

void GeminiSocket::answer(Input input)
{
    m_inputs.push_back(std::move(input));
    answerWaiting();
}

void GeminiSocket::answerWaiting()
{
    if (!m_turn.isRunning() && !m_isActive)
        m_turn.start([this](std::stop_token stop) { return answerInputs(stop); });
}

Task<> GeminiSocket::answerInputs(std::stop_token stop)
{
    while (!m_inputs.empty()) {
        const Input input = std::move(m_inputs.front());
        m_inputs.pop_front();
        if (const auto* utterance = std::get_if<SpeechRecognizer::Utterance>(&input))
            co_await perform(co_await turnForSpeech(m_model, *utterance, stop), stop);
        else if (const auto turn = turnForText(*m_model, std::get<QString>(input)))
            co_await perform(*turn, stop);
    }
}

Task<> GeminiSocket::perform(LiveTurn turn, std::stop_token stop)
{
    finishPlayback();
    m_isModelTurn = true;
    if (!turn.heard.isEmpty())
        send({{"serverContent", {{"inputTranscription", {{"text", toJson(turn.heard)}}}}}});
    QString speech = turn.speech;
    if (!turn.calls.empty())
        speech = m_model->speechAfter(turn, co_await callTools(turn.calls, stop));
    if (!turn.searches.isEmpty())
        send({{"serverContent",
            {{"groundingMetadata", {{"webSearchQueries", toJson(turn.searches)}}}}}});

    QByteArray sound;
    if (!speech.isEmpty()) sound = co_await Voice::soundOf(speech, stop);
    const QDateTime start = clock().now();
    const auto sendPiece = [this](const QByteArray& piece, const QString& words) {
        m_spokenBytes += piece.size();
        if (!piece.isEmpty())
            send({{"serverContent", {{"modelTurn", {{"parts", Json::array({part(piece)})}}}}}});
        if (!words.isEmpty())
            send({{"serverContent", {{"outputTranscription", {{"text", toJson(words)}}}}}});
    };
    if (!speech.isEmpty()) co_await stream(speech, sound, Voice::Pieces::Words, sendPiece, stop);
    send({{"serverContent", {{"generationComplete", true}}}});
    sendHandle();

    const auto rest =
        Voice::duration(sound) - std::chrono::milliseconds(start.msecsTo(clock().now()));
    m_playback.start([this, rest](std::stop_token playing) -> Task<> {
        co_await clock().sleep(rest, playing);
        finishPlayback();
    });
}

Task<std::vector<Json>> GeminiSocket::callTools(
    std::vector<LiveToolCall> calls, std::stop_token stop)
{
    Json list = Json::array();
    for (LiveToolCall& call : calls) {
        call.id = "function-call-" + newUuidText();
        m_callIDs.insert(call.id);
        list.push_back(
            {{"id", toJson(call.id)}, {"name", toJson(call.name)}, {"args", call.arguments}});
    }
    m_allAnswered = {};
    send({{"toolCall", {{"functionCalls", list}}}});
    co_await m_allAnswered.result(stop);
    std::vector<Json> responses;
    for (const LiveToolCall& call : calls) responses.push_back(m_responses[call.id]);
    m_responses.clear();
    co_return responses;
}

void GeminiSocket::finishPlayback()
{
    if (!m_playback.isRunning()) return;
    m_playback.cancel();
    m_isModelTurn = false;
    send({{"serverContent", {{"turnComplete", true}}}, {"usageMetadata", usage()}});
}

void GeminiSocket::sendHandle()
{
    const QString handle = newUuidText();
    m_sessions[handle] = m_model;
    send({{"sessionResumptionUpdate", {{"resumable", true}, {"newHandle", toJson(handle)}}}});
}

// In tokens, by the provider's rates: 32 a second of sound, 258 a picture, one for four letters.
Json GeminiSocket::usage() const
{
    const qint64 heard = m_heardBytes / 1000;
    const qint64 seen = m_frames * 258;
    const qint64 read = m_readCharacters / 4;
    const qint64 spoken = m_spokenBytes / 1500;
    const auto count = [](const char* modality, qint64 tokens) -> Json {
        return {{"modality", modality}, {"tokenCount", tokens}};
    };
    return {{"promptTokenCount", heard + seen + read}, {"candidatesTokenCount", spoken},
        {"totalTokenCount", heard + seen + read + spoken},
        {"promptTokensDetails",
            Json::array({count("AUDIO", heard), count("IMAGE", seen), count("TEXT", read)})},
        {"candidatesTokensDetails", Json::array({count("AUDIO", spoken)})}};
}
