import en from "./texts/en.json";
import zh from "./texts/zh-Hant-TW.json";

export type Locale = "en" | "zh-Hant-TW";
export type TextKey = keyof typeof en;

const languages: Record<Locale, Record<TextKey, string>> = { en, "zh-Hant-TW": zh };
let texts = languages.en;
let language: Locale = "en";

export function setLocale(locale: Locale) {
    texts = languages[locale];
    language = locale;
    document.documentElement.lang = locale;
}

// The text in the user's language, with {name} replaced by the value of that name.
export function text(key: TextKey, values: Record<string, string | number> = {}): string {
    return texts[key].replace(/\{(\w+)\}/g, (place, name) => isolated(String(values[name] ?? place)));
}

// What reads from right to left must not turn the words around it.
const isolated = (value: string) =>
    /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/.test(value) ? `\u2068${value}\u2069` : value;

// "24 Dec 2026"; nothing for a text that is no date.
export function dateOf(timestamp: string): string {
    const date = new Date(timestamp);
    if (isNaN(date.getTime())) return "";
    const locale = language === "en" ? "en-GB" : language;
    return date.toLocaleDateString(locale, { day: "numeric", month: "short", year: "numeric" });
}

// "24 seconds", "1 second", "24 秒".
export function numberOf(count: number, unit: "second" | "minute" | "day"): string {
    return new Intl.NumberFormat(language, { style: "unit", unit, unitDisplay: "long" }).format(count);
}

// "12,000"
export const grouped = (count: number) => new Intl.NumberFormat(language).format(count);

// For a text that was pasted into a field of that length.
export const tooLong = (maxLength: number) => text("tooLong", { count: grouped(maxLength) });
