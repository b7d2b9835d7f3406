/*
 * Drives agent turns through a scripted model, a started service and a studio page, then compares
 * the outputs the chat got with the stored project and the recorded steps. Service and page are
 * started once and shared, while beforeEach opens a new project and chat, so edits of one test
 * don't reach the next. What a user message sets off is decided by the patterns in beforeAll, so
 * the wording of a question matters. The tests of recovery play an earlier page with a second
 * recorder over the same store; the last test calls a plain function.
 */
import {
  type ScriptedModel,
  type ServiceProgram,
  type Studio,
  signInStudio,
  startScriptedModel,
  startServiceProgram,
  stopServiceProgram,
} from "@corvane/page/api/service/testing";
import { type ProjectMutationReceipt, requireLocalProjectBridge } from "@corvane/page/project/core";
import { openProject, openStudioPage } from "@corvane/page/project/core/testing";
import { writeClipScript } from "@corvane/page/project/edit";
import { composeStoreSlices } from "@corvane/page/store";
import { transportSlice } from "@corvane/playback/host";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import { testLane } from "@corvane/project-ops/testing/lane.ts";
import { testClip, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { getOperationConfirmationRegistry } from "./ports/operationConfirmations.ts";
import { AgentRunRecorder, toAffectedEntityReferences } from "./runs/agentRunRecorder.ts";
import { openAgentChat } from "./testing/agentTurn.ts";
import { toolResultFromReceipt } from "./toolCalls.ts";

/**
 * The label counts too: the answer to "dark" is later expected to come back with the text "A dark
 * one".
 */
const QUESTION = { id: "mood", question: "Which mood?", choices: [choice("dark"), choice("bright")] };
function choice(id: string) {
  return { id, label: `A ${id} one` };
}

/**
 * The model's script is written before a project is open, so the lane's id has to be fixed here
 * for the script and the snapshot to agree.
 */
const LANE = uuid("e", 1);

let model: ScriptedModel;
let service: ServiceProgram;
let studio: Studio;
let page: Awaited<ReturnType<typeof openStudioPage>>;
let chat: ReturnType<typeof openAgentChat>;
let projectId: string;
/**
 * Counts up before each test, so that each gets a project id of its own.
 */
let projects = 0;
const unbindTransport = composeStoreSlices(transportSlice).bind();

beforeAll(async () => {
  // A tool result with "dark" in it fits both of the last two patterns, so the narrower one stands
  // first. The tempo of 900 is there to be refused after 140 has been accepted.
  model = await startScriptedModel([
    {
      when: "^user.*faster",
      toolCalls: [
        { name: "inspect_project", input: {} },
        { name: "edit_project", input: { updates: { tempo: 140 } } },
        { name: "update_tasks", input: { tasks: [{ content: "Tempo", status: "completed" }] } },
        { name: "edit_project", input: { updates: { tempo: 900 } } },
      ],
    },
    { when: "^user.*waltz", toolCalls: [{ name: "edit_project", input: { updates: { timeSignature: "3/4" } } }] },
    {
      when: "^user.*flat",
      toolCalls: [
        { name: "inspect_automation", input: { laneId: LANE, includePoints: true } },
        { name: "edit_automation", input: { operations: [{ op: "replace_points", laneId: LANE, points: [] }] } },
      ],
    },
    { when: "^user.*mood", toolCalls: [{ name: "ask_question", input: { questions: [QUESTION] } }] },
    {
      when: "^user.*tempo",
      toolCalls: [
        { name: "inspect_project", input: {} },
        { name: "ask_question", input: { questions: [QUESTION] } },
      ],
    },
    { when: "^tool.*dark", text: "Dark it is." },
    { when: "^tool", text: "Done." },
  ]);
  // The service is told the model's address when it starts, so the model has to be running by
  // then.
  service = await startServiceProgram({ environment: { RAVO_MODEL_BASE_URL: model.url } });
  studio = await signInStudio(service);
  page = await openStudioPage();
});
// The service goes before the model it calls, the other way round from the start.
afterAll(async () => {
  await page.close();
  unbindTransport();
  await stopServiceProgram(service);
  await model.stop();
});

beforeEach(async () => {
  projects += 1;
  projectId = uuid("f", projects);
  // The tests count on these values: 120 and 4/4 are what a refused change must leave behind, and
  // the single clip is the one that a new time signature rewrites.
  const snapshot: EngineProjectSnapshot = {
    projectId,
    revision: 1,
    project: { id: projectId, name: "Song", revision: 1, tempo: 120, timeSignature: "4/4" },
    tracks: [testTrack(1)],
    clips: [testClip(1, { trackId: testTrack(1).id, ravoscript: "N: C4 @2:1 → 1", lengthBeats: 8 })],
    automationLanes: [testLane(LANE, { kind: "track", trackId: testTrack(1).id, param: "volume" }, 0, -6)],
  };
  await openProject(snapshot);
  await requireLocalProjectBridge().mergeCloudBackedDiscovery({ projectId, name: "Song" });
  const chatId = crypto.randomUUID();
  chat = openAgentChat({ serviceUrl: service.url, token: studio.token(), projectId, chatId });
});

/**
 * Reads through the bridge what is stored, so a test sees what has landed and not what a tool says
 * about it.
 */
const stored = async () => (await requireLocalProjectBridge().getProjectState(projectId))!.workingSnapshot;
const stepsOf = (runId: string) => requireLocalProjectBridge().listAgentRunSteps(runId);
const confirmations = getOperationConfirmationRegistry();
/**
 * Gives the first confirmation that waits for the user, as soon as there is one.
 */
const asked = () => vi.waitUntil(() => confirmations.getSnapshot()[0]);

it("runs the tools of one reply, each recorded and answered once, and goes on with their results", async () => {
  await chat.ask("Make it faster");
  expect(chat.said()).toBe("Done.");
  expect((await stored()).project.tempo).toBe(140);
  expect(chat.outputsOf("inspect_project")[0]).toMatchObject({
    status: "success",
    data: { settings: { tempo: 120 }, arrangement: { trackCount: 1, clipCount: 1 } },
  });
  // The newest output comes first: the refused 900, fourth in the reply, stands before the 140
  // that was applied.
  expect(chat.outputsOf("edit_project")).toMatchObject([
    { status: "failure", error: { code: "INVALID_INPUT" } },
    { status: "success", revert: { supported: true } },
  ]);
  expect(chat.taskLists).toEqual([{ chatId: expect.any(String), projectId, tasks: [expect.anything()] }]);

  const steps = await stepsOf(chat.runId);
  // Ordinals follow the order of the calls in the reply. A call with refused input still takes its
  // number and ends as failed.
  expect(steps.map(({ toolName, ordinal, lifecycle }) => [ordinal, toolName, lifecycle])).toEqual([
    [0, "inspect_project", "succeeded"],
    [1, "edit_project", "succeeded"],
    [2, "update_tasks", "succeeded"],
    [3, "edit_project", "failed"],
  ]);
  await chat.recorder.completeRun({ runId: chat.runId });
  expect(await requireLocalProjectBridge().listNonterminalAgentRuns(projectId)).toEqual([]);
  // The lengths of the lists are compared as well, so the refused edit must have left no mutation
  // beside the one that landed.
  expect(await requireLocalProjectBridge().listAgentMutationTurns(projectId)).toMatchObject([
    { runId: chat.runId, mutations: [{ toolName: "edit_project" }] },
  ]);

  // The first edit in the reply is the one that set 140. Dispatching its call id again, now with
  // 90, must not run it a second time.
  const call = chat.chat.messages[1]!.parts.find(({ type }) => type === "tool-edit_project") as { toolCallId: string };
  const { workingGeneration } = (await requireLocalProjectBridge().getProjectState(projectId))!;
  await chat.dispatcher.dispatch({ ...call, toolName: "edit_project", input: { updates: { tempo: 90 } } });
  // An unchanged generation shows that nothing was written, whatever the repeated call has
  // answered.
  expect((await requireLocalProjectBridge().getProjectState(projectId))!.workingGeneration).toBe(workingGeneration);
  const events = page.diagnostics.filter(({ event }) => event.startsWith("agent.tool."));
  // The third part of the name is compared, so agent.tool.started counts as "started". Four starts
  // and four ends for four calls mean that the repeated one added neither.
  expect(events.map(({ event }) => event.split(".")[2]).sort()).toEqual([
    ...["failed", "settled", "settled", "settled"],
    ...["started", "started", "started", "started"],
  ]);
});

it("changes what can't be foreseen only with the user's word", async () => {
  // Not awaited yet: the turn can't end before the confirmation is answered, and the answer comes
  // from this test.
  const turn = chat.ask("Make it a waltz");
  const { stepId, payloadFingerprint, classification } = await asked();
  expect(classification.summary).toBe("Change time signature and rewrite 1 existing clip?");
  expect((await stepsOf(chat.runId))[0]!.lifecycle).toBe("awaiting_confirmation");
  expect((await stored()).project.timeSignature).toBe("4/4");
  // Approval with a fingerprint that doesn't belong to the step is turned down and leaves the
  // question open, which is why the rejection after it still counts.
  expect([confirmations.approve(stepId, "another"), confirmations.reject(stepId, payloadFingerprint)]).toEqual([
    false,
    true,
  ]);
  await turn;
  expect(chat.outputsOf("edit_project")[0]).toMatchObject({ error: { code: "DESTRUCTIVE_OPERATION_REJECTED" } });
  expect((await stored()).project.timeSignature).toBe("4/4");

  const again = chat.ask("A waltz, please");
  const next = await asked();
  // He goes on writing before he answers.
  await writeClipScript(testClip(1).id, "N: E4 @2:1 → 1");
  // The fingerprint taken before the user's edit is still accepted, as it stands for the change
  // that was asked about and not for the clip's text.
  confirmations.approve(next.stepId, next.payloadFingerprint);
  await again;
  const { project, clips } = await stored();
  // The user's E4 is kept and moved to its new place. Bar 2, beat 1 lies four beats in at 4/4; at
  // 3/4 the second bar begins three beats in, so the same moment is written 2:2.
  expect([project.timeSignature, clips[0]!.ravoscript]).toEqual(["3/4", expect.stringContaining("E4 @2:2")]);
  expect(chat.outputsOf("edit_project")[0]).toMatchObject({ data: { clipNames: ["Clip 1"] } });
});

it("ends a run that waits for the user's word, and changes nothing", async () => {
  const turn = chat.ask("Make it a waltz");
  await asked();
  chat.stop();
  // Stopping the chat and cancelling the recorded run are two calls. After both, the waiting turn
  // ends normally with a canceled output, so awaiting it doesn't throw.
  await chat.recorder.cancelRun(chat.runId);
  await turn;
  expect(chat.outputsOf("edit_project")[0]).toMatchObject({ status: "canceled", error: { code: "TOOL_CANCELED" } });
  expect(await stepsOf(chat.runId)).toMatchObject([{ lifecycle: "canceled" }]);
  expect((await stored()).project.timeSignature).toBe("4/4");
  expect(await requireLocalProjectBridge().listNonterminalAgentRuns(projectId)).toEqual([]);
});

it("tells the agent why a question beside another call wasn't asked", async () => {
  await chat.ask("Which tempo?");
  // The script puts this question beside inspect_project. It is refused without ever becoming
  // pending, and its error is plain text, not an object with a code.
  expect([chat.questions.pending, chat.outputsOf("ask_question")]).toMatchObject([
    null,
    [{ status: "failure", error: expect.stringContaining("only call in an answer") }],
  ]);
});

it("replaces no points that the model asks for only in the same answer", async () => {
  const replaced = () => chat.outputsOf("edit_automation")[0];
  await chat.ask("Make it flat");
  // The reply holds the inspection and the edit together, so the model wrote the edit before it
  // could have seen the points.
  expect(replaced()).toMatchObject({ status: "failure", error: { code: "SNAPSHOT_STALE" } });
  await chat.ask("Now make it flat");
  // The same script runs again and succeeds, since the points were already read in the turn
  // before.
  expect(replaced()).toMatchObject({ status: "success" });
});

it("asks the user, and goes on in the same turn with the answer", async () => {
  await chat.ask("What about the mood?");
  // The turn comes back with the question still open, so the test can answer it afterwards.
  const { toolCallId } = chat.questions.pending!;
  // Nothing has been answered yet, so there is nothing to submit; a choice that the question
  // doesn't offer is refused in the same way.
  expect(chat.questions.submit(toolCallId)).toBe(false);
  expect(chat.questions.answer(toolCallId, "mood", { kind: "choice", choiceId: "blue" })).toBe(false);
  expect(chat.questions.answer(toolCallId, "mood", { kind: "choice", choiceId: "dark" })).toBe(true);
  // The second submission comes too late, which keeps one question from setting off two
  // continuations.
  expect([chat.questions.submit(toolCallId), chat.questions.submit(toolCallId)]).toEqual([true, false]);
  // Submitting returns at once and the reply follows later, so the text has to be waited for.
  await vi.waitUntil(() => chat.said() === "Dark it is.");
  expect(chat.outputsOf("ask_question")[0]).toMatchObject({
    data: { responses: [{ questionId: "mood", kind: "answered", choiceId: "dark", text: "A dark one" }] },
  });
  expect(await stepsOf(chat.runId)).toMatchObject([{ lifecycle: "succeeded", settlementState: "attached" }]);
});

it("closes what an earlier page left open in one chat while the service takes its time over another", async () => {
  const store = requireLocalProjectBridge();
  const lost = new AgentRunRecorder(store);
  const operations = [{ type: "project.update" as const, updates: { tempo: 99 } }];
  for (const chatId of ["one", "other"]) {
    const [runId, stepId, idempotencyKey] = [crypto.randomUUID(), `step ${chatId}`, `key ${chatId}`];
    await lost.createRun({ projectId, chatId, runId, userMessageId: "m" });
    await lost.createNextStep({ runId, stepId, toolName: "edit_project" });
    const operation = { operationId: `operation ${chatId}`, idempotencyKey, operations, confirmationRequired: false };
    await lost.createOperation({ ...operation, runId, stepId });
    // Read anew for each change, as the one before may have moved the generation on.
    const expectedWorkingGeneration = chat.port.getWorkingGeneration();
    // The operation's idempotency key goes along as the client's id, which ties the change that
    // landed to the recorded operation.
    await chat.port.applyProjectOperations({ operations, expectedWorkingGeneration, clientOpId: idempotencyKey });
  }
  // Neither chat gets its answer before both have asked. If the chats were taken one after the
  // other, the first would wait forever and the test would run out of time.
  const both = Promise.withResolvers<boolean>();
  let asked = 0;
  await chat.recorder.reconcileProject(projectId, chat.port, () => {
    asked += 1;
    if (asked === 2) both.resolve(true);
    return both.promise;
  });
  expect(await store.listNonterminalAgentRuns(projectId)).toEqual([]);
});

it("closes what an earlier page left open, and brings back the result of a change that did land", async () => {
  const store = requireLocalProjectBridge();
  const [runId, ownRunId] = [crypto.randomUUID(), crypto.randomUUID()];
  const run = { projectId, chatId: "chat", userMessageId: "m" };
  const lost = new AgentRunRecorder(store);
  await lost.createRun({ ...run, runId });
  const call = { runId, toolName: "edit_project" };
  // The two steps are requested at the same time and must still get different ordinals, 0 and 1,
  // in the order of the requests.
  const steps = await Promise.all(["landed", "never"].map((stepId) => lost.createNextStep({ ...call, stepId })));
  expect(steps.map(({ ordinal }) => ordinal)).toEqual([0, 1]);
  const operations = [{ type: "project.update" as const, updates: { tempo: 99 } }];
  for (const { stepId } of steps) {
    const operation = { operationId: `operation-${stepId}`, idempotencyKey: `key-${stepId}`, operations };
    await lost.createOperation({ ...operation, runId, stepId, confirmationRequired: false });
  }
  const expectedWorkingGeneration = chat.port.getWorkingGeneration();
  // Only the first operation is applied. The second stays recorded without a change behind it, as
  // when a page ends in between.
  await chat.port.applyProjectOperations({ operations, expectedWorkingGeneration, clientOpId: "key-landed" });

  // This run belongs to the recorder that does the reconciling, so it must stay open while the
  // lost one is closed.
  await chat.recorder.createRun({ ...run, runId: ownRunId });
  const settled: unknown[] = [];
  await chat.recorder.reconcileProject(projectId, chat.port, async (_, { stepId, toolName }, receipt) => {
    settled.push(toolResultFromReceipt(receipt, { stepId, toolName }));
    return true;
  });
  // The callback hears only of the step with a receipt; for the other there is no result to bring
  // back.
  expect(settled).toMatchObject([{ status: "success", stepId: "landed" }]);
  expect(await store.listNonterminalAgentRuns(projectId)).toMatchObject([{ runId: ownRunId }]);
  expect(await store.listAgentRunOperations(runId)).toMatchObject([
    { lifecycle: "reconciled", receiptReference: "key-landed" },
    { lifecycle: "canceled" },
  ]);
  // Both steps count as interrupted. The landed one is attached once the callback has taken its
  // result, while the other stays pending.
  expect(await stepsOf(runId)).toMatchObject([
    { lifecycle: "interrupted", settlementState: "attached" },
    { lifecycle: "interrupted", settlementState: "pending" },
  ]);
});

it("doesn't count a recording as edited that only takes other beats at another tempo", () => {
  const affected = { trackIds: [], clipIds: ["rain", "voice"], automationLaneIds: [] };
  const deleted = { deletedTrackIds: [], deletedClipIds: [], deletedAutomationLaneIds: [] };
  const referencesAfter = (...paths: string[]) =>
    toAffectedEntityReferences({
      projectId: "p",
      affected: { ...affected, ...deleted, projectUpdated: true },
      changes: paths.map((path) => ({ path })),
    } as unknown as ProjectMutationReceipt);
  // Both clips are listed as affected, but beside a tempo change only a clip with a changed path
  // of its own counts: "voice" has one, "rain" has none.
  expect(referencesAfter("project.tempo", "clips.voice.name")).toEqual(["clip:voice", "project:p"]);
  // Without a tempo change the affected list is taken as it is, even though no path names a clip.
  expect(referencesAfter("project.name")).toEqual(["clip:rain", "clip:voice", "project:p"]);
});
