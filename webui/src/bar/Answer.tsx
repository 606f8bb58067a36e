import { post } from "../native";
import { Button } from "../parts/Controls";
import { Log, Said } from "../parts/Messages";
import { text } from "../texts";
import { Detail, ReturnToPlan } from "./Card";
import type { BarState } from "./state";

// A typed question about the screen, with its answer or the whole conversation that it belongs to.
export function Answer({ state }: { state: BarState }) {
    const { preview, transcript } = state.screenQuestion;
    if (!preview) return null;
    const progress = state.deepThinking ? "" : text("bar.question.reading");
    return (
        <>
            {transcript.isPresented ? (
                <Log label={text("bar.question.earlier")}>
                    {transcript.messages.map(({ id, speaker, text: words, isLoading }) => (
                        <Said
                            key={id}
                            who={text(speaker === "user" ? "you" : "quillfern")}
                            isMine={speaker === "user"}
                        >
                            {isLoading ? progress : words}
                        </Said>
                    ))}
                </Log>
            ) : (
                <>
                    <p class="small">{text("bar.question.asked")}</p>
                    <h1 class="strong reading">{preview.questionText}</h1>
                    <p class="reading" role="status">
                        {preview.isLoading ? progress : preview.answerText}
                    </p>
                    {preview.detailText && <Detail words={preview.detailText} />}
                </>
            )}
            {!preview.isLoading && (
                <div class="actions hanging">
                    <Button
                        look="plain compact"
                        icon="more"
                        onClick={() => post("startNewScreenQuestionThread")}
                    >
                        {text("bar.question.new")}
                    </Button>
                    {transcript.isAvailable && (
                        <Button
                            look="plain compact"
                            icon="history"
                            aria-expanded={transcript.isPresented}
                            onClick={() => post("toggleScreenQuestionTranscript")}
                        >
                            {text("bar.question.earlier")}
                        </Button>
                    )}
                    {state.content.canReturnToPlan && <ReturnToPlan />}
                </div>
            )}
        </>
    );
}
