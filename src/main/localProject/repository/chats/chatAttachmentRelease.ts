import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

/** Gives up everything that a chat's attachments hold, sent or not. */
export function releaseChatAttachments(store: LocalProjectStore, projectId: string, chatId: string): void {
  inTransaction(store, () => releaseChatAttachmentsTx(store, projectId, chatId));
}

/** The same within the caller's transaction. */
export function releaseChatAttachmentsTx(store: LocalProjectStore, projectId: string, chatId: string): void {
  statement(store, "DELETE FROM chat_attachments WHERE project_id = ? AND chat_id = ?").run(projectId, chatId);
}
