import { createServer, request as ask } from "node:http";
import { connect } from "node:net";
import { once } from "node:events";

// Stands in for Gemini and OpenAI. A local service of its own holds the conversation, as it does
// without a key; questions get the answers given here, in the form of whoever was asked.
export class Peer {
    asked = new Set(); // which of the answers
    #service;
    #answers;
    #server = createServer((request, reply) => this.#reply(request, reply));

    // `answers` has one for a member of each schema, and for "search".
    static async open(desktop, answers) {
        const peer = new Peer();
        peer.#answers = answers;
        const options = ["--port", "0", "--data", `${process.env.HOME}/peer.sqlite`];
        const service = desktop.start("../../build/dev/service/quillfern-service", options);
        peer.#service = new URL((await service.said(/listens on (http\S+)\n/))[1]);
        peer.#server.on("upgrade", (request, socket, head) => peer.#passOn(request, socket, head));
        peer.#server.keepAliveTimeout = 0; // or it closes a connection just as a question comes
        peer.#server.listen(0, "127.0.0.1").unref();
        await once(peer.#server, "listening");
        return peer;
    }

    get address() {
        return `http://127.0.0.1:${this.#server.address().port}`;
    }

    async #reply(request, reply) {
        const body = Buffer.concat(await request.toArray());
        const isGemini = request.url.includes(":generateContent");
        if (!isGemini && request.url !== "/v1/responses") return this.#forward(request, body, reply);
        const asked = JSON.parse(body);
        const schema = isGemini ? asked.generationConfig.responseJsonSchema : asked.text?.format.schema;
        const keys = Object.keys(schema?.properties ?? { search: 0 });
        const kind = keys.find((key) => key in this.#answers);
        this.asked.add(kind);
        const text = JSON.stringify(this.#answers[kind]);
        reply.setHeader("Content-Type", "application/json");
        reply.end(JSON.stringify(isGemini ? geminiReply(text) : openAIReply(text, kind === "search")));
    }

    #forward(request, body, reply) {
        const options = { method: request.method, headers: this.#headers(request) };
        const forwarded = ask(new URL(request.url, this.#service), options, (answer) => {
            reply.writeHead(answer.statusCode, answer.headers);
            answer.pipe(reply);
        });
        forwarded.end(body);
    }

    #passOn(request, socket, head) {
        const service = connect(this.#service.port, "127.0.0.1", () => {
            const headers = Object.entries(this.#headers(request)).map((header) => header.join(": "));
            service.write([`GET ${request.url} HTTP/1.1`, ...headers, "", ""].join("\r\n"));
            service.write(head);
            socket.pipe(service).pipe(socket);
        });
        for (const [end, other] of [[service, socket], [socket, service]])
            end.on("error", () => other.destroy());
    }

    // It answers only to its own name.
    #headers(request) {
        return { ...request.headers, host: this.#service.host };
    }
}

function geminiReply(text) {
    return { candidates: [{ content: { role: "model", parts: [{ text }] } }] };
}

function openAIReply(text, hasSearched) {
    const source = { type: "url_citation", title: "Blog news", url: "https://blog.example/", start_index: 4, end_index: 9 };
    const part = { type: "output_text", text, annotations: hasSearched ? [source] : [] };
    return { status: "completed", output: [{ type: "message", content: [part] }] };
}
