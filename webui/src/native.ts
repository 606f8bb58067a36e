// The pages' one door to the application.

export type Payload = Record<string, unknown>;

interface Message {
    type: string;
    payload: Payload;
}

declare global {
    interface Window {
        webkit: {
            messageHandlers: { quillfern: { postMessage(message: Message): Promise<unknown> } };
        };
        __quillfern?: { receive(message: Message): void };
    }
}

// Asks for an action. Resolves with its answer, and rejects with an Error that says what failed.
export function post<Answer = Payload>(type: string, payload: Payload = {}): Promise<Answer> {
    return window.webkit.messageHandlers.quillfern.postMessage({ type, payload }) as Promise<Answer>;
}

const handlers = new Map<string, (payload: never) => void>();

window.__quillfern = {
    receive: ({ type, payload }) => handlers.get(type)?.(payload as never),
};

// Hands the messages of one type to `handler`, until the returned function is called.
export function onMessage<Content>(type: string, handler: (payload: Content) => void): () => void {
    handlers.set(type, handler);
    return () => handlers.delete(type);
}
