/*
 * Brings sound files into a project, either as a copy in the project's directory or as a reference
 * to where the file lies. For a copy, the file is put in place first and its rows are written
 * afterwards in one transaction, so no row is written for a file that isn't there. When that
 * transaction fails, the file is removed again, unless it was there before or another import has
 * recorded it. Once a copy is recorded, other assets that have lost the same content can get their
 * files back.
 */
import { randomUUID } from "node:crypto";
import { existsSync, rmSync } from "node:fs";
import type { AssetLocalState, AssetRemoteState, AssetStorageMode, ProjectAsset } from "@corvane/agent";
import {
  assertRegularFileNotSymlink,
  copyIntoCollectedAsset,
  type FileContent,
  probeReferencedAsset,
  readFileContent,
} from "../../assetFiles/assetFileStore.ts";
import {
  ensureProjectSubdirectories,
  inferExtensionFromPath,
  resolvePathWithinRoot,
  resolveProjectRoot,
  resolveRelativeCollectedAssetPath,
  resolveRelativeTempPath,
} from "../../assetFiles/assetPaths.ts";
import {
  type ChatAttachmentDraft,
  chatAttachmentHoldExists,
  insertChatAttachmentDraftTx,
} from "../chats/chatAttachmentHolds.ts";
import { projectDefersAssetUploadTx } from "../projects/projectLifecycle.ts";
import { inTransaction, statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { findAssetRow, readChangedAsset } from "./assetRows.ts";
import { insertUploadTransferTx } from "./assetUploads.ts";
import { restoreLostFiles } from "./restoreLostFiles.ts";

/**
 * The optional facts about the sound come from the caller and are stored as given; they aren't
 * measured here.
 */
interface AssetImport {
  readonly projectId: string;
  readonly assetId: string;
  readonly sourcePath: string;
  readonly mediaType?: string;
  readonly durationSeconds?: number;
  readonly channels?: number;
  readonly sampleRate?: number;
}

interface CollectedAssetImport extends AssetImport {
  /** For a file that is attached to a chat message which is still being written. */
  readonly chatAttachment?: ChatAttachmentDraft;
}

/** Copies a file into the project. Its upload is queued unless the project is on this device only. */
export async function importCollectedAsset(
  store: LocalProjectStore,
  input: CollectedAssetImport,
): Promise<ProjectAsset> {
  const imported = await importNewAsset(store, input);
  // By now the transaction is over, so the new asset stays recorded whatever comes of this step.
  await restoreLostFiles(store, imported);
  return imported;
}

async function importNewAsset(store: LocalProjectStore, input: CollectedAssetImport): Promise<ProjectAsset> {
  const { projectId, assetId, sourcePath, chatAttachment } = input;
  const projectRoot = resolveProjectRoot(store.projectsBaseDir, projectId);
  ensureProjectSubdirectories(projectRoot);
  const extension = inferExtensionFromPath(sourcePath);
  // The content has to be read before the path is known, since the hash is part of the file name:
  // a take.WAV of asset "take" goes to assets/take/<hash>.wav.
  const content = await readFileContent(sourcePath);
  const localRelativePath = resolveRelativeCollectedAssetPath(assetId, content.contentHash, extension);
  const tempRelativePath = resolveRelativeTempPath(randomUUID(), `import-${assetId}.${extension}`);
  const finalPath = resolvePathWithinRoot(projectRoot, localRelativePath);
  // Refuses a known asset or attachment before anything is copied. It can't replace the check in
  // the transaction, because other imports may run while the copy is awaited.
  assertNewAsset(store, input);

  // Must be asked before the copy, which would make the answer true in any case. It decides
  // whether a failure may delete the file.
  const existedBefore = existsSync(finalPath);
  const tempPath = resolvePathWithinRoot(projectRoot, tempRelativePath);
  await copyIntoCollectedAsset({ sourcePath, tempPath, finalPath }, content);
  try {
    // Nothing is awaited in here, so no other import in this process can come between the check
    // and the inserts.
    return inTransaction(store, () => {
      const now = Date.now();
      // Another import of the same asset may have got here first, or may have failed and taken its file away.
      assertNewAsset(store, input);
      assertRegularFileNotSymlink(finalPath);
      // Asked once, so that the remote state and the queue agree: "local_only" goes without a
      // transfer, "upload_pending" with one.
      const staysHere = projectDefersAssetUploadTx(store, projectId);
      // The spread content supplies the hash and the byte length of the row.
      insertAsset(store, input, {
        ...content,
        storageMode: "collected",
        localRelativePath,
        localState: "present",
        remoteState: staysHere ? "local_only" : "upload_pending",
        now,
      });
      if (chatAttachment) insertChatAttachmentDraftTx(store, projectId, assetId, chatAttachment, now);
      if (!staysHere) {
        const finalRelativePath = localRelativePath;
        insertUploadTransferTx(store, { projectId, assetId, tempRelativePath, finalRelativePath, now });
      }
      return readChangedAsset(store, projectId, assetId);
    });
  } catch (error) {
    // The transaction has been left by now, so an asset row that is still found belongs to another
    // import.
    if (!existedBefore) removeUnrecordedFile(store, projectId, assetId, finalPath);
    throw error;
  }
}

/** Cleans up after a failed import, but not what another import of the same asset has put in the same place. */
export function removeUnrecordedFile(store: LocalProjectStore, projectId: string, assetId: string, path: string): void {
  // Imports of the same content under the same id share one path. If this one failed because
  // another was recorded first, the file is the other's and must stay.
  if (findAssetRow(store, projectId, assetId)) return;
  try {
    // With force, a file that is already gone is no error.
    rmSync(path, { force: true });
  } catch {
    // Why the import failed matters more.
  }
}

/**
 * Throws for an asset id that the project already has, or for an attachment id that is already
 * held, even if that one belongs to a different asset.
 */
function assertNewAsset(store: LocalProjectStore, { projectId, assetId, chatAttachment }: CollectedAssetImport): void {
  if (findAssetRow(store, projectId, assetId)) {
    throw new Error(`Asset "${assetId}" already exists in project "${projectId}"`);
  }
  if (chatAttachment && chatAttachmentHoldExists(store, projectId, chatAttachment.attachmentId)) {
    throw new Error(`Chat attachment "${chatAttachment.attachmentId}" is already held in project "${projectId}"`);
  }
}

/** Uses a file where it lies. Also one that can't be read now: it may be on a disk that isn't connected. */
export function importReferencedAsset(store: LocalProjectStore, input: AssetImport): ProjectAsset {
  // A file that can't be reached isn't refused: it is recorded as "missing" with 0 bytes, under
  // the path that the probe answers.
  const { resolvedPath, byteLength, localState } = probeReferencedAsset(input.sourcePath);
  return inTransaction(store, () => {
    // There is no content hash, so that column stays NULL, and as "local_only" the asset needs no
    // transfer row.
    insertAsset(store, input, {
      storageMode: "referenced",
      externalSourcePath: resolvedPath,
      byteLength,
      localState,
      remoteState: "local_only",
      now: Date.now(),
    });
    return readChangedAsset(store, input.projectId, input.assetId);
  });
}

/**
 * The hash is optional, since a referenced file has none, but the byte length is required again
 * for both kinds.
 */
interface ImportedFile extends Partial<FileContent> {
  readonly byteLength: number;
  readonly storageMode: AssetStorageMode;
  readonly localRelativePath?: string;
  readonly externalSourcePath?: string;
  readonly localState: AssetLocalState;
  readonly remoteState: AssetRemoteState;
  readonly now: number;
}

/**
 * The values are bound by position: the 15 arguments must stay in the order of the column list.
 * Facts that are absent become NULL, and one time serves as both creation and update.
 */
function insertAsset(store: LocalProjectStore, input: AssetImport, file: ImportedFile): void {
  statement(
    store,
    `INSERT INTO project_assets (
       asset_id, project_id, content_hash, byte_length, media_type, duration_seconds, channels, sample_rate,
       storage_mode, local_relative_path, external_source_path, local_state, remote_state, created_at, updated_at
     ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  ).run(
    input.assetId,
    input.projectId,
    file.contentHash ?? null,
    file.byteLength,
    input.mediaType ?? null,
    input.durationSeconds ?? null,
    input.channels ?? null,
    input.sampleRate ?? null,
    file.storageMode,
    file.localRelativePath ?? null,
    file.externalSourcePath ?? null,
    file.localState,
    file.remoteState,
    file.now,
    file.now,
  );
}
