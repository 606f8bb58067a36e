import { text } from "../texts";
import type { SessionSummary } from "./states";

interface SummaryPointsProps {
    summary: SessionSummary & { memoryItems?: string[] };
    class?: string;
}

// What a session's summary lists, in two columns.
export function SummaryPoints({ summary, class: extra = "" }: SummaryPointsProps) {
    const lists = [
        { title: text("bar.summary.done"), items: summary.completedItems },
        { title: text("bar.summary.decided"), items: summary.decisions },
        { title: text("bar.summary.blocked"), items: summary.blockers },
        { title: text("bar.summary.next"), items: summary.nextSteps },
        { title: text("history.remembered"), items: summary.memoryItems ?? [] },
    ].filter(({ items }) => items.length);
    if (!lists.length) return null;
    return (
        <div class={`two-columns ${extra}`}>
            {lists.map(({ title, items }) => (
                <section key={title}>
                    <h2 class="strong">{title}</h2>
                    <ul class="points reading">
                        {items.map((item, index) => (
                            <li key={index}>{item}</li>
                        ))}
                    </ul>
                </section>
            ))}
        </div>
    );
}
