/*
 * Keeps a chat's messages as one JSON text in a table of their own. Saving replaces the text and
 * sets the chat's update time in one transaction, which brings the chat to the top of the list.
 * Loading doesn't ask whether the chat exists.
 */
import type { LocalChatMessages } from "@corvane/agent";
import { parseStoredJson } from "../records/localChat.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { getLocalChatRow } from "./localChats.ts";

export function loadLocalChatMessages(store: LocalProjectStore, projectId: string, chatId: string): LocalChatMessages {
  return { messages: loadLocalChatMessagesTx(store, projectId, chatId) };
}

export function loadLocalChatMessagesTx(
  store: LocalProjectStore,
  projectId: string,
  chatId: string,
): readonly unknown[] {
  const query = statement<{ messages_json: string }>(
    store,
    "SELECT messages_json FROM local_chat_messages WHERE project_id = ? AND chat_id = ?",
  );
  // No row, damaged text and JSON that isn't an array, such as "{}", all give an empty list, so
  // the caller can't tell them apart.
  const messages = parseStoredJson(query.get(projectId, chatId)?.messages_json);
  return Array.isArray(messages) ? messages : [];
}

interface SaveLocalChatMessagesInput extends LocalChatMessages {
  readonly projectId: string;
  readonly chatId: string;
}

/** The whole list each time. */
export function saveLocalChatMessages(store: LocalProjectStore, input: SaveLocalChatMessagesInput): void {
  // Needed because the update of `local_chats` would match no row without failing. Callers of the
  // `Tx` form have to make sure of the chat themselves.
  if (!getLocalChatRow(store, input.projectId, input.chatId)) throw new Error(`Local chat not found: ${input.chatId}`);
  inTransaction(store, () => saveLocalChatMessagesTx(store, input, Date.now()));
}

/** Of a chat that is there, within the caller's transaction. */
export function saveLocalChatMessagesTx(
  store: LocalProjectStore,
  { projectId, chatId, messages }: SaveLocalChatMessagesInput,
  now: number,
): void {
  statement(
    store,
    `INSERT INTO local_chat_messages (project_id, chat_id, messages_json, updated_at) VALUES (?, ?, ?, ?)
     ON CONFLICT (project_id, chat_id) DO UPDATE SET
       messages_json = excluded.messages_json, updated_at = excluded.updated_at`,
  ).run(projectId, chatId, JSON.stringify(messages), now);
  statement(store, "UPDATE local_chats SET updated_at = ? WHERE project_id = ? AND chat_id = ?").run(
    now,
    projectId,
    chatId,
  );
}
