/*
 * Drives the chat session registry through a studio page opened for testing, whose local bridge
 * answers its calls, while the service address points at a local port that isn't meant to answer.
 * The page, the project and the bound store slices are shared by the whole run; the registry is
 * made anew before a test and shut down after it. Runs left in the local store outlive a test, so
 * the tests use chat ids of their own. Unfinished work is written with a separate recorder first,
 * and the registry then has to find it.
 */
import type { HistoricalEditRequest } from "@corvane/agent";
import { AgentApiError, createAgentApiService, getAgentApiService } from "@corvane/page/api";
import { requireLocalProjectBridge } from "@corvane/page/project/core";
import { openProject, openStudioPage } from "@corvane/page/project/core/testing";
import { composeStoreSlices } from "@corvane/page/store";
import { transportSlice } from "@corvane/playback/host";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { uuid } from "@corvane/project-ops/testing/project.ts";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { defaultProjectToolPort } from "../tools/ports/localProjectToolPort.ts";
import { AgentRunRecorder } from "../tools/runs/agentRunRecorder.ts";
import { chatActivitySlice } from "./chatActivitySlice.ts";
import { ChatSessionRegistry } from "./chatSessionRegistry.ts";
import { chatSlice, chatStore } from "./chatSlice.ts";
import { createLocalChat } from "./localChatClient.ts";

let page: Awaited<ReturnType<typeof openStudioPage>>;
let registry: ChatSessionRegistry;
const projectId = uuid("d", 1);
/**
 * The registry reads chatStore and chatActivityStore directly, so their slices are bound before a
 * session exists and stay bound until the page is closed.
 */
const unbindState = composeStoreSlices(chatSlice, chatActivitySlice, transportSlice).bind();
const mediaRequests = { cancelForProject: vi.fn(), cancelForChat: vi.fn(), shutdown: vi.fn() };

beforeAll(async () => {
  page = await openStudioPage();
  createAgentApiService("http://127.0.0.1:9", () => null);
  const project = { id: projectId, name: "Song", revision: 1, tempo: 120, timeSignature: "4/4" };
  const snapshot: EngineProjectSnapshot = { projectId, revision: 1, project, tracks: [], clips: [] };
  await openProject(snapshot);
  // isLocalChat takes every chat of an unpublished project for a local one. The tests below that
  // mock the service's message calls need the other route.
  await requireLocalProjectBridge().mergeCloudBackedDiscovery({ projectId, name: "Song" });
});
afterAll(async () => {
  await page.close();
  unbindState();
});
beforeEach(() => {
  registry = new ChatSessionRegistry({
    apiBaseUrl: "http://127.0.0.1:9",
    getAuthToken: async () => null,
    refreshSession: async () => {},
    getSessionExpiresAt: () => null,
    mediaRequests,
  });
});
afterEach(async () => {
  // The interceptor goes first, so that whatever shutdown still asks of the bridge gets a real
  // answer.
  page.intercept(null);
  vi.restoreAllMocks();
  await registry.shutdown();
});

/**
 * The sessions share one project, and so one mutation queue and one reconciliation.
 */
const open = (chatId: string) => registry.getOrCreateSession({ chatId, projectId, persistenceMode: "client" });

it("lets only some chats work at a time, and tells when that changes", () => {
  const listener = vi.fn();
  registry.subscribe(listener);
  // No limit is passed in, so the default of five holds: "f" comes sixth and is refused, while the
  // second "a" succeeds because that chat has its place already. map also hands over an index and
  // the array, which reserveStream ignores.
  expect(["a", "b", "c", "d", "e", "f", "a"].map(registry.reserveStream)).toEqual([
    ...[true, true, true, true, true, false, true],
  ]);
  // Five calls for seven requests: neither the refusal of "f" nor the repeated "a" changes
  // anything worth telling.
  expect(listener).toHaveBeenCalledTimes(5);
  const snapshot = registry.getStreamSnapshot();
  expect(snapshot).toMatchObject({ reservedStreamCount: 5, activeStreamCount: 5, canStartNewStream: false });
  // The same object comes back until something changes, so a subscriber can compare snapshots by
  // identity.
  expect(registry.getStreamSnapshot()).toBe(snapshot);
  registry.releaseStream("b");
  // Releasing "b" makes room for "f". The count is 0 because it covers streams that are open, and
  // here places were merely reserved.
  expect([registry.reserveStream("f"), registry.getActiveStreamCount()]).toEqual([true, 0]);
});

/** As a page does that ends between a change and its result. */
async function leaveRun(chatId: string, stepId: string): Promise<string> {
  // This recorder is not the registry's, so the registry meets the run as a leftover in the store
  // and not as one of its own.
  const recorder = new AgentRunRecorder(requireLocalProjectBridge());
  const runId = crypto.randomUUID();
  await recorder.createRun({ runId, projectId, chatId, userMessageId: "m" });
  await recorder.createNextStep({ runId, stepId, toolName: "edit_project" });
  const operations = [{ type: "project.update" as const, updates: { tempo: 99 } }];
  // The recorded operation and the applied change carry the same key, which ties the change that
  // landed to the step that never got its result.
  const clientOpId = `key-${stepId}`;
  const operation = { operationId: `operation-${stepId}`, idempotencyKey: clientOpId, confirmationRequired: false };
  await recorder.createOperation({ ...operation, runId, stepId, operations });
  const expectedWorkingGeneration = defaultProjectToolPort.getWorkingGeneration();
  await defaultProjectToolPort.applyProjectOperations({ operations, expectedWorkingGeneration, clientOpId });
  return runId;
}

it("brings the result of a change that did land into its chat, once for all chats of the project", async () => {
  const chat = await createLocalChat({ projectId, title: "Chat" });
  chatStore.setState({ chatsByProjectId: new Map([[projectId, [chat]]]) });
  // The call id equals the step id used below, since the registry looks for the call of a step
  // under the step's id. "input-available" is a call without a result.
  const call = { type: "tool-edit_project", toolCallId: "landed", state: "input-available", input: {} };
  const reply = { id: "reply", role: "assistant", parts: [call] };
  await chatStore.getState().saveChatMessages(chat.id, [reply as never]);

  const stepId = "landed";
  await leaveRun(chat.id, stepId);
  const listed = page.calls.length;
  // Both sessions start a reconciliation by being opened, and the next line asks for a third. They
  // share one promise, hence a single listing of runs.
  for (const chatId of ["x", "y"]) open(chatId);
  await registry.awaitProjectReconciliation(projectId);
  expect(page.calls.slice(listed).filter((name) => name === "list-nonterminal-agent-runs")).toHaveLength(1);
  expect(await chatStore.getState().loadChatMessages(chat.id)).toMatchObject([
    { parts: [{ state: "output-available", output: { status: "success", stepId } }] },
  ]);
  expect(registry.getStreamSnapshot().runLedgerTerminalVersion).toBe(1);
});

it("ends the runs of an earlier page also when a chat is gone, and those of one that can't be read yet later", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const unreadRunId = await leaveRun("unread", "first");
  await leaveRun("deleted", "second");
  const openRunIds = async () =>
    (await requireLocalProjectBridge().listNonterminalAgentRuns(projectId)).map(({ runId }) => runId);
  const service = getAgentApiService();
  // A 404 means that the chat is gone and its run can be closed without it. A failed fetch says
  // nothing about the chat, so that run has to stay open.
  const loadMessages = vi.spyOn(service, "loadChatMessages").mockImplementation(async (chatId) => {
    throw chatId === "deleted" ? new AgentApiError("Chat not found", { status: 404 }) : new TypeError("fetch failed");
  });
  // This resolves although one run could not be settled: the failure is logged, and the mocked
  // console keeps it out of the test's output.
  await registry.awaitProjectReconciliation(projectId);
  expect(await openRunIds()).toEqual([unreadRunId]);
  // The counter rises after a failed reconciliation too, because the other run has been closed.
  expect(registry.getStreamSnapshot().runLedgerTerminalVersion).toBe(1);

  const call = { type: "tool-edit_project", toolCallId: "first", state: "input-available", input: {} };
  loadMessages.mockResolvedValue({ messages: [{ id: "reply", role: "assistant", parts: [call] }] } as never);
  const saveMessages = vi.spyOn(service, "saveChatMessages").mockResolvedValue(undefined as never);
  // A second try takes place because a failed reconciliation is forgotten. One that had succeeded
  // would be handed out again without reading anything.
  await registry.awaitProjectReconciliation(projectId);
  expect(await openRunIds()).toEqual([]);
  expect(saveMessages.mock.lastCall).toMatchObject(["unread", [{ parts: [{ output: { status: "success" } }] }]]);
});

it("keeps a chat at rest while an earlier message is being edited", async () => {
  const request = { projectId, chatId: "edited", runId: crypto.randomUUID() } as HistoricalEditRequest;
  const answer = Promise.withResolvers<unknown>();
  // Holds back the answer to this one request, so that the test can look at the chat while the
  // edit is under way. Other channels pass through.
  page.intercept((channel, _, send) => (channel.endsWith("prepare-historical-message-edit") ? answer.promise : send()));
  const session = open("edited");
  const edit = registry.prepareHistoricalMessageEdit(request);
  await vi.waitUntil(() => page.calls.includes("prepare-historical-message-edit"));
  const busy = "Agent generation already in progress";
  await expect(session.ask({ prompt: "Hi" })).rejects.toThrow(busy);
  await expect(registry.prepareHistoricalMessageEdit(request)).rejects.toThrow(busy);
  answer.reject(new Error("Refused"));
  await expect(edit).rejects.toThrow("Refused");
  // The refused edit has let go of the chat. A reserved stream now blocks the next one, even
  // though the session itself is idle.
  registry.reserveStream("edited");
  await expect(registry.prepareHistoricalMessageEdit(request)).rejects.toThrow(busy);
});

it("ends all work of a project that is left, and stays usable", async () => {
  const session = open("left");
  registry.setForegroundChatId("left");
  expect(open("left")).toBe(session);
  await registry.prepareProjectLeave(projectId);
  // Leaving cancels the session but keeps it, and the suppression stays on until somebody resumes
  // it.
  expect([registry.isFollowUpDrainSuppressed(projectId), session.events.map(({ type }) => type)]).toEqual([
    true,
    ["aborted"],
  ]);
  expect(mediaRequests.cancelForProject).toHaveBeenCalledWith(projectId, "Project switched");
  await registry.destroyChatSessionAndDrain("left");
  expect([registry.getSession("left"), registry.foregroundChatId]).toEqual([undefined, null]);
  await expect(session.ask({ prompt: "Hi" })).rejects.toThrow("Agent chat session is unavailable");
  // The destroyed session stays unusable for whoever still holds it, while the same chat id can be
  // opened again with a new one.
  expect(open("left")).not.toBe(session);
});
