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

constexpr std::size_t visibleSteps = GeminiLiveTodoPlan::mostTasks;

QString ownID(const Item& item) { return *stableIdentifier(formatUuid(item.id)); }

// By which the steps are known outside: the id that their author gave them, else our own.
std::vector<QString> stepIDs(const PlanItems& items)
{
    std::set<QString> used;
    std::vector<QString> ids;
    for (const Item& item : items) {
        const auto author = item.metadataText(PlanItemKey::step);
        const auto given =
            stableIdentifier(author ? author : item.metadataText(PlanItemKey::challengeStep));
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
std::pair<std::size_t, std::size_t> visibleRange(
    const PlanItems& items, const std::optional<QUuid>& activeID = {})
{
    if (items.empty()) return {};
    const std::size_t next = nextItem(items, activeID);
    const std::size_t last = items.size() - std::min(items.size(), visibleSteps);
    const std::size_t first = std::min(next - std::min(next, visibleSteps / 2), last);
    return {first, std::min(items.size(), first + visibleSteps)};
}

Item newItem(const Step& step, const QString& title, const QDateTime& now)
{
    Item item{.id = QUuid::createUuid(),
        .kind = QuillfernProjectPlanItemKind::Step,
        .title = step.labelText,
        .detail = step.detailText,
        .status = step.status,
        .metadata = {{PlanItemKey::planTitle, title}},
        .createdAt = now,
        .updatedAt = now};
    if (const auto id = stableIdentifier(step.id)) item.metadata[PlanItemKey::step] = *id;
    return item;
}

// Whether a plan of which only a part is seen begins anew: then its first step is next, whichever
// is the first of the list.
bool takeStatuses(PlanItems& items, const StepMatches& matches, const PlanSteps& list)
{
    const bool hasTick = std::ranges::any_of(list, isComplete, &Step::status);
    std::size_t known = 0;
    std::size_t finished = 0; // of the known ones
    for (std::size_t at = 0; at < items.size(); ++at) {
        known += matches[at] != nullptr;
        finished += matches[at] && isComplete(items[at].status);
    }
    const bool isWhole = known == list.size() && known >= std::min(items.size(), visibleSteps);
    if (!hasTick && isWhole && std::ranges::all_of(items, isComplete, &Item::status)) {
        for (Item& item : items) item.status = Pending;
        if (items.size() > visibleSteps) {
            items.front().status = Active;
            return true;
        }
    }
    for (std::size_t at = 0; at < items.size(); ++at) {
        if (!matches[at]) continue;
        const bool isTakenBack = matches[at]->status != Pending && (hasTick || finished == 1);
        if (!isComplete(items[at].status) || isTakenBack) items[at].status = matches[at]->status;
    }
    return false;
}

void makeActive(PlanItems& items, std::size_t at)
{
    if (items[at].status != Pending && items[at].status != Active) return;
    for (Item& item : items)
        if (item.status == Active) item.status = Pending;
    items[at].status = Active;
}

// Changes a plan as a patch says.
class PlanEdit {
public:
    PlanEdit(PlanItems items, const Patch& patch, const PlanItems& seen, const QDateTime& now)
        : m_items(std::move(items))
        , m_now(now)
        , m_title(normalizedPlanTitle(normalizedSingleLineText(patch.titleText, 120)
                  .value_or(planTitle(m_items).value_or(QString()))))
    {
        if (!std::ranges::all_of(seen, isComplete, &Item::status)) { // else nobody is told of them
            const PlanSteps steps = stepsOf(seen);
            const auto [first, end] = visibleRange(seen);
            for (std::size_t at = first; at < end; ++at) name(steps[at].id, seen[at]);
        }
        const PlanSteps steps = normalizedSteps(patch.steps);
        const bool beginsAnew = !steps.empty() && replaceSteps(steps, seen);
        for (const Step& step : patch.updatedSteps) update(step);
        for (const auto& insertion : patch.insertedSteps) insert(insertion, seen);
        removeSteps(patch.removedStepIDs);
        if (patch.titleText) m_items = withPlanTitle(std::move(m_items), m_title);
        if (const auto next = stepNamed(patch.activeStepID); next && !beginsAnew)
            makeActive(m_items, *next);
    }

    PlanItems result() && { return std::move(m_items); }

private:
    // An id means a step that the patch brings itself, or else one that its author has seen.
    void name(const std::optional<QString>& id, const Item& item)
    {
        if (const auto own = stableIdentifier(id)) m_named[*own] = item.id;
    }
    std::optional<std::size_t> stepNamed(const std::optional<QString>& id) const
    {
        const auto named = m_named.find(stableIdentifier(id).value_or(QString()));
        if (named == m_named.end()) return std::nullopt;
        const auto item = std::ranges::find(m_items, named->second, &Item::id);
        return item == m_items.end() ? std::nullopt : std::optional(item - m_items.begin());
    }

    static bool isSeen(const Item& item, const PlanItems& plan)
    {
        const auto [first, end] = visibleRange(plan);
        const std::size_t place = std::ranges::find(plan, item.id, &Item::id) - plan.begin();
        return place >= first && place < end;
    }

    // The texts that are seen are shortened, and the last one that fits may be cut: an item takes
    // over only those that are new.
    static void setTexts(Item& item, const Step& step)
    {
        const Step seen = stepOf(item, {});
        if (step.labelText != seen.labelText) item.title = step.labelText;
        if (step.detailText && !seen.detailText.value_or(QString()).startsWith(*step.detailText))
            item.detail = step.detailText;
    }

    // Returns whether the plan begins anew, as takeStatuses() does.
    bool replaceSteps(const PlanSteps& list, const PlanItems& seen)
    {
        const std::size_t firstSeen = visibleRange(seen).first;
        const auto placeOf = [&seen](const Item& item) {
            return std::size_t(std::ranges::find(seen, item.id, &Item::id) - seen.begin());
        };
        PlanSteps known = stepsOf(m_items); // as far as they were when the list was written
        std::set<QString> seenIDs;
        for (std::size_t at = 0; at < known.size(); ++at) {
            const std::size_t place = placeOf(m_items[at]);
            if (place < seen.size()) known[at].status = seen[place].status;
            if (isSeen(m_items[at], seen)) seenIDs.insert(known[at].id);
        }
        const StepMatches matches = matchedChangedSteps(known, seenIDs, list);
        const bool beginsAnew = takeStatuses(m_items, matches, list);
        PlanItems changed;
        for (const Step& step : list) {
            const auto match = std::ranges::find(matches, &step);
            changed.push_back(match == matches.end() ? newItem(step, m_title, m_now)
                                                     : m_items[match - matches.begin()]);
            setTexts(changed.back(), step);
            name(step.id, changed.back());
        }

        // What stays beside the list: above it what is finished or came before all that was seen.
        PlanItems above, below;
        const auto behindKnown =
            matches.rend() - std::find_if(matches.rbegin(), matches.rend(), std::identity());
        // A list that was cut off ends with a known step: with a new one it is as it was meant.
        const bool isCutOff = list.size() == visibleSteps && seenIDs.size() == visibleSteps
            && std::ranges::count(matches, &list.back());
        for (std::size_t at = 0; at < m_items.size(); ++at) {
            const Item& item = m_items[at];
            const bool hasNoRoom = isCutOff && std::ptrdiff_t(at) >= behindKnown;
            if (matches[at]) continue;
            if (isSeen(item, seen) ? isComplete(item.status) : placeOf(item) < firstSeen)
                above.push_back(item);
            else if (!isSeen(item, seen) || hasNoRoom)
                below.push_back(item);
        }
        m_items = std::move(above);
        std::ranges::move(changed, std::back_inserter(m_items));
        std::ranges::move(below, std::back_inserter(m_items));
        return beginsAnew;
    }

    void update(const Step& update)
    {
        const PlanSteps step = normalizedSteps({update});
        if (step.empty()) return;
        auto at = stepNamed(update.id);
        if (!at) { // its author may have given the step an id of their own
            const PlanSteps known = stepsOf(m_items);
            const auto same = std::ranges::find(known, step[0].labelText, &Step::labelText);
            if (same == known.end()) return;
            at = same - known.begin();
            name(update.id, m_items[*at]);
        }
        setTexts(m_items[*at], step[0]);
        m_items[*at].status = step[0].status;
    }

    void insert(const QuillfernWorkingPlanStepInsertion& insertion, const PlanItems& seen)
    {
        const auto ids = stepIDs(m_items);
        const auto id = stableIdentifier(insertion.step.id);
        PlanSteps step = normalizedSteps({insertion.step});
        if (step.empty()) return;
        // A planner that numbers its steps may take the id of one that it hasn't seen.
        const auto known = positionOf(ids, id);
        if (known
            && (isSeen(m_items[*known], seen)
                || stepOf(m_items[*known], {}).labelText == step[0].labelText))
            return name(id, m_items[*known]);
        step[0].id = known ? QString() : id.value_or(QString()); // none is invented: it has its own

        const auto previous = stepNamed(insertion.afterStepID);
        name(id,
            *m_items.insert(
                previous ? m_items.begin() + std::ptrdiff_t(*previous) + 1 : m_items.end(),
                newItem(step[0], m_title, m_now)));
    }

    void removeSteps(const QStringList& removedIDs)
    {
        const auto ids = stepIDs(m_items);
        PlanItems left;
        for (std::size_t at = 0; at < m_items.size(); ++at)
            if (std::ranges::find(removedIDs, ids[at], stableIdentifier) == removedIDs.end())
                left.push_back(m_items[at]);
        m_items = std::move(left);
    }

    PlanItems m_items;
    const QDateTime m_now;
    const QString m_title;
    std::map<QString, QUuid> m_named;
};

}

PlanItems withPlanTitle(PlanItems items, const QString& title)
{
    for (Item& item : items) item.metadata[PlanItemKey::planTitle] = title;
    return items;
}

bool isTelling(const std::optional<QString>& title)
{
    return title && normalizedPlanTitle(*title) != normalizedPlanTitle({});
}

std::optional<QString> planTitle(const Item& item)
{
    return normalizedSingleLineText(item.metadataText(PlanItemKey::planTitle), 120);
}

std::optional<QString> planTitle(const PlanItems& items)
{
    for (const Item& item : items)
        if (const auto title = planTitle(item)) return title;
    return std::nullopt;
}

QString planName(const std::optional<QString>& ownTitle, const QuillfernProject& project)
{
    return firstCharacters(
        isTelling(ownTitle) ? *ownTitle : project.title, GeminiLiveTodoPlan::titleLength);
}

PlanItems stepsAtWork(const PlanItems& items)
{
    std::set<QUuid> ids, parts;
    for (const Item& item : items) ids.insert(item.id);
    for (const Item& item : items)
        if (item.parentID && ids.contains(*item.parentID)) parts.insert(*item.parentID);

    PlanItems level;
    for (std::optional<QUuid> part;;) {
        level.clear();
        for (const Item& item : items)
            if (part ? item.parentID == part : !item.parentID || !ids.contains(*item.parentID))
                level.push_back(item);
        if (level.empty()) return level;
        part = level[nextItem(level)].id;
        if (!parts.contains(*part)) break;
    }
    std::erase_if(level, [&](const Item& item) { return parts.contains(item.id); });
    return level;
}

PlanItems stepsMeantBy(const PlanSteps& list, const PlanItems& items)
{
    std::vector<PlanItems> parts{stepsAtWork(items)};
    for (const Item& part : items) {
        PlanItems steps;
        std::ranges::copy_if(items, std::back_inserter(steps), [&](const Item& item) {
            return item.parentID == part.id && item.kind == QuillfernProjectPlanItemKind::Step;
        });
        if (!steps.empty()) parts.push_back(std::move(steps));
    }
    // Parts may have steps that are called the same. Their ids tell them apart.
    const auto isNamed = [&list](const PlanItems& part) {
        const PlanSteps known = stepsOf(part);
        return std::ranges::all_of(list, [&known](const Step& step) {
            const auto same = std::ranges::find(known, step.id, &Step::id);
            return same != known.end() && same->labelText == step.labelText;
        });
    };
    auto meant = std::ranges::find_if(parts, isNamed);
    if (meant == parts.end())
        meant = std::ranges::find_if(
            parts, [&list](const PlanItems& part) { return areStepsOf(part, list); });
    return meant == parts.end() ? parts.front() : *meant;
}

std::optional<GeminiLiveTodoPlan> visiblePlan(
    const QuillfernProject& project, const PlanItems& allItems)
{
    const PlanItems items = stepsAtWork(allItems);
    if (items.empty()) return std::nullopt;
    const auto [first, end] = visibleRange(items, project.activePlanItemID);
    const PlanSteps steps = stepsOf(items);
    return GeminiLiveTodoPlan{.titleText = planTitle(items).value_or(project.title),
        .activeTaskID = steps[nextItem(items, project.activePlanItemID)].id,
        .tasks = {steps.begin() + std::ptrdiff_t(first), steps.begin() + std::ptrdiff_t(end)},
        .tasksAbove = qsizetype(first),
        .tasksBelow = qsizetype(steps.size() - end)};
}

PlanSteps stepsToCompare(
    const PlanSteps& list, const QuillfernProject& project, const PlanItems& items)
{
    return list.size() > visibleSteps ? stepsOf(items) : visiblePlan(project, items)->tasks;
}

PlanItems itemsOf(const PlanSteps& steps, const QString& planTitle, const QDateTime& now)
{
    PlanItems items;
    for (const Step& step : normalizedSteps(steps))
        items.push_back(newItem(step, normalizedPlanTitle(planTitle), now));
    return items;
}

std::ptrdiff_t knownSteps(const PlanItems& items, const PlanSteps& steps)
{
    const PlanSteps known = stepsOf(items);
    return std::ranges::count_if(steps, [&](const Step& step) {
        return std::ranges::any_of(known, [&](const Step& one) { return isSameStep(one, step); });
    });
}

bool areStepsOf(const PlanItems& items, const PlanSteps& steps)
{
    return !steps.empty() && 2 * knownSteps(items, steps) >= std::ssize(steps);
}

PlanSteps openSteps(PlanSteps steps)
{
    std::erase_if(steps, [](const Step& step) { return isComplete(step.status); });
    return steps;
}

bool isUnderWay(const PlanSteps& list)
{
    return std::ranges::any_of(
        list, [](const Step& step) { return isComplete(step.status) || step.status == Blocked; });
}

const Step* currentStep(const GeminiLiveTodoPlan& list)
{
    auto current = std::ranges::find(list.tasks, list.activeTaskID, &Step::id);
    if (current == list.tasks.end()) current = std::ranges::find(list.tasks, Active, &Step::status);
    return current == list.tasks.end() ? nullptr : &*current;
}

bool goesOnWith(const PlanSteps& steps, const GeminiLiveTodoPlan& list)
{
    const Step* const current = currentStep(list);
    return current && current != &list.tasks.front()
        && std::ranges::equal(steps, list.tasks, {}, &Step::labelText, &Step::labelText);
}

bool leavesOutOpenSteps(const PlanItems& items, const PlanSteps& list)
{
    const StepMatches matches = matchedSteps(stepsOf(items), list);
    const auto [first, end] = visibleRange(items);
    for (std::size_t at = first; at < end; ++at)
        if (!matches[at] && !isComplete(items[at].status)) return true;
    return false;
}

PlanItems withProgress(PlanItems items, GeminiLiveTodoPlan shown)
{
    if (items.empty()) return items;
    shown.tasks = normalizedSteps(shown.tasks);
    shown.activeTaskID = stableIdentifier(shown.activeTaskID);
    const Step* const next = currentStep(shown);
    const StepMatches matches = matchedShownSteps(stepsOf(items), visibleRange(items), shown.tasks);
    if (!takeStatuses(items, matches, shown.tasks) && next)
        if (const auto match = std::ranges::find(matches, next); match != matches.end())
            makeActive(items, match - matches.begin());
    return items;
}

PlanItems withAddedSteps(PlanItems items, const GeminiLiveTodoPlan& shown, const QDateTime& now)
{
    if (items.empty()) return items;
    const PlanSteps steps = normalizedSteps(shown.tasks);
    const StepMatches matches = matchedShownSteps(stepsOf(items), visibleRange(items), steps);
    const auto [first, end] = visibleRange(items);
    if (std::ranges::find(matches.begin() + first, matches.begin() + end, nullptr)
        != matches.begin() + end)
        return items; // it only says them in other words
    const PlanItems known = items;
    auto place = items.begin() + first;
    for (const Step& step : steps) {
        const auto match = std::ranges::find(matches, &step);
        if (match == matches.end())
            place = items.insert(place, newItem(step, planTitle(known).value_or(""), now));
        else
            place = std::ranges::find(items, known[match - matches.begin()].id, &Item::id);
        ++place;
    }
    return items;
}

PlanItems patchedItems(
    PlanItems items, const Patch& patch, const PlanItems& seen, const QDateTime& now)
{
    return PlanEdit(std::move(items), patch, seen, now).result();
}

std::optional<PlanItems> patchedSince(
    const PlanItems& seen, const PlanItems& items, Patch patch, const QDateTime& now)
{
    const auto twinIn = [](const PlanItems& plan, const Item& item) -> const Item* {
        const auto found = std::ranges::find(plan, item.id, &Item::id);
        return found == plan.end() ? nullptr : &*found;
    };
    if (!std::ranges::all_of(seen, [&](const Item& item) { return twinIn(items, item); }))
        return std::nullopt;
    if (seen.empty() && !items.empty()) { // it has come since, and takes further steps alone
        if (patch.insertedSteps.empty()) return std::nullopt;
        patch = {.insertedSteps = patch.insertedSteps};
    }
    // Nobody is told of a finished plan: what they add has neither an id nor a place of its own.
    if (std::ranges::all_of(seen, isComplete, &Item::status))
        for (auto& [step, previousID] : patch.insertedSteps) {
            std::erase_if(patch.steps,
                [&](const Step& listed) { return listed.labelText == step.labelText; });
            step.id.clear();
            previousID.reset();
        }

    if (finishesPlan(patch)) {
        PlanItems finished = items;
        for (Item& item : finished)
            if (twinIn(seen, item) && !isComplete(item.status)) item.status = Done;
        return finished;
    }
    // The plan may be renamed, and a planner words its title anew with each change of the steps.
    const auto title = planTitle(seen);
    const bool changesSingleSteps = !patch.updatedSteps.empty() || !patch.insertedSteps.empty()
        || !patch.removedStepIDs.empty();
    if (patch.titleText == title || changesSingleSteps
        || (!patch.steps.empty() && isTelling(title)))
        patch.titleText = std::nullopt;
    PlanItems patched = patchedItems(items, patch, seen, now);
    for (Item& item : patched) {
        const Item* const before = twinIn(seen, item);
        const Item* const meanwhile = twinIn(items, item);
        if (!meanwhile && !items.empty()) item.parentID = items.front().parentID;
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
