#include "OpenAIRealtimeClient.h"

#include "LiveToolCalls.h"
#include "LiveToolResponses.h"
#include "OpenAIRealtimeSession.h"
#include "base/Failure.h"
#include "base/JsonText.h"
#include "base/Localized.h"

#include <ranges>

using namespace std::chrono_literals;

namespace {

// Marks what may come too late, when the answer, speech or picture that it concerns is already
// gone, and what the talk can do without.
constexpr auto lateEventID = "stop-answer";
constexpr qint64 longestReadableTalk = 96'000; // tokens
constexpr int bytesPerMillisecond = 24 * 2;

// Not one that the user has cut off, even if its arguments are whole.
bool isFunctionCall(const Json& item)
{
    return textValue(item, {"type"}) == "function_call"
        && textValue(item, {"status"}) != "incomplete";
}

// The other phase, "commentary", comes before the work. Older models tell none.
bool isFinalAnswer(const Json& item)
{
    return textValue(item, {"phase"}) == "final_answer"
        && textValue(item, {"status"}) != "incomplete";
}

bool hasOnlyShown(std::optional<LiveTool> tool, const Json& output)
{
    return tool && kindOf(*tool) == LiveToolKind::Shows && textValue(output, {"result"}) == "ok";
}

QString itemID(const Json& event) { return textValue(event, {"item_id"}).value_or(QString()); }

}

OpenAIRealtimeClient::OpenAIRealtimeClient(QuillfernLiveClientSetup setup,
    const OpenAIRealtimeTokenProvider& tokenProvider, BuiltInModel& model,
    const OpenAIRealtimeWebSearchClient* webSearchClient, Clock& clock)
    : RealtimeClient(std::move(setup), clock)
    , m_tokenProvider(tokenProvider)
    , m_model(model)
    , m_webSearchClient(webSearchClient)
    , m_latency(clock, m_setup.modelName)
    , m_responses(clock,
          {.create = [this](const QString& eventID) { createResponse(eventID); },
              .cancel = [this] { cancelResponse(); }})
{
}

void OpenAIRealtimeClient::disconnect()
{
    RealtimeClient::disconnect();
    m_webSearches.clear();
    m_responses.reset();
}

Task<WebSocket::Request> OpenAIRealtimeClient::authorize(QString, std::stop_token stop)
{
    const QString secret =
        co_await m_tokenProvider.clientSecret(m_setup.liveSessionID, m_setup.modelName, stop);
    co_return {.url = m_tokenProvider.host().socketAt("/v1/realtime", "model", m_setup.modelName),
        .headers = {{"Authorization", "Bearer " + secret.toUtf8()},
            {"OpenAI-Safety-Identifier", m_tokenProvider.safetyIdentifier().toUtf8()}}};
}

Json OpenAIRealtimeClient::setupPayload() const { return buildRealtimeSessionUpdate(m_setup); }

QString OpenAIRealtimeClient::socketCloseMessage(const WebSocket::End& end)
{
    const QString message = ::socketCloseMessage(end,
        localizable("OpenAI Realtime socket closed (code: %d%@): %@.%@"),
        localizable(
            " Check whether OpenAI Realtime model %@ supports this setup and tool configuration."),
        m_setup.modelName);
    qInfo("⚠️ %s", qPrintable(message));
    return message;
}

void OpenAIRealtimeClient::sendAudio(const QByteArray& pcm16)
{
    if (pcm16.isEmpty()) return;
    m_hasPendingInputAudio = true;
    send({{"type", "input_audio_buffer.append"}, {"audio", pcm16.toBase64().toStdString()}});
}

void OpenAIRealtimeClient::setTalkKeyHeld(bool isHeld)
{
    if (!managesActivity()) return;
    m_isTalkKeyHeld = isHeld;
    followTalkKey();
}

void OpenAIRealtimeClient::sendActivityStart()
{
    if (!managesActivity()) return;
    m_isActivityOpen = true;
    followTalkKey();
    m_hasPendingInputAudio = false;
    send({{"type", "input_audio_buffer.clear"}});
}

void OpenAIRealtimeClient::sendActivityEnd()
{
    if (!managesActivity()) return;
    if (std::exchange(m_hasPendingInputAudio, false)) {
        m_latency.beginTurn();
        send({{"type", "input_audio_buffer.commit"}});
        m_responses.request();
    }
    m_isActivityOpen = false;
    followTalkKey();
}

void OpenAIRealtimeClient::followTalkKey()
{
    const bool isSpeaking = m_isTalkKeyHeld || m_isActivityOpen;
    // Also when no response is known of: word of it may be on its way.
    if (isSpeaking && !m_responses.isUserSpeaking()) cancelResponse();
    m_responses.setUserSpeaking(isSpeaking);
}

// The provider finds the end of a speech only in the sound that follows it.
void OpenAIRealtimeClient::sendAudioStreamEnd()
{
    if (managesActivity() || !m_responses.isUserSpeaking()) return;
    m_latency.beginTurn();
    send({{"type", "input_audio_buffer.commit"}, {"event_id", lateEventID}});
    m_responses.request();
    m_responses.setUserSpeaking(false);
}

// The provider takes an answer for heard to its end unless it is told.
void OpenAIRealtimeClient::sendVoiceStopped(std::chrono::milliseconds unheard)
{
    if (!m_spokenItems.empty()) m_stoppedItemID = m_spokenItems.back().id;
    for (const SpokenItem& item : std::exchange(m_spokenItems, {}) | std::views::reverse) {
        if (item.isComplete && unheard <= 0ms) return;
        const std::chrono::milliseconds length(item.bytes / bytesPerMillisecond);
        if (unheard >= length) { // nothing of it was heard, which can't be told
            unheard -= length;
            continue;
        }
        const Json truncation{{"type", "conversation.item.truncate"}, {"event_id", lateEventID},
            {"item_id", toJson(item.id)}, {"content_index", 0},
            {"audio_end_ms", (length - unheard).count()}};
        if (item.isComplete)
            send(truncation);
        else
            m_truncation = truncation;
        return;
    }
}

void OpenAIRealtimeClient::sendVideoFrame(const QByteArray& jpeg)
{
    if (!jpeg.isEmpty()) m_latestFrame = jpeg;
}

void OpenAIRealtimeClient::sendText(const QString& text)
{
    const QString trimmed = text.trimmed();
    if (trimmed.isEmpty()) return;
    sendUserItem(trimmed, isScreenContext(trimmed));
    if (isScreenContext(trimmed)) return;
    m_isEnding |= isLastRequest(trimmed);
    m_latency.beginTurn();
    m_responses.request();
}

void OpenAIRealtimeClient::sendUserItem(const QString& text, bool withScreen)
{
    Json item{{"type", "message"}, {"role", "user"},
        {"content", Json::array({{{"type", "input_text"}, {"text", toJson(text)}}})}};
    const bool hasPicture = withScreen && !m_latestFrame.isEmpty();
    if (hasPicture) {
        m_pictureItemIDs += "screen-" + QString::number(++m_pictureCount);
        item["id"] = toJson(m_pictureItemIDs.last());
        item["content"].push_back({{"type", "input_image"},
            {"image_url", "data:image/jpeg;base64," + m_latestFrame.toBase64().toStdString()}});
    }
    send({{"type", "conversation.item.create"}, {"item", item}});
    if (!hasPicture) return;
    deleteOldPictures();
    tell().onVideoFrameSent();
}

// The model reads all of them again for each answer. Who may use many tokens keeps them, for what
// it has read before it a change costs more.
void OpenAIRealtimeClient::deleteOldPictures()
{
    while (m_longestTalk && m_pictureItemIDs.size() > 1)
        send({{"type", "conversation.item.delete"}, {"event_id", lateEventID},
            {"item_id", toJson(m_pictureItemIDs.takeFirst())}});
}

void OpenAIRealtimeClient::sendFunctionCallOutput(const QString& callID, const Json& output)
{
    send({{"type", "conversation.item.create"},
        {"item",
            {{"type", "function_call_output"}, {"call_id", toJson(callID)},
                {"output", jsonText(output).toStdString()}}}});
    tellMetric(m_latency.metric("tool_output_sent", m_clock.now()));
}

void OpenAIRealtimeClient::createResponse(const QString& eventID)
{
    m_latency.markTurnCompletedIfNeeded();
    send({{"type", "response.create"}, {"event_id", toJson(eventID)}});
}

void OpenAIRealtimeClient::cancelResponse()
{
    send({{"type", "response.cancel"}, {"event_id", lateEventID}});
}

void OpenAIRealtimeClient::handleServerMessage(const Json& event)
{
    const QString type = textValue(event, {"type"}).value_or(QString());
    if (type == "session.updated") {
        confirmSetup();
    } else if (type == "error") {
        const Json* error = objectValue(event, {"error"});
        handleError(error ? *error : Json::object());
    } else if (type == "response.created") {
        m_responses.handleCreated();
        tellMetric(m_latency.responseCreated());
        if (!m_responses.isCutOff()) tell().onModelProgress(GeminiLiveModelProgressKind::ModelTurn);
    } else if (type == "response.output_audio.delta" || type == "response.audio.delta") {
        if (!m_responses.isCutOff()) handleOutputAudioDelta(event);
    } else if (type == "response.output_audio_transcript.delta"
        || type == "response.audio_transcript.delta") {
        if (!m_responses.isCutOff()) handleOutputTranscriptDelta(event);
    } else if (type == "conversation.item.input_audio_transcription.completed"
        || type == "conversation.item.input_audio_transcription.failed") {
        tell().onUtteranceTranscript(
            itemID(event), textValue(event, {"transcript"}).value_or(QString()));
    } else if (type == "input_audio_buffer.speech_started") {
        handleSpeechStarted();
    } else if (type == "input_audio_buffer.speech_stopped") {
        m_latency.beginTurn();
        m_responses.expectOwnResponse();
        tell().onUtteranceEnded(itemID(event));
    } else if (type == "input_audio_buffer.committed") {
        tell().onUtteranceEnded(itemID(event));
    } else if (type == "response.output_item.done") {
        if (const Json* item = objectValue(event, {"item"})) handleFunctionCall(*item);
    } else if (type == "response.done") {
        const Json* response = objectValue(event, {"response"});
        handleResponseDone(response ? *response : Json::object());
    } else if (type == "rate_limits.updated") {
        for (const Json& limit : objectList(event, "rate_limits")) handleRateLimit(limit);
    }
}

// The whole talk counts for each answer, so a new account would soon get none any more.
void OpenAIRealtimeClient::handleRateLimit(const Json& limit)
{
    const Json* perMinute = firstPresent(limit, {"limit"});
    if (!perMinute || textValue(limit, {"name"}) != "tokens") return;
    const qint64 share = lenientInteger(*perMinute).value_or(0) / 5;
    if (share <= 0 || share >= longestReadableTalk || share == m_longestTalk) return;
    m_longestTalk = share;
    send({{"type", "session.update"}, {"event_id", lateEventID},
        {"session", {{"type", "realtime"}, {"truncation", realtimeTruncation(share)}}}});
    deleteOldPictures();
}

void OpenAIRealtimeClient::handleError(const Json& error)
{
    const QString eventID = textValue(error, {"event_id"}).value_or(QString());
    if (eventID == lateEventID) return;
    // Two requests crossed, or the service had begun by itself.
    if (textValue(error, {"code"}) == "conversation_already_has_active_response")
        return m_responses.handleRefusal(eventID);
    if (textValue(error, {"code"}) == "model_not_found" && !isSetupConfirmed() && takeNextModel())
        return openAgain();
    m_responses.reset();
    const QString message =
        textValue(error, {"message"}).value_or(localized("OpenAI Realtime returned an error."));
    qInfo("⚠️ OpenAI Realtime failed: %s",
        qPrintable(loggedFailureText(QuillfernLiveClientError(message))));
    fail(message);
}

void OpenAIRealtimeClient::handleSpeechStarted()
{
    m_responses.setUserSpeaking(true);
    if (!m_latestFrame.isEmpty())
        sendUserItem("[quillfern screen snapshot] Latest visible screen context for the current "
                     "user turn. Reason: hands-free speech started. Do not answer this item by "
                     "itself.",
            true);
    tell().onInterrupted();
    tell().onUtteranceStarted();
}

void OpenAIRealtimeClient::handleOutputTranscriptDelta(const Json& event)
{
    const QString piece = textValue(event, {"delta"}).value_or(QString());
    if (piece.isEmpty()) return;
    // An answer may have several items, and none of them begins with a space.
    const QString previous = std::exchange(m_transcribedItemID, itemID(event));
    const bool isNextItem = !previous.isEmpty() && previous != m_transcribedItemID;
    tell().onOutputTranscript(isNextItem ? ' ' + piece : piece);
}

void OpenAIRealtimeClient::handleOutputAudioDelta(const Json& event)
{
    const auto audio = decodedData(event, "delta");
    if (!audio) return;
    noteSpeech(event, *audio);
    tell().onModelProgress(GeminiLiveModelProgressKind::ModelTurn);
    tellMetric(m_latency.firstAudioDelta());
    tell().onAudioData(*audio);
}

void OpenAIRealtimeClient::noteSpeech(const Json& event, const QByteArray& audio)
{
    const QString id = itemID(event);
    if (id.isEmpty() || id == m_stoppedItemID) return;
    if (m_spokenItems.empty() || m_spokenItems.back().id != id) m_spokenItems.push_back({id});
    m_spokenItems.back().bytes += audio.size();
}

void OpenAIRealtimeClient::handleResponseDone(const Json& response)
{
    for (SpokenItem& item : m_spokenItems) item.isComplete = true;
    if (const auto truncation = std::exchange(m_truncation, std::nullopt)) send(*truncation);
    const auto status = textValue(response, {"status"});
    const bool hasFailed = status == "failed" || status == "incomplete";
    const Json& output = objectList(response, "output");
    if (!hasFailed)
        for (const Json& item : output) handleFunctionCall(item);
    // After its tools have answered, the model goes on in another response. A search asks for that
    // when it has ended. An answer that was given beside what it shows would come a second time.
    const bool isAnswered =
        !std::exchange(m_expectsToolAnswer, false) && std::ranges::any_of(output, isFinalAnswer);
    const bool goesOn = std::exchange(m_hasCalledTools, false) && !isAnswered;
    if (goesOn && std::ranges::none_of(m_webSearches, &TaskSlot::isRunning)) m_responses.request();
    m_responses.handleDone();
    if (hasFailed)
        handleFailedResponse(response);
    else if (goesOn)
        tell().onModelWorkGoesOn();
    else
        tell().onModelTurnComplete();
}

void OpenAIRealtimeClient::handleFailedResponse(const Json& response)
{
    const Json* details = objectValue(response, {"status_details"});
    const Json* error = details ? objectValue(*details, {"error"}) : nullptr;
    std::optional<QString> reason;
    if (error) reason = nonEmptyText(*error, {"message"});
    if (error && !reason) reason = nonEmptyText(*error, {"code"});
    tell().onModelTurnComplete();
    tell().onAnswerFailed(reason.value_or(localized("OpenAI Realtime returned an error.")));
}

void OpenAIRealtimeClient::handleFunctionCall(const Json& item)
{
    const QString callID = textValue(item, {"call_id"}).value_or(QString());
    const auto name = textValue(item, {"name"});
    if (!isFunctionCall(item) || callID.isEmpty() || !name) return;
    if (!m_handledCallIDs.insert(callID).second) return; // told twice: alone and in a list
    tellMetric(m_latency.firstToolCall(*name));
    Json arguments = toolArguments(item, {"arguments", "args"});
    if (arguments.is_null()) arguments = Json::object();
    const auto tool = valueNamed<LiveTool>(*name);
    // Behind the last one of a session nobody would hear an answer.
    m_hasCalledTools |= !m_isEnding || tool != LiveTool::PresentContextSupplement;
    if (tool == LiveTool::SearchWeb) {
        m_expectsToolAnswer = true;
        return searchWeb(callID, arguments);
    }
    const Json output = answerToolCall(tool, arguments, tell(), m_clock.now());
    m_expectsToolAnswer |= !hasOnlyShown(tool, output) && !tell().isOutputIgnored();
    sendFunctionCallOutput(callID, output);
}

void OpenAIRealtimeClient::searchWeb(const QString& callID, const Json& arguments)
{
    tell().onModelProgress(GeminiLiveModelProgressKind::SearchGrounding);
    m_webSearches.remove_if([](const TaskSlot& search) { return !search.isRunning(); });
    m_webSearches.emplace_back().start([this, callID, arguments](std::stop_token stop) -> Task<> {
        const Json output = co_await performWebSearch(arguments, stop);
        sendFunctionCallOutput(callID, output);
        m_responses.request();
    });
}

Task<Json> OpenAIRealtimeClient::performWebSearch(Json arguments, std::stop_token stop)
{
    if (!m_webSearchClient)
        co_return toolErrorResponse("Web search is not configured for this Quillfern session.");
    const auto request = OpenAIRealtimeWebSearchRequest::fromArguments(arguments);
    if (!request) co_return toolErrorResponse("Web search query is required.");
    const QDateTime start = m_clock.now();
    try {
        const auto answer = co_await m_webSearchClient->search(
            *request, m_setup.liveSessionID, m_setup.modelName, stop);
        tellMetric(m_latency.metric("web_search_completed", start, answer.searchType));
        co_return {{"result", "ok"}, {"query", toJson(answer.query)},
            {"search_type", toJson(answer.searchType)}, {"sources", toJson(answer.results)}};
    } catch (const std::exception& error) {
        tellMetric(m_latency.metric("web_search_failed", start));
        co_return toolErrorResponse(failureText(error));
    }
}

void OpenAIRealtimeClient::tellMetric(const std::optional<QuillfernLiveLatencyMetric>& metric)
{
    if (metric) tell().onLatencyMetric(*metric);
}
