import type { ComponentChildren } from "preact";
import { text } from "../texts";
import { Button } from "./Controls";
import { Icon, type IconName } from "./Marks";

interface PermissionProps {
    icon: IconName;
    name: string;
    detail?: ComponentChildren;
    isGranted: boolean;
    // What the button says.
    action: string;
    isWaiting?: boolean;
    onAsk: () => void;
}

// One thing that Quillfern has to be allowed.
export function Permission(props: PermissionProps) {
    const { icon, name, detail, isGranted, action, isWaiting, onAsk } = props;
    return (
        <div class="row permission">
            <Icon name={icon} />
            <span class="grow">
                {name}
                {detail && <span class="small block">{detail}</span>}
            </span>
            {isGranted ? (
                <span class="small line narrow" role="status">
                    <Icon name="check" />
                    {text("allowed")}
                </span>
            ) : (
                <Button
                    look="compact"
                    aria-label={`${action}: ${name}`}
                    disabled={isWaiting}
                    onClick={onAsk}
                >
                    {action}
                </Button>
            )}
        </div>
    );
}
