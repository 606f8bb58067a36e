// The page's side of the bridge. Runs in a function of its own, behind Qt's QWebChannel, before any
// script of the page. Messages that are posted before the channel is open wait for it.
const waiting = new Map();
const early = [];
let lastId = 0;
let bridge = null;

// Long texts don't come over the bridge, but each has an address that serves it once.
const fetchOnce = (address, use) => {
    const request = new XMLHttpRequest(); // fetch() knows no schemes of applications
    request.open("GET", address);
    request.responseType = "json";
    request.onload = () => request.response && use(request.response);
    request.send();
};
window.__quillfernReceiveAt = (address) =>
    fetchOnce(address, (message) => window.__quillfern?.receive(message));

new QWebChannel(qt.webChannelTransport, (channel) => {
    bridge = channel.objects.bridge;
    bridge.replied.connect((id, value, error) => {
        const call = waiting.get(id);
        waiting.delete(id);
        if (value) call?.resolve(JSON.parse(value));
        else call?.reject(new Error(error));
    });
    bridge.repliedAt.connect((id, address) => {
        const call = waiting.get(id);
        waiting.delete(id);
        fetchOnce(address, (value) => call?.resolve(value));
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
