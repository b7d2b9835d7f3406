/*
 * Checks how a model on a server of the user's own behaves, and how failures of models are put
 * into words. Most tests start a small HTTP server, give its address to `createModelChooser`,
 * stream an answer and look at its parts or at what `describeModelFailure` makes of the error.
 * Where only the status, text or headers of a refusal matter, an `APICallError` is built by hand
 * and nothing is asked. The provider keys are an empty object, as the chosen model is the local
 * one.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { APICallError, jsonSchema, streamText, tool } from "ai";
import { expect, test } from "vitest";
import type { ProviderKeys } from "../settings/providerKeys.ts";
import { createModelChooser } from "./chooseModel.ts";
import { describeModelFailure } from "./providerErrors.ts";

/** A server that numbers its calls anew in each conversation, and says "stop" after them. */
const server = createServer((_, response) => {
  // The id is the same in every answer, so two conversations would share it if it were passed on
  // as it is.
  const call = { index: 0, id: "call_1", type: "function", function: { name: "play", arguments: "" } };
  // The rest of a call names only its index, not its id, by which the two pieces have to be
  // joined.
  const input = { index: 0, function: { arguments: "{}" } };
  const chunks = [
    { delta: { role: "assistant", tool_calls: [call] }, finish_reason: null },
    { delta: { tool_calls: [input] }, finish_reason: null },
    { delta: {}, finish_reason: "stop" },
  ];
  response.writeHead(200, { "Content-Type": "text/event-stream" });
  // Each chunk is an event of its own: a "data:" line with an empty line after it.
  for (const chunk of chunks) {
    response.write(
      `data: ${JSON.stringify({ id: "1", created: 0, model: "m", choices: [{ index: 0, ...chunk }] })}\n\n`,
    );
  }
  response.end("data: [DONE]\n\n");
});

test("a local model's tool calls have ids that no other conversation has, and it waits for what comes of them", async () => {
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await once(server.listen(0, "127.0.0.1"), "listening");
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
  // Neither the request nor the settings name a model, so the choice falls to the local one.
  const { model } = await createModelChooser({} as ProviderKeys, { baseUrl, model: "m" }).choose("user", {}, null);
  async function callIdsOfChat(): Promise<string[]> {
    // Without an `execute` the tool's call stays open, so `streamText` ends after one step and
    // doesn't ask the server again.
    const play = tool({ inputSchema: jsonSchema({ type: "object" }) });
    const ids: string[] = [];
    const ends: string[] = [];
    for await (const part of streamText({ model, prompt: "Play", tools: { play } }).fullStream) {
      if (part.type === "tool-input-start" || part.type === "tool-input-delta") ids.push(part.id);
      if (part.type === "tool-call") ids.push(part.toolCallId);
      if (part.type === "finish") ends.push(part.finishReason);
    }
    // The server said "stop". Passed on like that, the turn would look finished although a call
    // still waits for its result.
    expect(ends).toEqual(["tool-calls"]);
    return ids;
  }
  const [first, second] = [await callIdsOfChat(), await callIdsOfChat()];
  server.close();
  // One id each from the start, the single delta and the finished call: the empty arguments of the
  // first chunk make no delta.
  expect(first).toHaveLength(3);
  // What is streamed of a call belongs to it.
  expect([new Set(first).size, new Set(second).size, new Set([...first, ...second]).size]).toEqual([1, 1, 2]);
});

// The same word goes into the test's name and into the server's refusal.
test.each(["tools", "chat"])("whose server has a model without %s is told where another is named", async (lack) => {
  // The first one is passed over: it only compares texts.
  const names = ["nomic-embed-text", "gemma", "qwen"];
  // Lists its models under "/models" and refuses everything else, so the choice works and only the
  // question fails.
  const library = createServer(({ url }, response) => {
    if (url?.endsWith("/models")) return void response.end(JSON.stringify({ data: names.map((id) => ({ id })) }));
    response.writeHead(400).end(`{"error":{"message":"library/gemma does not support ${lack}"}}`);
  });
  await once(library.listen(0, "127.0.0.1"), "listening");
  const baseUrl = `http://127.0.0.1:${(library.address() as AddressInfo).port}/v1`;
  // Names no model, so one has to be picked from the server's list. The refusal then shows that it
  // was the second, "gemma".
  const { model } = await createModelChooser({} as ProviderKeys, { baseUrl }).choose("user", {}, null);
  let failure: unknown;
  // `streamText` doesn't throw when the model fails: the error arrives in `onError`, and the
  // stream has to be read for that.
  await streamText({ model, prompt: "Play", onError: ({ error }) => (failure = error) }).consumeStream();
  library.close();
  // The user is told the name as the server lists it, not the "library/gemma" of the refusal.
  expect(describeModelFailure(failure).error).toMatch(/“gemma” can't use .* RAVO_MODEL/);
});

const CONTEXT = "the model is loaded with context length of only 4096 tokens";

// Each row has the last chunk that the server sends and the code that should come of it, undefined
// where the answer is to stand.
test.each([
  ["has lost most of the prompt", { choices: [], usage: { prompt_tokens: 4096 } }, "CONTEXT_WINDOW_EXCEEDED"],
  ["has refused the prompt in its answer", { error: { message: CONTEXT } }, "CONTEXT_WINDOW_EXCEEDED"],
  ["has refused the prompt in other words", { error: CONTEXT }, "CONTEXT_WINDOW_EXCEEDED"],
  ["has read all of it", { choices: [], usage: { prompt_tokens: 9000 } }, undefined],
  ["counts only what is new", { choices: [], usage: { prompt_tokens: 50 } }, undefined],
  ["counts without choices", { usage: { prompt_tokens: 9000 } }, undefined],
])("a local model that %s is believed only where it can have understood", async (_, last, code) => {
  // The answer looks complete, with text and "stop", before the last chunk arrives. A failure must
  // therefore be noticed even after a seemingly good end.
  const small = createServer((_, response) => {
    response.writeHead(200, { "Content-Type": "text/event-stream" });
    const said = { choices: [{ index: 0, delta: { content: "Your beat is there!" }, finish_reason: "stop" }] };
    response.end(`data: ${JSON.stringify(said)}\n\ndata: ${JSON.stringify(last)}\n\ndata: [DONE]\n\n`);
  });
  await once(small.listen(0, "127.0.0.1"), "listening");
  const baseUrl = `http://127.0.0.1:${(small.address() as AddressInfo).port}/v1`;
  const { model } = await createModelChooser({} as ProviderKeys, { baseUrl, model: "m" }).choose("user", {}, null);
  const failures: unknown[] = [];
  // The user's words are 42,006 characters. Read as 4096 tokens that is about 10 characters a
  // token, too many to be true, while 9000 tokens give a likely 4.7. With the 80,000 characters of
  // reasoning counted too, even 9000 would come to 13.6 and look like a loss. A count of 50 is so
  // small that it can't mean the whole prompt.
  const answer = streamText({
    model,
    prompt: [
      { role: "user", content: "A beat ".repeat(6000) },
      // Its server leaves out what it thought before.
      { role: "assistant", content: [{ type: "reasoning", text: "Hm. ".repeat(20_000) }] },
      { role: "user", content: "Louder" },
    ],
    onError: ({ error }) => void failures.push(error),
  });
  await answer.consumeStream();
  small.close();
  // Comparing the whole list also catches a failure that is reported twice.
  expect(failures.map((failure) => describeModelFailure(failure).code)).toEqual(code ? [code] : []);
});

test("a model whose server has ended since isn't called a fault of the studio's provider", async () => {
  // Nothing ever answers at this port.
  const { model } = await createModelChooser({} as ProviderKeys, {
    baseUrl: "http://127.0.0.1:1/v1",
    model: "m",
  }).choose("user", {}, null);
  let failure: unknown;
  // A connection that fails counts as worth another try, so the SDK would otherwise repeat the
  // request after pauses.
  const answer = streamText({ model, prompt: "Play", maxRetries: 0, onError: ({ error }) => (failure = error) });
  await answer.consumeStream();
  expect(describeModelFailure(failure).code).toBe("MODEL_UNREACHABLE");
});

/**
 * Takes up 45 of the 200 characters that a failure's text may have below.
 */
const LONG_NAME = "the-community/Some-Model-3.1-8B-Instruct-GGUF";

test("who runs a server of their own is told where its key and its model are named", async () => {
  // Looks at the key alone: 401 without the right one and 404 with it, whatever the path. So
  // neither a list of models nor an answer can be had here.
  const strict = createServer(({ headers }, response) => {
    response.writeHead(headers.authorization === "Bearer right" ? 404 : 401).end("{}");
  });
  await once(strict.listen(0, "127.0.0.1"), "listening");
  const baseUrl = `http://127.0.0.1:${(strict.address() as AddressInfo).port}/v1`;
  // The failure may come from the choice, which has to look for a model where none is named, or
  // from the stream. Both are described in the same way, so a test needn't know which it was.
  async function failureOf(local: { model?: string; apiKey?: string }): Promise<string> {
    try {
      const { model } = await createModelChooser({} as ProviderKeys, { baseUrl, ...local }).choose("user", {}, null);
      // Carries the error out of the callback. Had the stream no error, this would wait until the
      // test's time is up.
      const failure = Promise.withResolvers<unknown>();
      await streamText({ model, prompt: "Play", onError: ({ error }) => failure.resolve(error) }).consumeStream();
      return describeModelFailure(await failure.promise).error;
    } catch (error) {
      return describeModelFailure(error).error;
    }
  }
  const refused = expect.stringMatching(/refused the key.* RAVO_MODEL_API_KEY/);
  expect([await failureOf({}), await failureOf({ model: "m" })]).toEqual([refused, refused]);
  // Without its end, an address answers the same.
  const [missing, silent] = [
    await failureOf({ model: LONG_NAME, apiKey: "right" }),
    await failureOf({ apiKey: "right" }),
  ];
  // Both texts have to show the address up to its "/v1", since a wrong ending is one of the
  // possible causes.
  expect(missing).toMatch(/has no model “.* RAVO_MODEL,.*\/v1/);
  expect(silent).toMatch(/^No model answers.*\/v1/);
  // The chat shows none that is longer.
  expect(Math.max(missing.length, silent.length)).toBeLessThanOrEqual(200);
  strict.close();
});

test.each([
  [500, "tools param requires --jinja flag", /another .* log/],
  [529, "Overloaded", /in a few minutes/],
  [503, "The model is overloaded. Please try again later.", /in a few minutes/],
])("who has a model that fails with %i, %s, is told what may help", (statusCode, message, help) => {
  const refusal = new APICallError({ message, statusCode, url: "", requestBodyValues: {} });
  // The code is the same for all three, so only the advice in the text tells them apart.
  expect(describeModelFailure(refusal)).toEqual({ code: "MODEL_FAILED", error: expect.stringMatching(help) });
});

// The status alone doesn't settle it: 400 stands here for a wrong key, an unsupported place and an
// unverified organization. The message has to be read as well.
test.each([
  [401, "Incorrect API key: sk-secret", "BYOK_AUTH_FAILED"],
  [400, "API key not valid. Please pass a valid API key.", "BYOK_AUTH_FAILED"],
  [404, "The model does not exist", "BYOK_MODEL_NOT_FOUND"],
  [400, "User location is not supported for the API use.", "BYOK_MODEL_NOT_FOUND"],
  [403, "Country, region, or territory not supported", "BYOK_MODEL_NOT_FOUND"],
  [400, "Your organization must be verified to stream this model.", "BYOK_MODEL_NOT_FOUND"],
])("who uses a provider's key is sent to the settings when it answers %i, %s", (statusCode, message, code) => {
  const refusal = new APICallError({ message, statusCode, url: "", requestBodyValues: {} });
  // The provider's own words must not be repeated to the user, as they may quote the key, like
  // those of the first row.
  expect(describeModelFailure(refusal)).toEqual({ code, error: expect.not.stringContaining(message) });
});

const ANTHROPIC_LIMIT =
  "This request would exceed the rate limit of 30,000 input tokens per minute. Please reduce the prompt length or the maximum tokens requested, or try again later.";
/**
 * Only the name at the end tells for how long the limit holds. With "Day" in place of "Minute",
 * waiting a moment no longer helps, and the same text becomes a matter of billing.
 */
const GOOGLE_LIMIT =
  "You exceeded your current quota, please check your plan and billing details. GenerateRequestsPerMinutePerProjectPerModel-FreeTier";

// The first two rows differ only in the tokens left. With 4000 of 30,000 left, earlier requests
// have used up the minute, and a pause helps. With all 30,000 left, the request alone is over the
// limit and would be again, so it has to become shorter. Likewise 41,234 requested tokens never
// fit into 30,000, while 20,000 used ones are free again after a while.
test.each([
  [ANTHROPIC_LIMIT, "MODEL_PROVIDER_RATE_LIMIT", "4000"],
  [ANTHROPIC_LIMIT, "CONTEXT_WINDOW_EXCEEDED", "30000"],
  [GOOGLE_LIMIT, "MODEL_PROVIDER_RATE_LIMIT"],
  [GOOGLE_LIMIT.replace("Minute", "Day"), "BYOK_BILLING_REQUIRED"],
  ["Request too large for gpt on tokens per min (TPM): Limit 30000, Requested 41234.", "CONTEXT_WINDOW_EXCEEDED"],
  ["Rate limit reached for gpt on tokens per min (TPM): Limit 30000, Used 20000.", "MODEL_PROVIDER_RATE_LIMIT"],
])("a pause is asked for only where it helps: %s", (message, code, left = "") => {
  const responseHeaders = {
    "anthropic-ratelimit-input-tokens-limit": "30000",
    "anthropic-ratelimit-input-tokens-remaining": left,
  };
  const refusal = new APICallError({ message, statusCode: 429, responseHeaders, url: "", requestBodyValues: {} });
  expect(describeModelFailure(refusal).code).toBe(code);
});
