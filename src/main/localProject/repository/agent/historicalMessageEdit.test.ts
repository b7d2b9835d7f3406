/*
 * Runs message edits against a seeded store that holds a chat of three agent turns, and checks
 * three things together: the project, the stored messages and the agent runs. A test opens the
 * chat, may add work by the user, and then asks for an edit, by default of the second question.
 * The turns build on each other, so the expected tempo and track name tell how far back an edit
 * has gone. Some tests ask again with the same run ID, which reports the earlier result instead of
 * editing once more.
 */
import type { HistoricalEditRequest } from "@corvane/agent";
import type { ProjectOperation } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { playAgentTurn } from "../../testing/agentWork.ts";
import { PROJECT_ID, TRACK_ID, testId } from "../../testing/projects.ts";
import { openSeededStore, storedRows } from "../../testing/seededStore.ts";
import { loadLocalChatMessages, saveLocalChatMessages } from "../chats/localChatMessages.ts";
import { createLocalChat, getLocalChat, updateLocalChat } from "../chats/localChats.ts";
import { applyLocalMutation } from "../edits/localMutation.ts";
import { requireProjectState } from "../projectStateRows.ts";
import type { LocalProjectStore } from "../store.ts";
import { prepareHistoricalMessageEdit } from "./historicalMessageEdit.ts";

const projectId = PROJECT_ID;
const chatId = "chat";
const rename = (name: string): ProjectOperation => ({ type: "track.update", trackId: TRACK_ID, updates: { name } });
const tempo = (bpm: number): ProjectOperation => ({ type: "project.update", updates: { tempo: bpm } });
/**
 * An edit carries this over to the new message, while the old text and the "step-start" part are
 * dropped.
 */
const attachment = { type: "data-attachment", id: "file", data: { assetId: testId(9), fileName: "a.wav" } };

/** Three questions with their answers; for each but the last, the agent changed the project. */
function openChat(thirdChange: readonly ProjectOperation[] = []) {
  const store = openSeededStore();
  createLocalChat(store, { projectId, chatId });
  playAgentTurn(store, "one", { changes: { first: [rename("One")] } });
  playAgentTurn(store, "two", { changes: { second: [rename("Two")], "second-tempo": [tempo(90)] } });
  // Without a third change this turn leaves nothing to take back, so an edit of the second
  // question reverts the changes of the second turn alone.
  playAgentTurn(store, "three", { changes: thirdChange.length > 0 ? { third: thirdChange } : {} });
  const messages = ["one", "two", "three"].flatMap((run) => [
    { id: `${run}-question`, role: "user", parts: [{ type: "text", text: run }, { type: "step-start" }, attachment] },
    { id: `${run}-answer`, role: "assistant", parts: [] },
  ]);
  saveLocalChatMessages(store, { projectId, chatId, messages });
  // The overrides are spread last, so an explicit undefined, as for clientOpId, removes the
  // default instead of leaving it in place.
  const edit = (changes: Partial<HistoricalEditRequest> = {}) =>
    prepareHistoricalMessageEdit(store, {
      projectId,
      chatId,
      targetUserMessageId: "two-question",
      replacementText: " Again",
      newUserMessageId: "new",
      runId: "new-run",
      mode: "guarded",
      clientOpId: "undo",
      ...changes,
    });
  return { store, messages, edit };
}

/**
 * The generation is included so that a write shows even where tempo and name come out the same.
 */
function look(store: LocalProjectStore) {
  const { workingSnapshot, workingGeneration } = requireProjectState(store, projectId);
  const { project, tracks } = workingSnapshot;
  return { tempo: project.tempo, name: tracks[0]?.name, workingGeneration };
}

/** What must be the same again after a refusal. */
const everything = (store: LocalProjectStore) => [
  storedRows(store),
  loadLocalChatMessages(store, projectId, chatId),
  store.agentRuns.listNonterminalRuns(),
];

it("takes back what the agent did after the message, and lets a run begin on the new one", () => {
  const { store, messages, edit } = openChat();
  const prepared = edit();
  const rewritten = { id: "new", role: "user", parts: [{ type: "text", text: " Again" }, attachment] };
  // The second turn had renamed "One" to "Two" and set the tempo from 120 to 90. The run below
  // starts at the same generation, 5, because it is created after the revert.
  expect(look(store)).toEqual({ tempo: 120, name: "One", workingGeneration: 5 });
  expect(prepared).toMatchObject({
    status: "prepared",
    messages: [...messages.slice(0, 2), rewritten],
    run: { runId: "new-run", userMessageId: "new", lifecycle: "running", startingWorkingGeneration: 5 },
    revert: { revertedReceiptReferences: ["second-tempo", "second"], idempotent: false },
  });
  expect(loadLocalChatMessages(store, projectId, chatId)).toEqual({ messages: [...messages.slice(0, 2), rewritten] });
  const [run] = store.agentRuns.listNonterminalRuns();
  // Both times come from one clock reading, so they match to the millisecond.
  expect(Date.parse(getLocalChat(store, projectId, chatId)!.updatedAt)).toBe(run?.createdAt);

  // The run exists by now, so nothing is reverted again. The key is looked up without its ":force"
  // ending, which finds the guarded revert, and committedMode reports that this differs from the
  // mode asked for.
  const repeated = edit({ mode: "force", clientOpId: "undo:force" });
  expect(repeated).toMatchObject({ ...prepared, committedMode: "guarded", revert: { idempotent: true } });
  expect(() => edit({ newUserMessageId: "other" })).toThrow("run ID already belongs to another edit: new-run");
});

it("takes back also what the agent did in an answer that was never stored", () => {
  const { store, messages, edit } = openChat([tempo(100)]);
  const notice = { id: "notice", role: "assistant", parts: [] };
  // The third answer gives way to a message that no run belongs to. The change must be found
  // through the question.
  saveLocalChatMessages(store, { projectId, chatId, messages: [...messages.slice(0, -1), notice] });
  edit({ targetUserMessageId: "three-question" });
  expect(look(store)).toMatchObject({ tempo: 90, name: "Two" });
});

it("keeps what the agent did when it is asked to", () => {
  const { store, edit } = openChat();
  const before = look(store);
  // No key is needed here, since nothing is reverted.
  expect(edit({ mode: "keep", clientOpId: undefined })).not.toHaveProperty("revert");
  expect(look(store)).toEqual(before);
});

it("changes nothing when the user has worked on the same since, unless it is forced", () => {
  const { store, edit } = openChat();
  // The user renames the track that "second" had renamed, so that change can't be taken back
  // without losing "Mine".
  applyLocalMutation(store, { projectId, clientOpId: "user", ops: [rename("Mine")] });
  const before = everything(store);
  expect(edit()).toMatchObject({ status: "conflict", conflict: { receiptReference: "second" } });
  // The tempo change alone could have been reverted, but a conflict leaves that in place, too.
  expect(everything(store)).toEqual(before);
  expect(edit({ mode: "force", clientOpId: "undo:force" })).toMatchObject({ revert: { forced: true } });
  expect(look(store)).toMatchObject({ name: "One", tempo: 120 });
  // No revert is stored under "undo", so the lookup goes on to "undo:force".
  expect(edit()).toMatchObject({ committedMode: "force" });
});

it("counts the agent's changes as taken back when they changed nothing", () => {
  // The second turn has already set the tempo to 90.
  const { store, edit } = openChat([tempo(90)]);
  const before = look(store);
  const prepared = edit({ targetUserMessageId: "three-question" });
  expect(prepared).toMatchObject({
    status: "prepared",
    run: { lifecycle: "running" },
    revert: { affectedEntities: [] },
  });
  expect(look(store)).toEqual(before);
});

it("refuses an edit that can't be made, and leaves everything as it is", () => {
  const drums = { instrumentId: "Tr808", presetId: "Tr808:default", deviceKind: "drums" } as const;
  // The third turn's device change can't be undone automatically, and an edit of the second
  // question has to take back that turn as well.
  const { store, edit } = openChat([{ type: "device.assign", trackId: TRACK_ID, ...drums }]);
  const before = everything(store);
  for (const [changes, message] of [
    [{ chatId: "none" }, "Local chat not found: none"],
    [{ replacementText: " \n" }, "Historical message edit replacement text is required"],
    [{ targetUserMessageId: "two-answer" }, "Historical message edit target must be a persisted user message"],
    [{ targetUserMessageId: "none" }, "Historical message edit target must be a persisted user message"],
    [{ clientOpId: undefined }, "Historical message edit revert clientOpId is required"],
    [{}, "This step cannot be undone automatically. "],
  ] as const) {
    expect(() => edit(changes)).toThrow(message);
  }
  // All the cases ran on one store, so this one comparison shows a leftover from whichever of them
  // wrote something.
  expect(everything(store)).toEqual(before);
  // This comes after the comparison because it changes the chat itself.
  updateLocalChat(store, { projectId, chatId, metadata: { storage: "cloud" } });
  expect(() => edit()).toThrow("Historical message edit requires a local chat");
});

it("doesn't use a revert that was discarded", () => {
  const { store, edit } = openChat();
  // An edit under the key "undo" now meets a log entry that has this key but is tombstoned. It
  // must fail, not pass for a revert that was carried out.
  applyLocalMutation(store, { projectId, clientOpId: "undo", ops: [tempo(100)] });
  store.db.exec("UPDATE project_operation_log SET status = 'tombstoned' WHERE client_op_id = 'undo'");
  expect(() => edit()).toThrow("Historical message edit revert key was discarded: undo");
});
