#include "ChallengeCurriculumLibrary.h"

#include "base/JsonText.h"

#include <QFile>

namespace ChallengeCurriculumLibrary {

const QStringList& templateSlugs()
{
    static const QStringList slugs{
        "vibe-code-launch-saas", "hands-on-ai-for-leaders", "ai-prototyping-for-designers"};
    return slugs;
}

std::optional<ChallengeRecord> record(const QString& slug, const QDateTime& now)
{
    static const auto templates = [] {
        std::map<QString, ChallengeRecord> read;
        for (const QString& slug : templateSlugs()) {
            QFile file(":/challenges/templates/" + slug + ".json");
            file.open(QIODevice::ReadOnly);
            read[slug] = fromJson<ChallengeRecord>(parseJson(file.readAll()));
        }
        return read;
    }();
    const auto found = templates.find(slug);
    if (found == templates.end()) return std::nullopt;
    const auto& [id, challenge] = *found;
    return ChallengeRecord::starting(
        id, challenge.title, challenge.totalDays, challenge.milestones, now);
}

}
