#include "CompanionTexts.h"

#include "challenges/ChallengeRecordStore.h"
#include "memory/OlderMemoryFiles.h"
#include "platform/Links.h"

std::optional<QString> joinedContextText(
    const std::optional<QString>& first, const std::optional<QString>& second)
{
    QStringList paragraphs;
    for (const auto& text : {first, second})
        if (text && !text->trimmed().isEmpty()) paragraphs += text->trimmed();
    if (paragraphs.isEmpty()) return std::nullopt;
    return paragraphs.join("\n\n");
}

QStringList shortcutKeyCapLabels(const QString& shortcut)
{
    QStringList labels = shortcut.split(" + ");
    for (QString& label : labels) label = label.trimmed();
    labels.removeAll(QString());
    return labels;
}

QUrl websitePage(QUrl websiteBaseURL, const QString& name)
{
    websiteBaseURL.setPath("/" + name);
    websiteBaseURL.setQuery(QString());
    return websiteBaseURL;
}

void openProjectsWebPage()
{
    openInBrowser(
        websitePage(websiteBaseURL(QProcessEnvironment::systemEnvironment()), "projects"));
}

std::map<QString, double> liveRunUsageMetrics(const Json& eventProperties)
{
    std::map<QString, double> metrics;
    for (const char* key :
        {"duration_seconds", "reconnect_count", "audio_chunk_count", "screen_frame_count",
            "received_audio_chunk_count", "suppressed_echo_audio_chunk_count"})
        if (const auto value = eventProperties.find(key);
            value != eventProperties.end() && value->is_number())
            metrics[key] = value->get<double>();
    return metrics;
}

void deleteLegacyLocalStorageFiles()
{
    const QString folder = Configuration().dataFolder();
    removeOlderMemoryFiles(QDir(folder));
    ChallengeRecordStore::removeLegacyChallengeFiles(folder);
}
