#include "GeminiLiveClient.h"

#include "GeminiLiveSetup.h"
#include "GeminiLiveUsage.h"
#include "LiveToolResponses.h"
#include "base/Localized.h"
#include "base/Text.h"

namespace {

constexpr int loggedPayloads = 8;
constexpr qint64 unsentLimit = 50'000; // bytes, a good second of speech
constexpr qsizetype instructionBudget = 16000; // characters

Json inlineData(const QByteArray& data, const char* mimeType)
{
    return {{"data", data.toBase64().toStdString()}, {"mimeType", mimeType}};
}

void logSystemInstructionSize(
    const Json& setup, std::optional<GeminiLiveSessionWorkflowID> workflowID)
{
    const auto text = fromJson<QString>(setup["setup"]["systemInstruction"]["parts"][0]["text"]);
    const qsizetype size = characterCount(text);
    const QString workflow = workflowID ? nameOf(*workflowID) : "none";
    if (size > instructionBudget)
        qInfo("⚠️ Gemini Live setup system instruction is %lld characters (workflow: %s); soft "
              "budget is %lld.",
            qlonglong(size), qPrintable(workflow), qlonglong(instructionBudget));
    else
        qInfo("ℹ️ Gemini Live setup system instruction is %lld characters (workflow: %s).",
            qlonglong(size), qPrintable(workflow));
}

bool showsGrounding(const Json& object)
{
    return firstPresent(object, {"groundingMetadata", "grounding_metadata"});
}

// Tells the model how the work stands that it has handed on.
bool isStatus(const QString& text)
{
    return text.startsWith("[quillfern delegated ")
        && text.section('\n', 0, 0).endsWith(" status]");
}

bool isCodeExecution(const Json& part)
{
    return firstPresent(part,
        {"executableCode", "codeExecutionResult", "executable_code", "code_execution_result"});
}

std::optional<QByteArray> audioOf(const Json& part)
{
    const Json* data = objectValue(part, {"inlineData"});
    if (!data) return std::nullopt;
    const QString type = textValue(*data, {"mimeType"}).value_or(QString());
    if (!type.isEmpty() && !type.startsWith("audio/pcm")) return std::nullopt;
    return RealtimeClient::decodedData(*data, "data");
}

// When the model may speak of a tool's answer. Null for as it likes.
Json schedulingOf(std::optional<LiveTool> tool, const Json& response)
{
    if (!tool) return nullptr;
    if (kindOf(*tool) != LiveToolKind::Delegates) return "SILENT";
    const auto status = textValue(response, {"status"});
    const bool isUnderWay = textValue(response, {"result"}) == "ok"
        && (status == "analysis_started" || status == "thinking_started");
    return isUnderWay ? Json("INTERRUPT") : Json();
}

bool requestsPlanDrafting(const Json& call)
{
    const QString name = nameOf(LiveTool::DraftOrUpdatePlan);
    return textValue(call, {"name"}) == name
        && GeminiLiveDeepThinkingRequest::fromArguments(
            toolArguments(call, {"args", "arguments"}), GeminiLiveDeepThinkingIntent::Plan, name);
}

}

Task<WebSocket::Request> GeminiLiveClient::authorize(QString resumptionHandle, std::stop_token stop)
{
    const bool isResuming = !resumptionHandle.isEmpty();
    m_resumedPayloadCount = isResuming ? std::optional(0) : std::nullopt;
    const QString token =
        co_await m_tokenProvider.credential(m_setup.liveSessionID, isResuming, stop);
    co_return {.url = m_tokenProvider.host().socketAt(
                   "/ws/google.ai.generativelanguage.v1alpha.GenerativeService."
                   "BidiGenerateContentConstrained",
                   "access_token", token)};
}

Json GeminiLiveClient::setupPayload() const { return geminiLiveSetup(m_setup, {}, m_settings); }

Json GeminiLiveClient::setupMessage(const QString& resumptionHandle)
{
    const Json setup = geminiLiveSetup(m_setup, resumptionHandle, m_settings);
    logSystemInstructionSize(setup, m_setup.workflowID);
    const bool isResuming = !resumptionHandle.isEmpty();
    qInfo("ℹ️ Gemini Live setup payload mode=%s session_resumption_handle=%s.",
        isResuming ? "resume" : "fresh", isResuming ? "present" : "absent");
    return setup;
}

QString GeminiLiveClient::socketCloseMessage(const WebSocket::End& end)
{
    const QString message =
        ::socketCloseMessage(end, localizable("Gemini Live socket closed (code: %d%@): %@.%@"),
            localizable(
                " Check whether Gemini Live model %@ supports this setup and tool configuration."),
            m_setup.modelName);
    const QString reason = end.closeReason.trimmed();
    qInfo("⚠️ Gemini Live socket closed (code: %d, reason: %s): %s", end.closeCode,
        reason.isEmpty() ? "none" : qPrintable(reason), qPrintable(end.errorText));
    if (m_resumedPayloadCount)
        qInfo("⚠️ Gemini Live resumed connection closed after %d outbound client payload(s). "
              "error=%s",
            *m_resumedPayloadCount, qPrintable(message));
    return message;
}

bool GeminiLiveClient::changeSetupAfter(const WebSocket::End& end)
{
    if (!m_access.learnFrom(end, m_setup)) return false;
    m_access.adapt(m_setup);
    return true;
}

void GeminiLiveClient::sendAudio(const QByteArray& pcm16)
{
    const bool isFirst = m_activity == Activity::Silent;
    if (isFirst) sendRealtimeInput("activityStart", Json::object());
    sendRealtimeInput("audio", inlineData(pcm16, "audio/pcm;rate=16000"));
    if (!isFirst) return;
    m_activity = Activity::Open;
    sendWaitingTexts();
}

void GeminiLiveClient::setTalkKeyHeld(bool isHeld)
{
    if (!managesActivity()) return;
    m_isTalkKeyHeld = isHeld;
    sendWaitingTexts();
}

void GeminiLiveClient::sendActivityStart()
{
    if (managesActivity()) m_activity = Activity::Silent;
}

void GeminiLiveClient::sendActivityEnd()
{
    if (!managesActivity()) return;
    if (std::exchange(m_activity, Activity::None) == Activity::Open)
        sendRealtimeInput("activityEnd", Json::object());
    sendWaitingTexts();
}

void GeminiLiveClient::sendAudioStreamEnd()
{
    if (!managesActivity()) sendRealtimeInput("audioStreamEnd", true);
}

bool GeminiLiveClient::isReadyForVideoFrame() const { return unsentBytes() <= unsentLimit; }

void GeminiLiveClient::sendVideoFrame(const QByteArray& jpeg)
{
    sendRealtimeInput("video", inlineData(jpeg, "image/jpeg"));
    if (isSetupConfirmed()) tell().onVideoFrameSent();
}

void GeminiLiveClient::sendText(const QString& text)
{
    const QString input = text.trimmed();
    if (input.isEmpty()) return;
    if (isScreenContext(input))
        m_screenContext = input;
    else
        m_waitingTexts += input;
    sendWaitingTexts();
}

void GeminiLiveClient::sendWaitingTexts()
{
    if (m_activity == Activity::Silent || (m_activity == Activity::None && !isTextDue())) return;
    QStringList texts{std::exchange(m_screenContext, {})};
    texts += std::exchange(m_waitingTexts, {});
    texts.removeAll(QString());
    if (!texts.isEmpty()) sendRealtimeInput("text", toJson(texts.join("\n\n")));
}

// Outside of speech each text is answered by itself. So those that wait go as one, and a status
// isn't worth an answer behind the running one if another follows.
bool GeminiLiveClient::isTextDue() const
{
    const bool canWait =
        managesActivity() && m_isModelTurn && std::ranges::all_of(m_waitingTexts, isStatus);
    return !m_waitingTexts.isEmpty() && !m_isTalkKeyHeld && !canWait;
}

void GeminiLiveClient::sendRealtimeInput(const char* kind, Json value)
{
    Json payload;
    payload["realtimeInput"][kind] = std::move(value);
    sendClientPayload(QByteArray("realtimeInput(") + kind + ")", payload);
}

void GeminiLiveClient::sendClientPayload(const QByteArray& kind, const Json& payload)
{
    if (!isSetupConfirmed()) return;
    if (m_resumedPayloadCount && *m_resumedPayloadCount < loggedPayloads)
        qInfo("ℹ️ Gemini Live resumed connection outbound payload #%d kind=%s.",
            ++*m_resumedPayloadCount, kind.constData());
    send(payload);
}

void GeminiLiveClient::handleServerMessage(const Json& message)
{
    if (message.contains("setupComplete")) {
        confirmSetup();
        return;
    }
    if (const Json* error = objectValue(message, {"error"})) {
        fail(textValue(*error, {"message"}).value_or(localized("Gemini Live returned an error.")));
        return;
    }
    if (const Json* goAway = objectValue(message, {"goAway", "go_away"}))
        tell().onGoAway(durationSeconds(*goAway, {"timeLeft", "time_left"}));
    if (const auto usage = usageSnapshot(message)) tell().onUsageSnapshot(*usage);
    if (const Json* update =
            objectValue(message, {"sessionResumptionUpdate", "session_resumption_update"});
        update && lenientBoolean(*update, "resumable") == true)
        if (const auto handle = nonEmptyText(*update, {"newHandle", "new_handle"}))
            tell().onSessionResumptionHandle(*handle);
    if (const Json* toolCall = objectValue(message, {"toolCall"})) {
        beginModelTurn();
        tell().onModelProgress(GeminiLiveModelProgressKind::ModelTurn);
        handleToolCall(*toolCall);
    }
    if (const Json* content = objectValue(message, {"serverContent"}))
        handleServerContent(*content);
}

void GeminiLiveClient::beginModelTurn()
{
    if (!std::exchange(m_isModelTurn, true)) m_access.noteAnswer(m_setup);
}

void GeminiLiveClient::handleServerContent(const Json& content)
{
    if (isTrue(content, "interrupted")) {
        m_isModelTurn = true; // its end follows
        tell().onInterrupted();
    }
    if (const Json* transcript = objectValue(content, {"inputTranscription"}))
        if (auto text = textValue(*transcript, {"text"}))
            tell().onInputTranscript(text->remove("<noise>")); // its word for what is no speech
    if (const Json* transcript = objectValue(content, {"outputTranscription"}))
        if (const auto text = textValue(*transcript, {"text"})) tell().onOutputTranscript(*text);

    const Json noTurn;
    const Json* found = objectValue(content, {"modelTurn"});
    const Json& turn = found ? *found : noTurn;
    const Json& parts = objectList(turn, "parts");
    if (!parts.empty()) beginModelTurn();
    const bool isSearching = showsGrounding(content) || showsGrounding(turn)
        || std::ranges::any_of(parts, isCodeExecution);
    if (isSearching)
        tell().onModelProgress(GeminiLiveModelProgressKind::SearchGrounding);
    else if (!parts.empty())
        tell().onModelProgress(GeminiLiveModelProgressKind::ModelTurn);
    for (const Json& part : parts)
        if (const auto audio = audioOf(part)) tell().onAudioData(*audio);

    if (isTrue(content, "turnComplete"))
        handleTurnComplete(content);
    else if (endsModelTurn(content))
        tell().onModelTurnComplete();
}

// Comes when the voice has been played, which is later than the end of its generation.
void GeminiLiveClient::handleTurnComplete(const Json& content)
{
    const bool isEmpty = !std::exchange(m_isModelTurn, false);
    if (textValue(content, {"interactionStatus"}) == "IN_PROGRESS") {
        tell().onModelWorkGoesOn();
    } else {
        tell().onModelTurnComplete();
        if (isEmpty) tell().onModelTurnEmpty();
    }
    sendWaitingTexts();
}

void GeminiLiveClient::handleToolCall(const Json& toolCall)
{
    const GeminiLiveModel& model = GeminiLiveModel::named(m_setup.modelName);
    const Json& calls = objectList(toolCall, "functionCalls");
    const bool isPlanDrafted = std::ranges::any_of(calls, requestsPlanDrafting);
    Json responses = Json::array();
    for (const Json& call : calls) {
        const QString name = textValue(call, {"name"}).value_or(QString());
        const auto tool = valueNamed<LiveTool>(name);
        const Json arguments = toolArguments(call, {"args", "arguments"});
        Json response;
        if (tool && !tell().isOutputIgnored()
            && m_recentToolCalls.isRepeated(*tool, arguments, m_clock.now()))
            response = {{"result", "duplicate_ignored"}};
        else if (tool == LiveTool::ThinkInDetail && isPlanDrafted)
            response = toolErrorResponse("superseded_by_plan_drafting",
                "Detailed thinking was not started because this tool-call batch also requested "
                "plan drafting. Use the draft_or_update_plan result and do not start a separate "
                "detailed-thinking request.");
        else
            response = answerToolCall(tool, arguments, tell(), m_clock.now());
        if (!response.value("is_shown", true))
            m_recentToolCalls = {}; // the next call is no repetition

        Json entry{{"name", toJson(name)}, {"response", response}};
        if (const auto id = textValue(call, {"id"}); id && !id->isEmpty())
            entry["id"] = toJson(*id);
        if (const Json scheduling = schedulingOf(tool, response);
            scheduling.is_string() && model.tools == GeminiLiveModel::Tools::TalksOn)
            entry["scheduling"] = scheduling;
        responses.push_back(entry);
    }
    if (!responses.empty())
        sendClientPayload("toolResponse", {{"toolResponse", {{"functionResponses", responses}}}});
}
