import type { ComponentChildren } from "preact";
import { post } from "../native";

// Nothing else is opened, and an address may come from a model.
export const isWebAddress = (url: string) => /^https?:\/\//.test(url);

interface WebLinkProps {
    url: string;
    // The page's action that opens it in the browser.
    action?: string;
    class?: string;
    children: ComponentChildren;
}

export function WebLink({ url, action = "openSource", class: look, children }: WebLinkProps) {
    if (!isWebAddress(url)) return <span class={look}>{children}</span>;
    return (
        <a
            class={look}
            href={url}
            title={url}
            onClick={(event) => {
                event.preventDefault();
                void post(action, { url });
            }}
        >
            {children}
        </a>
    );
}
