// What the program calls a key, and what is printed on it. Names that aren't here are both.
const printed: Record<string, string> = {
    control: "Ctrl",
    ctrl: "Ctrl",
    option: "Alt",
    alt: "Alt",
    shift: "Shift",
    command: "Super",
    super: "Super",
};

export function Keys({ names }: { names: string[] }) {
    return (
        <span class="keys">
            {names.map((name) => (
                <kbd key={name} class="key">
                    {printed[name] ?? name}
                </kbd>
            ))}
        </span>
    );
}

// One of the page's own texts, with keys in place of {keys}.
export function WithKeys({ words, names }: { words: string; names: string[] }) {
    const [before, after] = words.split("{keys}");
    return (
        <>
            {before}
            <Keys names={names} />
            {after}
        </>
    );
}
