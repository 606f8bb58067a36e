export const states = {
    plan: {
        titleText: "Portfolio site",
        tasks: [
            { title: "Buy the domain", status: "done", detail: null },
            { title: "Write the first page", status: "active", detail: "A few lines are enough." },
            { title: "Add the contact form", status: "pending", detail: null },
        ],
    },
};

export { answer } from "./adaptiveBar";
