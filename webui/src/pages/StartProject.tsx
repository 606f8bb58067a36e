import { useRef, useState } from "preact/hooks";
import { post } from "../native";
import { usePageState } from "../pageState";
import { Button } from "../parts/Controls";
import { Empty } from "../parts/Messages";
import { Head, Panel, Scroll } from "../parts/Panel";
import { useIntake } from "../startProject/intake";
import {
    type ClarificationAnswer,
    planRequest,
    type Question,
    type Stage,
    usePlanning,
    withAnswers,
} from "../startProject/planning";
import { Questions } from "../startProject/Questions";
import { Progress, Result } from "../startProject/Result";
import { Talk } from "../startProject/Talk";
import { text } from "../texts";
import { useWantedHeight } from "../wantedHeight";

// Higher than this, a conversation scrolls.
const tallest = 680;

// From a wish to a plan: a conversation, questions if the planner has any, and what came of it.
export function StartProject() {
    const state = usePageState("startProject/appearance");
    const [aimsHigher, setAimsHigher] = useState(false);
    const [words, setWords] = useState("");
    const { intake, say, sayAgain } = useIntake(aimsHigher);
    const { stage, setStage, generate, cancel } = usePlanning();
    const questions = useRef<Question[]>([]);
    const answers = useRef<ClarificationAnswer[]>([]);
    const isForced = useRef(false);
    useWantedHeight(tallest);
    if (!state) return null;

    const plan = () =>
        generate({
            ...planRequest(intake, words),
            stretchOptIn: aimsHigher,
            clarificationAnswers: answers.current,
            forcePlan: isForced.current,
        });
    // What the plan was asked for in
    const form = (): Stage =>
        questions.current.length
            ? { kind: "clarify", questions: questions.current }
            : { kind: "talk" };
    const contents = () => {
        switch (stage.kind) {
            case "talk":
                return (
                    <Talk
                        intake={intake}
                        words={words}
                        onWrite={setWords}
                        aimsHigher={aimsHigher}
                        onAimHigher={setAimsHigher}
                        onSay={say}
                        onSayAgain={sayAgain}
                        onPlan={() => {
                            questions.current = [];
                            answers.current = [];
                            isForced.current = false;
                            void plan();
                        }}
                    />
                );
            case "progress":
                return <Progress phase={stage.phase} onCancel={() => cancel(form())} />;
            case "clarify":
                return (
                    <Questions
                        questions={stage.questions}
                        known={Object.fromEntries(
                            answers.current.map(({ question, answer }) => [question, answer]),
                        )}
                        onAnswer={(given, forcePlan) => {
                            questions.current = stage.questions;
                            answers.current = withAnswers(answers.current, stage.questions, given);
                            isForced.current = forcePlan;
                            void plan();
                        }}
                    />
                );
            case "applied":
                return <Result plan={stage} />;
            case "error":
                return (
                    <Scroll label={text("project.failed")} class="body">
                        <Empty title={text("project.failed")} words={stage.message} isFailure>
                            <Button look="main" onClick={plan}>
                                {text("tryAgain")}
                            </Button>
                            <Button onClick={() => setStage(form())}>
                                {text("project.change")}
                            </Button>
                        </Empty>
                    </Scroll>
                );
        }
    };
    return (
        <Panel label={text("project.title")} width={460} height="window">
            <Head
                title={text("project.title")}
                onClose={() => post("close")}
                question={
                    stage.kind !== "applied" &&
                    (intake.turns.length > 0 || words.trim() !== "") &&
                    text("project.delete.question")
                }
            />
            {contents()}
        </Panel>
    );
}
