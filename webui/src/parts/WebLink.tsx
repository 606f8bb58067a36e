import type { ComponentChildren } from "preact";
import { post } from "../native";

// Nothing else is opened, and an address may come from a model.
export const isWebAddress = (url: string) => /^https?:\/\//.test(url);

// Whose page it is. The end of a long name tells that.
export function hostOf(url: string): string {
    try {
        return new URL(url).host.replace(/^.+(?=.{30}$)/, "…");
    } catch {
        return ""; // nothing opens it
    }
}

interface WebLinkProps {
    url: string;
    class?: string;
    children: ComponentChildren;
}

export function WebLink({ url, class: look, children }: WebLinkProps) {
    if (!isWebAddress(url)) return <span class={look}>{children}</span>;
    return (
        <a
            class={look}
            href={url}
            title={url}
            onClick={(event) => {
                event.preventDefault();
                // As the page reads it, for Qt may find another host in it.
                void post("openLink", { url: event.currentTarget.href });
            }}
        >
            {children}
        </a>
    );
}

// The texts between the web addresses in `words`, and the addresses: every second one.
export function splitAtAddresses(words: string): string[] {
    // An address may be followed by the sentence's punctuation, or by Chinese without a space.
    return words.split(/(https?:\/\/[\w\-.~:/?#[\]@!$&'()*+,;=%]*[\w\-~/#=&%+])/);
}

// Google's address of a page that it has found has some 300 letters: only its beginning is seen.
// AdaptiveBarMeasurements.cpp measures it so, too.
const lookOf = (address: string) => (address.length > 100 ? "one-line in-words" : "");

// Text from elsewhere, in which web addresses can be opened.
export function Linked({ words }: { words: string }) {
    return (
        <>
            {splitAtAddresses(words).map((part, index) =>
                index % 2 ? (
                    <WebLink key={index} url={part} class={lookOf(part)}>
                        {part}
                    </WebLink>
                ) : (
                    part
                ),
            )}
        </>
    );
}
