import { useState } from "preact/hooks";
import { post } from "../native";
import { type PageState, usePageState } from "../pageState";
import { Button, Composer } from "../parts/Controls";
import { Frond } from "../parts/Marks";
import { Notice, useToast } from "../parts/Messages";
import { Head, Panel } from "../parts/Panel";
import { Plan, type StepStatus, Steps } from "../parts/Plan";
import { text } from "../texts";

interface SampleState extends PageState {
    name: string;
    steps: { title: string; status: StepStatus }[];
}

// Shows how a page is put together, and is what the tests of the host open.
export function Sample() {
    const state = usePageState<SampleState>("sample/state");
    const [words, setWords] = useState("");
    const [failure, setFailure] = useState("");
    const [toast, say] = useToast();
    if (!state) return null;

    const press = async () => {
        const { count } = await post<{ count: number }>("sample/press", { words });
        say(text("sample.pressed", { count }));
    };
    const fail = () => post("sample/unheard-of").catch((error: Error) => setFailure(error.message));

    return (
        <Panel label={text("sample.title")} width={320} height={380}>
            <Head title={text("sample.title")} onClose={() => post("sample/close")} />
            <div class="body">
                <section class="line" role="status">
                    <Frond state="ready" size={36} />
                    <p class="title grow">{text("sample.greeting", { name: state.name })}</p>
                    <Steps label={text("sample.title")} statuses={state.steps.map((s) => s.status)} />
                </section>
                <section class="sheet">
                    <Plan label={text("sample.title")} steps={state.steps} />
                </section>
                <div class="actions">
                    <Button look="main" onClick={press}>
                        {text("sample.press")}
                    </Button>
                    <Button onClick={fail}>{text("sample.fail")}</Button>
                    <a href="https://example.com/more" target="_blank">
                        {text("sample.read")}
                    </a>
                </div>
                {failure && <Notice isFailure>{failure}</Notice>}
                <Composer
                    label={text("sample.write")}
                    value={words}
                    onInput={setWords}
                    onSend={press}
                />
            </div>
            {toast}
        </Panel>
    );
}
