/*
 * Drives a real AgentChatSession against a service program whose model answers from a script, with
 * a local project open in a studio page. A prompt goes from the session through fetch to the
 * service and the model, and the tools of the reply then work on the open project. What comes of
 * it is read back from three places: the session's snapshot, the conversation last handed over to
 * be kept, and the run endings seen on their way to the store. These live in variables shared by
 * the tests and set anew by openSession, so the tests have to run one after another. A typical
 * test asks, waits until the session and the run ledger are both at rest, and compares.
 */
import { createAgentApiService } from "@corvane/page/api";
import {
  type ScriptedModel,
  type ServiceProgram,
  type Studio,
  signInStudio,
  startScriptedModel,
  startServiceProgram,
  stopServiceProgram,
} from "@corvane/page/api/service/testing";
import { requireLocalProjectBridge } from "@corvane/page/project/core";
import { openProject, openStudioPage } from "@corvane/page/project/core/testing";
import { composeStoreSlices } from "@corvane/page/store";
import { transportSlice } from "@corvane/playback/host";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { testClip, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { getMediaRequestRegistry } from "../../tools/media/requests/mediaRequestRegistry.ts";
import { defaultProjectToolPort } from "../../tools/ports/localProjectToolPort.ts";
import { getOperationConfirmationRegistry } from "../../tools/ports/operationConfirmations.ts";
import { AgentRunRecorder } from "../../tools/runs/agentRunRecorder.ts";
import { type ChatMessage, isChatToolPart } from "../chatMessage.ts";
import { MutationQueue } from "../mutationQueue.ts";
import { AgentChatSession } from "./agentChatSession.ts";
import type { AgentChatSessionConfig } from "./agentChatSessionConfig.ts";

/**
 * Changing the time signature waits for the user's approval, while the tempo change behind
 * "faster" runs straight through. Tests that need a tool held in the middle of its work ask for
 * the waltz.
 */
const waltz = { name: "edit_project", input: { updates: { timeSignature: "3/4" } } };
const choir = { name: "edit_tracks", input: { operations: [{ op: "create", trackName: "Choir" }] } };
/**
 * Each choice uses its id as its label, so "dark" becomes { id: "dark", label: "dark" }, and a
 * test answers with the same word.
 */
const QUESTION = { id: "mood", question: "Which mood?", choices: ["dark", "bright"].map((id) => ({ id, label: id })) };

let model: ScriptedModel;
let service: ServiceProgram;
let studio: Studio;
let page: Awaited<ReturnType<typeof openStudioPage>>;
let session: AgentChatSession;
let projectId: string;
/**
 * Goes up before each test and makes a new project id. Open runs are looked up by project, so a
 * run left over from one test can't hold up the next one's settled().
 */
let projects = 0;
let stored: readonly ChatMessage[];
const unbindTransport = composeStoreSlices(transportSlice).bind();
const generating = vi.fn();
/** How the runs have ended, as the store was told. */
let ends: unknown[];

beforeAll(async () => {
  // The order matters: "^tool.*Choir" has to stand before the general "^tool", and the entry
  // without a pattern comes last, to answer whatever is left, such as "Hi". No prompt below
  // contains "connection broke"; that entry answers the request with which the session itself goes
  // on after a text reply was cut.
  model = await startScriptedModel([
    { when: "^user.*faster", text: "Sure.", toolCalls: [{ name: "edit_project", input: { updates: { tempo: 140 } } }] },
    { when: "^user.*waltz", toolCalls: [waltz] },
    { when: "^user.*plan", toolCalls: [waltz, { name: "update_tasks", input: { tasks: [{ content: "Bass" }] } }] },
    { when: "^user.*mood", toolCalls: [{ name: "inspect_project", input: {} }] },
    { when: "^tool.*arrangement", toolCalls: [{ name: "ask_question", input: { questions: [QUESTION] } }] },
    { when: "^user.*ideas", toolCalls: [{ name: "suggest_follow_ups", input: { suggestions: ["Add a bass"] } }] },
    { when: "^user.*piano", text: "With a piano." },
    { when: "^user.*story", text: "It began with a bass. Then the drums" },
    { when: "^user.*connection broke", text: "Then came the drums." },
    { when: "^(user|tool).*lost", toolCalls: [{ name: "inspect_device", input: { trackId: "lost" } }] },
    { when: "^user.*export", toolCalls: [{ name: "request_media_action", input: { action: "export_midi" } }] },
    { when: "^tool.*The user said no", text: "No export, then." },
    { when: "^user.*refused", status: 429, error: { error: { message: "Slow down" } } },
    { when: "^user.*slow", text: "I am thinking about it.", delayMs: 300 },
    { when: "^user.*choir", toolCalls: [choir] },
    { when: "^tool.*Choir", text: "" },
    { when: "^tool", text: "Done." },
    { text: "Hello!" },
  ]);
  // The model has to be running first, because its address goes into the service's environment. In
  // the same way the sign-in and the API service need the started service.
  service = await startServiceProgram({ environment: { RAVO_MODEL_BASE_URL: model.url } });
  studio = await signInStudio(service);
  createAgentApiService(service.url, studio.token);
  page = await openStudioPage();
  page.intercept((channel, [input], send) => {
    // Object() turns a missing input into an empty object, so taking lifecycle out of it can't
    // throw.
    const { lifecycle } = Object(input) as { lifecycle?: string };
    // Updates without a lifecycle are passed on unnoted. The ending is noted before the write is
    // sent, so an attempt that fails before it reaches this channel leaves no entry.
    if (channel.endsWith("/update-agent-run") && lifecycle) ends.push(lifecycle);
    return send();
  });
});
afterAll(async () => {
  // Closed in the reverse order of the start: the page before the service it talks to, and the
  // model after the service that calls it.
  await page.close();
  unbindTransport();
  await stopServiceProgram(service);
  await model.stop();
});

beforeEach(async () => {
  projects += 1;
  projectId = uuid("e", projects);
  const snapshot: EngineProjectSnapshot = {
    projectId,
    revision: 1,
    project: { id: projectId, name: "Song", revision: 1, tempo: 120, timeSignature: "4/4" },
    tracks: [testTrack(1)],
    clips: [testClip(1, { trackId: testTrack(1).id, ravoscript: "N: C4 @2:1 → 1", lengthBeats: 8 })],
  };
  await openProject(snapshot);
  await requireLocalProjectBridge().mergeCloudBackedDiscovery({ projectId, name: "Song" });
  session = openSession();
});
afterEach(() => {
  session.destroy();
  // Takes off the fetch and addEventListener stubs, which would otherwise go on answering in the
  // next test.
  vi.unstubAllGlobals();
  generating.mockClear();
});

/**
 * Sets stored and ends to new arrays, so a test that opens a session of its own starts its records
 * from nothing. The given change is spread last and wins over the defaults.
 */
function openSession(change: Partial<AgentChatSessionConfig> = {}): AgentChatSession {
  stored = [];
  ends = [];
  return new AgentChatSession({
    chatId: crypto.randomUUID(),
    projectId,
    apiBaseUrl: service.url,
    persistenceMode: "client",
    statePort: defaultProjectToolPort,
    mutationQueue: new MutationQueue(),
    runRecorder: new AgentRunRecorder(requireLocalProjectBridge()),
    isForeground: () => true,
    canStartStream: () => true,
    onProviderStreamChange: () => {},
    onGeneratingChange: (_, isGenerating) => generating(isGenerating),
    onRunLedgerTerminal: () => {},
    onPersistMessages: async (_, messages) => {
      stored = messages;
    },
    getAskQuestionContinuationOptions: async (chat) => ({ ...chat, persistenceMode: "client" }),
    getAuthToken: async () => studio.token(),
    refreshSession: async () => {},
    getSessionExpiresAt: () => null,
    getModelRequest: () => ({}),
    loadChats: async () => {},
    refreshChatList: () => {},
    ...change,
  });
}

const confirmations = getOperationConfirmationRegistry();
/**
 * waitUntil gives back the first truthy value, which here is the oldest entry of the snapshot.
 * While no confirmation is open, [0] is undefined and the wait goes on.
 */
const approval = () => vi.waitUntil(() => confirmations.getSnapshot()[0]);
/**
 * Holds the user's texts as well as the replies, in the order of the conversation. A plain turn
 * therefore reads as ["Make it faster", "Sure.", "Done."], and tool calls leave no trace in it.
 */
const texts = () =>
  session
    .getSnapshot()
    .messages.flatMap(({ parts }) => parts.flatMap((part) => (part.type === "text" ? part.text : [])));
const openRuns = () => requireLocalProjectBridge().listNonterminalAgentRuns(projectId);
/**
 * Both halves are needed: the session can be free while the end of its run is still to be written,
 * as when the first attempt to write it fails. Reading ends after the first half alone could come
 * too early.
 */
const settled = () => vi.waitUntil(async () => !session.isBusy() && (await openRuns()).length === 0, { interval: 20 });

/** Each request to the chat is answered by the next reply of the list, then by the service again. */
function interceptChat(...replies: ((send: () => Promise<Response>) => Promise<Response> | Response)[]): string[] {
  // Takes fetch as it stands now, which may be an earlier stub. Calls of interceptChat therefore
  // stack: a request for which the newest list has no reply goes on to the one before.
  const send = globalThis.fetch;
  const bodies: string[] = [];
  vi.stubGlobal("fetch", (url: string, init?: RequestInit) => {
    if (!String(url).endsWith("/agent/chat")) return send(url, init);
    // Noted before the reply is chosen, so a request that is then refused or fails counts too.
    bodies.push(String(init?.body));
    const reply = replies.shift();
    return reply ? reply(() => send(url, init)) : send(url, init);
  });
  return bodies;
}

/** What the browser tells when the connection is lost: once the text has come, and the page has made use of it. */
async function breakAfter(text: string, reply: Response, isUsed: () => Promise<unknown>): Promise<Response> {
  const decoder = new TextDecoder();
  let seen = "";
  const breaking = new TransformStream<Uint8Array, Uint8Array>({
    async transform(chunk, controller) {
      // The chunk is handed on before the check, so the page does get the piece that holds the
      // text.
      controller.enqueue(chunk);
      seen += decoder.decode(chunk);
      if (!seen.includes(text)) return;
      // An error throws away whatever is still queued in a stream. Without this wait the page
      // might lose the last chunk before having read it.
      await isUsed();
      controller.error(new TypeError("network error"));
    },
  });
  return new Response(reply.body!.pipeThrough(breaking), { headers: reply.headers });
}

/**
 * Text and reasoning parts can have a state as well. Asking for a toolCallId too keeps them out.
 */
const toolStates = () =>
  session
    .getSnapshot()
    .messages.flatMap(({ parts }) =>
      parts.flatMap((part) => ("state" in part && "toolCallId" in part ? part.state : [])),
    );

it("runs the tools of a reply, goes on with their results, and ends the run", async () => {
  const bodies = interceptChat((send) => {
    // Runs at the moment the first request leaves, and so shows that the user's message is kept
    // before the service hears of it.
    expect(stored).toMatchObject([{ role: "user" }]);
    return send();
  });
  // Not awaited yet, so that the second ask meets a turn in progress. That one is rejected and
  // leaves no message: "And louder" is missing from the texts below.
  const turn = session.ask({ prompt: "Make it faster" });
  await expect(session.ask({ prompt: "And louder" })).rejects.toThrow("Agent generation already in progress");
  await turn;
  await settled();
  expect([texts(), ends]).toEqual([["Make it faster", "Sure.", "Done."], ["completed"]]);
  expect(stored).toEqual(session.getSnapshot().messages);
  // One question takes two requests here, so a single "turn_started" is followed by two
  // "turn_finished". The first of them comes before the tool's result, because the reply ends
  // while the tool is still to answer.
  expect(session.events.map(({ type }) => type)).toEqual([
    ...["turn_started", "tool_call", "turn_finished", "tool_result", "turn_finished"],
  ]);
  expect(session.traceId).not.toBe(session.runId);
  const sent = bodies.map((body) => JSON.parse(body));
  const userMessageId = sent[0].messages[0].id;
  // The list has two entries and the lengths must match, so this also checks that there were
  // exactly two requests. Both name the same user message, though the second one carries a tool's
  // result.
  expect(sent).toMatchObject([1, 2].map(() => ({ userMessageId, persistenceMode: "client", title: "Make it faster" })));
  expect(generating.mock.calls.flat().at(-1)).toBe(false);
});

it("writes the end of a run as soon as it can", async () => {
  const runRecorder = new AgentRunRecorder(requireLocalProjectBridge());
  // Only the first call is rejected; the next one reaches the real method. Hence two calls but a
  // single "completed" in the end.
  const complete = vi.spyOn(runRecorder, "completeRun").mockRejectedValueOnce(new Error("disk full"));
  session = openSession({ runRecorder });
  await session.ask({ prompt: "Make it faster" });
  await settled();
  expect([ends, complete.mock.calls.length]).toEqual([["completed"], 2]);
});

it("says why a conversation isn't kept, once its turn has ended, and keeps it as soon as it can", async () => {
  let isFull = true;
  const onPersistMessages = async (_: string, messages: readonly ChatMessage[]) => {
    if (isFull) throw new Error("Your disk is full, so this couldn’t be saved.");
    stored = messages;
  };
  session = openSession({ onPersistMessages });
  await session.ask({ prompt: "Make it faster" });
  await settled();
  // Three texts belong to the turn, and the fourth is the notice that it couldn't be kept.
  await vi.waitFor(() => expect(texts()).toHaveLength(4));
  expect(texts().slice(2)).toEqual(["Done.", "Your disk is full, so this couldn’t be saved."]);
  // Nothing is asked after this. The session tries again by itself, and when that succeeds the
  // notice goes away, which brings the texts from four back to three.
  isFull = false;
  await vi.waitFor(() => expect(texts()).toHaveLength(3));
  expect(stored[1]).toMatchObject({ role: "assistant" });
});

it("goes on when a tool has waited for the user, with what the user has added meanwhile", async () => {
  await session.ask({ prompt: "Make it a waltz" });
  const { stepId, payloadFingerprint } = await approval();
  expect(session.getSnapshot().isAssistantBusy).toBe(true);
  // Each steer gets its own set of handlers. The second steer takes the place of the first, whose
  // handlers must then stay silent, onFailed included.
  const [dropped, handlers] = [1, 2].map(() => ({ onInjected: vi.fn(), onDelivered: vi.fn(), onFailed: vi.fn() }));
  expect(session.requestSteer({ text: "  " })).toBe(false);
  expect(session.requestSteer({ text: "A flute" }, dropped)).toBe(true);
  expect(session.requestSteer({ text: "On the piano" }, handlers)).toBe(true);
  // Put at the end of the conversation, the notice makes the message with the waiting tool no
  // longer the last one. The turn has to go on all the same.
  const notice: ChatMessage = { id: "notice", role: "assistant", parts: [], metadata: { isEphemeralError: true } };
  session.setMessages((messages) => [...messages, notice]);
  confirmations.approve(stepId, payloadFingerprint);
  await settled();
  expect([texts(), ends]).toEqual([["Make it a waltz", "On the piano", "With a piano."], ["completed"]]);
  expect(session.requestSteer({ text: "Too late" })).toBe(false);
  // The counts follow the order in which the handlers were declared: injected, delivered, failed.
  // So [1, 1, 0] means that the steer went in and arrived once.
  const calls = [dropped, handlers].map((each) => Object.values(each).map((handler) => handler.mock.calls.length));
  expect(calls).toEqual([
    [0, 0, 0],
    [1, 1, 0],
  ]);
});

it("runs a reply's tools in their order, and lets the agent mend a failure that speaks of canceling", async () => {
  await session.ask({ prompt: "Three to a bar, then a plan" });
  const { stepId, payloadFingerprint } = await approval();
  confirmations.approve(stepId, payloadFingerprint);
  await settled();
  // Events without a tool name turn into undefined and are filtered out, which leaves the calls
  // and results in their order. The second tool starts after the first has answered.
  const steps = session.events.map(({ type, toolName }) => toolName && [type, toolName]).filter(Boolean);
  expect(steps).toEqual([
    ["tool_call", "edit_project"],
    ["tool_result", "edit_project"],
    ["tool_call", "update_tasks"],
    ["tool_result", "update_tasks"],
  ]);
  // The last event is the end of the final reply, so the one before it is the result of
  // update_tasks. Its error speaks of "cancelled", yet it is given to the model like any other
  // failure, and the model answers "Done.".
  expect(session.events.at(-2)).toMatchObject({ payload: { output: { error: expect.stringContaining("cancelled") } } });
  expect(texts().at(-1)).toBe("Done.");
});

it("stops at once, and can be asked again", async () => {
  await session.ask({ prompt: "Make it a waltz" });
  await approval();
  session.stop();
  // Read without an await in between, so stop() has to change the snapshot before it returns. The
  // second stop() below must change nothing more: ends still holds a single "canceled".
  expect(session.getSnapshot()).toMatchObject({ isAssistantBusy: false, isStreaming: false });
  session.stop();
  await settled();
  await vi.waitUntil(() => toolStates()[0] === "output-available");
  expect(ends).toEqual(["canceled"]);
  const slow = session.ask({ prompt: "slow" });
  // Two messages are left from the first turn, so a third means that the new question is in and
  // stop() hits a turn that has begun.
  await vi.waitUntil(() => session.getSnapshot().messages.length >= 3);
  session.stop();
  await slow;
  await session.ask({ prompt: "Hi" });
  await settled();
  expect([texts().at(-1), ends]).toEqual(["Hello!", ["canceled", "canceled", "completed"]]);
});

it("takes the next message at once, though the stopped reply to a tool's result has yet to end", async () => {
  const bodies = interceptChat(
    (send) => send(),
    async (send) => {
      await new Promise((resolve) => setTimeout(resolve, 300));
      return send();
    },
  );
  await session.ask({ prompt: "Make it faster" });
  // The second request carries the tool's result, and its reply is held back for 300 ms. Stopping
  // now leaves that reply outstanding while the next question is asked.
  await vi.waitUntil(() => bodies.length === 2);
  session.stop();
  await session.ask({ prompt: "Hi" });
  await settled();
  expect([texts().slice(-2), ends]).toEqual([
    ["Hi", "Hello!"],
    ["canceled", "completed"],
  ]);
});

it("takes a question back when it is stopped, though a tool of an earlier turn is still at work", async () => {
  const runRecorder = new AgentRunRecorder(requireLocalProjectBridge());
  session = openSession({ runRecorder });
  await session.ask({ prompt: "Make it a waltz" });
  await approval();
  // Marks the first run as still having a step at work, which lasts until endTool() is called. The
  // run id is read before the next ask starts another run.
  const endTool = runRecorder.beginStepActivity(session.runId!);
  session.stop();
  await session.ask({ prompt: "Make it a waltz" });
  await approval();
  session.stop();
  // endTool() is called after this wait, so the second question has to disappear while the older
  // run's step is still open.
  await vi.waitUntil(() => confirmations.getSnapshot().length === 0);
  endTool();
  await settled();
  expect(ends).toEqual(["canceled", "canceled"]);
});

it("asks the user, and ends the turn when its last tool has nothing to add", async () => {
  await session.ask({ prompt: "Which mood?" });
  const { toolCallId } = await vi.waitUntil(() => session.getSnapshot().pendingQuestion);
  session.answerQuestion(toolCallId, "mood", { kind: "choice", choiceId: "dark" });
  expect(session.submitQuestionAnswers(toolCallId)).toBe(true);
  await settled();
  await session.ask({ prompt: "Any ideas?" });
  await settled();
  // "Any ideas?" gets no text after it. Had the result of suggest_follow_ups been sent back to the
  // model, the "^tool" entry would have added another "Done.".
  expect([texts(), ends]).toEqual([
    ["Which mood?", "Done.", "Any ideas?"],
    ["completed", "completed"],
  ]);
});

it("goes on after a broken connection, but not before the tools have answered", async () => {
  // Collects the listeners that get registered on the page. Calling the first one plays the return
  // of the network.
  const backOnline: (() => void)[] = [];
  vi.stubGlobal("addEventListener", (_: string, listener: () => void) => backOnline.push(listener));
  // The real timer is taken before the spy is set; otherwise the replacement would call itself.
  // The spy is restored by hand, because unstubAllGlobals doesn't undo spies.
  const { setTimeout: wait } = globalThis;
  const byItself = vi.spyOn(globalThis, "setTimeout");
  onTestFinished(() => byItself.mockRestore());
  // By itself it would go on after a second: here, that never comes.
  byItself.mockImplementation(((run: () => void, ms?: number) => wait(run, ms === 1000 ? 3_600_000 : ms)) as never);
  // The first reply breaks once the tool's question is on the screen, and the attempt to go on
  // then finds no network at all. The third request gets through to the service.
  const bodies = interceptChat(
    async (send) => breakAfter("tool-input-available", await send(), approval),
    () => Promise.reject(new TypeError("Failed to fetch")),
  );
  await session.ask({ prompt: "Make it a waltz" });
  await expect(session.ask({ prompt: "And louder" })).rejects.toThrow("Agent generation already in progress");
  expect(session.getSnapshot()).toMatchObject({ isAwaitingNetworkResume: true, isAssistantBusy: true });
  const { stepId, payloadFingerprint } = await approval();
  // Time enough for a request sent too early to show itself. The count stays at one because the
  // tool still waits for its approval.
  await new Promise((resolve) => setTimeout(resolve, 700));
  expect(bodies).toHaveLength(1);
  confirmations.approve(stepId, payloadFingerprint);
  await vi.waitUntil(() => bodies.length === 2 && session.getSnapshot().isAwaitingNetworkResume);
  backOnline[0]!();
  await vi.waitUntil(() => bodies.length === 3);
  await settled();
  expect([bodies.length, texts(), ends]).toEqual([3, ["Make it a waltz", "Done."], ["completed"]]);
  expect(session.getSnapshot()).toMatchObject({ isAwaitingNetworkResume: false, error: null });
});

/** A gateway on the way may end a reply in its middle, and say nothing of it. */
const cutBefore = (type: string) => async (send: () => Promise<Response>) => {
  const reply = await send();
  const whole = await reply.text();
  // The stream ends in the ordinary way, without the error that breakAfter raises, so nothing but
  // the absent piece gives the cut away. The closing quote in the sought text keeps "finish" from
  // matching a longer type such as "finish-step".
  return new Response(whole.slice(0, whole.indexOf(`data: {"type":"${type}"`)), { headers: reply.headers });
};
const cut = cutBefore("finish");

it("goes on with a reply that ends without its closing piece, but not for ever", async () => {
  const bodies = interceptChat(cut);
  await session.ask({ prompt: "Make it faster" });
  await settled();
  // Two requests, as many as for an uncut reply: the one that carries the tool's result also goes
  // on from the cut.
  expect([bodies.length, texts().at(-1), ends]).toEqual([2, "Done.", ["completed"]]);

  const backOnline: (() => void)[] = [];
  vi.stubGlobal("addEventListener", (_: string, listener: () => void) => backOnline.push(listener));
  // More cut replies than the session puts up with. If it went on asking past the ninth, the
  // service would answer in full and the run would end as "completed".
  interceptChat(...Array(9).fill(cut));
  await session.ask({ prompt: "Hi" });
  await vi.waitUntil(() => {
    // It would wait longer and longer.
    if (session.getSnapshot().isAwaitingNetworkResume) backOnline[0]!();
    return !session.isBusy();
  });
  await settled();
  expect([texts().at(-1), ends]).toEqual([
    "The response stream was interrupted. Please retry.",
    ["completed", "failed"],
  ]);

  interceptChat();
  await session.ask({ prompt: "Hello?" });
  await settled();
  // flatMap removes one level of array, so the double brackets leave a [role, code] pair for each
  // message.
  const failures = session.getSnapshot().messages.flatMap(({ role, metadata }) => [[role, metadata?.failure?.code]]);
  expect(failures.slice(-4)).toEqual([
    ["user", undefined],
    ["assistant", "CHAT_STREAM_ERROR"],
    ["user", undefined],
    ["assistant", undefined],
  ]);
});

it("goes on with a whole sentence where a reply broke off in the middle of one", async () => {
  interceptChat(cutBefore("text-end"));
  await session.ask({ prompt: "Tell a story" });
  await settled();
  // The half sentence "Then the drums" is dropped from the cut reply, and the continuation begins
  // a text of its own with a whole one.
  expect(texts()).toEqual(["Tell a story", "It began with a bass.", "Then came the drums."]);
});

it("leaves nothing at work in a reply that fails in the middle of a call or a thought", async () => {
  // Cuts the reply before the given piece, then adds the given chunks and an error piece, so that
  // whatever was open at that point is never closed by the service.
  const failsWith = (type: string, chunks: object[]) => async (send: () => Promise<Response>) => {
    const reply = await cutBefore(type)(send);
    const failure = { type: "error", errorText: "Overloaded" };
    const rest = [...chunks, failure].map((chunk) => `data: ${JSON.stringify(chunk)}\n\n`);
    return new Response([await reply.text(), ...rest].join(""), { headers: reply.headers });
  };
  const thought = [
    { type: "reasoning-start", id: "thought" },
    { type: "reasoning-delta", id: "thought", delta: "A waltz" },
  ];
  // The first reply fails when a call has begun but its input isn't complete, the second while a
  // thought is still open.
  interceptChat(failsWith("tool-input-available", []), failsWith("tool-input-start", thought));
  for (const prompt of ["Make it a waltz", "Please, a waltz"]) {
    await session.ask({ prompt });
    await settled();
  }
  const parts = session.getSnapshot().messages.flatMap((message) => message.parts);
  // The unfinished call is taken out altogether, while the thought keeps its text and is marked as
  // done.
  expect([toolStates(), ends]).toEqual([[], ["failed", "failed"]]);
  expect(parts.find(({ type }) => type === "reasoning")).toMatchObject({ text: "A waltz", state: "done" });
});

it("ends the turn of a model that has nothing to say after its work", async () => {
  const bodies = interceptChat();
  await session.ask({ prompt: "Add a choir" });
  await settled();
  // The second reply is an empty text. It adds nothing to the conversation and leads to no third
  // request.
  expect([bodies.length, texts(), ends]).toEqual([2, ["Add a choir"], ["completed"]]);
});

it("ends the turn of a model that repeats a call that can only fail", async () => {
  const bodies = interceptChat();
  await session.ask({ prompt: "What plays on the lost track?" });
  await settled();
  // The "lost" entry answers the user and the tool's result with the same call, so the model would
  // go on without end. The session gives up after the fifth request, and the run counts as failed.
  expect([bodies.length, ends]).toEqual([5, ["failed"]]);
  expect(session.getSnapshot().messages.at(-1)?.metadata).toMatchObject({ errorCode: "AGENT_STUCK", endsTurn: true });
  // The reason is there after a restart, too.
  await vi.waitFor(() => expect(stored).toEqual(session.getSnapshot().messages));
  await session.ask({ prompt: "Hi" });
  await settled();
  expect([texts().at(-1), ends]).toEqual(["Hello!", ["failed", "completed"]]);
});

it("takes back what it has asked the user when it gives up a reply that was cut too often", async () => {
  const backOnline: (() => void)[] = [];
  vi.stubGlobal("addEventListener", (_: string, listener: () => void) => backOnline.push(listener));
  // Four replies end before any call has begun. The fifth brings the whole call, which asks for
  // approval, and is cut as well, and with that one the session gives up.
  interceptChat(...Array(4).fill(cutBefore("tool-input-start")), cut);
  await session.ask({ prompt: "Make it a waltz" });
  await vi.waitUntil(() => {
    if (session.getSnapshot().isAwaitingNetworkResume) backOnline[0]!();
    return texts().length === 2;
  });
  await settled();
  // The open question is withdrawn and the call gets an output, so neither is left waiting for a
  // user whose answer could no longer matter.
  expect([confirmations.getSnapshot(), toolStates(), ends]).toEqual([[], ["output-available"], ["failed"]]);
});

it("goes on with a cut reply before it sends what the user has added, and only once", async () => {
  // The reply to the continuation is held for 1.5 seconds, which leaves time for a second request
  // to show up beside it.
  const bodies = interceptChat(cut, async (send) => {
    await new Promise((resolve) => setTimeout(resolve, 1500));
    return send();
  });
  await session.ask({ prompt: "Make it faster" });
  await vi.waitUntil(() => session.events.at(-1)?.type === "tool_result");
  await new Promise((resolve) => setTimeout(resolve, 50));
  session.requestSteer({ text: "On the piano" });
  await settled();
  expect(bodies.map((body) => body.includes("On the piano"))).toEqual([false, false]);
});

it("leaves what the user has added in the conversation when only its reply breaks off", async () => {
  await session.ask({ prompt: "Make it a waltz" });
  const { stepId, payloadFingerprint } = await approval();
  // Set up after the first request has gone out, so this reply answers the one that carries the
  // user's addition. It breaks once a third text is there: the two of the user and the beginning
  // of the answer.
  interceptChat(async (send) => breakAfter("text-delta", await send(), () => vi.waitUntil(() => texts().length > 2)));
  const handlers = { onDelivered: vi.fn(), onFailed: vi.fn() };
  session.requestSteer({ text: "On the piano" }, handlers);
  confirmations.approve(stepId, payloadFingerprint);
  await settled();
  // The answer had begun, so the addition counts as delivered, and the break that follows must not
  // report it as failed.
  expect([handlers.onDelivered.mock.calls.length, handlers.onFailed.mock.calls.length]).toEqual([1, 0]);
  expect([texts().slice(0, 2), ends]).toEqual([["Make it a waltz", "On the piano"], ["completed"]]);
});

it("tells the agent that the user doesn't want what it has asked for, and lets it go on", async () => {
  await session.ask({ prompt: "Please export it" });
  const { parts } = await vi.waitUntil(() => session.getSnapshot().messages[1]);
  const { toolCallId } = (parts as readonly unknown[]).find(isChatToolPart)!;
  const request = await vi.waitUntil(() => getMediaRequestRegistry().getByToolCallId(toolCallId));
  await request.handleGesture("cancel");
  await settled();
  // "No export, then." is the model's answer to a tool result with "The user said no" in it. A
  // refusal is thus told to the model, and the turn goes on to a normal end.
  expect([texts(), ends]).toEqual([["Please export it", "No export, then."], ["completed"]]);
});

it("ends the turn when the user has canceled what a tool was to do", async () => {
  await session.ask({ prompt: "Make it a waltz" });
  await approval();
  confirmations.cancelRun(session.runId!);
  await settled();
  // Unlike a refused export, this leads to no further reply. The call still gets its output, and
  // the run ends as "completed", not "canceled", because the session itself wasn't stopped.
  expect([texts(), toolStates(), ends]).toEqual([["Make it a waltz"], ["output-available"], ["completed"]]);
});

it("shows what the service has condensed once the turn has ended", async () => {
  const { chat } = await studio.api.bootstrapProject();
  const [refreshChatList, onMessagesReloaded] = [vi.fn(), vi.fn()];
  session = openSession({ chatId: chat.id, persistenceMode: "server", refreshChatList, onMessagesReloaded });
  const condense = async (send: () => Promise<Response>) => {
    const reply = await send();
    return new Response(reply.body, {
      headers: { ...Object.fromEntries(reply.headers), "x-ravo-context-compacted": "true" },
    });
  };
  // The first and third replies say that the context was condensed, the second doesn't. The first
  // turn takes two requests, so the mark has to be remembered until the turn is over.
  interceptChat(condense, (send) => send(), condense);
  await session.ask({ prompt: "Make it faster" });
  await settled();
  expect(onMessagesReloaded).toHaveBeenCalledOnce();
  // Both messages now come from the service, which is what isHistorical shows. The texts and the
  // tool's state must be the same after the exchange.
  expect(session.getSnapshot().messages).toMatchObject([1, 2].map(() => ({ metadata: { isHistorical: true } })));
  expect([texts(), toolStates(), ends]).toEqual([
    ["Make it faster", "Sure.", "Done."],
    ["output-available"],
    ["completed"],
  ]);
  await vi.waitFor(() => expect(refreshChatList).toHaveBeenCalledWith(projectId, chat.id));

  // The last tool answers when the reply has ended already.
  await session.ask({ prompt: "Any ideas?" });
  await settled();
  expect(onMessagesReloaded).toHaveBeenCalledTimes(2);
});

it("renews an expired sign-in once, and says when that doesn't help", async () => {
  let token = "expired";
  session = openSession({
    getAuthToken: async () => token,
    refreshSession: async () => {
      token = studio.token();
    },
  });
  await session.ask({ prompt: "Hi" });
  await settled();
  expect([texts(), ends]).toEqual([["Hi", "Hello!"], ["completed"]]);

  // The refresh still runs but no longer changes what is sent, so the renewed attempt is refused
  // as well. The session then gives up and shows the message.
  session.updateConfig({ getAuthToken: async () => "expired" });
  await session.ask({ prompt: "Hi again" });
  await settled();
  const text = "Authentication expired. Please sign in again to continue.";
  expect([texts().at(-1), session.getSnapshot().authError, ends.at(-1)]).toEqual([text, text, "failed"]);
  await vi.waitFor(() => expect(stored).toEqual(session.getSnapshot().messages));

  session.updateConfig({ getAuthToken: async () => studio.token() });
  await session.ask({ prompt: "Hello?" });
  await settled();
  // One failure is left in the whole conversation. The first expiry was mended by the refresh and
  // left none.
  expect(session.getSnapshot().messages.flatMap(({ metadata }) => metadata?.failure ?? [])).toEqual([{ text }]);
});

it("goes on when the network is back while an expired sign-in couldn't be renewed", async () => {
  let token = "expired";
  const refreshSession = vi.fn().mockRejectedValueOnce(new TypeError("Failed to fetch"));
  // The single rejection set above is used up first, and from the second call on this
  // implementation renews the token. A refresh that fails for lack of a network must not be shown
  // as an expired sign-in, so authError stays null.
  refreshSession.mockImplementation(async () => {
    token = studio.token();
  });
  session = openSession({ getAuthToken: async () => token, refreshSession });
  await session.ask({ prompt: "Hi" });
  await settled();
  expect([texts(), ends, session.getSnapshot().authError]).toEqual([["Hi", "Hello!"], ["completed"], null]);
});

// The last row has "canceled" in its error text, and its run must nevertheless end as "failed":
// the service refused it, the user didn't stop it.
it.each([
  [409, { code: "CONCURRENT_GENERATION_LIMIT", concurrencyLimit: 3 }, /^You already have 3 agent generations running/],
  [409, { code: "ACTIVE_INVOCATION_LEASE" }, /^Another model request is still active/],
  [402, { error: "Your plan was canceled" }, /^Your plan was canceled/],
])("shows why the service has refused the request: %i %o", async (status, body, text) => {
  interceptChat(() => Response.json(body, { status }));
  await session.ask({ prompt: "Hi" });
  await settled();
  expect([texts().at(-1), ends]).toEqual([expect.stringMatching(text), ["failed"]]);
  await session.ask({ prompt: "Hi" });
  await settled();
  // The refusal was the last text before; the next question removes it, so the conversation holds
  // just the two prompts and the answer.
  expect([texts(), ends]).toEqual([
    ["Hi", "Hi", "Hello!"],
    ["failed", "completed"],
  ]);
});

it("gives back what the user has added when the service refuses it", async () => {
  await session.ask({ prompt: "Make it a waltz" });
  const { stepId, payloadFingerprint } = await approval();
  interceptChat(() => Response.json({ code: "CONTEXT_LIMIT_EXCEEDED" }, { status: 413 }));
  const handlers = { onDelivered: vi.fn(), onFailed: vi.fn() };
  session.requestSteer({ text: "On the piano" }, handlers);
  confirmations.approve(stepId, payloadFingerprint);
  await settled();
  expect([handlers.onDelivered.mock.calls.length, handlers.onFailed.mock.calls.length]).toEqual([0, 1]);
  // "On the piano" is gone from the conversation. The service refused it before any answer began,
  // so onFailed hands it back instead of onDelivered being called.
  expect([texts(), ends]).toEqual([
    ["Make it a waltz", "Error: Model's context window is full. Start a new chat."],
    ["failed"],
  ]);
});

it("ends a turn that was stopped or refused before it began, and leaves no run open", async () => {
  const reserved = vi.fn(() => false);
  const released = vi.fn();
  session.updateConfig({ reserveStream: reserved, releaseStream: released });
  const preparedRun = { runId: crypto.randomUUID(), userMessageId: "edited" };
  // The run is in the ledger before the session is asked. A refusal therefore has to close it,
  // which is why ends holds "failed" although no request was made.
  await requireLocalProjectBridge().createAgentRun({ ...preparedRun, projectId, chatId: session.chatId });
  await expect(session.ask({ prompt: "Hi", preparedRun })).rejects.toThrow("Maximum concurrent agent generations");
  await expect(session.ask({ prompt: "Hi", preparedRun })).rejects.toThrow("already been used");
  expect([texts(), ends]).toEqual([["Unable to start the edited message. Please try again."], ["failed"]]);

  reserved.mockReturnValue(true);
  const refresh = Promise.withResolvers<void>();
  // An expiry of 0 lies in the past, so the turn waits for a refresh before it sends anything.
  // This promise is never resolved, so nothing but stop() can end the wait.
  session.updateConfig({ getSessionExpiresAt: () => 0, refreshSession: () => refresh.promise });
  const bodies = interceptChat();
  const turn = session.ask({ prompt: "Hi" });
  await vi.waitUntil(() => texts().includes("Hi"));
  session.stop();
  await turn;
  await settled();
  // No request went out for the stopped turn. The one release belongs to the place that was
  // granted; the refused one had nothing to give back.
  expect([bodies, ends, released.mock.calls.length]).toEqual([[], ["failed", "canceled"], 1]);
});
