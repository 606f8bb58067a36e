import assert from "node:assert/strict";
import { test } from "node:test";
import { states } from "../dev/adaptiveBar";
import {
    canSend,
    frondState,
    isNotice,
    offersWaysToStart,
    shownOnTab,
    subjectOnTab,
    transcriptEntries,
} from "../src/bar/shown";

const { allSteps, card, exchange, ready, screenAnswer, transcript } = states;
const on = (selectedSurface, state) => ({ ...state, selectedSurface });
const withContent = (state, content) => ({ ...state, content: { ...state.content, ...content } });

test("each tab draws what belongs to it", () => {
    const planWithCard = { ...allSteps, content: card.content };
    const message = withContent(card, { richCardSource: "screenAnalysis" });
    const cases = [
        ["the card", on("now", card), "card"],
        ["without a card, what was said last", on("now", exchange), "exchange"],
        ["nothing yet", on("now", ready), "nothing"],
        ["the plan, though a card belongs to something else", on("plan", planWithCard), "plan"],
        ["no plan, though there is a card", on("plan", card), "nothing"],
        ["an answer before everything", on("transcript", { ...screenAnswer, content: card.content }), "answer"],
        ["a message of the application", on("transcript", message), "card"],
        ["the conversation, not the card", on("transcript", { ...transcript, content: card.content }), "transcript"],
        ["nobody has spoken", on("transcript", card), "nothing"],
    ];
    for (const [name, state, shown] of cases) assert.equal(shownOnTab(state), shown, name);
});

test("the whole session's words show when it is over", () => {
    const words = {
        ...transcript,
        transcript: { ...transcript.transcript, sessionEntries: [{ id: 9 }] },
    };
    const withStatus = (status) => ({ ...words, liveStatus: { ...words.liveStatus, status } });
    assert.deepEqual(transcriptEntries(withStatus("connected")), words.transcript.entries);
    assert.deepEqual(transcriptEntries(withStatus("disconnected")), [{ id: 9 }]);
});

test("the small bar knows a notice from a line that opens", () => {
    assert.equal(isNotice(states.notice), true);
    assert.equal(isNotice(states.listening), false);
    assert.equal(isNotice(ready), false);
    const plan = withContent(ready, { minimizedText: "A task", canExpandMinimizedContent: true });
    assert.equal(isNotice(plan), false);
});

test("other ways to start are offered only beside the start button", () => {
    assert.equal(offersWaysToStart(ready), true);
    assert.equal(offersWaysToStart(states.notice), false);
    assert.equal(offersWaysToStart(states.question), false);
    const options = ready.liveStartContext.options.map((option) => ({ ...option, isEnabled: false }));
    const disabled = { ...ready, liveStartContext: { ...ready.liveStartContext, options } };
    assert.equal(offersWaysToStart(disabled), false);
});

test("a prompt is sent where somebody can answer it", () => {
    const session = { ...card.textPrompt, isScreenAnalysisAvailable: false };
    const screen = ready.textPrompt;
    assert.equal(canSend(session), true);
    assert.equal(canSend({ ...session, isLivePaused: true }), true); // which tells that it is paused
    assert.equal(canSend({ ...session, mode: "screenAnalysis" }), false);
    assert.equal(canSend(screen), true);
    assert.equal(canSend({ ...screen, isScreenAnalysisLoading: true }), false);
    assert.equal(canSend({ ...screen, isScreenAnalysisAvailable: false }), false);
});

test("the frond tells the state", () => {
    const at = (status, changes = {}) =>
        frondState(ready.activity, { ...ready.liveStatus, status, ...changes });
    assert.equal(frondState(card.activity, card.liveStatus), "listening");
    assert.equal(at("connected"), "live");
    assert.equal(at("connected", { isLivePaused: true }), "paused");
    assert.equal(at("disconnected"), "ready");
    assert.equal(at("disconnected", { canStart: false }), "off");
    assert.equal(at("failed"), "failed");
});

test("another answer is read from its start, one that grows from where it is", () => {
    const now = on("now", card);
    const withBelow = (...belowCard) => ({ ...now, recentExchange: { ...now.recentExchange, belowCard } });
    const cases = [
        ["another card", now, withContent(now, { bodyText: "Something else" }), false],
        ["the conversation instead", now, on("transcript", { ...transcript, content: card.content }), false],
        ["another question below the card", withBelow({ id: 1 }), withBelow({ id: 3 }), false],
        ["its answer", withBelow({ id: 1 }), withBelow({ id: 1 }, { id: 2 }), true],
        ["other chips", now, { ...now, quickActions: [] }, true],
    ];
    for (const [name, before, after, isSame] of cases)
        assert.equal(subjectOnTab(before) === subjectOnTab(after), isSame, name);
});
