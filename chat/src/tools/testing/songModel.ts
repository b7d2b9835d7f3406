import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import type { ToolName } from "@corvane/agent-contracts";

export interface ModelCall {
  readonly name: ToolName;
  readonly input: object;
}

/** What a tool answered, as far as a model would read it. */
// biome-ignore lint/suspicious/noExplicitAny: it stands for a model, which reads whatever comes.
type ToolAnswers = readonly any[];

/** One reply: it may depend on what the tools of the reply before have answered. A text ends the turn. */
export type ModelStep = (answers: ToolAnswers) => readonly ModelCall[] | string;

interface ChatRequest {
  readonly tools?: readonly unknown[];
  readonly messages: readonly { readonly role: string; readonly content: string }[];
}

const HEADING = { id: "song", created: 0, model: "scripted" };

/** A model that takes ids, versions and snapshots from the tools' answers, which no script can know beforehand. */
export async function startSongModel(steps: readonly ModelStep[]) {
  let next = 0;
  const server = createServer(async (request, response) => {
    if (!request.url?.endsWith("/chat/completions"))
      return void response.end(JSON.stringify({ data: [{ id: "scripted" }] }));
    const { tools, messages } = (await json(request)) as ChatRequest;
    if (!tools) {
      const message = { role: "assistant", content: "A title" };
      return void response.end(JSON.stringify({ ...HEADING, choices: [{ index: 0, message, finish_reason: "stop" }] }));
    }
    const answers = messages.slice(messages.findLastIndex(({ role }) => role !== "tool") + 1);
    const reply = steps[next]!(answers.map(({ content }) => JSON.parse(content)));
    next += 1;
    const calls = typeof reply === "string" ? [] : reply;
    const delta = {
      role: "assistant",
      content: typeof reply === "string" ? reply : "",
      ...(calls.length > 0 && {
        tool_calls: calls.map(({ name, input }, index) => ({
          index,
          id: crypto.randomUUID(),
          type: "function",
          function: { name, arguments: JSON.stringify(input) },
        })),
      }),
    };
    response.writeHead(200, { "Content-Type": "text/event-stream" });
    for (const choice of [{ delta }, { delta: {}, finish_reason: calls.length > 0 ? "tool_calls" : "stop" }]) {
      const chunk = { ...HEADING, object: "chat.completion.chunk", choices: [{ index: 0, ...choice }] };
      response.write(`data: ${JSON.stringify(chunk)}\n\n`);
    }
    response.end("data: [DONE]\n\n");
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  return {
    /** For the service's `RAVO_MODEL_BASE_URL`. */
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    stop() {
      server.closeAllConnections();
      server.close();
    },
  };
}
