/*
 * Picks the assets of held attachments that have a local file but aren't available remotely yet,
 * oldest first, and passes them on for upload.
 */
import { type LocalAssetFile, promoteLocalOnlyAssetUploadsTx } from "../assets/assetUploads.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { listHeldChatAttachmentAssetIds } from "./chatAttachmentHolds.ts";

/** The project is being published: its chats' attachments go along, within the caller's transaction. */
export function scheduleChatAttachmentUploadsTx(
  store: LocalProjectStore,
  projectId: string,
  now: number = Date.now(),
): void {
  const query = statement<LocalAssetFile>(
    store,
    `SELECT asset_id AS assetId, local_relative_path AS localRelativePath FROM project_assets
     WHERE project_id = ? AND asset_id IN (SELECT value FROM json_each(?)) AND storage_mode = 'collected'
       AND local_state = 'present' AND remote_state <> 'available' AND local_relative_path <> ''
     ORDER BY created_at`,
  );
  // The ids go in as one JSON array, so the statement's text is the same for any number of them.
  // The same `now` decides which drafts still hold an asset.
  const held = JSON.stringify(listHeldChatAttachmentAssetIds(store, projectId, now));
  promoteLocalOnlyAssetUploadsTx(store, projectId, query.all(projectId, held), now);
}
