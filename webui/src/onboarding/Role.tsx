import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { post } from "../native";
import { Segments } from "../parts/Controls";
import { text } from "../texts";
import { BackAndContinue, Page } from "./Page";
import type { OnboardingState } from "./state";

const roles = [
    "creator",
    "data_analytics",
    "design",
    "engineering",
    "finance_legal",
    "founder",
    "hr_recruiting",
    "leadership",
    "marketing",
    "operations",
    "product_manager",
    "sales",
    "other",
] as const;

// The choice belongs to the page until it is sent.
export function Role({ known }: { known: OnboardingState["userRole"] }) {
    const [roleId, setRoleId] = useState(known.selectedRoleId);
    const [otherDetail, setOtherDetail] = useState(known.otherDetail);
    const field = useRef<HTMLInputElement>(null);
    const isOther = roleId === "other";
    const isComplete = isOther ? otherDetail.trim() !== "" : roleId !== null;
    const submit = () => {
        if (isComplete) void post("submitOnboardingRole", { roleId, otherDetail });
    };
    // The arrow keys only pass by.
    const isClicked = useRef(false);
    useLayoutEffect(() => {
        if (isOther && isClicked.current) field.current?.focus();
    }, [isOther]);
    return (
        <Page
            title={text("onboarding.role")}
            words={text("onboarding.role.words")}
            foot={<BackAndContinue isEnabled={isComplete} onClick={submit} />}
        >
            <div
                onPointerDown={() => (isClicked.current = true)}
                onKeyDown={() => (isClicked.current = false)}
            >
                <Segments
                    label={text("onboarding.role")}
                    kind="choice"
                    look="chips"
                    options={roles.map((id) => ({
                        value: id as string,
                        label: text(`role.${id}`),
                    }))}
                    selected={roleId}
                    onSelect={setRoleId}
                />
            </div>
            {/* Keeps its place, or the choices would jump away below the pointer. */}
            <input
                ref={field}
                class="input"
                style={{ visibility: isOther ? "visible" : "hidden" }}
                name="role"
                aria-label={text("onboarding.role.own")}
                placeholder={text("onboarding.role.own")}
                maxLength={160}
                value={otherDetail}
                onInput={({ currentTarget: { value } }) => setOtherDetail(value)}
                onKeyDown={(event) => {
                    if (event.key === "Enter" && !event.isComposing) submit();
                }}
            />
        </Page>
    );
}
