/*
 * Tests the queue of chat commands under a fake clock, because the update time both orders the
 * commands and tells a newer one from the one being sent. Only `Date` is faked; it starts at 1000
 * and moves when a test sets it.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import {
  confirmChatCommand,
  enqueueChatDeleteCommand,
  enqueueChatPinCommand,
  enqueueChatRenameCommand,
  listPendingChatCommands,
} from "./chatCommandOutbox.ts";

beforeEach(() => void vi.useFakeTimers({ toFake: ["Date"], now: 1000 }));
afterEach(() => void vi.useRealTimers());

const chat = { projectId: "song", chatId: "a" };

it("keeps the newest command of each kind, in the order in which they are to be sent", () => {
  const store = openTestStore();
  const pending = (projectId?: string) => listPendingChatCommands(store, { projectId });
  enqueueChatRenameCommand(store, { ...chat, title: "First" });
  vi.setSystemTime(2000);
  const pin = enqueueChatPinCommand(store, { ...chat, pinned: true });
  vi.setSystemTime(3000);
  const rename = enqueueChatRenameCommand(store, { ...chat, title: "Second" });
  // The second rename updates the row of the first, so `createdAt` stays 1000. Its `updatedAt` of
  // 3000 puts it behind the pin of 2000.
  expect(rename).toEqual({
    ...chat,
    commandId: "rename:a",
    commandType: "rename",
    payload: { title: "Second" },
    state: "pending",
    attemptCount: 0,
    createdAt: 1000,
    updatedAt: 3000,
  });
  expect(pending()).toEqual([pin, rename]);
  // An id of its own doesn't make a second rename: the waiting "rename:a" is deleted for it.
  const own = enqueueChatRenameCommand(store, { ...chat, commandId: "own", title: null });
  expect(pending()).toEqual([pin, own]);
  const other = enqueueChatPinCommand(store, { projectId: "other", chatId: "b", pinned: false });
  const deletion = enqueueChatDeleteCommand(store, chat);
  expect(deletion).toMatchObject({ commandId: "delete:a", payload: {} });
  // The deletion clears the pin and the rename of its own chat only. Both commands left are from
  // 3000, so the order of insertion decides.
  expect(pending()).toEqual([other, deletion]);
  expect(pending("song")).toEqual([deletion]);
  // Only changes queued before the deletion are dropped; a later one waits behind it.
  const late = enqueueChatRenameCommand(store, { ...chat, title: "Third" });
  expect(pending("song")).toEqual([deletion, late]);
  confirmChatCommand(store, "delete:a");
  // Confirming again finds no row and does nothing.
  confirmChatCommand(store, "delete:a");
  expect(pending("song")).toEqual([late]);
});

it("keeps a command that took the place of one being sent, be it in the same moment", () => {
  const store = openTestStore();
  const sent = enqueueChatRenameCommand(store, { ...chat, title: "Sent" });
  // The clock stands still at 1000, so the newer command gets 1001. Confirming with 1000 then
  // matches no row.
  const newer = enqueueChatRenameCommand(store, { ...chat, title: "Newer" });
  confirmChatCommand(store, sent.commandId, sent.updatedAt);
  expect(listPendingChatCommands(store)).toEqual([newer]);
  confirmChatCommand(store, newer.commandId, newer.updatedAt);
  expect(listPendingChatCommands(store)).toEqual([]);
});

it("doesn't turn one kind of command into another", () => {
  const store = openTestStore();
  const pin = enqueueChatPinCommand(store, { ...chat, commandId: "own", pinned: true });
  expect(() => enqueueChatRenameCommand(store, { ...chat, commandId: "own", title: "New" })).toThrow(
    'Chat command "own" is already in use for a "pin"',
  );
  expect(listPendingChatCommands(store)).toEqual([pin]);
});

it("reads a damaged payload as the least that it can mean", () => {
  const store = openTestStore();
  enqueueChatRenameCommand(store, { ...chat, title: "New" });
  enqueueChatPinCommand(store, { ...chat, pinned: true });
  // "{" isn't valid JSON, yet both commands stay in the list, with no title and unpinned.
  store.db.exec("UPDATE chat_command_outbox SET payload_json = '{'");
  expect(listPendingChatCommands(store)).toMatchObject([{ payload: { title: null } }, { payload: { pinned: false } }]);
});
