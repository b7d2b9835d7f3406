/*
 * Answers whether a chat may use an attachment, and whether the files behind asset ids are on this
 * device. A lookup goes from the hold to the asset row and then to the disk, and stops at the
 * first step that rules the attachment out. A missing file rules nothing out: it shows only as a
 * null path, or as "missing" where just the files are asked for.
 */
import type { ChatAttachmentKind } from "@corvane/agent-contracts";
import { assertSafeProjectId } from "../../assetFiles/assetPaths.ts";
import { findAssetRow } from "../assets/assetRows.ts";
import { projectLifecycleTx } from "../projects/projectLifecycle.ts";
import type { LocalProjectStore } from "../store.ts";
import { isLiveDraft } from "./chatAttachmentBinding.ts";
import { chatAttachmentKindOf, findHold } from "./chatAttachmentHolds.ts";
import { assetIsPresent, presentAssetPath } from "./heldAssetFile.ts";

export interface ChatAttachmentHold {
  readonly attachmentId: string;
  readonly assetId: string;
  readonly kind: ChatAttachmentKind;
  readonly contentHash: string | null;
  /** Null when the file isn't on this device. */
  readonly localPath: string | null;
}

/** "other": the attachment is there, but not for this chat or not any more. */
type ChatAttachmentLookup =
  { readonly state: "none" | "other" } | { readonly state: "draft" | "bound"; readonly hold: ChatAttachmentHold };

export function lookupChatAttachmentHold(
  store: LocalProjectStore,
  projectId: string,
  chatId: string,
  attachmentId: string,
  { includeDraft = false, now = Date.now() }: { readonly includeDraft?: boolean; readonly now?: number } = {},
): ChatAttachmentLookup {
  assertSafeProjectId(projectId);
  const row = findHold(store, projectId, attachmentId);
  if (!row) return { state: "none" };
  const kind = chatAttachmentKindOf(row.kind);
  // Drafts count only if the caller asks for them and they haven't expired. By default a draft
  // therefore gives "other", just like an attachment of another chat.
  const counts = row.state === "bound" || (includeDraft && isLiveDraft(row, now));
  // A row whose kind isn't recognised ends here too, so a hold that is returned has a known kind.
  if (!counts || row.chat_id !== chatId || !kind) return { state: "other" };
  const asset = findAssetRow(store, projectId, row.asset_id);
  const localPath = presentAssetPath(store, asset);
  const contentHash = asset?.content_hash ?? null;
  return { state: row.state, hold: { attachmentId, assetId: row.asset_id, kind, contentHash, localPath } };
}

type ChatAttachmentAvailability = "present" | "missing";

export function chatAttachmentAvailability(
  store: LocalProjectStore,
  projectId: string,
  assetIds: readonly string[],
): Map<string, ChatAttachmentAvailability> {
  assertSafeProjectId(projectId);
  // An id given twice makes one entry: ["a", "x", "a"] gives "a" and "x". An id without an asset
  // row is "missing".
  return new Map(
    assetIds.map((assetId) => {
      const asset = findAssetRow(store, projectId, assetId);
      return [assetId, assetIsPresent(store, asset) ? "present" : "missing"];
    }),
  );
}

/** Whether the hosted service may have attachments that this device hasn't. */
export function chatAttachmentProjectIsCloudBacked(store: LocalProjectStore, projectId: string): boolean {
  return projectLifecycleTx(store, projectId) === "cloud_backed";
}
