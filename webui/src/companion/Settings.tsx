import { useState } from "preact/hooks";
import { post } from "../native";
import { Button, Switch, Tool } from "../parts/Controls";
import { Keys } from "../parts/Keys";
import { Icon } from "../parts/Marks";
import { AskFirst, useToast } from "../parts/Messages";
import { Scroll } from "../parts/Panel";
import { text } from "../texts";
import type { Draft } from "./draft";
import { Instructions } from "./Instructions";
import { Choice, Section, Setting } from "./Setting";
import type { CompanionState, ResponseLanguage, Settings, Shortcut } from "./state";

interface SettingsProps {
    state: CompanionState;
    instructions: Draft;
}

export function Settings({ state, instructions }: SettingsProps) {
    const [toast, say] = useToast();
    const { beta, session, settings } = state;
    return (
        <>
            <Scroll key="settings" label={text("settings")} class="body settings">
                <Talking state={state} />
                <Look settings={settings} />
                <Seen settings={settings} />
                {beta.isGoogleSignedIn && (
                    <>
                        <Memory memory={settings.workflowMemory} />
                        <Instructions session={session} draft={instructions} onDone={say} />
                    </>
                )}
                <Section title={text("settings.account")}>
                    <Setting
                        name={
                            beta.isGoogleSignedIn
                                ? settings.accountEmail
                                : text("companion.signedOut")
                        }
                    >
                        {beta.isGoogleSignedIn ? (
                            <Button
                                look="compact"
                                onClick={() => {
                                    void post("companion/signOut");
                                    // Here "Quit" would move below the pointer.
                                    void post("companion/back");
                                }}
                            >
                                {text("settings.signOut")}
                            </Button>
                        ) : (
                            <Button look="compact" onClick={() => post("companion/back")}>
                                {text("settings.signIn")}
                            </Button>
                        )}
                    </Setting>
                </Section>
                {beta.isGoogleSignedIn && settings.isDeveloperAccount && (
                    <ForDevelopers state={state} onDone={say} />
                )}
                <footer>
                    <div class="actions last-line">
                        <Button
                            look="plain compact"
                            onClick={() => post("companion/checkForUpdates")}
                        >
                            {text("settings.updates")}
                        </Button>
                        <Button look="plain compact" onClick={() => post("companion/openFeedback")}>
                            {text("settings.feedback")}
                        </Button>
                        <span class="grow" />
                        <Button look="plain compact" onClick={() => post("companion/quit")}>
                            {text("settings.quit")}
                        </Button>
                    </div>
                    <p class="small">
                        {text("settings.version", { version: settings.appVersionText })}
                    </p>
                </footer>
            </Scroll>
            {toast}
        </>
    );
}

const languages: { value: ResponseLanguage; key: "settings.auto" | null; label: string }[] = [
    { value: "automatic", key: "settings.auto", label: "" },
    { value: "english", key: null, label: "English" },
    { value: "traditionalChineseTaiwan", key: null, label: "繁中" },
];

function Talking({ state: { session, settings } }: { state: CompanionState }) {
    const { geminiLiveVoiceNames, selectedGeminiLiveVoiceName: voice } = settings;
    return (
        <Section title={text("settings.talking")}>
            <HoldShortcut shortcut={settings.shortcut} />
            {settings.canSelectLanguage && (
                <Choice
                    name={text("settings.language")}
                    options={languages.map(({ value, key, label }) => ({
                        value,
                        label: key ? text(key) : label,
                    }))}
                    selected={session.responseLanguage}
                    onSelect={(language) => post("companion/setLanguage", { language })}
                />
            )}
            {settings.showsDeveloperFacingItems && (
                <Choice
                    name={text("settings.voice")}
                    options={geminiLiveVoiceNames.map((name) => ({ value: name, label: name }))}
                    selected={voice}
                    onSelect={(voiceName) => post("companion/setGeminiLiveVoice", { voiceName })}
                />
            )}
            {settings.canSelectProvider && (
                <Choice
                    name={text("settings.service")}
                    options={settings.liveProviders}
                    selected={session.provider}
                    onSelect={(provider) => post("companion/setProvider", { provider })}
                />
            )}
        </Section>
    );
}

function HoldShortcut({ shortcut }: { shortcut: Shortcut }) {
    const { canChange, hasError, isRecording, labels, listeningLabel, statusText } = shortcut;
    return (
        <div
            onKeyDown={(event) => {
                if (!isRecording || event.key !== "Escape") return;
                event.preventDefault();
                void post("companion/cancelRecordingHoldShortcut");
            }}
        >
            <Setting name={listeningLabel}>
                <Keys names={labels} />
                {isRecording ? (
                    // In words: a tool tip would cover what the line below asks for.
                    <Button
                        look="compact"
                        onClick={() => post("companion/cancelRecordingHoldShortcut")}
                    >
                        {text("cancel")}
                    </Button>
                ) : (
                    <Tool
                        icon="pencil"
                        label={text("settings.shortcut.change")}
                        disabled={!canChange}
                        onClick={() => post("companion/beginRecordingHoldShortcut")}
                    />
                )}
            </Setting>
            <div class={hasError ? "small failure" : "small"} role="status">
                {statusText}
            </div>
            {isRecording && (
                <Button
                    look="plain compact hanging"
                    onClick={() => post("companion/resetHoldShortcut")}
                >
                    {text("settings.shortcut.reset")}
                </Button>
            )}
        </div>
    );
}

function Look({ settings }: { settings: Settings }) {
    return (
        <Section title={text("settings.look")}>
            <Choice
                name={text("settings.theme")}
                options={[
                    { value: "vitesseLightSoft", label: text("settings.light") },
                    { value: "vitesseDarkSoft", label: text("settings.dark") },
                ]}
                selected={settings.appearanceMode}
                onSelect={(mode) => post("companion/setAppearanceMode", { mode })}
            />
            <Setting name={text("settings.taskbar")}>
                <Switch
                    label={text("settings.taskbar")}
                    isOn={settings.dockIconVisible}
                    onChange={(isVisible) => post("companion/setDockIconVisible", { isVisible })}
                />
            </Setting>
        </Section>
    );
}

// Which windows are left out of the pictures of the screen.
function Seen({ settings }: { settings: Settings }) {
    const [isAdding, setIsAdding] = useState(false);
    const { availableApplications: available, selectedApplications: hidden } = settings;
    return (
        <Section title={text("settings.seen")}>
            <p class="small">{text(hidden.length ? "settings.allBut" : "settings.all")}</p>
            <ul aria-label={text("settings.allBut")}>
                {hidden.map(({ bundleIdentifier, displayName }) => (
                    <li key={bundleIdentifier} class="row low">
                        <span class="grow one-line">{displayName}</span>
                        <Tool
                            icon="close"
                            label={text("settings.show", { name: displayName })}
                            onClick={() =>
                                post("companion/removeScreenCaptureApplication", {
                                    bundleIdentifier,
                                })
                            }
                        />
                    </li>
                ))}
            </ul>
            <button
                type="button"
                class="row low"
                aria-expanded={isAdding}
                onClick={() => setIsAdding(!isAdding)}
            >
                <Icon name={isAdding ? "less" : "more"} />
                {text("settings.hideApp")}
            </button>
            {isAdding && (
                <ul aria-label={text("settings.hideApp")}>
                    {available.map(({ bundleIdentifier, displayName }) => (
                        <li key={bundleIdentifier}>
                            <button
                                type="button"
                                class="row low indented"
                                onClick={() => {
                                    setIsAdding(false);
                                    void post("companion/addScreenCaptureApplication", {
                                        bundleIdentifier,
                                    });
                                }}
                            >
                                <span class="one-line">{displayName}</span>
                            </button>
                        </li>
                    ))}
                    {!available.length && <li class="small indented">{text("settings.noApps")}</li>}
                </ul>
            )}
        </Section>
    );
}

function Memory({ memory }: { memory: Settings["workflowMemory"] }) {
    const { canClear, entries, statusText } = memory;
    return (
        <Section title={text("settings.memory")}>
            <AskFirst
                question={text("settings.forget.question")}
                yes={text("settings.forget")}
                onYes={() => post("companion/clearWorkflowMemory")}
            >
                {(ask) => (
                    <Setting name={statusText}>
                        {canClear && (
                            <Button look="compact ends" onClick={ask}>
                                {text("settings.forget")}
                            </Button>
                        )}
                    </Setting>
                )}
            </AskFirst>
            {entries.length > 0 && (
                <details>
                    <summary class="small">{text("settings.remembered")}</summary>
                    {entries.map(({ id, titleText, completedMilestones, nextStepText }) => (
                        <div key={id} class="remembered">
                            <h3 class="strong">{titleText}</h3>
                            <ul class="points reading">
                                {completedMilestones.map((milestone) => (
                                    <li key={milestone}>{milestone}</li>
                                ))}
                                {nextStepText && (
                                    <li>{text("companion.next", { step: nextStepText })}</li>
                                )}
                            </ul>
                        </div>
                    ))}
                </details>
            )}
        </Section>
    );
}

interface ForDevelopersProps {
    state: CompanionState;
    onDone: (news: string) => void;
}

function ForDevelopers({ state: { session, settings }, onDone }: ForDevelopersProps) {
    return (
        <Section title={text("settings.developers")}>
            <Setting name={text("settings.developerMode")}>
                <Switch
                    label={text("settings.developerMode")}
                    isOn={settings.isDeveloperModeEnabled}
                    onChange={(isEnabled) =>
                        post("companion/setDeveloperModeEnabled", { isEnabled })
                    }
                />
            </Setting>
            {settings.workflowMemory.canCopyLoadedContext && (
                <Setting name={text("settings.context")}>
                    <Button
                        look="compact"
                        onClick={async () => {
                            await post("companion/copyLoadedSessionContext");
                            onDone(text("copied"));
                        }}
                    >
                        {text("copy")}
                    </Button>
                </Setting>
            )}
            {settings.showsDeveloperFacingItems && session.status === "connected" && (
                <Setting name={text("settings.connection")}>
                    <Button
                        look="compact"
                        onClick={() => post("companion/debugForceGeminiReconnect")}
                    >
                        {text("settings.reconnect")}
                    </Button>
                </Setting>
            )}
            {settings.showsDeveloperFacingItems && (
                <AskFirst
                    question={text("settings.data.question")}
                    yes={text("delete")}
                    onYes={() => post("companion/clearAllUserData")}
                >
                    {(ask) => (
                        <Setting name={text("settings.data")}>
                            <Button look="compact ends" onClick={ask}>
                                {text("delete")}
                            </Button>
                        </Setting>
                    )}
                </AskFirst>
            )}
        </Section>
    );
}
