import { post } from "../native";
import { Button, Row } from "../parts/Controls";
import { Frond } from "../parts/Marks";
import { Notice } from "../parts/Messages";
import { Permission } from "../parts/Permission";
import { Steps } from "../parts/Plan";
import type { Permissions } from "../parts/states";
import { text } from "../texts";
import { Live } from "./Live";
import { ShowBar, Status } from "./Status";
import type { CompanionState, CurrentProject, TemplateImport } from "./state";

export function Home({ state }: { state: CompanionState }) {
    const { beta, permissions, session, statusKind, statusText } = state;
    if (!beta.isGoogleSignedIn) return <SignIn state={state} />;
    if (session.isActive)
        return (
            <>
                <Live state={state} />
                <Import offer={state.sessionInstructionImport} />
            </>
        );
    switch (statusKind) {
        case "needsAccess":
            return (
                <>
                    <Status frond="off" title={statusText}>
                        {text("companion.needsAccess")}
                    </Status>
                    <Import offer={state.sessionInstructionImport} />
                    <Access permissions={permissions} />
                    <Elsewhere state={state} />
                </>
            );
        case "error":
            return (
                <>
                    <Status frond="failed" title={statusText}>
                        {text("companion.ended")}
                    </Status>
                    {session.latestErrorMessage && (
                        <Notice isFailure>
                            <p class="reading">{session.latestErrorMessage}</p>
                        </Notice>
                    )}
                    <WaysOn state={state} start={text("bar.startAgain")} />
                </>
            );
        default:
            return <Ready state={state} />;
    }
}

function Ready({ state }: { state: CompanionState }) {
    return (
        <>
            <Status frond="ready" title={state.statusText}>
                {text("companion.off")}
            </Status>
            {!state.permissions.accessibility && <Shortcuts isGranted={false} />}
            <WaysOn state={state} start={text("companion.start")} />
        </>
    );
}

// What can be done while no session runs. `start` names the next one when there is no project.
function WaysOn({ state, start }: { state: CompanionState; start: string }) {
    const { currentProject, session, sessionInstructionImport } = state;
    return (
        <>
            <Import offer={sessionInstructionImport} />
            {sessionInstructionImport.state !== "ready" &&
                (currentProject ? (
                    <Project project={currentProject} />
                ) : (
                    <Button look="main wide" onClick={() => post("companion/startLiveMode")}>
                        {start}
                    </Button>
                ))}
            {(currentProject || !session.isAdaptiveBarVisible) && (
                <div class="actions">
                    {currentProject && (
                        <Button
                            look="grow"
                            icon="mic"
                            onClick={() => post("companion/startQuickLiveMode")}
                        >
                            {text("companion.newSession")}
                        </Button>
                    )}
                    {!session.isAdaptiveBarVisible && <ShowBar look="grow" />}
                </div>
            )}
            <Elsewhere state={state} />
        </>
    );
}

function Project({ project }: { project: CurrentProject }) {
    const { activePlanItemTitle, planItems, planProgressText, sourceLabel, summaryText } = project;
    const detail = activePlanItemTitle
        ? text("companion.next", { step: activePlanItemTitle })
        : summaryText;
    return (
        <section class="sheet stack narrow" aria-label={text("companion.project")}>
            <div class="line">
                <p class="small grow">{sourceLabel}</p>
                {planItems.length > 0 &&
                    (planItems.length <= 8 ? (
                        <Steps
                            label={planProgressText}
                            statuses={planItems.map(({ status }) => status)}
                        />
                    ) : (
                        <p class="small">{planProgressText}</p>
                    ))}
            </div>
            <h2 class="strong two-lines" title={project.titleText}>
                {project.titleText}
            </h2>
            {detail && <p class="small two-lines">{detail}</p>}
            <Button look="main wide below" onClick={() => post("companion/startLiveMode")}>
                {text(project.hasResumableActivity ? "companion.continue" : "companion.begin")}
            </Button>
        </section>
    );
}

// A guided project that was opened on the website.
function Import({ offer }: { offer: TemplateImport }) {
    const { detailText, state, templateName, templateSummary, titleText } = offer;
    const dismiss = () => post("companion/dismissSessionInstructionTemplateImport");
    switch (state) {
        case "idle":
            return null;
        case "loading":
            return (
                <section class="line" role="status">
                    <Frond state="thinking" />
                    <p>{titleText}</p>
                </section>
            );
        case "ready":
            return (
                <section class="sheet stack narrow" role="status">
                    <p class="small">{titleText}</p>
                    <h2 class="strong">{templateName}</h2>
                    <p class="small">{templateSummary}</p>
                    <div class="actions below">
                        <Button
                            look="main grow"
                            onClick={() => post("companion/applySessionInstructionTemplateImport")}
                        >
                            {text("companion.useProject")}
                        </Button>
                        <Button look="plain" onClick={dismiss}>
                            {text("companion.notNow")}
                        </Button>
                    </div>
                </section>
            );
        case "failed":
            return (
                <Notice isFailure>
                    <div class="stack">
                        <div>
                            <p class="strong">{titleText}</p>
                            <p class="reading">{detailText}</p>
                        </div>
                        <Button look="compact start" onClick={dismiss}>
                            {text("dismiss")}
                        </Button>
                    </div>
                </Notice>
            );
    }
}

const ask = (kind: string) => () => post("companion/requestPermission", { kind });

function Access({ permissions }: { permissions: Permissions }) {
    const { isRequestingScreenContent, microphone, microphoneButtonTitle } = permissions;
    const isShared = permissions.screenRecording;
    const isSeen = isShared && permissions.screenContent;
    return (
        <div>
            <Permission
                icon="mic"
                name={text("permission.microphone")}
                isGranted={microphone}
                action={microphoneButtonTitle}
                onAsk={ask("microphone")}
            />
            <Permission
                icon="screen"
                name={text("permission.screen")}
                isGranted={isSeen}
                action={text(isShared ? "allow" : "open")}
                isWaiting={isRequestingScreenContent}
                onAsk={ask(isShared ? "screenContent" : "screenRecording")}
            />
            <Shortcuts isGranted={permissions.accessibility} />
            <Row
                icon="project"
                onClick={() =>
                    post("companion/showOnboarding", {
                        step: isSeen ? "microphone" : "screenAccess",
                    })
                }
            >
                {text("companion.setUp")}
            </Row>
        </div>
    );
}

function Shortcuts({ isGranted }: { isGranted: boolean }) {
    return (
        <Permission
            icon="keyboard"
            name={text("permission.shortcuts")}
            isGranted={isGranted}
            action={text("open")}
            onAsk={ask("accessibility")}
        />
    );
}

// What else can be opened from here.
function Elsewhere({ state }: { state: CompanionState }) {
    const { activeDetailText, activeTitle } = state.challenges;
    return (
        <nav>
            <Row icon="challenge" onClick={() => post("companion/showChallenges")}>
                {activeTitle ? (
                    <>
                        <span class="one-line block">{activeTitle}</span>
                        <span class="small one-line block">{activeDetailText}</span>
                    </>
                ) : (
                    text("challenges")
                )}
            </Row>
            <Row icon="history" onClick={() => post("companion/showHistory", { tab: "projects" })}>
                {text("companion.history")}
            </Row>
            <Row icon="more" onClick={() => post("companion/openProjectPlanner")}>
                {text("companion.newProject")}
            </Row>
            <Row icon="open" onClick={() => post("companion/openProjectTemplates")}>
                {text("companion.templates")}
            </Row>
        </nav>
    );
}

function SignIn({ state: { beta } }: { state: CompanionState }) {
    if (beta.isValidating)
        return (
            <>
                <Status frond="thinking" title={text("signIn.waiting")}>
                    {text("signIn.waiting.words")}
                </Status>
                <Button look="wide" onClick={() => post("cancelSignIn")}>
                    {text("cancel")}
                </Button>
            </>
        );
    return (
        <>
            <Status frond="off" title={text("companion.signedOut")}>
                {text("companion.signedOut.words")}
            </Status>
            {beta.errorMessage && (
                <Notice isFailure>
                    <p class="reading">{beta.errorMessage}</p>
                </Notice>
            )}
            <Button look="main wide" onClick={() => post("startSignIn")}>
                {text("signIn")}
            </Button>
        </>
    );
}
