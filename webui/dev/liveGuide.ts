import { states as bar } from "./adaptiveBar";

const { content } = bar.card!;

export const states = {
    card: { frond: "speaking", phaseText: "Speaking", newestText: "Change the path once.", card: content },
    listening: { frond: "listening", phaseText: "Listening", newestText: null, card: {} },
};

export { answer } from "./adaptiveBar";
