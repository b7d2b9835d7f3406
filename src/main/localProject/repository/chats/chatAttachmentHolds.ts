import { CHAT_ATTACHMENT_KIND_NAMES, type ChatAttachmentKind } from "@corvane/agent-contracts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";

// A hold keeps the file of a chat attachment: for a day while the message is being written, for good once it is sent.

/** How long the draft of a message keeps its attachments. */
export const CHAT_ATTACHMENT_DRAFT_HOLD_MS = 24 * 60 * 60 * 1000;

export interface ChatAttachmentDraft {
  readonly attachmentId: string;
  readonly chatId: string;
  readonly kind: ChatAttachmentKind;
}

export interface ChatAttachmentRow {
  readonly project_id: string;
  readonly attachment_id: string;
  readonly asset_id: string;
  readonly chat_id: string;
  readonly kind: string;
  readonly state: "draft" | "bound";
  readonly draft_expires_at: number | null;
  readonly created_at: number;
  readonly updated_at: number;
}

export function chatAttachmentKindOf(value: unknown): ChatAttachmentKind | null {
  return CHAT_ATTACHMENT_KIND_NAMES.find((kind) => kind === value) ?? null;
}

/** Within the transaction that imports the file. */
export function insertChatAttachmentDraftTx(
  store: LocalProjectStore,
  projectId: string,
  assetId: string,
  { attachmentId, chatId, kind }: ChatAttachmentDraft,
  now: number = Date.now(),
): void {
  insertHold(store, {
    project_id: projectId,
    attachment_id: attachmentId,
    asset_id: assetId,
    chat_id: chatId,
    kind,
    state: "draft",
    draft_expires_at: now + CHAT_ATTACHMENT_DRAFT_HOLD_MS,
    created_at: now,
    updated_at: now,
  });
}

export function insertHold(store: LocalProjectStore, hold: ChatAttachmentRow): void {
  statement(
    store,
    `INSERT INTO chat_attachments (
       project_id, attachment_id, asset_id, chat_id, kind, state, draft_expires_at, created_at, updated_at
     ) VALUES (
       @project_id, @attachment_id, @asset_id, @chat_id, @kind, @state, @draft_expires_at, @created_at, @updated_at
     )`,
  ).run(hold);
}

export function findHold(
  store: LocalProjectStore,
  projectId: string,
  attachmentId: string,
): ChatAttachmentRow | undefined {
  const query = statement<ChatAttachmentRow>(
    store,
    "SELECT * FROM chat_attachments WHERE project_id = ? AND attachment_id = ?",
  );
  return query.get(projectId, attachmentId);
}

export function chatAttachmentHoldExists(store: LocalProjectStore, projectId: string, attachmentId: string): boolean {
  return findHold(store, projectId, attachmentId) !== undefined;
}

/** The assets that sent messages hold, and those of drafts whose time isn't up. */
export function listHeldChatAttachmentAssetIds(
  store: LocalProjectStore,
  projectId: string,
  now: number = Date.now(),
): string[] {
  const query = statement<{ asset_id: string }>(
    store,
    `SELECT DISTINCT asset_id FROM chat_attachments
     WHERE project_id = ? AND (state = 'bound' OR (state = 'draft' AND draft_expires_at > ?))`,
  );
  return query.all(projectId, now).map((row) => row.asset_id);
}

/** Takes an attachment out of a message that is being written; one that was sent stays. */
export function discardChatAttachment(store: LocalProjectStore, projectId: string, attachmentId: string): void {
  statement(store, "DELETE FROM chat_attachments WHERE project_id = ? AND attachment_id = ? AND state = 'draft'").run(
    projectId,
    attachmentId,
  );
}

/** Within the transaction that notes the deletion of the asset's file. */
export function deleteExpiredChatAttachmentDraftsTx(
  store: LocalProjectStore,
  projectId: string,
  assetId: string,
  now: number = Date.now(),
): void {
  statement(
    store,
    `DELETE FROM chat_attachments
     WHERE project_id = ? AND asset_id = ? AND state = 'draft' AND COALESCE(draft_expires_at, 0) <= ?`,
  ).run(projectId, assetId, now);
}
