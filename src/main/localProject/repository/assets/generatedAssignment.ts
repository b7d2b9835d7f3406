/*
 * Brings a generated sound into a project and makes the edit that uses it. The file is copied
 * first, outside any transaction, since that takes time; the asset row, the upload, the agent's
 * records and the mutation then go into one transaction. Because other requests can get in during
 * the copying, the operation log is asked for the clientOpId before it, again inside the
 * transaction, and once more after an error. A copy that ends up without an asset row is removed,
 * and a separate rollback does the same for an assignment that was interrupted.
 */
import { randomUUID } from "node:crypto";
import { rmdirSync, rmSync } from "node:fs";
import { dirname } from "node:path";
import type { LocalMutationResult, OperationMetadata } from "@corvane/agent";
import {
  assertRegularFileNotSymlink,
  copyIntoCollectedAsset,
  type FileContent,
  readFileContent,
} from "../../assetFiles/assetFileStore.ts";
import {
  ensureProjectSubdirectories,
  inferExtensionFromPath,
  resolveCollectedAssetPath,
  resolvePathWithinRoot,
  resolveProjectRoot,
  resolveRelativeCollectedAssetPath,
  resolveRelativeTempPath,
} from "../../assetFiles/assetPaths.ts";
import { entitiesOf, entityReference } from "../agent/touchedEntities.ts";
import { applyNewLocalMutationTx } from "../edits/localMutation.ts";
import { assertValidOperations } from "../edits/mutationRequest.ts";
import { buildIdempotentLocalMutationResult } from "../edits/repeatedMutation.ts";
import { findOperationByClientOpId } from "../operationLog.ts";
import { projectDefersAssetUploadTx } from "../projects/projectLifecycle.ts";
import { inTransaction } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { removeUnrecordedFile } from "./assetImport.ts";
import { findAssetRow } from "./assetRows.ts";
import { insertUploadTransferTx } from "./assetUploads.ts";
import { buildGeneratedAssignmentOps, type GeneratedSound } from "./generatedAssignmentOps.ts";
import { insertNewProjectAsset } from "./newProjectAsset.ts";
import { updateProjectAssetRemoteState } from "./projectAssets.ts";

export interface GeneratedAssignment extends GeneratedSound {
  /** The generated file, which stays where it is. */
  readonly sourcePath: string;
  /** Of the mutation. A repeated request carries the same one. */
  readonly clientOpId: string;
  readonly metadata: OperationMetadata;
  /** The agent's step that asked for the sound. */
  readonly runBinding?: { readonly runId: string; readonly stepId: string };
}

/** Takes a generated sound into the project and puts it to use there: all of it or, with an error, nothing. */
export async function assignCollectedAssetMutation(
  store: LocalProjectStore,
  assignment: GeneratedAssignment,
): Promise<LocalMutationResult> {
  try {
    // The await is needed: without it a rejected promise would leave this function without passing
    // through the catch below.
    return answerRepeatedAssignment(store, assignment) ?? (await assignNewAsset(store, assignment));
  } catch (error) {
    // The same request, made twice, may have got through in the meantime, and have taken the folder away on its way out.
    const repeated = answerRepeatedAssignment(store, assignment);
    if (repeated) return repeated;
    throw error;
  }
}

async function assignNewAsset(store: LocalProjectStore, assignment: GeneratedAssignment): Promise<LocalMutationResult> {
  const file = await copyGeneratedFile(store, assignment);
  try {
    // The log is asked again in here because another request may have finished during the copying.
    // From this check to the commit nothing is awaited, so no other request of this process can
    // come between.
    const result = inTransaction(
      store,
      () => answerRepeatedAssignment(store, assignment) ?? assignTx(store, assignment, file),
    );
    // What was assigned in the meantime may have been another asset.
    if (result.idempotent) removeUnusedCopy(store, assignment, file);
    return result;
  } catch (error) {
    // By now the transaction has been undone, and with it the asset row it wrote. A row that is
    // still there belongs to another assignment, whose file must stay.
    removeUnusedCopy(store, assignment, file);
    throw error;
  }
}

/**
 * Only the project and clientOpId are compared. A request that repeats them with another asset or
 * target gets the result of the first one. Null means that there is no such mutation yet.
 */
function answerRepeatedAssignment(
  store: LocalProjectStore,
  { projectId, clientOpId }: GeneratedAssignment,
): LocalMutationResult | null {
  const existing = findOperationByClientOpId(store, projectId, clientOpId);
  return existing && buildIdempotentLocalMutationResult(store, existing, clientOpId);
}

/**
 * The path is absolute, for work on the file. The relative ones are what the database keeps.
 */
interface CopiedFile extends FileContent {
  readonly transferId: string;
  readonly path: string;
  readonly relativePath: string;
  readonly tempRelativePath: string;
}

async function copyGeneratedFile(
  store: LocalProjectStore,
  { projectId, sourcePath, asset: { assetId, contentHash, byteLength } }: GeneratedAssignment,
): Promise<CopiedFile> {
  const content = await readFileContent(sourcePath);
  // Comes before any folder is made, so a file that doesn't match its description leaves no trace
  // in the project.
  if (content.contentHash !== contentHash || content.byteLength !== byteLength) {
    throw new Error("Candidate asset metadata changed before assignment");
  }
  const projectRoot = resolveProjectRoot(store.projectsBaseDir, projectId);
  ensureProjectSubdirectories(projectRoot);
  const extension = inferExtensionFromPath(sourcePath);
  const relativePath = resolveRelativeCollectedAssetPath(assetId, contentHash, extension);
  // A fresh id for each copy keeps the temporary files of simultaneous requests apart. The final
  // path depends on asset id, hash and extension, so requests for the same asset share it.
  const transferId = randomUUID();
  const tempRelativePath = resolveRelativeTempPath(transferId, `assign-${assetId}.${extension}`);
  const path = resolvePathWithinRoot(projectRoot, relativePath);
  const tempPath = resolvePathWithinRoot(projectRoot, tempRelativePath);
  await copyIntoCollectedAsset({ sourcePath, tempPath, finalPath: path }, content);
  return { ...content, transferId, path, relativePath, tempRelativePath };
}

/**
 * Has to run inside a transaction, because a failure at any step must take back the rows of the
 * steps before it. The asset is recorded first, as the mutation names it among its required
 * assets.
 */
function assignTx(store: LocalProjectStore, assignment: GeneratedAssignment, file: CopiedFile): LocalMutationResult {
  const { projectId, clientOpId, metadata, asset, runBinding } = assignment;
  recordGeneratedAsset(store, assignment, file);
  const ops = buildGeneratedAssignmentOps(store, assignment);
  assertValidOperations(ops);
  // One operation id for each run and step ties the operation to the step that asked. Without a
  // run binding, the agent's tables aren't touched.
  const operation =
    runBinding &&
    store.agentRuns.createOperation({
      ...runBinding,
      operationId: `generated-audio-run:${runBinding.runId}:${runBinding.stepId}`,
      idempotencyKey: clientOpId,
      operations: ops,
      confirmationRequired: false,
    });
  const requiredAssetIds = [asset.assetId];
  const result = applyNewLocalMutationTx(store, { projectId, clientOpId, metadata, ops, requiredAssetIds });
  // Has to wait for the mutation, whose result gives the new generation and the entities it
  // touched.
  if (operation) {
    const { operationId, stepId } = operation;
    store.agentRuns.updateOperation({ operationId, lifecycle: "committed", receiptReference: clientOpId });
    store.agentRuns.updateStep({
      stepId,
      outputWorkingGeneration: result.transition.resultingWorkingGeneration,
      affectedEntityReferences: entitiesOf(projectId, result).map(entityReference),
    });
  }
  return result;
}

function recordGeneratedAsset(
  store: LocalProjectStore,
  { projectId, asset, provenance }: GeneratedAssignment,
  file: CopiedFile,
): void {
  // An assignment of the same asset that failed just now may have taken the file away.
  assertRegularFileNotSymlink(file.path);
  const now = Date.now();
  const row = {
    asset_id: asset.assetId,
    content_hash: asset.contentHash,
    byte_length: asset.byteLength,
    media_type: asset.mediaType ?? null,
    duration_seconds: asset.durationSeconds ?? null,
    channels: asset.channels ?? null,
    sample_rate: asset.sampleRate ?? null,
    generated_provenance_json: JSON.stringify(provenance),
    local_relative_path: file.relativePath,
    external_source_path: null,
    remote_storage_key: null,
  };
  insertNewProjectAsset(store, projectId, row, now);
  // A project that puts off its uploads stops here: the row keeps the state it was inserted with,
  // and no transfer is queued.
  if (projectDefersAssetUploadTx(store, projectId)) return;
  updateProjectAssetRemoteState(store, projectId, asset.assetId, "upload_pending");
  const { transferId, tempRelativePath, relativePath: finalRelativePath } = file;
  insertUploadTransferTx(store, {
    projectId,
    assetId: asset.assetId,
    transferId,
    tempRelativePath,
    finalRelativePath,
    now,
  });
}

/**
 * Call this once the transaction is over, since what is recorded decides whether the file may go.
 * The folder goes too if that leaves it empty.
 */
function removeUnusedCopy(store: LocalProjectStore, { projectId, asset }: GeneratedAssignment, file: CopiedFile): void {
  removeUnrecordedFile(store, projectId, asset.assetId, file.path);
  removeEmptyDirectory(dirname(file.path));
}

interface UncommittedAssignment {
  readonly projectId: string;
  readonly clientOpId: string;
  readonly assetId: string;
  readonly contentHash: string;
}

/**
 * Removes what an assignment has left that was interrupted before its mutation. False when the mutation is there: then
 * everything stays.
 */
export function rollbackUncommittedCollectedAssetAssignment(
  store: LocalProjectStore,
  { projectId, clientOpId, assetId, contentHash }: UncommittedAssignment,
): boolean {
  // The mutation is looked for first, as its presence is a normal answer. An asset row without it
  // is an error, because the file then belongs to something recorded.
  if (findOperationByClientOpId(store, projectId, clientOpId)) return false;
  if (findAssetRow(store, projectId, assetId)) {
    throw new Error("Cannot roll back a cataloged generated-audio asset");
  }
  const projectRoot = resolveProjectRoot(store.projectsBaseDir, projectId);
  const path = resolveCollectedAssetPath(projectRoot, assetId, contentHash, "wav");
  // A missing file is no error, so this can be repeated, or run when the copy was never made.
  rmSync(path, { force: true });
  removeEmptyDirectory(dirname(path));
  return true;
}

function removeEmptyDirectory(path: string): void {
  try {
    // Removes a folder only when it is empty, so files of others in it are not at risk.
    rmdirSync(path);
  } catch {
    // Something else is in it, or it is gone.
  }
}
