import { post } from "../native";
import { Button, Tool } from "../parts/Controls";
import { Frond, type FrondState } from "../parts/Marks";
import { Scroll } from "../parts/Panel";
import { Plan, Steps, type StepStatus } from "../parts/Plan";
import { text } from "../texts";
import type { BarPlan, PlanTask } from "./state";

const shownStatus = ({ isActive, status }: PlanTask): StepStatus =>
    isActive && status === "pending" ? "active" : status;

// The lying stem is readable with this many steps at most.
const mostSteps = 8;

export function PlanTab({ plan, frond }: { plan: BarPlan; frond: FrondState | null }) {
    const { currentTaskIndex: index, isExpanded, taskCount, tasks, tasksAbove, title } = plan;
    const task = tasks[index];
    const place = { number: tasksAbove + index + 1, count: taskCount };
    const others = text(taskCount > tasks.length ? "bar.plan.more" : "bar.plan.all");
    return (
        <>
            <Scroll
                label={text("bar.plan.task", place)}
                class={isExpanded ? "topic stack task fixed" : "topic stack task"}
                subject={task?.labelText}
            >
                {frond && <Frond state={frond} />}
                <div class="stack tight">
                    <p class="small one-line">
                        {title ? text("bar.plan.titled", { title, ...place }) : text("bar.plan.task", place)}
                    </p>
                    <h1 class="title reading" aria-live="polite">
                        {task?.labelText}
                    </h1>
                    {task?.detailText && <p class="reading">{task.detailText}</p>}
                </div>
            </Scroll>
            <div class="line pager">
                {tasks.length <= mostSteps && (
                    <Steps label={text("bar.plan.task", place)} statuses={tasks.map(shownStatus)} />
                )}
                <span class="grow" />
                {tasks.length > 1 && (
                    <Button
                        look="plain compact"
                        icon={isExpanded ? "up" : "down"}
                        aria-expanded={isExpanded}
                        onClick={() => post("togglePlanExpanded")}
                    >
                        {isExpanded ? text("bar.plan.fewer") : others}
                    </Button>
                )}
                <Tool
                    icon="left"
                    label={text("bar.plan.previous")}
                    aria-disabled={!plan.canGoPrevious}
                    onClick={() => post("previousTask")}
                />
                <Tool
                    icon="right"
                    label={text("bar.plan.next")}
                    aria-disabled={!plan.canGoNext}
                    onClick={() => post("nextTask")}
                />
            </div>
            {isExpanded && (
                <Scroll label={others} class="below-rule">
                    <Plan
                        label={text("bar.plan")}
                        steps={tasks.map((each) => ({
                            title: each.labelText,
                            status: shownStatus(each),
                        }))}
                        onSelect={(selected) => post("jumpToTask", { index: selected })}
                    />
                </Scroll>
            )}
        </>
    );
}
