import type { Payload } from "../src/native";

export const states = {
    greeting: {
        name: "Ada",
        steps: [
            { title: "Buy the domain", status: "done" },
            { title: "Write the first page", status: "active" },
            { title: "Add the contact form", status: "pending" },
        ],
    },
};

let count = 0;

export function answer(type: string, _payload: Payload): Payload | undefined {
    if (type === "sample/press") return { count: ++count };
    if (type === "sample/close") return {};
    return undefined;
}
