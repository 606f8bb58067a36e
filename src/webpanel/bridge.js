// The page's side of the bridge. Runs in a function of its own, behind Qt's QWebChannel, before any
// script of the page. Messages that are posted before the channel is open wait for it.
const waiting = new Map();
const early = [];
let lastId = 0;
let bridge = null;

new QWebChannel(qt.webChannelTransport, (channel) => {
    bridge = channel.objects.bridge;
    bridge.replied.connect((id, value, error) => {
        const call = waiting.get(id);
        waiting.delete(id);
        if (value) call?.resolve(JSON.parse(value));
        else call?.reject(new Error(error));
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
