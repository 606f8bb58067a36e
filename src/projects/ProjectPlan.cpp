#include "ProjectPlan.h"

#include "ChallengePlanItems.h"
#include "PlanSteps.h"
#include "ProjectLists.h"
#include "base/Localized.h"
#include "base/Text.h"

#include <ranges>

namespace {

using Item = QuillfernProjectPlanItem;
using Items = std::vector<Item>;
using Status = QuillfernProjectPlanItemStatus;

constexpr QChar unitSeparator(0x1f);

std::optional<QUuid> firstActiveID(const Items& items)
{
    const auto active = std::ranges::find(items, Status::Active, &Item::status);
    return active == items.end() ? std::nullopt : std::optional(active->id);
}

void setActivePlanItem(
    QuillfernProjectStore& store, QUuid projectID, std::optional<QUuid> itemID, QDateTime now)
{
    store.updateProject(projectID, [&](QuillfernProject& project) {
        project.activePlanItemID = itemID;
        project.updatedAt = now;
    });
}

// Two plans with the same fingerprints read alike.
QString planItemFingerprint(const Item& item)
{
    return QStringList{nameOf(item.kind), item.title, item.detail.value_or(QString()),
        nameOf(item.status), QString::number(item.sortOrder), planTitle(item).value_or(QString())}
        .join(unitSeparator);
}

QString planItemMatchKey(const Item& item)
{
    for (const char* key : {PlanItemKey::step, PlanItemKey::challengeStep,
             PlanItemKey::challengeCheckpoint, PlanItemKey::challengeMilestone})
        if (const auto value = normalizedSingleLineText(item.metadataText(key), 200))
            return QString(key) + ":" + *value;
    return "id:" + formatUuid(item.id);
}

QString planItemIdentity(const Item& item)
{
    return QStringList{nameOf(item.kind), item.title, item.detail.value_or(QString())}.join(
        unitSeparator);
}

template <typename Result>
std::vector<Result> mapped(const Items& items, Result (*text)(const Item&))
{
    std::vector<Result> results;
    std::ranges::transform(items, std::back_inserter(results), text);
    return results;
}

// What happened to the items from one version of a plan to the next.
class PlanChange {
public:
    PlanChange(const Items& previous, const Items& updated)
        : m_previous(previous)
        , m_updated(updated)
        , m_previousKeys(mapped(previous, planItemMatchKey))
        , m_previousIdentities(mapped(previous, planItemIdentity))
    {
    }

    // The titles of the items that were there before and have this status only now.
    QStringList newly(Status status) const
    {
        QStringList titles;
        std::vector<bool> used(m_previous.size());
        for (std::size_t index = 0; index < m_updated.size(); ++index) {
            if (m_updated[index].status != status) continue;
            const auto earlier = earlierVersion(index, used);
            if (!earlier) continue;
            used[*earlier] = true;
            if (m_previous[*earlier].status != status) titles.append(m_updated[index].title);
        }
        return titles;
    }

private:
    std::optional<std::size_t> earlierVersion(
        std::size_t index, const std::vector<bool>& used) const
    {
        const auto unusedPositions = [&](const std::vector<QString>& texts, const QString& text) {
            std::vector<std::size_t> positions;
            for (std::size_t at = 0; at < texts.size(); ++at)
                if (!used[at] && texts[at] == text) positions.push_back(at);
            return positions;
        };
        const auto sameKey = unusedPositions(m_previousKeys, planItemMatchKey(m_updated[index]));
        if (!sameKey.empty()) return sameKey.front();
        const auto alike =
            unusedPositions(m_previousIdentities, planItemIdentity(m_updated[index]));
        if (std::ranges::find(alike, index) != alike.end()) return index;
        return alike.size() == 1 ? std::optional(alike.front()) : std::nullopt;
    }

    const Items& m_previous;
    const Items& m_updated;
    std::vector<QString> m_previousKeys;
    std::vector<QString> m_previousIdentities;
};

QString filled(const char* format, const QStringList& values)
{
    return localizedFormat(format, values);
}

QString itemSentence(const char* oneFormat, const char* countFormat, const QStringList& titles)
{
    const QString named = titles.mid(0, 3).join(", ");
    return titles.size() == 1 ? filled(oneFormat, {named})
                              : filled(countFormat, {QString::number(titles.size()), named});
}

QString planListing(const Items& items)
{
    constexpr std::size_t limit = 40;
    QStringList lines;
    for (const Item& item : items | std::views::take(limit))
        lines.append("- [" + nameOf(item.status) + "] " + item.title);
    if (items.size() > limit)
        lines.append(
            filled(localizable("- ... %d more items"), {QString::number(items.size() - limit)}));
    return filled(localizable("Current plan:\n%@"), {lines.join('\n')});
}

}

Items replacePlanItems(QuillfernProjectStore& store, Items items, QUuid projectID, QDateTime now)
{
    for (Item& item : items) {
        item.projectID = projectID;
        item.updatedAt = now;
    }
    items = normalizedPlanItems(std::move(items));
    Items all = store.planItems();
    std::erase_if(all, [&](const Item& item) { return item.projectID == projectID; });
    all.insert(all.end(), items.begin(), items.end());
    store.setPlanItems(std::move(all));
    setActivePlanItem(store, projectID, firstActiveID(items), now);
    return items;
}

std::optional<Items> applyChallengeProgress(
    QuillfernProjectStore& store, const ChallengeRecord& record, QDateTime now)
{
    const auto project =
        store.activeProjectFrom(QuillfernProjectSourceType::ChallengeTemplate, record.id);
    if (!project) return std::nullopt;
    const QUuid projectID = project->id;

    // Older projects have the weeks alone, and steps may come, go, move and change their words.
    const Items own = store.planItemsForProject(projectID);
    const Items parts = normalizedPlanItems(challengePlanItems(record, now));
    const auto partsOf = [](const Items& items) {
        QStringList texts;
        for (const Item& item : items)
            if (item.parentID)
                texts += planItemMatchKey(item) + unitSeparator
                    + normalizedSingleLineText(item.title, 120).value_or(QString());
        return texts;
    };
    if (!own.empty() && partsOf(own) != partsOf(parts))
        return replacePlanItems(store, parts, projectID, now);

    Items all = store.planItems();
    bool isChanged = false;
    std::optional<QUuid> activeID;
    for (Item& item : all) {
        if (item.projectID != projectID) continue;
        const Status status = challengePlanItemStatus(item, record);
        if (item.status != status) {
            item.status = status;
            item.updatedAt = now;
            isChanged = true;
        }
        if (status == Status::Active && !activeID) activeID = item.id;
    }
    if (!isChanged) return std::nullopt;
    store.setPlanItems(std::move(all));
    setActivePlanItem(store, projectID, activeID, now);
    return store.planItemsForProject(projectID);
}

QString planProgressText(const QuillfernProjectStore& store, QUuid projectID)
{
    const Items items = store.planItemsForProject(projectID);
    if (items.empty()) return localized("No plan yet");
    const auto complete = std::ranges::count_if(items, isComplete, &Item::status);
    return filled(localizable("%d of %d plan items complete"),
        {QString::number(complete), QString::number(items.size())});
}

std::optional<QuillfernProjectMessage> recordPlanUpdate(QuillfernProjectStore& store,
    QUuid projectID, Items previous, Items updated, QDateTime now, std::optional<QUuid> sessionID)
{
    previous = normalizedPlanItems(std::move(previous));
    updated = normalizedPlanItems(std::move(updated));
    if (mapped(previous, planItemFingerprint) == mapped(updated, planItemFingerprint))
        return std::nullopt;

    const auto project = store.activeProject(projectID);
    const auto sessions = store.sessionsForProject(projectID);
    if (!project || sessions.empty()) return std::nullopt;
    const auto wanted =
        std::ranges::find(sessions, sessionID.value_or(project->activeSessionID.value_or(QUuid())),
            &QuillfernProjectSession::id);
    sessionID = (wanted == sessions.end() ? sessions.front() : *wanted).id;

    const PlanChange change(previous, updated);
    const QStringList done = change.newly(Status::Done);
    const QStringList blocked = change.newly(Status::Blocked);
    const QStringList skipped = change.newly(Status::Skipped);
    const QString title = planTitle(updated).value_or(project->title);

    QString event;
    QString text;
    if (updated.empty()) {
        event = "plan_cleared";
        text = localized("Cleared the current plan.");
    } else if (previous.empty()) {
        event = "plan_created";
        text = filled(localizable("Created plan: %@"), {title});
    } else if (!done.empty()) {
        event = "plan_items_completed";
        text = itemSentence(
            localizable("Checked off: %@"), localizable("Checked off %d items: %@"), done);
    } else if (!blocked.empty()) {
        event = "plan_items_blocked";
        text = itemSentence(
            localizable("Marked blocked: %@"), localizable("Marked %d items blocked: %@"), blocked);
    } else if (!skipped.empty()) {
        event = "plan_items_skipped";
        text =
            itemSentence(localizable("Skipped: %@"), localizable("Skipped %d items: %@"), skipped);
    } else {
        event = "plan_updated";
        text = filled(localizable("Updated plan: %@"), {title});
    }
    if (!updated.empty()) text += "\n\n" + planListing(updated);

    const QuillfernProjectMessage message{.id = QUuid::createUuid(),
        .projectID = projectID,
        .sessionID = *sessionID,
        .role = QuillfernProjectMessageRole::System,
        .kind = QuillfernProjectMessageKind::PlanUpdate,
        .text = firstCharacters(text.trimmed(), 16000),
        .metadata = {{"event", event}, {"plan_item_count", QString::number(updated.size())},
            {"completed_item_count", QString::number(done.size())},
            {"blocked_item_count", QString::number(blocked.size())},
            {"skipped_item_count", QString::number(skipped.size())}},
        .sequence = store.nextMessageSequence(*sessionID),
        .createdAt = now,
        .updatedAt = now};
    store.addMessages({message});
    store.recordSessionActivity(projectID, *sessionID, now);
    return message;
}
