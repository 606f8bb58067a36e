#include "PlanSteps.h"

#include "base/Ids.h"
#include "base/Text.h"
#include "memory/LooseComparison.h"
#include "memory/WorkingContextNormalization.h"

#include <ranges>

namespace {

using Item = QuillfernProjectPlanItem;
using Patch = QuillfernWorkingPlanPatch;
using Step = GeminiLiveTodoTask;
using enum GeminiLiveTodoTaskStatus;

constexpr std::ptrdiff_t visibleSteps = 9;
constexpr char planTitleKey[] = "working_plan_title";
constexpr char stepIDKey[] = "working_plan_step_id";

std::optional<QString> metadataText(const Item& item, const char* key)
{
    const auto found = item.metadata.find(key);
    return found == item.metadata.end() ? std::nullopt : std::optional(found->second);
}

QString ownID(const Item& item) { return *stableIdentifier(formatUuid(item.id)); }

// By which the steps are known outside: the id that their author gave them, else our own.
std::vector<QString> stepIDs(const PlanItems& items)
{
    std::set<QString> used;
    std::vector<QString> ids;
    for (const Item& item : items) {
        const auto given = stableIdentifier(metadataText(item, stepIDKey));
        ids.push_back(given && used.insert(*given).second ? *given : ownID(item));
    }
    return ids;
}

std::optional<std::size_t> positionOf(
    const std::vector<QString>& ids, const std::optional<QString>& id)
{
    const auto found = id ? std::ranges::find(ids, *id) : ids.end();
    return found == ids.end() ? std::nullopt : std::optional(found - ids.begin());
}

Step stepOf(const Item& item, const QString& id)
{
    return {id, normalizedSingleLineText(item.title, 120).value_or(QString()),
        normalizedSingleLineText(item.detail, 700), item.status};
}

PlanSteps stepsOf(const PlanItems& items)
{
    const auto ids = stepIDs(items);
    PlanSteps steps;
    for (std::size_t at = 0; at < items.size(); ++at) steps.push_back(stepOf(items[at], ids[at]));
    return steps;
}

std::size_t nextItem(const PlanItems& items, const std::optional<QUuid>& activeID = {})
{
    for (std::size_t at = 0; at < items.size(); ++at)
        if (items[at].id == activeID && items[at].status == Active) return at;
    for (const auto status : {Active, Blocked, Pending})
        if (const auto found = std::ranges::find(items, status, &Item::status);
            found != items.end())
            return found - items.begin();
    return items.size() - 1;
}

// The first item that is seen, and the first behind them.
std::pair<std::size_t, std::size_t> visibleRange(const PlanItems& items, std::size_t next)
{
    const auto last = std::max<std::ptrdiff_t>(0, std::ssize(items) - visibleSteps);
    const auto first = std::clamp<std::ptrdiff_t>(std::ptrdiff_t(next) - visibleSteps / 2, 0, last);
    return {first, std::min<std::size_t>(items.size(), first + visibleSteps)};
}

Item newItem(const Step& step, const QString& title, const QDateTime& now)
{
    Item item{.id = QUuid::createUuid(),
        .kind = QuillfernProjectPlanItemKind::Step,
        .title = step.labelText,
        .detail = step.detailText,
        .status = step.status,
        .metadata = {{planTitleKey, title}},
        .createdAt = now,
        .updatedAt = now};
    if (const auto id = stableIdentifier(step.id)) item.metadata[stepIDKey] = *id;
    return item;
}

// A step that is done is only open again when the model says so, not when it begins its list anew.
void takeStatuses(const std::vector<std::pair<Item*, const Step*>>& pairs)
{
    const bool knowsProgress = std::ranges::any_of(
        pairs, [](const auto& pair) { return isComplete(pair.second->status); });
    for (const auto& [item, step] : pairs)
        if (!isComplete(item->status) || (knowsProgress && step->status != Pending))
            item->status = step->status;
}

void makeActive(PlanItems& items, const std::optional<QString>& id)
{
    const auto at = positionOf(stepIDs(items), stableIdentifier(id));
    if (!at || items[*at].status != Pending) return;
    for (Item& item : items)
        if (item.status == Active) item.status = Pending;
    items[*at].status = Active;
}

void renumber(PlanItems& items)
{
    for (std::size_t at = 0; at < items.size(); ++at) items[at].sortOrder = qint64(at);
}

using Likeness = bool (*)(const Step& known, const Step& step);

bool hasSameID(const Step& known, const Step& step) { return known.id == step.id; }
bool hasSameLabel(const Step& known, const Step& step) { return known.labelText == step.labelText; }

// For each known step the one that is meant by it, or null. A step is meant once, and surer
// likenesses come first.
std::vector<const Step*> matched(
    const PlanSteps& steps, const PlanSteps& known, std::initializer_list<Likeness> likenesses)
{
    std::vector<const Step*> matches(known.size());
    for (const Likeness isAlike : likenesses)
        for (std::size_t at = 0; at < known.size(); ++at) {
            if (matches[at]) continue;
            std::vector<const Step*> alike;
            for (const Step& step : steps)
                if (isAlike(known[at], step) && std::ranges::find(matches, &step) == matches.end())
                    alike.push_back(&step);
            if (alike.size() == 1) matches[at] = alike.front();
        }
    return matches;
}

// A model that repeats only the finished part of a plan in words of its own.
bool allowsPositionalMatch(const PlanSteps& shown, std::size_t knownCount)
{
    if (shown.size() == knownCount) return true;
    return shown.size() >= 2 && shown.size() < knownCount
        && std::ranges::find(shown, Pending, &Step::status) == shown.end()
        && std::ranges::any_of(shown, [](const Step& step) { return step.status != Active; });
}

// Changes a plan as a patch says.
class PlanEdit {
public:
    PlanEdit(PlanItems items, const Patch& patch, const QDateTime& now)
        : m_items(std::move(items))
        , m_now(now)
        , m_title(normalizedPlanTitle(normalizedSingleLineText(patch.titleText, 120)
                  .value_or(planTitle(m_items).value_or(QString()))))
    {
        if (const PlanSteps steps = normalizedSteps(patch.steps); !steps.empty())
            replaceSteps(steps);
        for (const Step& step : patch.updatedSteps) update(step);
        for (const auto& insertion : patch.insertedSteps) insert(insertion);
        removeSteps(patch.removedStepIDs);
        if (patch.titleText) m_items = withPlanTitle(std::move(m_items), m_title);
        makeActive(m_items, patch.activeStepID);
    }

    PlanItems result() && { return std::move(m_items); }

private:
    // The texts that are seen are shortened: an item takes over only those that are new.
    static void setTexts(Item& item, const Step& step)
    {
        const Step seen = stepOf(item, {});
        if (step.labelText != seen.labelText) item.title = step.labelText;
        if (step.detailText != seen.detailText) item.detail = step.detailText;
    }

    void replaceSteps(const PlanSteps& steps)
    {
        const auto matches = matched(steps, stepsOf(m_items), {hasSameLabel, isSameStep});
        std::vector<std::pair<Item*, const Step*>> pairs;
        for (std::size_t at = 0; at < matches.size(); ++at)
            if (matches[at]) pairs.emplace_back(&m_items[at], matches[at]);
        if (pairs.empty()) {
            std::erase_if(m_items, [](const Item& item) { return !isComplete(item.status); });
            std::ranges::move(itemsOf(steps, m_title, m_now), std::back_inserter(m_items));
            return renumber(m_items);
        }
        takeStatuses(pairs);

        const auto [first, end] = visibleRange(m_items, nextItem(m_items));
        PlanItems list;
        for (const Step& step : steps) {
            const auto pair =
                std::ranges::find(pairs, &step, &std::pair<Item*, const Step*>::second);
            list.push_back(pair == pairs.end() ? newItem(step, m_title, m_now) : *pair->first);
            setTexts(list.back(), step);
        }
        PlanItems changed;
        for (std::size_t at = 0; at <= m_items.size(); ++at) {
            if (at == first) std::ranges::move(list, std::back_inserter(changed));
            const bool isSeen = at >= first && at < end;
            if (at < m_items.size() && !matches[at] && !isSeen) changed.push_back(m_items[at]);
        }
        adopt(std::move(changed));
    }

    void update(const Step& update)
    {
        const PlanSteps step = normalizedSteps({update});
        const auto at = positionOf(stepIDs(m_items), stableIdentifier(update.id));
        if (step.empty() || !at) return;
        setTexts(m_items[*at], step[0]);
        m_items[*at].status = step[0].status;
    }

    void insert(const QuillfernWorkingPlanStepInsertion& insertion)
    {
        const auto ids = stepIDs(m_items);
        const auto id = stableIdentifier(insertion.step.id);
        PlanSteps step = normalizedSteps({insertion.step});
        if (step.empty() || positionOf(ids, id)) return;
        step[0].id = id.value_or(QString()); // none is invented: the item has its own

        const auto previous = positionOf(ids, stableIdentifier(insertion.afterStepID));
        Item item = newItem(step[0], m_title, m_now);
        if (previous && m_items[*previous].kind == QuillfernProjectPlanItemKind::Step)
            item.parentID = m_items[*previous].parentID;
        m_items.insert(
            previous ? m_items.begin() + std::ptrdiff_t(*previous) + 1 : m_items.end(), item);
        renumber(m_items);
    }

    void removeSteps(const QStringList& removedIDs)
    {
        std::set<QString> removed;
        for (const QString& text : removedIDs)
            if (const auto id = stableIdentifier(text)) removed.insert(*id);
        const auto ids = stepIDs(m_items);
        PlanItems left;
        for (std::size_t at = 0; at < m_items.size(); ++at)
            if (!removed.contains(ids[at])) left.push_back(m_items[at]);
        if (left.size() < m_items.size()) adopt(std::move(left));
    }

    // What belonged to an item that is gone moves up.
    void adopt(PlanItems items)
    {
        std::map<QUuid, std::optional<QUuid>> goneParents;
        for (const Item& item : m_items) goneParents[item.id] = item.parentID;
        for (const Item& item : items) goneParents.erase(item.id);
        for (Item& item : items)
            for (auto gone = goneParents.end();
                item.parentID && (gone = goneParents.find(*item.parentID)) != goneParents.end();)
                item.parentID = gone->second;
        m_items = std::move(items);
        renumber(m_items);
    }

    PlanItems m_items;
    const QDateTime m_now;
    const QString m_title;
};

}

PlanItems withPlanTitle(PlanItems items, const QString& title)
{
    for (Item& item : items) item.metadata[planTitleKey] = title;
    return items;
}

std::optional<QString> planTitle(const Item& item)
{
    return normalizedSingleLineText(metadataText(item, planTitleKey), 120);
}

std::optional<QString> planTitle(const PlanItems& items)
{
    for (const Item& item : items)
        if (const auto title = planTitle(item)) return title;
    return std::nullopt;
}

std::optional<GeminiLiveTodoPlan> visiblePlan(
    const QuillfernProject& project, const PlanItems& items)
{
    if (items.empty()) return std::nullopt;
    const std::size_t next = nextItem(items, project.activePlanItemID);
    const auto [first, end] = visibleRange(items, next);
    const PlanSteps steps = stepsOf(items);
    return GeminiLiveTodoPlan{.titleText = planTitle(items).value_or(project.title),
        .activeTaskID = steps[next].id,
        .tasks = {steps.begin() + std::ptrdiff_t(first), steps.begin() + std::ptrdiff_t(end)}};
}

PlanItems itemsOf(const PlanSteps& steps, const QString& planTitle, const QDateTime& now)
{
    PlanItems items;
    for (const Step& step : normalizedSteps(steps))
        items.push_back(newItem(step, normalizedPlanTitle(planTitle), now));
    renumber(items);
    return items;
}

bool areStepsOf(const PlanItems& items, const PlanSteps& steps)
{
    const PlanSteps known = stepsOf(items);
    const auto isKnown = [&](const Step& step) {
        return std::ranges::any_of(known, [&](const Step& one) { return isSameStep(one, step); });
    };
    return !steps.empty() && 2 * std::ranges::count_if(steps, isKnown) >= std::ssize(steps);
}

PlanItems withProgress(PlanItems items, const GeminiLiveTodoPlan& shown)
{
    if (items.empty()) return items;
    const PlanSteps steps = normalizedSteps(shown.tasks);
    auto matches = matched(steps, stepsOf(items), {hasSameLabel, hasSameID, stepsLookSimilar});
    const auto [first, end] = visibleRange(items, nextItem(items));
    if (allowsPositionalMatch(steps, end - first))
        for (std::size_t at = 0; at < steps.size(); ++at)
            if (!matches[first + at] && std::ranges::find(matches, &steps[at]) == matches.end())
                matches[first + at] = &steps[at];

    std::vector<std::pair<Item*, const Step*>> pairs;
    std::optional<QString> active;
    const auto ids = stepIDs(items);
    const auto activeID = stableIdentifier(shown.activeTaskID);
    for (std::size_t at = 0; at < items.size(); ++at) {
        if (!matches[at]) continue;
        pairs.emplace_back(&items[at], matches[at]);
        if (matches[at]->id == activeID) active = ids[at];
    }
    takeStatuses(pairs);
    makeActive(items, active);
    return items;
}

PlanItems patchedItems(PlanItems items, const Patch& patch, const QDateTime& now)
{
    return PlanEdit(std::move(items), patch, now).result();
}

std::optional<PlanItems> patchedSince(
    const PlanItems& seen, const PlanItems& items, Patch patch, const QDateTime& now)
{
    const auto twinIn = [](const PlanItems& plan, const Item& item) -> const Item* {
        const auto found = std::ranges::find(plan, item.id, &Item::id);
        return found == plan.end() ? nullptr : &*found;
    };
    if (seen.empty() != items.empty()
        || !std::ranges::all_of(seen, [&](const Item& item) { return twinIn(items, item); }))
        return std::nullopt;

    if (finishesPlan(patch)) {
        PlanItems finished = items;
        for (Item& item : finished)
            if (twinIn(seen, item) && !isComplete(item.status)) item.status = Done;
        return finished;
    }
    if (!patch.steps.empty() && items.size() != seen.size()) return std::nullopt; // they would go
    if (patch.titleText == planTitle(seen)) patch.titleText = std::nullopt; // it may be renamed
    PlanItems patched = patchedItems(items, patch, now);
    for (Item& item : patched) {
        const Item* const before = twinIn(seen, item);
        const Item* const meanwhile = twinIn(items, item);
        if (before && !isComplete(before->status) && isComplete(meanwhile->status))
            item.status = meanwhile->status;
    }
    return patched;
}

bool finishesPlan(const Patch& patch)
{
    return patch.action == QuillfernWorkingPlanPatchAction::Complete
        || patch.status == QuillfernWorkingPlanStatus::Completed;
}
