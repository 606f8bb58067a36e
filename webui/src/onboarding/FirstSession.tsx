import { post } from "../native";
import { Button } from "../parts/Controls";
import { Frond, Icon, type IconName } from "../parts/Marks";
import { Notice } from "../parts/Messages";
import { text } from "../texts";
import { Back, Page } from "./Page";
import type { OnboardingState, StarterSession } from "./state";

// The names that the application has for them.
const icons: Record<string, IconName> = {
    "person.crop.rectangle.stack": "person",
    terminal: "terminal",
    sparkles: "speech",
};

export function FirstSession({ state }: { state: OnboardingState }) {
    const { firstProject, isStartingFirstProject, starterSessions } = state;
    return (
        <Page
            title={text("onboarding.first")}
            words={text("onboarding.first.words")}
            foot={
                <>
                    <Back />
                    <Button icon="open" onClick={() => post("browseTemplates")}>
                        {text("companion.templates")}
                    </Button>
                </>
            }
        >
            <div class="stack starters">
                {starterSessions.map((session) => (
                    <Starter
                        key={session.id}
                        session={session}
                        isStarting={session.id === firstProject.startingSessionID}
                        isWaiting={isStartingFirstProject}
                    />
                ))}
            </div>
            {firstProject.errorMessage && (
                <Notice isFailure>
                    <p class="reading">{firstProject.errorMessage}</p>
                </Notice>
            )}
        </Page>
    );
}

interface StarterProps {
    session: StarterSession;
    isStarting: boolean;
    // This one or another is on its way.
    isWaiting: boolean;
}

function Starter({ session, isStarting, isWaiting }: StarterProps) {
    const { iconName, id, suggestedPhrase, summary, title } = session;
    return (
        <button
            type="button"
            class="sheet line"
            aria-busy={isStarting}
            aria-disabled={isWaiting && !isStarting}
            onClick={() => {
                if (!isWaiting) void post("startOnboardingFirstProject", { id });
            }}
        >
            {isStarting ? (
                <Frond state="thinking" size={18} />
            ) : (
                <Icon name={icons[iconName] ?? "project"} />
            )}
            <span class="grow">
                <span class="strong">{title}</span>
                <br />
                {summary}
                <br />
                <span class="small">{text("onboarding.say", { phrase: suggestedPhrase })}</span>
            </span>
            {isStarting ? (
                <span class="only-heard" role="status">
                    {text("onboarding.starting")}
                </span>
            ) : (
                <Icon name="right" />
            )}
        </button>
    );
}
