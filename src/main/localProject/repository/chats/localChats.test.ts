/*
 * Follows local chats from creation to deletion, together with what other tables keep about them.
 * Each test opens its own store with one project, and the fake clock stands at 1000 until a test
 * moves it, so that times and list order are exact. Damaged JSON is written straight into the
 * tables.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { createLocalProject } from "../projects/createLocalProject.ts";
import { listChatActivity, markChatViewed } from "./chatActivity.ts";
import { enqueueChatRenameCommand, listPendingChatCommands } from "./chatCommandOutbox.ts";
import { loadLocalChatMessages, saveLocalChatMessages } from "./localChatMessages.ts";
import { createLocalChat, deleteLocalChat, getLocalChat, listLocalChats, updateLocalChat } from "./localChats.ts";

beforeEach(() => void vi.useFakeTimers({ toFake: ["Date"], now: 1000 }));
afterEach(() => void vi.useRealTimers());

const projectId = "song";

function openSong(ownerUserId?: string) {
  const store = openTestStore();
  createLocalProject(store, { projectId, ownerUserId });
  return store;
}

it("keeps a chat with what is known of it", () => {
  const store = openSong("ann");
  const chat = createLocalChat(store, { projectId, chatId: "a", title: "Bass", metadata: { pinned: true } });
  // No user was given, so the project's owner is taken. `storage` is added to the given metadata,
  // and 1000 ms become one second after the epoch.
  expect(chat).toEqual({
    id: "a",
    userId: "ann",
    projectId,
    title: "Bass",
    metadata: { storage: "local", pinned: true },
    createdAt: "1970-01-01T00:00:01.000Z",
    updatedAt: "1970-01-01T00:00:01.000Z",
  });
  // An id that is taken makes the insert fail; the chat there isn't overwritten.
  expect(() => createLocalChat(store, { projectId, chatId: "a" })).toThrow(/UNIQUE/);
  expect(() => createLocalChat(store, { projectId: "none" })).toThrow("Local project catalog entry not found: none");
  vi.setSystemTime(2000);
  const update = (changes: object) => updateLocalChat(store, { projectId, chatId: "a", ...changes });
  // The new key joins those already there, and the title stays because none was given.
  expect(update({ metadata: { model: "m" } })).toEqual({
    ...chat,
    metadata: { ...chat.metadata, model: "m" },
    updatedAt: "1970-01-01T00:00:02.000Z",
  });
  expect(update({ title: null }).title).toBeNull();
  // Empty metadata removes nothing, and a title left out keeps the null from the update before.
  expect(update({ metadata: {} })).toMatchObject({ title: null, metadata: { pinned: true, model: "m" } });
  expect(() => updateLocalChat(store, { projectId, chatId: "b" })).toThrow("Local chat not found: b");
  // Valid JSON, but an array isn't metadata, so the chat is read without any.
  store.db.exec("UPDATE local_chats SET metadata_json = '[1]'");
  expect(getLocalChat(store, projectId, "a")).not.toHaveProperty("metadata");
});

it("keeps a chat's messages, and brings the chat to the top", () => {
  const store = openSong();
  const chats = ["a", "b", "c"].map((chatId) => createLocalChat(store, { projectId, chatId }));
  expect(chats[0]?.userId).toBe("");
  const ids = () => listLocalChats(store, projectId).map(({ id }) => id);
  // All three were created in the same moment, so the one inserted last comes first.
  expect(ids()).toEqual(["c", "b", "a"]);
  expect(loadLocalChatMessages(store, projectId, "a")).toEqual({ messages: [] });
  vi.setSystemTime(2000);
  // The emoji and the null show that messages come back as they were, whatever their shape.
  const messages = [{ id: "1", parts: [{ type: "text", text: "Hi 🎹" }] }, null];
  saveLocalChatMessages(store, { projectId, chatId: "a", messages });
  expect(loadLocalChatMessages(store, projectId, "a")).toEqual({ messages });
  // "a" was saved at 2000 and leads; "c" and "b" are still at 1000 and keep their order.
  expect(ids()).toEqual(["a", "c", "b"]);
  expect(() => saveLocalChatMessages(store, { projectId, chatId: "d", messages })).toThrow("Local chat not found: d");
  for (const damaged of ["", "{", "{}"]) {
    store.db.prepare("UPDATE local_chat_messages SET messages_json = ?").run(damaged);
    expect(loadLocalChatMessages(store, projectId, "a")).toEqual({ messages: [] });
  }
});

it("takes all that hangs on a chat with it", () => {
  const store = openSong();
  // Both chats get the same of everything, so what is left of "b" shows that deleting "a" touches
  // nothing else.
  for (const chatId of ["a", "b"]) {
    createLocalChat(store, { projectId, chatId });
    saveLocalChatMessages(store, { projectId, chatId, messages: [1] });
    markChatViewed(store, { projectId, chatId, at: 1 });
    enqueueChatRenameCommand(store, { projectId, chatId, title: "New" });
    // The second insert names no columns, so its values have to follow the order of the table's
    // columns.
    store.db.exec(`
      INSERT INTO project_assets (asset_id, project_id, byte_length, storage_mode, local_state, remote_state, created_at, updated_at)
        VALUES ('of ${chatId}', '${projectId}', 1, 'collected', 'present', 'local_only', 1, 1);
      INSERT INTO chat_attachments VALUES ('${projectId}', 'on ${chatId}', 'of ${chatId}', '${chatId}', 'midi', 'bound', NULL, 1, 1);
    `);
  }
  deleteLocalChat(store, projectId, "a");
  const chatsIn = (table: string) => store.db.prepare(`SELECT chat_id FROM ${table}`).pluck().all();
  // The messages must be gone as well, though `deleteLocalChat` has no statement of its own that
  // names their table.
  for (const table of ["local_chats", "local_chat_messages", "chat_attachments"]) expect(chatsIn(table)).toEqual(["b"]);
  expect(listChatActivity(store)).toMatchObject([{ chatId: "b" }]);
  expect(listPendingChatCommands(store)).toMatchObject([{ commandId: "rename:b" }]);
  // "a" is already gone here: deleting a chat that isn't on this device still queues the command
  // for the hosted service.
  deleteLocalChat(store, projectId, "a", { enqueueCloudDelete: true });
  expect(listPendingChatCommands(store)).toMatchObject([{ commandId: "rename:b" }, { commandId: "delete:a" }]);
});
