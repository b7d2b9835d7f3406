/*
 * Runs the model chooser and `streamText` against a local server in place of OpenAI. That server
 * answers 400 to each request for a reasoning summary, and sends the others a stream that stops
 * without a closing event. The test asks once, keeps the partial reply as a message, asks again,
 * and looks at the input of the last request.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import { jsonSchema, readUIMessageStream, streamText, tool, toUIMessageStream, type UIMessage } from "ai";
import { expect, it, vi } from "vitest";
import type { ProviderKeys } from "../settings/providerKeys.ts";
import { createModelChooser } from "./chooseModel.ts";
import { modelMessagesOf } from "./conversation.ts";

/**
 * `FOR_VERIFIED` has to match this: 13 characters stand between "must be verified" and "reasoning
 * summar", and it allows 40.
 */
const NOT_VERIFIED = "Your organization must be verified to generate reasoning summaries. Please go to: the settings";
const THOUGHT = { type: "reasoning", id: "rs_1", encrypted_content: "sealed", summary: [] };
const CALL = { type: "function_call", id: "fc_1", call_id: "c", name: "edit_tracks", arguments: "{}" };
const SAID = { type: "message", id: "msg_1", role: "assistant", content: [] };
/** It breaks off after its second word. */
const REPLY = [
  { type: "response.created", response: { id: "r", created_at: 0, model: "m" } },
  { type: "response.output_item.added", output_index: 0, item: { ...THOUGHT, encrypted_content: null } },
  { type: "response.output_item.done", output_index: 0, item: THOUGHT },
  { type: "response.output_item.added", output_index: 1, item: { ...CALL, arguments: "" } },
  { type: "response.output_item.done", output_index: 1, item: { ...CALL, status: "completed" } },
  { type: "response.output_item.added", output_index: 2, item: SAID },
  { type: "response.output_text.delta", output_index: 2, item_id: "msg_1", delta: "I am" },
];

it("goes on with a reply that broke off, also for an account that may not read thoughts", async () => {
  const asked: Record<string, unknown>[] = [];
  const openai = createServer(async (request, response) => {
    const body = (await json(request)) as { reasoning: { summary?: string } };
    // Refused requests are recorded too, so the end of the list is what counts, not a fixed index.
    asked.push({ ...body });
    if (body.reasoning.summary) {
      return void response.writeHead(400).end(JSON.stringify({ error: { message: NOT_VERIFIED } }));
    }
    response.writeHead(200, { "Content-Type": "text/event-stream" });
    response.end(REPLY.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(""));
  });
  await once(openai.listen(0, "127.0.0.1"), "listening");
  // Port 0 lets the system pick a free one, so the address is known only after "listening". It is
  // set before the model is chosen, so that a provider made there can read it.
  vi.stubEnv("OPENAI_BASE_URL", `http://127.0.0.1:${(openai.address() as AddressInfo).port}/v1`);
  const keys = { providers: () => ["openai"], read: async () => "key" } as unknown as ProviderKeys;
  const settings = { byok_openai_enabled: true } as never;
  const { model } = await createModelChooser(keys, undefined).choose("user", {}, settings);

  const messages: UIMessage[] = [{ id: "u", role: "user", parts: [{ type: "text", text: "Louder" }] }];
  const tools = { edit_tracks: tool({ inputSchema: jsonSchema({ type: "object" }) }) };
  const ask = async () =>
    streamText({ model, tools, messages: await modelMessagesOf(messages, { turnAudio: [] }), reasoning: "high" });
  let reply: UIMessage | undefined;
  // Each step yields the message as far as it has come; the last one holds all that arrived before
  // the break.
  for await (const each of readUIMessageStream({ stream: toUIMessageStream({ stream: (await ask()).stream }) })) {
    reply = each;
  }
  messages.push(reply!);
  // Read to its end, so that the second question has been recorded before the server closes.
  await (await ask()).consumeStream();
  openai.close();
  vi.unstubAllEnvs();

  const sent = JSON.stringify(asked.at(-1)!.input);
  // The thought and the words must be sent again in full, not as references to stored items.
  expect(["item_reference", "sealed", "I am"].map((text) => sent.includes(text))).toEqual([false, true, true]);
});
