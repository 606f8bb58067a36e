import { Icon, type IconName } from "../parts/Marks";
import { text, type TextKey } from "../texts";
import { BackAndContinue, Page } from "./Page";

const promises: { icon: IconName; title: TextKey; words: TextKey }[] = [
    { icon: "mic", title: "onboarding.talk", words: "onboarding.talk.words" },
    { icon: "screen", title: "onboarding.see", words: "onboarding.see.words" },
    { icon: "project", title: "onboarding.keep", words: "onboarding.keep.words" },
];

export function Promises() {
    return (
        <Page
            title={text("onboarding.promise")}
            foot={<BackAndContinue />}
        >
            <ul class="stack promises">
                {promises.map(({ icon, title, words }) => (
                    <li key={icon} class="line">
                        <Icon name={icon} />
                        <p>
                            <b>{text(title)}</b>
                            <br />
                            {text(words)}
                        </p>
                    </li>
                ))}
            </ul>
        </Page>
    );
}
