import type { Payload } from "../src/native";

const challenge = (
    challengeID: string,
    title: string,
    status: string,
    currentDay: number,
    detailText: string,
    isFocused = false,
) => ({
    challengeID,
    title,
    status,
    isCurrentWork: status === "active" || status === "paused",
    canBeFocused: status === "active",
    isFocused,
    currentDay,
    totalDays: 30,
    activeMilestoneTitle: null,
    detailText,
});

const saas = "Launch vibe-coded SaaS";
const prototyping = "AI Prototyping for Designers";

export const states = {
    challenges: {
        activeChallengeID: "saas",
        challenges: [
            challenge("saas", saas, "active", 5, "Day 5 / 30 - Week 1 - Foundation", true),
            challenge(
                "prototyping",
                prototyping,
                "active",
                12,
                "Day 12 / 30 - Week 2 - Working prototypes people can click",
            ),
            challenge("agents", "Hands-On Agentic AI for Leaders", "paused", 19, "Paused"),
            challenge("saas-1", saas, "completed", 30, "Completed"),
            challenge("prototyping-1", prototyping, "archived", 8, "Archived"),
        ],
    },
    none: { activeChallengeID: null, challenges: [] },
};

export const answer = (_type: string, _payload: Payload): Payload => ({});
