import { post } from "../native";
import { type PageState, usePageState } from "../pageState";
import { Button, Tool } from "../parts/Controls";
import { Empty } from "../parts/Messages";
import { Head, Panel, Scroll } from "../parts/Panel";
import { Span } from "../parts/Plan";
import { text } from "../texts";

interface Challenge {
    challengeID: string;
    title: string;
    status: "active" | "paused" | "completed" | "archived" | "abandoned";
    isCurrentWork: boolean;
    canBeFocused: boolean;
    isFocused: boolean;
    currentDay: number;
    totalDays: number;
    activeMilestoneTitle: string | null;
    detailText: string;
}

interface ChallengesState extends PageState {
    challenges: Challenge[];
    activeChallengeID: string | null;
    statusText?: string; // why there are none yet
}

export function Challenges() {
    const state = usePageState<ChallengesState>("challenge/state");
    if (!state) return null;
    const { challenges } = state;
    const focused = challenges.filter(({ isFocused }) => isFocused);
    const others = challenges.filter((each) => each.isCurrentWork && !each.isFocused);
    const earlier = challenges.filter((each) => !each.isCurrentWork && !each.isFocused);
    return (
        <Panel label={text("challenges")} width="window" height="window">
            <Head title={text("challenges")} onClose={() => post("challenge/close")} />
            {challenges.length ? (
                <Scroll label={text("challenges")} class="body">
                    {focused.length > 0 && (
                        <ul class="stack" aria-label={text("challenges.focused")}>
                            {focused.map((each) => (
                                <Item key={each.challengeID} challenge={each} />
                            ))}
                        </ul>
                    )}
                    <Group title={text("challenges.others")} challenges={others} />
                    <Group title={text("challenges.earlier")} challenges={earlier} />
                </Scroll>
            ) : (
                <Empty
                    title={state.statusText ?? text("challenges.none")}
                    words={text("challenges.none.words")}
                />
            )}
        </Panel>
    );
}

function Group({ title, challenges }: { title: string; challenges: Challenge[] }) {
    if (!challenges.length) return null;
    return (
        <section>
            <h2 class="small">{title}</h2>
            <ul class="stack challenges" aria-label={title}>
                {challenges.map((each) => (
                    <Item key={each.challengeID} challenge={each} />
                ))}
            </ul>
        </section>
    );
}

type Action = "setFocus" | "pause" | "resume" | "archive" | "restore";

function Item({ challenge }: { challenge: Challenge }) {
    const { challengeID: id, currentDay, isCurrentWork, isFocused, status, title, totalDays } = challenge;
    // Each challenge has the same buttons: their names tell which one they are about.
    const attributes = (action: Action) => ({
        "aria-label": `${text(`challenges.${action}`)}: ${title}`,
        title: text(`challenges.${action}`),
        onClick: () => post(`challenge/${action}`, { id }),
    });
    const button = (action: Action, icon?: "pause") => (
        <Button look="compact" icon={icon} {...attributes(action)}>
            {text(`challenges.${action}`)}
        </Button>
    );
    const tool = (action: Action, icon: "pause" | "archive") => (
        <Tool icon={icon} label={text(`challenges.${action}`)} {...attributes(action)} />
    );
    return (
        <li class={isFocused ? "sheet stack narrow" : "stack narrow"}>
            <div class="line">
                <div class="grow">
                    <h3 class="strong one-line" title={title}>
                        {title}
                    </h3>
                    <p class="small one-line" title={challenge.detailText}>
                        {challenge.detailText}
                    </p>
                </div>
                {isFocused && status === "active" && button("pause", "pause")}
                {!isFocused && challenge.canBeFocused && button("setFocus")}
                {!isFocused && status === "active" && tool("pause", "pause")}
                {status === "paused" && button("resume")}
                {isCurrentWork && tool("archive", "archive")}
                {(status === "archived" || status === "abandoned") && button("restore")}
            </div>
            {isCurrentWork && (
                <Span
                    label={text("challenges.days", { day: currentDay, count: totalDays })}
                    value={Math.round((100 * currentDay) / Math.max(totalDays, 1))}
                    isResting={status === "paused"}
                />
            )}
        </li>
    );
}
