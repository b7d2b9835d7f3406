/*
 * Records an attachment that arrived with a message from another device. In one transaction it
 * compares the asset and the hold already stored under the same ids, takes in the asset, and adds
 * a hold that is bound from the start. Both checks come before either write, and a repeated call
 * with the same data adds no second hold.
 */
import type { ChatAttachmentKind } from "@corvane/agent-contracts";
import { findAssetRow } from "../assets/assetRows.ts";
import { isSameFile, takeInAvailableAssetTx } from "../assets/availableAssets.ts";
import { inTransaction } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { findHold, insertHold } from "./chatAttachmentHolds.ts";

export class ChatAttachmentHoldConflictError extends Error {
  override readonly name = "ChatAttachmentHoldConflictError";
}

interface RemoteChatAttachment {
  readonly projectId: string;
  readonly chatId: string;
  readonly attachmentId: string;
  readonly assetId: string;
  readonly kind: ChatAttachmentKind;
  readonly contentHash: string;
  readonly byteLength: number;
  readonly mediaType: string | null;
}

/** Takes in the attachment of a message that was sent from another device, and queues its download. */
export function adoptRemoteChatAttachment(
  store: LocalProjectStore,
  attachment: RemoteChatAttachment,
  now: number = Date.now(),
): void {
  const { projectId, chatId, attachmentId, assetId, contentHash, byteLength, mediaType } = attachment;
  const asset = { assetId, contentHash, byteLength, ...(mediaType && { mediaType }) };
  inTransaction(store, () => {
    const known = findAssetRow(store, projectId, assetId);
    if (known && !isSameFile(known, asset)) {
      throw new ChatAttachmentHoldConflictError(`Remote asset metadata mismatch for "${assetId}"`);
    }
    const hold = findHold(store, projectId, attachmentId);
    // Only a bound hold with the same chat and asset passes as a repeat. A draft under this id is
    // a conflict too, even in the same chat.
    if (hold && (hold.state !== "bound" || hold.chat_id !== chatId || hold.asset_id !== assetId)) {
      throw new ChatAttachmentHoldConflictError(`Attachment "${attachmentId}" belongs to another chat or asset`);
    }
    takeInAvailableAssetTx(store, projectId, asset, known, now);
    // A hold found here has passed the check above, so it stays as it is, with its first
    // timestamps and kind.
    if (!hold) {
      insertHold(store, {
        project_id: projectId,
        attachment_id: attachmentId,
        asset_id: assetId,
        chat_id: chatId,
        kind: attachment.kind,
        state: "bound",
        draft_expires_at: null,
        created_at: now,
        updated_at: now,
      });
    }
  });
}
