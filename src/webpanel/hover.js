// Replays the pointer into the page, so that it can style and handle hover whether or not its
// window is active. Every element under the pointer carries data-native-hover="true".
window.__quillfernNativeHover = (isInside, clientX, clientY) => {
    const onlyElement = (value) => (value instanceof Element ? value : null);
    const lastTarget = onlyElement(window.__quillfernNativeHoverTarget);
    const remembered = window.__quillfernNativeHoverElements;
    const lastChain = Array.isArray(remembered) ? remembered.filter(onlyElement) : [];

    const target = isInside ? onlyElement(document.elementFromPoint(clientX, clientY)) : null;
    const chain = [];
    for (let element = target; element; element = element.parentElement) {
        if (element.id === "root" || element === document.body) break;
        if (element === document.documentElement) break;
        chain.push(element);
    }

    const left = lastChain.filter((element) => !chain.includes(element));
    const entered = chain.filter((element) => !lastChain.includes(element)).reverse();
    for (const element of left) element.removeAttribute("data-native-hover");
    for (const element of chain)
        if (element.getAttribute("data-native-hover") !== "true")
            element.setAttribute("data-native-hover", "true");

    const dispatch = (element, kind, name, bubbles, relatedTarget) => {
        const common = { bubbles, cancelable: true, clientX, clientY, relatedTarget, view: window };
        const ofPointer = { ...common, pointerId: 1, pointerType: "mouse", isPrimary: true };
        element.dispatchEvent(
            kind === "pointer"
                ? new PointerEvent(kind + name, ofPointer)
                : new MouseEvent(kind + name, common),
        );
    };
    const dispatchBoth = (element, name, bubbles, relatedTarget) => {
        dispatch(element, "pointer", name, bubbles, relatedTarget);
        dispatch(element, "mouse", name, bubbles, relatedTarget);
    };

    if (target !== lastTarget) {
        if (lastTarget) dispatchBoth(lastTarget, "out", true, target);
        for (const element of left) dispatchBoth(element, "leave", false, target);
        if (target) dispatchBoth(target, "over", true, lastTarget);
        for (const element of entered) dispatchBoth(element, "enter", false, lastTarget);
    }
    if (target) {
        dispatch(target, "mouse", "move", true, null);
        dispatch(target, "pointer", "move", true, null);
    }

    window.__quillfernNativeHoverElements = chain;
    window.__quillfernNativeHoverTarget = target;
};
