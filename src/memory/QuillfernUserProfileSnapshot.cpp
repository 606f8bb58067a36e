#include "QuillfernUserProfileSnapshot.h"

#include "base/Text.h"

#include <QRegularExpression>

namespace {

// Lower-case letters, digits, ".", "_" and single hyphens; anything else becomes a hyphen.
QString normalizedFactID(const QString& id)
{
    static const QRegularExpression separators("[^a-z0-9._]+");
    static const QRegularExpression ends("^[-._]+|[-._]+$");
    return firstCharacters(id.trimmed().toLower().replace(separators, "-").remove(ends), 80);
}

double clampedConfidence(double confidence)
{
    return std::isnan(confidence) ? 0 : std::clamp(confidence, 0.0, 1.0);
}

bool isForgotten(const UserProfileFact& fact) { return clampedConfidence(fact.confidence) == 0; }

// Surer and newer facts of a kind first. The id makes the order the same each time.
void sortByImportance(std::vector<UserProfileFact>& facts)
{
    std::ranges::stable_sort(facts, [](const UserProfileFact& a, const UserProfileFact& b) {
        return std::tuple(a.kind, -clampedConfidence(a.confidence), b.updatedAt, a.id)
            < std::tuple(b.kind, -clampedConfidence(b.confidence), a.updatedAt, b.id);
    });
}

template <typename T>
T readWithLenientDate(Json json)
{
    const auto date = json.is_object() ? json.find("updated_at") : json.end();
    if (date != json.end() && date->is_string() && !parseDate(fromJson<QString>(*date)))
        json.erase(date);
    return readRecord<T>(json);
}

}

UserProfileFact JsonValue<UserProfileFact>::read(const Json& json)
{
    return readWithLenientDate<UserProfileFact>(json);
}

QuillfernUserProfileSnapshot JsonValue<QuillfernUserProfileSnapshot>::read(const Json& json)
{
    return readWithLenientDate<QuillfernUserProfileSnapshot>(json);
}

std::vector<UserProfileFact> QuillfernUserProfileSnapshot::sanitizedFacts(
    const std::vector<UserProfileFact>& facts)
{
    std::set<QString> seenIDs;
    std::vector<UserProfileFact> result;
    for (const UserProfileFact& fact : facts) {
        const QString id = normalizedFactID(fact.id);
        const auto key = normalizedSingleLineText(fact.key, 80);
        const auto value = normalizedSingleLineText(fact.value, 280);
        if (id.isEmpty() || !key || !value || !seenIDs.insert(id).second) continue;
        result.push_back({id, fact.kind, *key, *value, clampedConfidence(fact.confidence),
            fact.provenance, fact.updatedAt});
    }
    return result;
}

std::vector<UserProfileFact> QuillfernUserProfileSnapshot::limitedFacts(
    std::vector<UserProfileFact> facts)
{
    sortByImportance(facts);
    std::map<std::pair<bool, UserProfileFactKind>, int> countsOfKinds;
    std::map<bool, int> counts;
    std::vector<UserProfileFact> result;
    for (auto& fact : facts) {
        int& count = counts[isForgotten(fact)];
        if (count == 60 || ++countsOfKinds[{isForgotten(fact), fact.kind}] > 16) continue;
        ++count;
        result.push_back(std::move(fact));
    }
    return result;
}

QuillfernUserProfileSnapshot QuillfernUserProfileSnapshot::mergingFacts(
    const std::vector<UserProfileFact>& delta, std::optional<UserProfileProvenance> provenance,
    const QDateTime& now) const
{
    std::map<QString, UserProfileFact> merged;
    for (auto& fact : sanitizedFacts(facts)) merged.emplace(fact.id, fact);
    for (auto& fact : sanitizedFacts(delta)) {
        if (provenance) fact.provenance = *provenance;
        const auto [stored, isNew] = merged.try_emplace(fact.id, fact);
        if (!isNew
            && ((fact.confidence > stored->second.confidence && !isForgotten(stored->second))
                || fact.updatedAt >= stored->second.updatedAt))
            stored->second = fact;
    }
    std::vector<UserProfileFact> all;
    for (auto& [id, fact] : merged) all.push_back(std::move(fact));
    return {.facts = limitedFacts(std::move(all)), .updatedAt = now};
}

std::optional<QString> QuillfernUserProfileSnapshot::backgroundProfilePromptText() const
{
    auto surer = facts;
    std::erase_if(surer, [](const auto& fact) { return !(fact.confidence >= 0.4); });
    if (surer.empty()) return std::nullopt;
    sortByImportance(surer);
    QStringList lines{"Background profile (durable, may be stale - prefer current screen and live "
                      "speech)."};
    for (const auto& fact : surer)
        lines += "- [" + nameOf(fact.kind) + "] " + fact.key + ": " + fact.value;
    return firstCharacters(lines.join('\n'), 1500);
}
