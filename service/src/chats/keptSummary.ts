import type { UIMessage } from "ai";
import { type ServiceDatabase, statement } from "../store/openDatabase.ts";

/** Puts the summary that was made for the model in the place of what it stands for. The chat itself keeps all of it. */
export function withKeptSummary(
  db: ServiceDatabase,
  chatId: string,
  messages: readonly UIMessage[],
): readonly UIMessage[] {
  const kept = statement<{ last_id: string; summary: string }>(
    db,
    "SELECT last_id, summary FROM chat_summaries WHERE chat_id = ?",
  ).get(chatId);
  const last = messages.findIndex(({ id }) => id === kept?.last_id);
  return kept && last >= 0 ? [JSON.parse(kept.summary), ...messages.slice(last + 1)] : messages;
}

/** `lastId` is the newest message that the summary stands for. The chat may have been deleted while it was made. */
export function keepSummary(db: ServiceDatabase, chatId: string, summary: UIMessage, lastId: string): void {
  statement(db, "INSERT OR REPLACE INTO chat_summaries SELECT id, ?, ? FROM chats WHERE id = ?").run(
    lastId,
    JSON.stringify(summary),
    chatId,
  );
}
