#include "LiveContextDebugSnapshot.h"

#include "live/values/LenientValues.h"

namespace {

const QString blankLine = "\n\n";

QString debugTranscriptText(const LiveSessionState& state)
{
    QStringList lines;
    for (const auto& entry : state.conversationTranscriptEntries())
        lines << displayName(entry.speaker) + ": " + entry.text;
    return lines.isEmpty() ? "No conversation transcript yet for the current session."
                           : lines.join(blankLine);
}

// Sorted keys make two reports easy to compare.
QString sortedText(const Json& payload)
{
    return QString::fromStdString(
        nlohmann::json(payload).dump(2, ' ', false, nlohmann::json::error_handler_t::replace));
}

}

LiveContextDebugSnapshot liveContextDebugSnapshot(
    const LiveSessionManager& session, const LiveSessionManager::MakeClient& makeClient)
{
    const LiveSessionState& state = session.state();
    const QuillfernLiveClientSetup setup = session.setupText().forNextSession();
    const QuillfernLiveProvider provider = state.liveProvider();
    const Json payload = makeClient(provider, setup)->setupPayload();
    const bool isHandsFree = state.listeningMode() == GeminiLiveListeningMode::HandsFree;
    return {.summaryFields = {{"Provider", modelTitleText(provider)},
                {"Model", resolvedModelName(provider)}, {"Status", nameOf(state.status().kind)},
                {"Listening mode", isHandsFree ? "hands-free" : "push-to-talk"},
                {"Activity detection", isHandsFree ? "server-automatic" : "client-managed"},
                {"Response language", titleText(session.settings().resolvedResponseLanguage())},
                {"Session context load state", session.settings().instructionsStatusText()}},
        .systemInstructionText =
            LiveContextDebugSnapshot::systemInstructionTextFrom(payload).value_or(
                "No system instruction is available for the current provider."),
        .setupContextText = setup.sessionContextText.isEmpty()
            ? "No setup context would be loaded for a new Live session."
            : setup.sessionContextText,
        .toolsText = LiveContextDebugSnapshot::toolsTextFrom(payload),
        .transcriptText = debugTranscriptText(state),
        .setupPayloadText = sortedText(payload)};
}

QString LiveContextDebugSnapshot::text() const
{
    QStringList fields;
    for (const Field& field : summaryFields) fields << field.label + ": " + field.value;
    return "Live setup debug\n" + fields.join('\n') + "\n\nSetup context source:\n"
        + setupContextText + "\n\nSetup payload sent on a new connection:\n" + setupPayloadText;
}

std::optional<QString> LiveContextDebugSnapshot::systemInstructionTextFrom(const Json& payload)
{
    QStringList texts;
    const Json::json_pointer parts("/setup/systemInstruction/parts");
    if (payload.contains(parts))
        for (const Json& part : payload[parts])
            if (const auto text = textValue(part, {"text"}); text && !text->isEmpty())
                texts << *text;
    if (texts.isEmpty() && payload.contains("session"))
        if (const auto text = textValue(payload["session"], {"instructions"});
            text && !text->isEmpty())
            texts << *text;
    return texts.isEmpty() ? std::nullopt : std::optional(texts.join('\n'));
}

QString LiveContextDebugSnapshot::toolsTextFrom(const Json& payload)
{
    QStringList tools;
    const auto add = [&tools](const QString& name, const QString& description) {
        const QString details = description.trimmed();
        tools << (details.isEmpty() ? name : name + "\n  " + details);
    };
    const Json none = Json::array();
    const auto listAt = [&](const char* path) {
        const Json::json_pointer place(path);
        return payload.contains(place) ? payload[place] : none;
    };
    for (const Json& tool : listAt("/setup/tools")) {
        for (const Json& declaration : tool.value("functionDeclarations", none))
            add(textValue(declaration, {"name"}).value_or("(unnamed function)"),
                textValue(declaration, {"description"}).value_or(""));
        if (tool.contains("googleSearch")) add("googleSearch", "Built-in Google Search grounding.");
    }
    for (const Json& tool : listAt("/session/tools"))
        add(textValue(tool, {"name"}).value_or("(unnamed tool)"),
            textValue(tool, {"description"}).value_or(""));

    if (tools.isEmpty()) return "No tools are declared for the current provider.";
    const QString heading =
        tools.size() == 1 ? "1 tool available" : QString::number(tools.size()) + " tools available";
    return heading + blankLine + tools.join(blankLine);
}
