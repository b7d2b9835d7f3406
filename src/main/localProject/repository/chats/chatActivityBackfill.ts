/*
 * Fills in activity rows from the stored messages of each local chat, in one transaction. The work
 * on a chat answers with a fault text or null, so unreadable messages are noted and the loop goes
 * on to the next chat. The faults end up in a single warning, logged after the transaction.
 */
import { readLastUserMessage } from "@corvane/agent";
import type { LocalChatRow } from "../records/localChat.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { runStartOf } from "./chatActivity.ts";

type ChatKey = Pick<LocalChatRow, "project_id" | "chat_id" | "updated_at">;

/** Finds the activity of chats from before it was recorded. They count as looked at now, or every old chat would be news. */
export function backfillChatActivityV17(store: LocalProjectStore): void {
  // Read once, so that the chats filled in together share one visit time.
  const viewedAt = Date.now();
  const skipped: string[] = [];
  inTransaction(store, () => {
    for (const chat of statement<ChatKey>(store, "SELECT project_id, chat_id, updated_at FROM local_chats").all()) {
      const fault = backfillChat(store, chat, viewedAt);
      if (fault) skipped.push(`${chat.project_id}/${chat.chat_id}: ${fault}`);
    }
  });
  if (skipped.length === 0) return;
  console.warn(`[chatActivity] skipped ${skipped.length} chat(s) during activity backfill`, skipped.join("; "));
}

/** Answers what is wrong with the chat's messages, if anything. */
function backfillChat(store: LocalProjectStore, chat: ChatKey, viewedAt: number): string | null {
  const { project_id: projectId, chat_id: chatId, updated_at: updatedAt } = chat;
  const query = statement<{ messages_json: string }>(
    store,
    "SELECT messages_json FROM local_chat_messages WHERE project_id = ? AND chat_id = ?",
  );
  const row = query.get(projectId, chatId);
  // Having no stored messages is no fault: the chat gets no row and no mention in the warning.
  if (!row) return null;
  const messages = parseMessages(row.messages_json);
  if (typeof messages === "string") return messages;
  const last = readLastUserMessage(messages);
  if (!last) return null;
  // A row that exists already wins, even one made by a visit alone. Without a run to date the
  // message, the chat's own updated_at stands in.
  statement(
    store,
    `INSERT INTO local_chat_activity (
       project_id, chat_id, last_user_message_id, last_user_message_at, last_user_message_snippet, last_viewed_at
     ) VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
  ).run(
    projectId,
    chatId,
    last.id,
    runStartOf(store, { projectId, chatId, messageId: last.id }) ?? updatedAt,
    last.snippet || null,
    viewedAt,
  );
  return null;
}

/** The messages, or why there are none. */
function parseMessages(json: string): readonly unknown[] | string {
  // Tested first, since JSON.parse would throw on blank text and it would be reported as
  // malformed.
  if (json.trim() === "") return "empty messages_json";
  try {
    const messages: unknown = JSON.parse(json);
    return Array.isArray(messages) ? messages : "non-array messages_json";
  } catch {
    return "malformed messages_json";
  }
}
