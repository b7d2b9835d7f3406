import { rename, rm } from "node:fs/promises";
import { basename } from "node:path";
import type { CommittedTake, MediaFailureCode, RecoveredTake, TakeDestination } from "@corvane/agent";
import { getUserDataDirectory, type SqliteLocalProjectRepository } from "../../localProject/index.ts";
import { type AudioImportRepository, importAudioFileForProject } from "../importAudioFile.ts";
import { AudioRecordingError, mapMediaIpcError } from "../mediaErrors.ts";
import { requireCaptureRoot, resolveContainedCaptureRoot } from "./capturePaths.ts";
import { readCutOffTake } from "./cutOffTake.ts";
import {
  isBeingRecorded,
  keepTakeLeftRunning,
  rewriteTakeRecord,
  type StoppedTake,
  stopAudioInputCapture,
} from "./inputCapture.ts";
import {
  findTakeSound,
  keptTakePath,
  listTakeRecords,
  readTakeRecord,
  removeTake,
  type TakeRecord,
  takeRecordPath,
} from "./takeRecord.ts";

/** The take isn't in its project, but nothing of it is lost. The message is meant for the user. */
export class KeptTakeError extends AudioRecordingError {
  constructor(fileName: string, code: MediaFailureCode, options: ErrorOptions) {
    super(`Audio capture could not be added to the project. It was kept as “${fileName}”.`, code, options);
  }
}

export type RecordingRepository = AudioImportRepository &
  Pick<SqliteLocalProjectRepository, "getLocalMutationByClientOpId" | "getProjectAsset">;

/** Its sound is being brought into the project. */
const importedNow = new Set<string>();

/** Ends the running take and brings it into the project. The take stays on the disk until its clip is there too. */
export async function commitRecordedAudioClip({
  repo,
  ...destination
}: TakeDestination & { repo: RecordingRepository }): Promise<CommittedTake> {
  const take = await stopAudioInputCapture(destination);
  if (take.capture.frameCount > 0) return importTake(repo, take);
  await forgetTake(take.id);
  throw new AudioRecordingError("Nothing was recorded");
}

/**
 * The project's takes that have no clip yet, each with its sound in the project now. One that still can't be brought there is
 * tried again the next time.
 */
export async function recoverTakes(repo: RecordingRepository, projectId: string): Promise<RecoveredTake[]> {
  await keepTakeLeftRunning();
  const root = resolveContainedCaptureRoot(getUserDataDirectory());
  if (root === null) return [];
  const recovered: RecoveredTake[] = [];
  for (const record of await listTakeRecords(root)) {
    if (record.projectId !== projectId || isBeingRecorded(record.id) || importedNow.has(record.id)) continue;
    const take = await recoverTake(repo, root, record);
    if (take) recovered.push(take);
  }
  return recovered;
}

/** The take has its clip, or whoever recorded it wants none. */
export async function forgetTake(takeId: string): Promise<void> {
  const root = requireCaptureRoot(getUserDataDirectory());
  const record = await readTakeRecord(root, takeId);
  if (record) await removeTake(root, record);
}

async function recoverTake(
  repo: RecordingRepository,
  root: string,
  record: TakeRecord,
): Promise<RecoveredTake | undefined> {
  const { id, projectId, trackId, startBeat, importResult, clipName = "Recording" } = record;
  const destination = { projectId, trackId, startBeat };
  try {
    const sound = findTakeSound(root, record);
    const capture = record.capture ?? (sound && (await readCutOffTake(sound, record.transportStartSeconds)));
    // The page may have gone after the clip was made, and before it could say so.
    const hasClip = (await repo.getLocalMutationByClientOpId(projectId, id)) !== null;
    if (hasClip || !capture || capture.frameCount === 0) {
      await removeTake(root, record);
      return undefined;
    }
    if (importResult && (await repo.getProjectAsset(projectId, importResult.assetId))?.localState === "present") {
      return { ok: true, ...destination, requestKey: id, importResult, capture };
    }
    return { ok: true, ...destination, ...(await importTake(repo, { ...record, clipName, capture })) };
  } catch (error) {
    console.error("[audio-recording] A kept take couldn't be brought into its project:", error);
    const { message } = error instanceof KeptTakeError ? error : mapMediaIpcError(error);
    return { ok: false, ...destination, error: message };
  }
}

async function importTake(repo: RecordingRepository, take: StoppedTake): Promise<CommittedTake> {
  const { id, projectId, clipName, capture } = take;
  const root = requireCaptureRoot(getUserDataDirectory());
  importedNow.add(id);
  try {
    const importResult = await importAudioFileForProject({
      repo,
      userDataPath: getUserDataDirectory(),
      projectId,
      absolutePath: findTakeSound(root, take) ?? capture.outputFilePath,
      ...(clipName && { clipName }),
    });
    await rewriteTakeRecord(root, { ...take, importResult });
    return { requestKey: id, importResult, capture };
  } catch (error) {
    throw await keepTake(root, take, error);
  } finally {
    importedNow.delete(id);
  }
}

async function keepTake(root: string, take: TakeRecord, cause: unknown): Promise<KeptTakeError> {
  const { code } = mapMediaIpcError(cause);
  const path = keptTakePath(root, take.id);
  const sound = findTakeSound(root, take);
  if (sound && sound !== path) await rename(sound, path);
  console.error(`[audio-recording] The take is kept at "${path}", since it can't be imported:`, cause);
  // It would be too large the next time too. The file stays for whoever wants to cut it.
  if (code === "too_large") await rm(takeRecordPath(root, take.id));
  return new KeptTakeError(basename(path), code, { cause });
}
