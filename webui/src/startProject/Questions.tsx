import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { Button } from "../parts/Controls";
import { Scroll } from "../parts/Panel";
import { text } from "../texts";
import type { ClarificationAnswer, Question } from "./planning";

interface QuestionsProps {
    questions: Question[];
    // What was answered before, by question.
    known: Record<string, string>;
    onAnswer: (answers: ClarificationAnswer[], forcePlan: boolean) => void;
}

// What the planner still has to know.
export function Questions({ questions, known, onAnswer }: QuestionsProps) {
    const [answers, setAnswers] = useState(known);
    const form = useRef<HTMLFormElement>(null);
    useLayoutEffect(() => form.current?.querySelector("input")?.focus(), []);

    const given = questions
        .map(({ question }) => ({ question, answer: answers[question]?.trim() ?? "" }))
        .filter(({ answer }) => answer);
    return (
        <form
            class="whole"
            ref={form}
            onSubmit={(event) => {
                event.preventDefault();
                if (given.length) onAnswer(given, false);
            }}
        >
            <Scroll label={text("project.questions")} class="body near">
                <div class="stack narrow">
                    <h2 class="title">{text("project.questions")}</h2>
                    <p>{text("project.questions.words")}</p>
                </div>
                {questions.map(({ id, question }) => (
                    <label key={id} class="stack asked">
                        <span class="strong reading">{question}</span>
                        <input
                            class="input"
                            name={id}
                            value={answers[question] ?? ""}
                            onInput={({ currentTarget: { value } }) =>
                                setAnswers((now) => ({ ...now, [question]: value }))
                            }
                        />
                    </label>
                ))}
            </Scroll>
            <footer class="foot">
                <Button look="plain" onClick={() => onAnswer(given, true)}>
                    {text("project.anyway")}
                </Button>
                <span class="grow" />
                <Button look="main" type="submit" disabled={!given.length}>
                    {text("continue")}
                </Button>
            </footer>
        </form>
    );
}
