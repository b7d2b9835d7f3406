/*
 * Turns the draft holds of a message's attachments into bound ones when it is sent, and back into
 * drafts when it isn't. Binding first sorts the ids into usable and missing, and writes only when
 * none is missing. It then promotes the uploads of the files present on this device, unless the
 * project defers them. The checks and writes of binding share one transaction.
 */
import { assertSafeProjectId } from "../../assetFiles/assetPaths.ts";
import { findAssetRow } from "../assets/assetRows.ts";
import { type LocalAssetFile, promoteLocalOnlyAssetUploadsTx } from "../assets/assetUploads.ts";
import { projectDefersAssetUploadTx } from "../projects/projectLifecycle.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { CHAT_ATTACHMENT_DRAFT_HOLD_MS, type ChatAttachmentRow, findHold } from "./chatAttachmentHolds.ts";
import { assetIsPresent } from "./heldAssetFile.ts";

export class ChatAttachmentsMissingError extends Error {
  override readonly name = "ChatAttachmentsMissingError";
  readonly attachmentIds: readonly string[];

  constructor(attachmentIds: readonly string[]) {
    super(`Chat attachments are missing on this device: ${attachmentIds.join(", ")}`);
    this.attachmentIds = attachmentIds;
  }
}

/** A message is being sent: keeps all that is attached to it for good, or fails and changes nothing. */
export function bindChatAttachments(
  store: LocalProjectStore,
  projectId: string,
  chatId: string,
  attachmentIds: readonly string[],
  now: number = Date.now(),
): void {
  assertSafeProjectId(projectId);
  inTransaction(store, () => {
    const missing: string[] = [];
    const toBind: ChatAttachmentRow[] = [];
    // The set drops repeated ids, so that none is bound or reported twice.
    for (const attachmentId of new Set(attachmentIds)) {
      const hold = findHold(store, projectId, attachmentId);
      // Already bound to this chat, so sending again needs no write. A hold bound to another chat
      // counts as missing.
      if (hold?.state === "bound" && hold.chat_id === chatId) continue;
      // A draft whose time is up can still be sent while its file is present. One whose time isn't
      // up passes even without the file.
      if (hold?.state === "draft" && (isLiveDraft(hold, now) || fileOf(store, hold))) toBind.push(hold);
      else missing.push(attachmentId);
    }
    if (missing.length > 0) throw new ChatAttachmentsMissingError(missing);
    for (const hold of toBind) bindHold(store, hold, chatId, now);
    // The holds are bound by now, and returning keeps them so; just the upload is left out.
    if (projectDefersAssetUploadTx(store, projectId)) return;
    // A live draft may have no file here, and such a hold is dropped from the list.
    const files = toBind.flatMap((hold) => fileOf(store, hold) ?? []);
    promoteLocalOnlyAssetUploadsTx(store, projectId, files, now);
  });
}

/**
 * A draft that expires exactly now is no longer live, the same limit by which expired drafts are
 * deleted.
 */
export function isLiveDraft({ state, draft_expires_at }: ChatAttachmentRow, now: number): boolean {
  return state === "draft" && draft_expires_at !== null && draft_expires_at > now;
}

function fileOf(store: LocalProjectStore, { project_id, asset_id }: ChatAttachmentRow): LocalAssetFile | null {
  const asset = findAssetRow(store, project_id, asset_id);
  const localRelativePath = asset?.local_relative_path;
  return localRelativePath && assetIsPresent(store, asset) ? { assetId: asset_id, localRelativePath } : null;
}

/** A draft may have been started in another chat. */
function bindHold(store: LocalProjectStore, hold: ChatAttachmentRow, chatId: string, now: number): void {
  statement(
    store,
    `UPDATE chat_attachments SET state = 'bound', chat_id = ?, draft_expires_at = NULL, updated_at = ?
     WHERE project_id = ? AND attachment_id = ?`,
  ).run(chatId, now, hold.project_id, hold.attachment_id);
  // Takes back the time set in local_gc_after, now that a sent message holds the asset. A row that
  // already has a claim is left alone.
  statement(
    store,
    `UPDATE project_assets SET local_gc_after = NULL, updated_at = ?
     WHERE project_id = ? AND asset_id = ? AND local_gc_after IS NOT NULL AND local_gc_claim_id IS NULL`,
  ).run(now, hold.project_id, hold.asset_id);
}

/** The message wasn't sent after all: the chat's attachments are a draft's again. */
export function unbindChatAttachments(
  store: LocalProjectStore,
  projectId: string,
  chatId: string,
  attachmentIds: readonly string[],
  now: number = Date.now(),
): void {
  // Only holds bound to this chat change, and their day as a draft starts anew from now. The ids
  // travel as one JSON parameter, so the statement stays the same for a list of any length, and an
  // empty list changes nothing.
  statement(
    store,
    `UPDATE chat_attachments SET state = 'draft', draft_expires_at = ?, updated_at = ?
     WHERE project_id = ? AND chat_id = ? AND state = 'bound' AND attachment_id IN (SELECT value FROM json_each(?))`,
  ).run(now + CHAT_ATTACHMENT_DRAFT_HOLD_MS, now, projectId, chatId, JSON.stringify(attachmentIds));
}
