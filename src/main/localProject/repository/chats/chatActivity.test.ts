/*
 * Tests how visits, messages and runs combine into one activity record per chat, how the list is
 * ordered and what deletion takes from it, and what the backfill fills in or skips. Each test
 * opens its own store through openSong. Runs and steps go straight into their tables, so that
 * their times and states can be chosen freely.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { createLocalProject } from "../projects/createLocalProject.ts";
import type { LocalProjectStore } from "../store.ts";
import {
  deleteChatActivity,
  deleteProjectChatActivity,
  listChatActivity,
  markChatViewed,
  recordChatUserMessage,
} from "./chatActivity.ts";
import { backfillChatActivityV17 } from "./chatActivityBackfill.ts";
import { saveLocalChatMessages } from "./localChatMessages.ts";
import { createLocalChat } from "./localChats.ts";

const projectId = "song";

function openSong() {
  const store = openTestStore();
  createLocalProject(store, { projectId });
  return store;
}

/**
 * The insert names no columns, so the values must follow the column order of agent_runs. The
 * default message id is that of the question in the backfill test, so that a run there gives the
 * message its time.
 */
function addRun({ db }: LocalProjectStore, runId: string, chatId: string, createdAt: number, messageId = "question") {
  db.prepare("INSERT INTO agent_runs VALUES (?, ?, ?, ?, NULL, 'running', 1, NULL, ?, 1, NULL)").run(
    runId,
    projectId,
    chatId,
    messageId,
    createdAt,
  );
}

it("knows the last message and visit of a chat, in whatever order they come", () => {
  const store = openSong();
  const chat = { projectId, chatId: "a" };
  const unwritten = { lastUserMessageId: null, lastUserMessageAt: null, lastUserMessageSnippet: null, latestRun: null };
  expect(markChatViewed(store, { ...chat, at: 50 })).toEqual({ ...chat, ...unwritten, lastViewedAt: 50 });
  const first = { ...chat, messageId: "1", snippet: "Hi", at: 60 };
  const written = { lastUserMessageId: "1", lastUserMessageAt: 60, lastUserMessageSnippet: "Hi" };
  const activity = recordChatUserMessage(store, first);
  expect(activity).toEqual({ ...chat, ...written, lastViewedAt: 50, latestRun: null });
  // Reporting message 1 again changes neither its text nor its time, because the upsert passes
  // over a row that already has this message id.
  expect(recordChatUserMessage(store, { ...first, snippet: "Later", at: 70 })).toEqual(activity);
  // Both runs belong to message 2, so its time becomes the later start, 90, and not the reported
  // 99. The empty snippet is stored as null.
  for (const [runId, createdAt] of Object.entries({ early: 80, late: 90 })) addRun(store, runId, "a", createdAt, "2");
  expect(recordChatUserMessage(store, { ...first, messageId: "2", snippet: "", at: 99 })).toMatchObject({
    lastUserMessageId: "2",
    lastUserMessageAt: 90,
    lastUserMessageSnippet: null,
    lastViewedAt: 50,
    latestRun: { runId: "late" },
  });
  // Visit times aren't compared: 40 replaces 50 although it is earlier.
  expect(markChatViewed(store, { ...chat, at: 40 }).lastViewedAt).toBe(40);
});

it("lists each chat with its latest run, also one that is known only by its runs", () => {
  const store = openSong();
  for (const chatId of ["B", "a"]) markChatViewed(store, { projectId, chatId, at: 1 });
  markChatViewed(store, { projectId: "album", chatId: "z", at: 1 });
  // Three runs share the time 5, so the highest id among them, 3, is the latest. Run 4 has a
  // higher id but was created at 4, and time counts first.
  for (const runId of ["1", "3", "2"]) addRun(store, runId, "gone", 5);
  addRun(store, "4", "gone", 4);
  const step = store.db.prepare(
    `INSERT INTO agent_run_steps
     VALUES (?, ?, ?, 1, ?, ?, NULL, 1, NULL, '[]', NULL, NULL, 'pending', 1, 1, NULL)`,
  );
  // Awaiting confirmation sets needsApproval but not isAsking, which takes a pending or running
  // step of the ask_question tool.
  step.run("step", "3", 1, "awaiting_confirmation", "edit_tracks");
  const isAsking = () => listChatActivity(store).at(-1)!.latestRun!.isAsking;
  expect(isAsking()).toBe(false);
  step.run("question", "3", 2, "running", "ask_question");
  expect(isAsking()).toBe(true);
  const activity = listChatActivity(store);
  // The project album comes before song, and the collator puts "a" before "B", where comparing
  // character codes would do the opposite.
  expect(activity.map(({ chatId }) => chatId)).toEqual(["z", "a", "B", "gone"]);
  const latestRun = { runId: "3", lifecycle: "running", needsApproval: true, createdAt: 5, terminalAt: null };
  expect(activity[3]).toMatchObject({ lastUserMessageId: null, lastViewedAt: null, latestRun });
  expect(activity[1]?.latestRun).toBeNull();
  deleteChatActivity(store, projectId, "a");
  deleteProjectChatActivity(store, "album");
  // The chats "z" and "a" had no runs, so nothing lists them once their rows are gone.
  expect(listChatActivity(store).map(({ chatId }) => chatId)).toEqual(["B", "gone"]);
});

it("fills in the activity of older chats, past those that can't be read", () => {
  const store = openSong();
  const question = { id: "question", role: "user", parts: [{ type: "text", text: "Louder" }] };
  // One value for each way of failing: blank text, text that doesn't parse, and valid JSON that
  // isn't an array.
  const damaged = { blank: " ", broken: "[", record: "{}" };
  for (const chatId of ["answered", "known", "plain", "silent", ...Object.keys(damaged)]) {
    createLocalChat(store, { projectId, chatId });
    saveLocalChatMessages(store, { projectId, chatId, messages: chatId === "silent" ? [] : [question] });
  }
  createLocalChat(store, { projectId, chatId: "never written in" });
  for (const [chatId, json] of Object.entries(damaged)) {
    store.db.prepare("UPDATE local_chat_messages SET messages_json = ? WHERE chat_id = ?").run(json, chatId);
  }
  // The time for a message without a run: "plain" gets 7 from here, while "answered" gets 5 from
  // its run.
  store.db.exec("UPDATE local_chats SET updated_at = 7");
  addRun(store, "run", "answered", 5);
  // This visit makes a row before the backfill, which must leave it as it is, without a last
  // message.
  const known = markChatViewed(store, { projectId, chatId: "known", at: 1 });
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  onTestFinished(() => warn.mockRestore());
  backfillChatActivityV17(store);

  const found = { lastUserMessageId: "question", lastUserMessageSnippet: "Louder", lastViewedAt: expect.any(Number) };
  // Chats without a user message are neither listed here nor named in the warning.
  expect(listChatActivity(store)).toMatchObject([
    { chatId: "answered", ...found, lastUserMessageAt: 5 },
    known,
    { chatId: "plain", ...found, lastUserMessageAt: 7 },
  ]);
  const reasons = [
    "song/blank: empty messages_json",
    "song/broken: malformed messages_json",
    "song/record: non-array messages_json",
  ];
  expect(warn.mock.calls).toEqual([["[chatActivity] skipped 3 chat(s) during activity backfill", reasons.join("; ")]]);
});
