/*
 * Tests how an agent's changes are taken back, through the page's commands and the real store. A
 * change yields a request key, which serves as the receipt that the revert refers to, and the
 * outcome is read from both the returned status and the page's view. Intercepted calls stand for
 * lost answers and a failing store. The page is shared, while each test opens a project of its
 * own, so history and stored changes don't mix.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from "vitest";
import { getAppView } from "../../appState/appView.ts";
import { whenChangesAreStored } from "../../desktop/index.ts";
import { closeProjectProjection } from "../core/adoption/publishProjection.ts";
import { submitClipCreate, submitClipDelete, submitClipUpdate } from "../core/commands/clipCommands.ts";
import { onHistoryNotice } from "../core/history/historyNotice.ts";
import { submitProjectOps } from "../core/mutations/submitProjectMutation.ts";
import { openProject, openStudioPage, type StudioPage } from "../core/testing/openStudioPage.ts";
import { testClip, testId, testProject, testTrack } from "../core/testing/projects.ts";
import { type AgentRevert, describeRevert, forgetAgentRevertIntents, queueAgentRevert } from "./agentRevert.ts";
import { historyText } from "./historyTexts.ts";
import { redoLastChange, undoLastChange } from "./undoRedo.ts";

const VERSE = testId(11);
const REVERT = "localproject/revert-agent-mutations";

let page: StudioPage;
let projectId: string;
let projectNumber = 500_000;

beforeAll(async () => {
  page = await openStudioPage();
});
afterAll(() => page.close());
beforeEach(async () => {
  // The store outlives the single test, so a fresh number gives each one an id that hasn't been
  // seeded yet.
  projectNumber += 1;
  projectId = testId(projectNumber);
  await openProject(testProject(projectId, [testTrack(1)], [testClip(11, 1)]));
});
afterEach(() => {
  // Removed before the project is closed, so that a test's interceptor can't hold up or fail later
  // calls.
  page.intercept(null);
  closeProjectProjection(projectId, { wasActive: true });
});

/**
 * Looked up anew at each call, because an edit needs the clip's present version and a kept record
 * would soon be outdated.
 */
const verse = () => getAppView().entities.clips.get(VERSE)!;
async function rename(name: string) {
  const { requestKey } = await submitClipUpdate(projectId, VERSE, verse().version, { name });
  return requestKey;
}
const revert = (receipt: string, options: Partial<AgentRevert> = {}) =>
  queueAgentRevert({ projectId, receiptReferences: [receipt], mode: "guarded", forceOnConflict: false, ...options });

/** The requests on their way; the first answers get lost. */
function watchRequests(lostAnswers = 0) {
  const sent: { clientOpId: string; mode: string }[] = [];
  page.intercept(async (channel, args, send) => {
    // The store does its work before the answer is dropped, so a lost answer means a change that
    // is stored but unknown to the page.
    const reply = await send();
    if (channel !== REVERT) return reply;
    sent.push(args[0] as (typeof sent)[number]);
    if (sent.length <= lostAnswers) throw new Error("The answer was lost");
    return reply;
  });
  return sent;
}

it("takes a change back once, also when the answer was lost", async () => {
  const sent = watchRequests(2);
  const receipt = await rename("theirs");
  const first = await revert(receipt);
  // The page still shows the agent's name, although the store has already served the request.
  expect([first.status, verse().name]).toEqual(["unknown", "theirs"]);
  expect(await revert(receipt)).toMatchObject({ status: "reverted", intentKey: first.intentKey });
  // However often it was sent, the request kept one id, by which a repetition can be told from a
  // second revert.
  expect(new Set(sent.map(({ clientOpId }) => clientOpId)).size).toBe(1);
  // The clip starts at version 1, the rename makes 2 and the revert 3. A revert applied twice
  // would have gone beyond that.
  expect(verse()).toMatchObject({ name: "Clip 11", version: 3 });

  forgetAgentRevertIntents(projectId);
  // Once the intents are forgotten, the same receipt starts a new one under another key.
  expect((await revert(receipt)).intentKey).not.toBe(first.intentKey);
});

it("says why the store has refused it, and is done when that takes it again", async () => {
  const receipt = await rename("theirs");
  const full = "Your disk is full.";
  // The call is rejected without send, so the store never hears of this revert and the later one
  // starts on unchanged data.
  page.intercept((channel, _, send) => (channel === REVERT ? Promise.reject(new Error(full)) : send()));
  expect(await revert(receipt)).toMatchObject({ status: "rejected", error: { message: full } });
  page.intercept(null);
  expect((await revert(receipt)).status).toBe("reverted");
});

it("can be undone itself, and says so: the agent's work comes back", async () => {
  const said: string[] = [];
  const stop = onHistoryNotice(({ message }) => said.push(message));
  const receipt = await rename("theirs");
  await revert(receipt);
  expect(verse().name).toBe("Clip 11");
  await undoLastChange();
  expect(verse().name).toBe("theirs");
  await redoLastChange();
  expect(verse().name).toBe("Clip 11");
  expect(said).toEqual([historyText("agentRevert", "undo"), historyText("agentRevert", "redo")]);
  stop();
  await undoLastChange();
  // The undo has brought the agent's name back, so the same receipt has something to revert again,
  // instead of being answered with the earlier success.
  expect((await revert(receipt)).status).toBe("reverted");
  expect(verse().name).toBe("Clip 11");
});

it("is done again also where it had found everything deleted, along with what was done before it", async () => {
  const renamed = await rename("theirs");
  const { requestKey: made } = await submitClipCreate(projectId, { ...testClip(12, 1), startBeat: 8 });
  await submitClipDelete(projectId, testId(12), getAppView().entities.clips.get(testId(12))!.version);
  await revert(renamed);
  // The clip is already deleted, so this revert finds nothing to change. It still takes its place
  // in the history after the revert of the rename.
  await revert(made, { mode: "force" });
  const restored: unknown[] = [];
  page.intercept((channel, args, send) => {
    if (channel === "localproject/apply-resolved-command") restored.push(args[0]);
    return send();
  });
  // One undo passes through the empty revert and goes on to the one before it, which is why two
  // commands are sent for one step.
  await undoLastChange();
  expect(verse().name).toBe("theirs");
  await redoLastChange();
  expect(verse().name).toBe("Clip 11");
  const directions = restored.map((request) => (request as { command: { direction: string } }).command.direction);
  expect(directions).toEqual(["undo", "undo", "redo", "redo"]);
  await undoLastChange();
  // Undo, redo and undo again send two commands each, which makes six.
  expect([verse().name, restored.length]).toEqual(["theirs", 6]);
});

it("can be undone again where its redo had found the work of another device as wanted", async () => {
  const tempo = () => getAppView().activeCompositionSettings.tempo;
  const setTempo = (to: number) =>
    submitProjectOps(projectId, [{ type: "project.update", updates: { tempo: to } }], {});
  const before = tempo()!;
  await rename("mine");
  const { requestKey: theirs } = await setTempo(before + 10);
  await revert(theirs);
  await undoLastChange();
  expect(tempo()).toBe(before + 10);
  // The tempo is back at its first value by another change, so the redo that follows finds nothing
  // left to do. Starting from 120, the tempo goes 130, 120, 130, 120 and, with the last undo, 130.
  await setTempo(before);
  await redoLastChange();
  await undoLastChange();
  // The name shows that the last undo took back the revert and didn't reach past it to the earlier
  // rename.
  expect([tempo(), verse().name]).toEqual([before + 10, "mine"]);
});

it("stops where the user has edited since, unless it is to go on", async () => {
  const receipt = await rename("theirs");
  await rename("mine");
  // The second rename lies over the agent's, so a guarded revert names the clip as a conflict and
  // leaves it alone.
  expect(await revert(receipt)).toMatchObject({ status: "conflict", result: { conflicts: [{ entityId: VERSE }] } });
  expect(verse().name).toBe("mine");
  const sent = watchRequests();
  // Not awaited yet: waiting for stored changes alone has to cover the forced request that follows
  // the refused one.
  const forced = revert(receipt, { forceOnConflict: true });
  // The studio may end then.
  await whenChangesAreStored();
  expect(verse().name).toBe("Clip 11");
  const { status, intentKey } = await forced;
  expect(status).toBe("reverted");
  // The guarded request goes first under the intent's key. Its conflict leads to a second one,
  // whose suffix keeps it from being taken for a repetition of the first.
  expect(sent.map(({ clientOpId }) => clientOpId)).toEqual([intentKey, `${intentKey}:force`]);
  expect(await revert("unknown")).toMatchObject({ status: "rejected" });
});

it("asks again where another person has put more in the way since the question", async () => {
  const song = () => [verse().name, getAppView().activeCompositionSettings.tempo];
  const setTempo = (tempo: number) => submitProjectOps(projectId, [{ type: "project.update", updates: { tempo } }], {});
  const before = song();
  const renamed = await rename("theirs");
  const receiptReferences = [(await setTempo(90)).requestKey, renamed];
  await rename("mine");
  // Turns a conflict into the options of the next attempt: force, but only over the entities the
  // user was shown, and under the same intent.
  const ask = async (options: Partial<AgentRevert> = {}) => {
    const asked = await revert(renamed, { receiptReferences, ...options });
    if (asked.status !== "conflict") throw new Error(`It was ${asked.status}`);
    return { mode: "force", agreed: asked.result.affectedEntities, intentKey: asked.intentKey } as const;
  };
  const first = await ask();
  await setTempo(100);
  const second = await ask(first);
  // At first only the renamed clip is in the way. The tempo set to 100 adds the project, which the
  // first consent didn't cover, so the question comes again with two.
  expect([first, second].map(({ agreed }) => agreed.length)).toEqual([1, 2]);
  // Neither question has changed anything, not even the part that was already agreed to.
  expect(song()).toEqual(["mine", 100]);

  page.intercept(async (channel, args, send) => {
    const reply = await send();
    if (channel === REVERT && (args[0] as { mode: string }).mode === "force") throw new Error("The answer was lost");
    return reply;
  });
  expect((await revert(renamed, { receiptReferences, ...second })).status).toBe("unknown");
  page.intercept(null);
  // The forced revert was stored although its answer was lost, so repeating it with the same
  // consent settles the outcome.
  expect((await revert(renamed, { receiptReferences, ...second })).status).toBe("reverted");
  expect(song()).toEqual(before);
  await undoLastChange();
  // Both receipts were reverted as one change, so a single undo restores the name and the tempo
  // together.
  expect(song()).toEqual(["mine", 100]);
});

it("asks about what the user has recorded also when later edits are overwritten without a question", async () => {
  const origin = { originatingTool: "request_media_action", originatingAction: "record_audio" };
  const { requestKey } = await submitClipCreate(projectId, { ...testClip(12, 1), startBeat: 8 }, origin);
  // Even with forceOnConflict, a recorded clip leads to a question, and it stays in place until
  // that is answered.
  const asked = await revert(requestKey, { forceOnConflict: true });
  if (asked.status !== "conflict") throw new Error(`It was ${asked.status}`);
  expect(getAppView().entities.clips.has(testId(12))).toBe(true);
  const forced = await revert(requestKey, { mode: "force", intentKey: asked.intentKey });
  if (forced.status !== "reverted") throw new Error(`It was ${forced.status}`);
  expect(getAppView().entities.clips.has(testId(12))).toBe(false);
  // What was reverted matches what the user had agreed to, so there is nothing further to tell.
  expect(describeRevert(forced.result, asked.result.affectedEntities)).toBe(null);
});
