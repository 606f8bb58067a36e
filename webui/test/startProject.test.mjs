import assert from "node:assert/strict";
import { test } from "node:test";
import { withReply } from "../src/startProject/intake";
import { planRequest, withAnswers } from "../src/startProject/planning";

const asked = {
    turns: [{ role: "user", text: "A site for my photos" }],
    slots: { goal: "photos", time: "a week" },
    chips: [],
    project: null,
    isReady: false,
    isWaiting: true,
    failure: null,
};
const reply = {
    kind: "collect",
    updatedSlots: { time: null, level: "new" },
    assistantMessage: "How many?",
    suggestedChips: [{ title: "Fifty", text: "About fifty." }],
    ready: false,
    resolvedProject: null,
};

test("an answer updates what is known and keeps the rest", () => {
    const answered = withReply(asked, reply);
    assert.deepEqual(answered.slots, { goal: "photos", time: null, level: "new" });
    assert.deepEqual(answered.turns.at(-1), { role: "assistant", text: "How many?" });
    assert.equal(answered.isWaiting, false);

    const project = { title: "Photo site", summary: "", requirements: [] };
    const resolved = withReply(answered, { ...reply, resolvedProject: project });
    assert.equal(withReply(resolved, reply).project, project);
});

test("a failure loses nothing that was said", () => {
    const failed = withReply(asked, { kind: "error", message: "Sign in again." });
    assert.deepEqual(failed, { ...asked, isWaiting: false, failure: "Sign in again." });
});

test("the planner always gets a goal and a starting point", () => {
    assert.deepEqual(planRequest(asked), {
        goal: "A site for my photos",
        background: "A site for my photos",
        constraints: "",
        resultKind: "guided_project",
    });
    const project = { title: "Photo site", summary: "For friends", requirements: ["Fast", "Free"] };
    const request = planRequest({ ...withReply(asked, reply), project });
    assert.equal(request.goal, "Photo site");
    assert.equal(request.background, "For friends\nA site for my photos");
    assert.equal(request.constraints, "Fast\nFree");
    const slots = { ...asked.slots, result_kind: "challenge" };
    assert.equal(planRequest({ ...asked, slots }).resultKind, "challenge");
    const { background } = planRequest({ ...asked, project }, " In French, too ");
    assert.equal(background, "For friends\nIn French, too\nA site for my photos");
});

test("the answers to the last questions come first, and each question has one", () => {
    const answer = (question, answer) => ({ question, answer });
    const questions = [{ id: "1", question: "Level?" }, { id: "2", question: "Time?" }];
    const earlier = [answer("Subject?", "Birds"), answer("Time?", "A day")];
    assert.deepEqual(withAnswers(earlier, questions, [answer("Time?", "A week")]), [
        answer("Time?", "A week"),
        answer("Subject?", "Birds"),
    ]);
});
