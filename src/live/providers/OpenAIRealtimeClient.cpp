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

// Marks what may come too late, when the answer that it concerns is already over.
constexpr auto lateEventID = "stop-answer";
constexpr int bytesPerMillisecond = 24 * 2;

bool isFunctionCall(const Json& item) { return textValue(item, {"type"}) == "function_call"; }

}

void OpenAIRealtimeClient::disconnect()
{
    RealtimeClient::disconnect();
    m_webSearches.clear();
    m_latency.reset();
    m_hasPendingInputAudio = m_isResponseActive = m_isResponseWanted = false;
    m_spokenItems.clear();
    m_truncation = std::nullopt;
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
    return ::socketCloseMessage(end,
        localizable("OpenAI Realtime socket closed (code: %d%@): %@.%@"),
        localizable(
            " Check whether OpenAI Realtime model %@ supports this setup and tool configuration."),
        m_setup.modelName);
}

void OpenAIRealtimeClient::sendAudio(const QByteArray& pcm16)
{
    if (pcm16.isEmpty()) return;
    m_hasPendingInputAudio = true;
    send({{"type", "input_audio_buffer.append"}, {"audio", pcm16.toBase64().toStdString()}});
}

void OpenAIRealtimeClient::sendActivityStart()
{
    if (m_setup.activityDetectionMode != GeminiLiveActivityDetectionMode::ClientManaged) return;
    m_hasPendingInputAudio = m_isResponseWanted = false;
    if (m_isResponseActive) send({{"type", "response.cancel"}, {"event_id", lateEventID}});
    send({{"type", "input_audio_buffer.clear"}});
}

void OpenAIRealtimeClient::sendActivityEnd()
{
    if (m_setup.activityDetectionMode != GeminiLiveActivityDetectionMode::ClientManaged) return;
    if (!std::exchange(m_hasPendingInputAudio, false)) return;
    m_latency.beginTurn();
    send({{"type", "input_audio_buffer.commit"}});
    requestResponse();
}

void OpenAIRealtimeClient::sendAudioStreamEnd()
{
    if (m_setup.activityDetectionMode == GeminiLiveActivityDetectionMode::ServerAutomatic)
        m_hasPendingInputAudio = false;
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
    m_latency.beginTurn();
    requestResponse();
}

void OpenAIRealtimeClient::sendUserItem(const QString& text, bool withScreen)
{
    Json content = Json::array({{{"type", "input_text"}, {"text", toJson(text)}}});
    if (withScreen && !m_latestFrame.isEmpty())
        content.push_back({{"type", "input_image"},
            {"image_url", "data:image/jpeg;base64," + m_latestFrame.toBase64().toStdString()}});
    send({{"type", "conversation.item.create"},
        {"item", {{"type", "message"}, {"role", "user"}, {"content", content}}}});
}

void OpenAIRealtimeClient::sendFunctionCallOutput(const QString& callID, const Json& output)
{
    send({{"type", "conversation.item.create"},
        {"item",
            {{"type", "function_call_output"}, {"call_id", toJson(callID)},
                {"output", jsonText(output).toStdString()}}}});
    tellMetric(m_latency.metric("tool_output_sent", m_clock.now()));
}

void OpenAIRealtimeClient::requestResponse()
{
    m_isResponseWanted = m_isResponseActive;
    if (m_isResponseActive) return;
    m_latency.markTurnCompletedIfNeeded();
    send({{"type", "response.create"}});
}

void OpenAIRealtimeClient::handleServerMessage(const Json& event)
{
    const QString type = textValue(event, {"type"}).value_or(QString());
    if (type == "session.updated") {
        confirmSetup();
    } else if (type == "error") {
        const Json* error = objectValue(event, {"error"});
        if (error && textValue(*error, {"event_id"}) == lateEventID) return;
        // Two requests crossed, or the service had begun by itself. Ours is made up for afterwards.
        if (error && textValue(*error, {"code"}) == "conversation_already_has_active_response") {
            m_isResponseActive = m_isResponseWanted = true;
            return;
        }
        m_isResponseActive = false;
        fail((error ? textValue(*error, {"message"}) : std::nullopt)
                .value_or(localized("OpenAI Realtime returned an error.")));
    } else if (type == "response.created") {
        m_isResponseActive = true;
        tellMetric(m_latency.responseCreated());
        tell().onModelProgress(GeminiLiveModelProgressKind::ModelTurn);
    } else if (type == "response.output_audio.delta" || type == "response.audio.delta") {
        handleOutputAudioDelta(event);
    } else if (type == "response.output_audio_transcript.delta"
        || type == "response.audio_transcript.delta") {
        if (const auto piece = textValue(event, {"delta"}); piece && !piece->isEmpty())
            tell().onOutputTranscript(*piece);
    } else if (type == "conversation.item.input_audio_transcription.completed") {
        if (const auto text = textValue(event, {"transcript"}); text && !text->trimmed().isEmpty())
            tell().onInputTranscript(*text);
    } else if (type == "input_audio_buffer.speech_started") {
        if (!m_latestFrame.isEmpty())
            sendUserItem("[quillfern screen snapshot] Latest visible screen context for the "
                         "current user turn. Reason: hands-free speech started. Do not answer this "
                         "item by itself.",
                true);
        tell().onInterrupted();
    } else if (type == "input_audio_buffer.speech_stopped") {
        m_latency.beginTurn();
    } else if (type == "response.output_item.done") {
        if (const Json* item = objectValue(event, {"item"}))
            handleFunctionCalls(Json::array({*item}));
    } else if (type == "response.done") {
        handleResponseDone(event);
    }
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
    const QString id = textValue(event, {"item_id"}).value_or(QString());
    if (id.isEmpty() || id == m_stoppedItemID) return;
    if (m_spokenItems.empty() || m_spokenItems.back().id != id) m_spokenItems.push_back({id});
    m_spokenItems.back().bytes += audio.size();
}

void OpenAIRealtimeClient::handleResponseDone(const Json& event)
{
    m_isResponseActive = false;
    for (SpokenItem& item : m_spokenItems) item.isComplete = true;
    if (const auto truncation = std::exchange(m_truncation, std::nullopt)) send(*truncation);
    Json items = Json::array();
    if (const Json* response = objectValue(event, {"response"})) {
        if (textValue(*response, {"status"}) == "failed") return handleFailedResponse(*response);
        items = objectList(*response, "output");
    }
    handleFunctionCalls(items);
    if (m_isResponseWanted) requestResponse();
    // After its tools have answered, the model goes on in another response.
    if (std::ranges::none_of(items, isFunctionCall)) tell().onModelTurnComplete();
}

void OpenAIRealtimeClient::handleFailedResponse(const Json& response)
{
    const Json* details = objectValue(response, {"status_details"});
    const Json* error = details ? objectValue(*details, {"error"}) : nullptr;
    std::optional<QString> reason;
    if (error) reason = nonEmptyText(*error, {"message"});
    if (error && !reason) reason = nonEmptyText(*error, {"code"});
    if (m_isResponseWanted) requestResponse();
    tell().onModelTurnComplete();
    tell().onAnswerFailed(reason.value_or(localized("OpenAI Realtime returned an error.")));
}

void OpenAIRealtimeClient::handleFunctionCalls(const Json& items)
{
    bool wantsResponse = false;
    bool isSearching = false;
    for (const Json& item : items) {
        const QString callID = textValue(item, {"call_id"}).value_or(QString());
        const auto name = textValue(item, {"name"});
        const auto tool = valueNamed<LiveTool>(name.value_or(QString()));
        if (!isFunctionCall(item) || callID.isEmpty() || !name) continue;
        if (!m_handledCallIDs.insert(callID).second) continue; // told twice: alone and in a list
        wantsResponse = true;
        tellMetric(m_latency.firstToolCall(*name));
        Json arguments = toolArguments(item, {"arguments", "args"});
        if (arguments.is_null()) arguments = Json::object();
        if (tool == LiveTool::SearchWeb) {
            isSearching = true;
            searchWeb(callID, arguments);
        } else {
            sendFunctionCallOutput(callID, answerToolCall(tool, arguments, tell(), m_clock.now()));
        }
    }
    if (wantsResponse && !isSearching) requestResponse(); // else when the search has ended
}

void OpenAIRealtimeClient::searchWeb(const QString& callID, const Json& arguments)
{
    tell().onModelProgress(GeminiLiveModelProgressKind::SearchGrounding);
    m_webSearches.remove_if([](const TaskSlot& search) { return !search.isRunning(); });
    m_webSearches.emplace_back().start([this, callID, arguments](std::stop_token stop) -> Task<> {
        const Json output = co_await performWebSearch(arguments, stop);
        sendFunctionCallOutput(callID, output);
        requestResponse();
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
