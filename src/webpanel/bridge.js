// The page's side of the bridge. Runs in a function of its own, behind Qt's QWebChannel, before any
// script of the page. Messages that are posted before the channel is open wait for it.
const waiting = new Map();
const early = [];
let lastId = 0;
let bridge = null;

// Long texts don't come over the bridge, but each has an address that serves it once.
const fetchOnce = (address) =>
    new Promise((resolve) => {
        const request = new XMLHttpRequest(); // fetch() knows no schemes of applications
        request.open("GET", address);
        request.responseType = "json";
        request.onload = () => {
            const value = request.response; // parsed anew at each call
            if (value) resolve(value);
        };
        request.send();
    });

// Nor do long parts of a payload. A part is the same as before while its address is.
const parts = new Map(); // by key
const partAt = (key, address) => {
    if (parts.get(key)?.address !== address) parts.set(key, { address, value: fetchOnce(address) });
    return parts.get(key).value;
};
const whole = async ({ longParts, ...payload }) => {
    for (const [key, address] of Object.entries(longParts))
        payload[key] = await partAt(key, address);
    return payload;
};

const receive = (message) => window.__quillfern?.receive(message);
window.__quillfernReceive = ({ type, payload }) => {
    if (payload.longParts) whole(payload).then((payload) => receive({ type, payload }));
    else receive({ type, payload });
};
window.__quillfernReceiveAt = (address) => fetchOnce(address).then(window.__quillfernReceive);

const answer = (call, value) => call?.resolve(value?.longParts ? whole(value) : value);

new QWebChannel(qt.webChannelTransport, (channel) => {
    bridge = channel.objects.bridge;
    bridge.replied.connect((id, value, error) => {
        const call = waiting.get(id);
        waiting.delete(id);
        if (value) answer(call, JSON.parse(value));
        else call?.reject(new Error(error));
    });
    bridge.repliedAt.connect((id, address) => {
        const call = waiting.get(id);
        waiting.delete(id);
        fetchOnce(address).then((value) => answer(call, value));
    });
    for (const [id, text] of early.splice(0)) bridge.post(id, text);
});

const postMessage = (message) =>
    new Promise((resolve, reject) => {
        const text = JSON.stringify(message) ?? "null";
        const id = ++lastId;
        waiting.set(id, { resolve, reject });
        if (bridge) bridge.post(id, text);
        else early.push([id, text]);
    });

window.webkit = { messageHandlers: { quillfern: { postMessage } } };
