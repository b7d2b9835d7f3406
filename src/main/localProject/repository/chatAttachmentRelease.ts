import { statement } from "./statement.ts";
import type { LocalProjectStore } from "./store.ts";

/** Gives up everything that a chat's attachments hold, sent or not, within the caller's transaction. */
export function releaseChatAttachmentsTx(store: LocalProjectStore, projectId: string, chatId: string): void {
  statement(store, "DELETE FROM chat_attachments WHERE project_id = ? AND chat_id = ?").run(projectId, chatId);
}
