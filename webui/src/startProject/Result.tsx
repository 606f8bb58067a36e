import { post } from "../native";
import { Button } from "../parts/Controls";
import { Frond, Icon } from "../parts/Marks";
import { Scroll, useTitleFocus } from "../parts/Panel";
import { Plan } from "../parts/Plan";
import { WebLink } from "../parts/WebLink";
import { dateOf, text } from "../texts";
import { type AppliedPlan, type Phase, phases } from "./planning";

export function Progress({ phase, onCancel }: { phase: Phase; onCancel: () => void }) {
    const heading = useTitleFocus();
    const current = phases.findIndex((each) => each === phase);
    const status = (index: number) => {
        if (phase === "done" || index < current) return "done";
        return index === current ? "active" : "pending";
    };
    return (
        <>
            <Scroll label={text("project.progress")} class="body near">
                <div class="stack narrow opening">
                    <h2 ref={heading} class="large" tabIndex={-1}>
                        {text("project.progress")}
                    </h2>
                    <p>{text("project.progress.words")}</p>
                </div>
                <Plan
                    label={text("project.progress")}
                    steps={phases.map((each, index) => ({
                        title: text(`project.${each}`),
                        status: status(index),
                    }))}
                />
                <p class="only-heard" role="status">
                    {current >= 0 && text(`project.${phases[current]!}`)}
                </p>
            </Scroll>
            <footer class="foot">
                <Button onClick={onCancel}>{text("cancel")}</Button>
            </footer>
        </>
    );
}

function sizeOf({ appliedKind, stepCount }: AppliedPlan): string {
    if (appliedKind === "challenge") return text("project.result.challenge");
    if (stepCount < 1) return text("project.result.plan");
    return text(stepCount === 1 ? "project.result.step" : "project.result.steps", { count: stepCount });
}

export function Result({ plan }: { plan: AppliedPlan }) {
    const { title, verification } = plan;
    const heading = useTitleFocus();
    const count = verification?.sourceCount ?? 0;
    return (
        <>
            <Scroll label={text("project.result")} class="body near">
                <div class="stack narrow opening result" role="status">
                    <Frond state="live" size={44} />
                    <h2 ref={heading} class="large reading" tabIndex={-1}>
                        {title || text("project.result")}
                    </h2>
                    <p>{sizeOf(plan)}</p>
                </div>
                {verification && count > 0 && (
                    <section>
                        <h3 class="strong">
                            {text(count === 1 ? "project.source" : "project.sources", { count })}
                        </h3>
                        <p class="small">{dateOf(verification.verifiedAt)}</p>
                        <ul class="sources">
                            {verification.sources.map((source, index) => (
                                <li key={index}>
                                    <WebLink url={source.url} class="row">
                                        <span class="grow one-line">{source.title || source.url}</span>
                                        <Icon name="open" />
                                    </WebLink>
                                </li>
                            ))}
                        </ul>
                    </section>
                )}
            </Scroll>
            <footer class="foot">
                <span class="grow" />
                <Button look="main" onClick={() => post("close")}>
                    {text("done")}
                </Button>
            </footer>
        </>
    );
}
