// A model for tests: it speaks the OpenAI protocol and says what its script tells it to.
//   node service/src/testing/scriptedModel.ts script.json     prints {"listening":"http://127.0.0.1:…/v1"}
// GET <address>/requests lists what it was asked. It ends with its standard input.
import { readFileSync } from "node:fs";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { setTimeout } from "node:timers/promises";

/** The first line of the script that fits the conversation's last message is the answer. */
interface ScriptLine {
  /** A regular expression for "user: …" or "tool: …"; without one the line always fits. */
  readonly when?: string;
  /** The line fits only once. */
  readonly once?: boolean;
  readonly text?: string;
  readonly toolCalls?: readonly { readonly name: string; readonly input: unknown }[];
  /** Refuses with this status, and with the body that a provider would send. */
  readonly status?: number;
  readonly error?: object;
  /** The connection breaks after the text. */
  readonly breaks?: boolean;
  readonly delayMs?: number;
}

interface ChatRequest {
  readonly stream?: boolean;
  readonly messages: readonly { readonly role: string; readonly content?: unknown }[];
  readonly tools?: readonly {
    readonly function: { readonly name: string; readonly parameters: Record<string, unknown> };
  }[];
}

const script: ScriptLine[] = JSON.parse(readFileSync(process.argv[2], "utf8"));
const requests: unknown[] = [];

const server = createServer(async (request, response) => {
  if (request.url?.endsWith("/models")) return answerJson(response, 200, { data: [{ id: "scripted" }] });
  if (request.url?.endsWith("/requests")) return answerJson(response, 200, requests);
  if (!request.url?.endsWith("/chat/completions")) return answerJson(response, 404, {});
  const asked: ChatRequest = JSON.parse(await text(request));
  requests.push({ authorization: request.headers.authorization, ...asked });

  const refused = asked.tools?.find(({ function: { parameters } }) => !isPlainObject(parameters));
  if (refused) {
    const message = `Invalid schema for function '${refused.function.name}': schema must have type 'object'.`;
    return answerJson(response, 400, { error: { message, type: "invalid_request_error" } });
  }
  const line = chooseLine(asked);
  if (line.delayMs) await setTimeout(line.delayMs);
  if (line.status) return answerJson(response, line.status, { error: line.error ?? { message: "Scripted refusal" } });
  if (asked.stream) await stream(response, line);
  else
    answerJson(response, 200, { ...HEADING, choices: [{ index: 0, message: message(line), finish_reason: "stop" }] });
});

server.listen(0, "127.0.0.1", () => {
  const { port } = server.address() as AddressInfo;
  console.log(JSON.stringify({ listening: `http://127.0.0.1:${port}/v1` }));
});
process.stdin.on("end", () => process.exit(0)).resume();

const HEADING = { id: "scripted", created: 0, model: "scripted" };

/** As the real ones: they take no union at the root. */
function isPlainObject(parameters: Record<string, unknown>): boolean {
  return parameters.type === "object" && !["anyOf", "oneOf", "allOf"].some((union) => union in parameters);
}

function chooseLine({ messages, tools }: ChatRequest): ScriptLine {
  const last = messages.at(-1)!;
  const said = `${last.role}: ${typeof last.content === "string" ? last.content : JSON.stringify(last.content)}`;
  const index = script.findIndex(({ when }) => when === undefined || new RegExp(when, "s").test(said));
  // Questions without tools are the service's own: for a title, or for a summary.
  if (!tools) return script[index]?.status ? script[index] : { text: "A scripted title" };
  if (index < 0) return { text: "The script has nothing to say to this." };
  return script[index].once ? script.splice(index, 1)[0] : script[index];
}

const message = ({ text: content = "" }: ScriptLine) => ({ role: "assistant", content });

async function stream(
  response: ServerResponse,
  { text: words = "", toolCalls = [], breaks }: ScriptLine,
): Promise<void> {
  response.writeHead(200, { "Content-Type": "text/event-stream" });
  const send = (delta: object, reason: string | null = null) =>
    response.write(
      `data: ${JSON.stringify({ ...HEADING, object: "chat.completion.chunk", choices: [{ index: 0, delta, finish_reason: reason }] })}\n\n`,
    );
  send({ role: "assistant", content: "" });
  for (const piece of words.match(/.{1,12}/gs) ?? []) {
    send({ content: piece });
    await setTimeout(1);
  }
  if (breaks) return void response.destroy();
  for (const [index, { name, input }] of toolCalls.entries()) {
    const id = `call-${requests.length}-${index}`;
    send({ tool_calls: [{ index, id, type: "function", function: { name, arguments: "" } }] });
    for (const piece of JSON.stringify(input).match(/.{1,20}/gs) ?? []) {
      send({ tool_calls: [{ index, function: { arguments: piece } }] });
      await setTimeout(1);
    }
  }
  send({}, toolCalls.length > 0 ? "tool_calls" : "stop");
  response.end("data: [DONE]\n\n");
}

function answerJson(response: ServerResponse, status: number, body: unknown): void {
  response.writeHead(status, { "Content-Type": "application/json" }).end(JSON.stringify(body));
}
