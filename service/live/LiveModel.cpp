#include "LiveModel.h"

#include "memory/LooseComparison.h"
#include "service/answers/Planner.h"
#include "service/answers/Topics.h"
#include "service/answers/Wish.h"
#include "service/answers/Wording.h"

#include <QRegularExpression>
#include <QUrl>

namespace {

constexpr qsizetype longestCardTitle = 48; // characters

// The answers to "wait a minute" and "no, the second one": what was said before them still stands.
const QString allRight = "All right.";
const QString everythingStays = "All right, but everything stays as it is.";

// Who answers a question with "hello" is asked again.
QString questionAgain(const QString& before)
{
    for (const QString& question : {Wish::askingForGoal, Wish::askingForChallenge})
        if (before.contains(question)) return ' ' + question;
    return {};
}

// The rest of the line that begins with the label.
QString lineAfter(const QString& label, const QString& text)
{
    const auto start = text.indexOf(label);
    return start < 0 ? QString() : text.mid(start + label.size()).section('\n', 0, 0).trimmed();
}

PlanText planOf(const QString& title, const std::vector<TopicStep>& steps)
{
    PlanText plan{.title = title};
    for (const TopicStep& step : steps)
        plan.tasks.push_back({stepID(step.label), step.label, step.detail,
            plan.tasks.empty() ? "active" : "pending"});
    return plan;
}

// Where a plan is told, a detail stands behind a dash, too.
QString nameBeforeDash(const PlanText::Task& step) { return step.label.section(" - ", 0, 0); }

// Of a finished plan only the project's list is told. That of a challenge has its weeks, not its
// steps.
PlanText finishedPlanIn(const QString& instructions, const QString& challengeTitle)
{
    static const QRegularExpression list(
        "\nProject plan[^:\n]*:\n((?:- \\[(?:done|skipped)\\] .+\n)+)\n");
    PlanText plan{.title = lineAfter("Current project: ", instructions)};
    if (plan.title == challengeTitle) return {};
    for (const QString& line :
        list.match(instructions).captured(1).split('\n', Qt::SkipEmptyParts)) {
        const QString label = line.section("] ", 1);
        plan.tasks.push_back({stepID(label), label, {}, line.section("] ", 0, 0).mid(3)});
    }
    return plan;
}

// The plan as the bar shows it from now on. Where a step was removed another one has come into
// sight: below an open one, above one that is done.
PlanText withStepsInSight(const PlanText& plan, PlanText seen)
{
    const auto known =
        std::ranges::search(seen.tasks, plan.tasks, {}, nameBeforeDash, nameBeforeDash);
    if (known.empty()) return plan;
    for (auto above = seen.tasks.begin(); above != known.begin(); ++above) above->status = "done";
    std::ranges::copy(plan.tasks, known.begin());
    return seen;
}

// The steps of a numbered list, each with its command and its detail where it has them. In a plan
// a colon belongs to the step.
const QRegularExpression guideStep(
    "^\\d+\\. (?!\\[|id=)(.+?)(?:: (.+?))?(?|\\.? - (.+)|\\. (.+)|\\.?)$");
const QRegularExpression planStep("^\\d+\\. (.+?)()(?: - (.+))?$");

std::vector<TopicStep> stepsIn(const QString& text, const QRegularExpression& form)
{
    std::vector<TopicStep> steps;
    for (const QString& line : text.split('\n')) {
        const auto match = form.match(line);
        if (!match.hasMatch() || steps.size() == GeminiLiveTodoPlan::mostTasks) continue;
        steps.push_back({match.captured(1), match.captured(3), std::nullopt});
        if (match.capturedLength(2) > 0) steps.back().copyable = match.captured(2);
    }
    return steps;
}

// What tells a step or a question from others
std::set<QString> tellingWords(const QString& text)
{
    static const QStringList others{"and", "are", "can", "could", "current", "does", "explain",
        "first", "for", "get", "have", "how", "last", "like", "need", "next", "please", "second",
        "should", "show", "step", "tell", "that", "the", "third", "this", "understand", "want",
        "what", "when", "would", "you", "your"};
    std::set<QString> words;
    for (const QString& word : comparisonKey(text).split(' ', Qt::SkipEmptyParts))
        if (!others.contains(word)) words.insert(word);
    return words;
}

const char* intentOf(const QString& question)
{
    for (const char* intent : {"research", "debug", "compare"})
        if (question.contains(intent, Qt::CaseInsensitive)) return intent;
    return "answer";
}

}

void LiveModel::prepare(const QString& instructions, std::set<QString> tools)
{
    m_instructions = instructions;
    m_tools = std::move(tools);
    m_guide = stepsIn(instructions, guideStep);
    // Two paragraphs tell of each other project.
    const QStringList parts = instructions.split("\n\nThey worked on \"");
    QString thisWork = parts.front();
    m_earlierWork.clear();
    for (const QString& part : parts.mid(1)) {
        const QString work = part.section("\n\n", 0, 1);
        if (const PlanText plan = PlanText::in(work); !plan.tasks.empty())
            m_earlierWork.push_back({work.section("\", last on ", 0, 0), plan});
        thisWork += "\n\n" + part.section("\n\n", 2);
    }
    if (PlanText plan = PlanText::in(thisWork); !plan.tasks.empty()) m_plan = plan;
    if (const QString id = lineAfter("- challengeID: ", instructions); !id.isEmpty()) {
        m_challengeID = id;
        m_challengeTitle = lineAfter("- Title: \"", instructions).section('"', 0, 0);
        m_challengeSteps.clear();
    }
    if (m_plan.tasks.empty()) m_plan = finishedPlanIn(instructions, m_challengeTitle);
    static const QRegularExpression openStep("\\[pending\\] id=(\\S+) — (.*)");
    for (const auto& match : openStep.globalMatch(instructions))
        m_challengeSteps.push_back({match.captured(1), match.captured(2), {}, "pending"});
}

std::vector<const char*> LiveModel::phrases() { return Wish::patterns(); }

std::optional<LiveTurn> LiveModel::answer(const QString& text)
{
    // What the user works in may stand before a text: three paragraphs.
    if (text.startsWith("[quillfern current screen context]")) {
        const QString behind = text.section("\n\n", 3);
        return behind.isEmpty() ? std::nullopt : answer(behind);
    }
    if (PlanText plan = PlanText::in(text); !plan.tasks.empty()) m_plan = plan;
    std::optional<LiveTurn> turn;
    if (!text.startsWith("[quillfern "))
        turn = grant(text);
    else
        for (const MessageRule& rule : messageRules)
            if (!turn && text.contains(anyCase(rule.words))) turn = rule.turn(*this, text);
    if (turn && turn->speech != allRight && turn->speech != everythingStays)
        m_speeches += turn->speech;
    return turn;
}

LiveTurn LiveModel::answerSpeech(const QString& words)
{
    LiveTurn turn{.speech = "I didn't catch that. Please say it again, or type it."};
    if (!words.isEmpty()) turn = answer(words).value_or(LiveTurn());
    turn.heard = words;
    if (turn.calls.empty() && !m_hasToldItsLanguage
        && m_instructions.contains("respond in Taiwan Traditional Chinese")) {
        m_hasToldItsLanguage = true;
        turn.speech = knowsOnlyEnglish;
    }
    return turn;
}

QString LiveModel::speechAfter(const LiveTurn& turn, const std::vector<Json>& responses)
{
    QString speech = turn.speech;
    for (std::size_t index = 0; index < std::min(turn.calls.size(), responses.size()); ++index) {
        const Json& response = responses[index];
        if (textOf(response, "result") == "error") {
            const QString& tool = turn.calls[index].name;
            speech = tool == "web_search" ? "I could not search the web." : "That did not work.";
            if (tool == "draft_or_update_plan") m_change = m_changeBefore;
        }
        if (const QString id = textOf(response, "challenge_id"); !id.isEmpty())
            beginChallenge(id, turn.calls[index].arguments);
        // What the bar shows counts: behind the last step of a checkpoint comes the next one.
        if (const auto shown = PlanText::in(textOf(response, "current_plan")); shown.current()) {
            const QString next = shown.current()->label;
            if (!m_plan.current()) {
                speech = "Well done. Next: " + asSentence(next);
                m_finishedPart = m_plan;
            } else if (m_plan.current()->label != next)
                speech = "Next: " + asSentence(next);
            m_plan = shown;
        }
        if (const Json sources = response.value("sources", Json::array()); !sources.empty())
            speech = "I found \"" + textOf(sources[0], "title") + "\".";
    }
    if (const auto said = m_speeches.lastIndexOf(turn.speech); said >= 0) m_speeches[said] = speech;
    return speech;
}

void LiveModel::beginChallenge(const QString& id, const Json& challenge)
{
    m_challengeID = id;
    m_challengeTitle = textOf(challenge, "title");
    leavePlanFor(m_challengeTitle);
    m_challengeSteps.clear();
    m_plan = {.title = m_challengeTitle};
    for (const Json& week : challenge.value("milestones", Json::array()))
        for (const Json& checkpoint : week.value("checkpoints", Json::array())) {
            for (const Json& step : checkpoint.value("steps", Json::array()))
                m_challengeSteps.push_back(
                    {textOf(step, "id"), textOf(step, "text"), {}, "pending"});
            // The bar shows the steps of one checkpoint.
            if (m_plan.tasks.empty()) m_plan.tasks = m_challengeSteps;
        }
}

LiveTurn LiveModel::grant(const QString& text)
{
    using enum Wish::Kind;
    const Json question = toJson(text);
    const Topic& topic = Topic::of(text);
    const Wish wish = Wish::in(text, m_speeches);
    const auto meant = std::ranges::find_if(
        m_earlierWork, [&](const EarlierWork& work) { return goesBackTo(work, wish, text); });
    if (meant != m_earlierWork.end()) {
        const PlanText plan = meant->plan;
        m_earlierWork.erase(meant);
        leavePlanFor(plan.title);
        m_plan = plan;
        return showPlan(whatNext());
    }
    if (const auto* const step = stepNamedIn(text, wish.kind)) return showCard(cardOf(*step));
    // Who has just opened a guide and says what it is for means the guide, unless they ask for a
    // plan.
    if (m_isOpening && (wish.kind == Plan || wish.kind == Unknown) && isAboutPlan(text)
        && !text.contains(anyCase("\\bplan\\b")))
        return {.speech = whatNext() + " " + currentStep().detail};
    if (wish.kind == Plan || wish.kind == Unknown)
        if (const auto waysOn = m_plan.answerTo(text, lastSpeech())) return {.speech = *waysOn};
    switch (wish.kind) {
    case Denial:
        return {.speech = answerToDenial(text)};
    case Nothing:
        return {.speech = allRight};
    case SayAgain:
        return {.speech = m_speeches.isEmpty() ? allRight : m_speeches.last()};
    case LookAway:
        return {.speech = "I can't stop that: until you press Pause or End, I get what your screen "
                          "shows and your microphone hears."};
    case Greeting:
        return {.speech = "Hello. I am Quillfern's practice voice. Ask me for a plan, for example, "
                          "or what is on your screen."
                + questionAgain(lastSpeech())};
    case Thanks:
        return {.speech = "You are welcome."};
    case Help:
        return {.speech = "I can make a plan, show a guide, look at your screen, suggest actions, "
                          "or start a challenge. Say or type what you want. For a real "
                          "conversation, start Quillfern with a provider's key."
                + questionAgain(lastSpeech())};
    case EndForToday:
        return {.speech = "All right. Press End, and I sum up what we did."};
    case Plan:
        if (wish.subject.isEmpty()) return {.speech = Wish::askingForGoal};
        m_changeBefore = std::exchange(m_change, std::nullopt);
        return draftPlan("create",
            Wish::in(text).kind == Plan ? text : "Make a plan for " + wish.subject,
            "One moment, I am working on the plan.");
    case StepDone:
    case SkipStep:
    case ReopenStep:
    case UndoChange:
    case StartOver:
    case SplitPlan:
    case ShortenPlan:
    case AddStep:
    case RemoveStep:
    case NextStep:
    case Progress:
        return changePlan(wish, text);
    case Steps:
        // Who names no subject means the plan that is there.
        if (!wish.subject.isEmpty() && !isAboutPlan(text)) {
            leavePlanFor(titleOf(text));
            m_plan = planOf(titleOf(text), topic.steps);
        }
        if (m_plan.tasks.empty()) return {.speech = whatNext()};
        return showPlan("Here are the steps. " + whatNext());
    case ExplainStep:
        if (const auto* const step = m_plan.taskAt(wish.subject); step && wish.subject != "last")
            return showCard(cardOf(*step));
        return showCurrentCard();
    case Guide:
        if ((wish.subject.isEmpty() && topic.name.isEmpty()) || isAboutPlan(text))
            return showCurrentCard();
        if (topic.name.isEmpty()) return {.speech = "I have no guide for that."};
        return showCard(topic.steps.front());
    case Screen:
        return call("analyze_screen_in_detail", {{"question", question}}, "Let me look closely.");
    case Thinking:
        return call("think_in_detail", {{"question", question}, {"intent", intentOf(text)}},
            "Let me check that and think it through.");
    case Chips:
        return call("set_adaptive_bar_quick_actions",
            {{"actions",
                Json::array({{{"id", "next"}}, {{"id", "explainWhy"}, {"labelText", "Why?"}},
                    {{"id", "giveOptions"}}})}},
            "Pick one of these.");
    case Challenge:
        if (wish.subject.isEmpty()) return {.speech = Wish::askingForChallenge};
        return call("init_challenge",
            challengeArguments(Wish::in(text).kind == Challenge ? text : wish.subject),
            "Your challenge has begun: thirty days in four weeks.");
    case ChallengeStepDone:
        return finishChallengeStep();
    case Search:
        return search(subjectOf(text));
    case HidePlan:
        return call("update_live_todo_plan", {{"hidePlan", true}}, "The plan is gone.");
    case HideGuide:
        m_showsCard = false;
        return call("update_live_guide_overlay", {{"hidePanel", true}}, "The card is gone.");
    case HideChips:
        return call("set_adaptive_bar_quick_actions", {{"hideActions", true}}, "They are gone.");
    case Unknown:
        break;
    }
    if (isChinese(text)) return {.speech = knowsOnlyEnglish};
    if (m_plan.current())
        return {.speech = "I have no rule for that. Say \"What's next?\", for example."};
    if (topic.name.isEmpty())
        return {.speech = "I have no rule for that. Say \"Make a plan for a blog\", for example."};
    return {.speech = "For that I would begin so: " + topic.steps.front().label + ". "
            + topic.steps.front().detail};
}

LiveTurn LiveModel::call(const char* tool, Json arguments, const QString& speech)
{
    if (!m_tools.contains(tool)) return {.speech = "I have no tool for that in this session."};
    // Or the program takes a card that is shown again, after "undo", for a repeated call.
    arguments["callNumber"] = ++m_callCount;
    return {.calls = {{tool, std::move(arguments)}}, .speech = speech};
}

LiveTurn LiveModel::showPlan(const QString& speech)
{
    return call("update_live_todo_plan", m_plan.toolArguments(), speech);
}

// Other steps are the planner's work.
LiveTurn LiveModel::draftPlan(const char* action, const QString& question, const QString& speech)
{
    m_isOpening = false;
    return call(
        "draft_or_update_plan", {{"question", toJson(question)}, {"planAction", action}}, speech);
}

LiveTurn LiveModel::changePlan(const Wish& wish, const QString& question)
{
    static const std::map<Wish::Kind, const char*> newSteps{{Wish::Kind::SplitPlan, "rewrite"},
        {Wish::Kind::AddStep, "add_steps"}, {Wish::Kind::RemoveStep, "remove_steps"}};
    PlanText plan = m_plan;
    // What was done last in a challenge may have ended the part before.
    if (wish.kind == Wish::Kind::ReopenStep && m_finishedPart.title == plan.title
        && std::ranges::all_of(plan.tasks, &PlanText::Task::isOpen))
        plan = std::exchange(m_finishedPart, {});
    const QString speech = *plan.grant(wish);
    if (plan == m_plan) return {.speech = speech};
    if (const auto action = newSteps.find(wish.kind); action != newSteps.end()) {
        m_changeBefore = std::exchange(m_change, Change{plan, speech});
        LiveTurn turn = draftPlan(action->second, question, "One moment, I am changing the plan.");
        // The program tells the planner only of a plan that is under way.
        if (!m_plan.current() && !turn.calls.empty())
            turn.calls[0].arguments["background"] = toJson(m_plan.outline());
        return turn;
    }
    m_plan = plan;
    m_isOpening = false;
    std::erase_if(m_challengeSteps, [this](const PlanText::Task& step) {
        return std::ranges::any_of(m_plan.tasks, [&step](const PlanText::Task& task) {
            return task.label == step.label && !task.isOpen();
        });
    });
    LiveTurn turn = showPlan(speech);
    const bool isChallenge = !m_challengeID.isEmpty() && m_plan.title == m_challengeTitle;
    const QString end = isChallenge ? "This part is done." : "All steps are done.";
    const TopicStep next = m_plan.current() ? currentStep() : TopicStep{m_plan.title, end, {}};
    if (m_showsCard || next.copyable) addCard(turn, next);
    return turn;
}

LiveTurn LiveModel::finishChallengeStep()
{
    if (!m_challengeID.isEmpty() && m_plan.current() && m_plan.title == m_challengeTitle)
        return changePlan({Wish::Kind::StepDone}, {});
    if (m_challengeID.isEmpty() || m_challengeSteps.empty())
        return {.speech = "You have no open step in a challenge."};
    const QString id = m_challengeSteps.front().id;
    m_challengeSteps.erase(m_challengeSteps.begin());
    return call("update_challenge_progress",
        {{"challengeID", toJson(m_challengeID)}, {"completedStepIDs", Json::array({toJson(id)})},
            {"phaseInsight", "One step further. Keep the rhythm."}},
        "Well done. I noted one more step of your challenge.");
}

// It has no way to the web but the program's tool. The user's browser has one.
LiveTurn LiveModel::search(const QString& query)
{
    if (m_tools.contains("web_search"))
        return call("web_search", {{"query", toJson(query)}, {"search_type", "instant"}},
            "I found nothing.");
    m_showsCard = true;
    const QString link = "https://duckduckgo.com/?q=" + QUrl::toPercentEncoding(query);
    return call("update_live_guide_overlay",
        {{"showPanel", true}, {"titleText", "Search the web"}, {"linkTitleText", toJson(query)},
            {"linkURL", toJson(link)}},
        "I can't search the web myself. This link does it in your browser.");
}

// A step as a card, with what can be copied or opened for it.
LiveTurn LiveModel::showCard(const TopicStep& step)
{
    m_showsCard = true;
    const bool isLong = step.label.size() > longestCardTitle;
    Json arguments{{"showPanel", true}, {"titleText", toJson(isLong ? m_plan.title : step.label)},
        {"bodyText", toJson(isLong ? step.label : step.detail)}};
    if (step.copyable) {
        arguments["copyableTitleText"] = "Command";
        arguments["copyableText"] = toJson(*step.copyable);
    } else if (const Topic* const topic = Topic::with(step.label)) {
        arguments["linkTitleText"] = toJson(topic->sources.front().title);
        arguments["linkURL"] = toJson(topic->sources.front().url);
    }
    return call("update_live_guide_overlay", arguments,
        explained(step.label, step.detail) + (step.copyable ? " Its command is under Now." : ""));
}

void LiveModel::addCard(LiveTurn& turn, const TopicStep& step)
{
    const LiveTurn card = showCard(step);
    turn.calls.insert(turn.calls.end(), card.calls.begin(), card.calls.end());
}

LiveTurn LiveModel::showCurrentCard()
{
    return m_plan.current() ? showCard(currentStep()) : LiveTurn{.speech = whatNext()};
}

LiveTurn LiveModel::answerChip(const QString& text)
{
    const QString action = lineAfter("\nAction id: ", text);
    const QString card = text.section("visible native action card:", 1).section("\n\n", 0, 0);
    if (action == "next") return changePlan({Wish::Kind::StepDone}, {});
    if (action == "summarize") return changePlan({Wish::Kind::Progress}, {});
    if (!m_plan.current())
        return {.speech = "You can say \"Make a plan for a blog\", \"What's on my screen?\" or "
                          "\"Start a challenge to learn Spanish\"."};
    if (action == "giveOptions")
        return {.speech = "You can say \"Done\", \"Skip this step\", \"Split the plan\" or \"I "
                          "don't understand this step\"."};
    // Somebody may have turned to another step than the one under way.
    const auto shown = std::ranges::find_if(
        m_plan.tasks, [&card](const PlanText::Task& task) { return card.contains(task.label); });
    if (shown != m_plan.tasks.end()) return {.speech = explained(shown->label, shown->detail)};
    if (card.contains("Title: ") && !card.contains(m_plan.title))
        return {.speech = "I know no more about this than what you see."};
    return {.speech = explained(m_plan.current()->label, m_plan.current()->detail)};
}

bool LiveModel::isAboutPlan(const QString& text) const
{
    const Topic& topic = Topic::of(text);
    return m_plan.current()
        && ((!topic.name.isEmpty() && &topic == &Topic::of(m_plan.title))
            || titleOf(text).compare(m_plan.title, Qt::CaseInsensitive) == 0);
}

const PlanText::Task* LiveModel::stepNamedIn(const QString& text, Wish::Kind kind) const
{
    using enum Wish::Kind;
    const bool isQuestion = kind == Guide || kind == ExplainStep;
    const bool isDeed = kind == Plan || kind == Unknown;
    const auto words = tellingWords(text);
    if ((!isQuestion && !isDeed && kind != Screen && kind != Thinking) || words.empty()
        || text.contains(anyCase("\\bplan\\b")) || lastSpeech().contains(Wish::askingForGoal))
        return nullptr;
    const auto isMeant = [&](const PlanText::Task& task) {
        const auto label = tellingWords(task.label);
        const bool isPart = std::ranges::includes(label, words);
        const bool isWhole = std::ranges::includes(words, label);
        return (isPart && (isWhole || isQuestion || (isDeed && words.size() > 1)))
            || (isWhole && isQuestion && label.size() > 1);
    };
    if (m_plan.current() && isMeant(*m_plan.current())) return m_plan.current();
    const auto step = std::ranges::find_if(m_plan.tasks, isMeant);
    return step == m_plan.tasks.end() ? nullptr : &*step;
}

TopicStep LiveModel::cardOf(const PlanText::Task& task) const
{
    TopicStep step{task.label, task.detail, {}};
    const auto own = std::ranges::find(m_guide, step.label, &TopicStep::label);
    const Topic* const topic = Topic::with(step.label);
    if (own != m_guide.end())
        step.copyable = own->copyable;
    else if (topic)
        step.copyable = topic->step(step.label)->copyable;
    return step;
}

void LiveModel::leavePlanFor(const QString& title)
{
    if (!m_plan.tasks.empty() && m_plan.title != title)
        m_earlierWork.insert(m_earlierWork.begin(), {m_plan.title, m_plan});
}

QString LiveModel::whatNext() { return *m_plan.grant({Wish::Kind::NextStep}); }

// Who asks for a plan wants a new one, whatever it is for. "Let's work on the blog" doesn't. Only
// in a new project another plan is meant without its name.
bool LiveModel::goesBackTo(const EarlierWork& work, const Wish& wish, const QString& text) const
{
    const bool hasPlan = !m_plan.tasks.empty();
    const bool isNew = !hasPlan && m_instructions.contains("This project is new.");
    if (hasPlan && isAboutPlan(text)) return false;
    if (wish.kind == Wish::Kind::NextStep || wish.kind == Wish::Kind::Progress) return isNew;
    // "Show me the plan", but not "Make me a checklist"
    if (wish.kind == Wish::Kind::Steps && wish.subject.isEmpty())
        return isNew && text.contains(anyCase("\\b(?:the|my|our)\\b"))
            && !text.contains(anyCase("\\b(?:make|create|write|start|prepare)\\b"));
    const QString titles[] = {work.project, work.plan.title};
    static const QRegularExpression ownPlan = anyCase("^(?:plan|project|list|steps?|tasks?|work)$");
    if (const auto thing = workNamedIn(text)) {
        const auto isWhole = [&](const QString& title) { return isSameTitle(*thing, title); };
        const auto isPart = [&](const QString& title) { return hasWords(title, *thing); };
        if (!isNew && thing->contains(ownPlan)) return false;
        // The plan under way stays where its name fits as well.
        const bool isUnderWay = m_plan.current();
        if (isUnderWay && isWhole(m_plan.title)) return false;
        return std::ranges::any_of(titles, isWhole)
            || (std::ranges::any_of(titles, isPart) && !(isUnderWay && isPart(m_plan.title)));
    }
    if (Wish::in(text).kind == Wish::Kind::Plan) return false;
    static const Wording named("{subject}");
    const auto name = named.subjectIn(PlainWords(text));
    return name && !hasPlan && (isSameTitle(*name, titles[0]) || isSameTitle(*name, titles[1]));
}

// Who no longer needs the wine might take its step for gone, and who says "No, Lisbon" might take
// that for understood.
QString LiveModel::answerToDenial(const QString& text) const
{
    static const Wording unneeded("(no|) (i|we) (do not (need|want) {what} (anymore|any more) "
                                  "{whatever}|no longer (need|want) {subject})");
    const PlainWords words(text);
    if (const auto thing = unneeded.subjectIn(words)) {
        if (!m_plan.current()) return allRight;
        const QString removal = "Remove the step about " + *thing;
        PlanText without = m_plan;
        without.grant(Wish::in(removal));
        return "All right, but the plan stays as it is."
            + (without == m_plan ? QString() : " To change it, say " + quotedAtEnd(removal));
    }
    static const Wording correction("(no|not) {whatever}");
    static const auto no = anyCase("^.*?\\bnot?\\b\\W*");
    const QString behind = QString(text).remove(no);
    // "No problem" and "No, wait" correct nothing.
    const bool isCorrection = correction.subjectIn(words)
        && (behind.contains(' ') || text.contains(','))
        && Wish::in(behind).kind != Wish::Kind::Nothing;
    return isCorrection ? everythingStays : allRight;
}

const std::vector<LiveModel::MessageRule> LiveModel::messageRules = {
    {"^\\[quillfern end-of-session context supplement request\\]",
        [](LiveModel& model, const QString&) {
            Json notes = Json::array();
            if (const auto* task = model.m_plan.current())
                notes.push_back(toJson("The work stopped at \"" + task->label + "\"."));
            return model.call("present_working_session_context_supplement",
                {{"visualContextNotes", notes}, {"implicitDecisions", Json::array()},
                    {"unrecordedBlockers", Json::array()}, {"confidence", "medium"}},
                {});
        }},
    {"^\\[quillfern starter nudge\\]",
        [](LiveModel& model, const QString& text) -> LiveTurn {
            if (model.m_plan.current()) return {.speech = model.whatNext()};
            return {.speech = Wish::askingForGoal
                    + (text.contains("hold-to-talk") ? " Hold the shortcut and tell me." : "")
                    + (model.m_plan.tasks.empty() ? "" : " You can also start the plan over.")};
        }},
    {"^\\[quillfern guide start request\\]",
        [](LiveModel& model, const QString& text) {
            const QString name = lineAfter("Name: ", text);
            if (!model.m_plan.current())
                model.m_plan =
                    planOf(name, model.m_guide.size() < 2 ? Topic::of(name).steps : model.m_guide);
            LiveTurn turn = model.showPlan("Let us begin. " + model.whatNext());
            if (model.m_plan.current()) model.addCard(turn, model.currentStep());
            return turn;
        }},
    {"^\\[quillfern silent next-step request\\]",
        [](LiveModel& model, const QString&) { return model.grant("What comes next?"); }},
    {"^\\[quillfern silent next-card request\\]",
        [](LiveModel& model, const QString&) { return model.showCurrentCard(); }},
    {"^\\[quillfern adaptive-bar quick action\\]",
        [](LiveModel& model, const QString& text) { return model.answerChip(text); }},
    {"^\\[quillfern delegated [\\w ]+ result\\]",
        [](LiveModel& model, const QString& text) -> LiveTurn {
            const QString answer =
                text.section("Speakable answer: ", 1).section("\nSay only", 0, 0);
            const QString title = lineAfter("\nPlan: ", text);
            const auto steps = stepsIn(text, planStep);
            if (title.isEmpty() || steps.empty() || text.contains("The app did not apply")
                || text.contains("conversation has moved to another plan"))
                return {.speech = answer};
            const auto change = std::exchange(model.m_change, std::nullopt);
            // Of a long plan the bar may show other finished steps.
            const bool isThatChange = change && change->plan.title == title
                && std::ranges::count(
                    steps, nameBeforeDash(*change->plan.current()), &TopicStep::label);
            model.leavePlanFor(title);
            model.m_plan = planOf(title, steps);
            if (isThatChange)
                model.m_plan = withStepsInSight(change->plan.shown(), std::move(model.m_plan));
            return {.speech = isThatChange ? change->speech : answer};
        }},
    {"^\\[quillfern delegated [\\w ]+ status\\]",
        [](LiveModel&, const QString& text) -> LiveTurn {
            // What follows is meant for the model: "Tell the user …"
            return {.speech = text.section('\n', 1).section(" Tell the user", 0, 0).trimmed()};
        }},
};
