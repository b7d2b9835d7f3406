import type { DiagnosticEvent } from "@corvane/diagnostics";
import { afterEach, beforeEach, expect, it } from "vitest";
import type { ChatMessage } from "../chatMessage.ts";
import { HeadlessChatState } from "../headlessAgentChat.ts";
import { AgentTransportTelemetry } from "./agentTransportTelemetry.ts";

const question: ChatMessage = { id: "question", role: "user", parts: [{ type: "text", text: "Hi" }] };
let events: DiagnosticEvent[];
let state: HeadlessChatState;
let telemetry: AgentTransportTelemetry;

beforeEach(() => {
  events = [];
  globalThis.corvaneDesktop = { diagnostics: { emit: (event: DiagnosticEvent) => events.push(event) } } as never;
  state = new HeadlessChatState([question]);
  telemetry = new AgentTransportTelemetry({
    projectId: "project",
    chatId: "chat",
    getRunId: () => "run",
    getTraceId: () => null,
    subscribeMessages: state.subscribeMessages,
    getMessages: () => state.messages,
  });
});
afterEach(() => {
  globalThis.corvaneDesktop = undefined;
});

/**
 * "agent.transport.started" is shortened to "started".
 */
const heard = () => events.map(({ event, attributes = {} }) => [event.slice("agent.transport.".length), attributes]);
const send = (answer: () => Response | Promise<Response>) =>
  telemetry.executeFetch(async () => answer(), "http://service/agent/chat", {});

it("follows a reply from the request to the last part, and passes every byte on", async () => {
  // The cuts fall inside the blank line that ends the first event and inside the JSON of the
  // second. Besides these two events there are a comment line and the closing [DONE]; 2 received
  // chunks are expected.
  const pieces = ['data: {"a":1}\n', '\n: still here\n\ndata: {"b":"é', '"}\n\ndata: [DONE]\n\n'];
  const body = new ReadableStream<Uint8Array>({
    pull(controller) {
      const piece = pieces.shift();
      if (piece === undefined) controller.close();
      else controller.enqueue(new TextEncoder().encode(piece));
    },
  });
  const token = telemetry.prepareAttempt(state.messages);
  const reply = await send(() => new Response(body, { headers: { "X-Ravo-Trace-Id": "trace" } }));
  // The body has to be read before the messages change, because changes ahead of the first byte
  // are not counted.
  const text = await reply.text();
  expect(text.endsWith("data: [DONE]\n\n")).toBe(true);
  const part = { type: "tool-edit_project", toolCallId: "call", state: "input-streaming" } as const;
  // This push and the replacement below are one change each, hence 2 applied parts. The second
  // brings a tool call whose input is still streaming, hence `first_tool_input`.
  state.pushMessage({ id: "reply", role: "assistant", parts: [{ type: "text", text: "Hello" }] });
  state.replaceMessage(1, { id: "reply", role: "assistant", parts: [part] });
  telemetry.handleFinish(token);
  // The attempt is already completed, so this must add no event.
  telemetry.handleError(new Error("late"), token);
  expect(heard().map(([event]) => event)).toEqual([
    ...["started", "headers", "first_byte", "first_part", "first_tool_input", "completed"],
  ]);
  // The trace id can only come from the reply's header, as `getTraceId` gives null. Bytes are
  // compared in encoded form because "é" takes two.
  expect(events.at(-1)).toMatchObject({
    context: { traceId: "trace", runId: "run", projectId: "project", chatId: "chat", invocationId: "question" },
    attributes: {
      attempt: 1,
      requestKind: "user_turn",
      phase: "apply",
      statusCode: 200,
      receivedChunks: 2,
      appliedParts: 2,
      bytes: new TextEncoder().encode(text).length,
    },
  });
});

it("ends each attempt once, and says why", async () => {
  telemetry.prepareAttempt(state.messages);
  await send(() => new Response("", { status: 401 }));
  // A new telemetry's first token is 1. The error is passed over on account of the 401, and the
  // resend below ends the attempt.
  telemetry.handleError(new Error("401"), 1);
  telemetry.notifyAuthRecoveryResend();

  telemetry.prepareAttempt(state.messages);
  // Ends attempt 2 before it was ever sent, so its phase is still "connect".
  telemetry.prepareAttempt(state.messages);
  const stopped = send(async () => {
    // Stopped while the request is under way; the AbortError that follows finds attempt 3 closed
    // and adds no second end.
    telemetry.abortAttempt("user_stop");
    throw new DOMException("The operation was aborted", "AbortError");
  });
  await expect(stopped).rejects.toThrow("aborted");

  telemetry.prepareAttempt(state.messages);
  await expect(send(() => Promise.reject(new TypeError("Failed to fetch")))).rejects.toThrow(TypeError);
  const token = telemetry.prepareAttempt(state.messages);
  // Has the word "canceled" but not the name AbortError, so it must be reported as a failure.
  telemetry.handleError(new Error("Your plan was canceled"), token);

  const ends = events.filter(({ event }) => /aborted|failed/.test(event));
  expect(ends.map(({ attributes, error }) => [attributes, error?.code])).toMatchObject([
    [{ attempt: 1, cancellationReason: "auth_recovery", statusCode: 401 }, undefined],
    [{ attempt: 2, cancellationReason: "superseded", phase: "connect" }, undefined],
    [{ attempt: 3, cancellationReason: "user_stop" }, undefined],
    [{ attempt: 4, phase: "connect" }, "NETWORK_ERROR"],
    [{ attempt: 5 }, "CHAT_STREAM_ERROR"],
  ]);
});
