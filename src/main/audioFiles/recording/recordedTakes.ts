import { rename } from "node:fs/promises";
import type { CommittedTake, MediaFailureCode, RecoveredTake, TakeDestination } from "@corvane/agent";
import { whenFree } from "@corvane/sound-catalog";
import { type AssetCatalog, resolveVerifiedProjectAsset } from "../../audioSidecar/index.ts";
import { getUserDataDirectory, type SqliteLocalProjectRepository } from "../../localProject/index.ts";
import { isDiskFull, isWriteRefused } from "../../localProject/storageFaults.ts";
import { type AudioImportRepository, importAudioFileForProject } from "../importAudioFile.ts";
import { joinRunning } from "../joinRunning.ts";
import { AudioRecordingError, mapMediaIpcError } from "../mediaErrors.ts";
import { requireCaptureRoot, resolveContainedCaptureRoot } from "./capturePaths.ts";
import { readCutOffTake } from "./cutOffTake.ts";
import {
  hasRunningSound,
  isBeingRecorded,
  keepTakeLeftRunning,
  rewriteTakeRecord,
  type StoppedTake,
  stopAudioInputCapture,
} from "./inputCapture.ts";
import {
  findTakeSound,
  keptTakePath,
  listAssetIdsOfTakes,
  listTakeRecords,
  readTakeRecord,
  removeTake,
  type TakeRecord,
} from "./takeRecord.ts";

/** What became of a take. The message is meant for the user. */
export class TakeError extends AudioRecordingError {}

/** The take isn't in its project, but nothing of it is lost. */
class KeptTakeError extends TakeError {
  constructor(code: MediaFailureCode, options: ErrorOptions) {
    const [reason, remedy] = whatHinders(options.cause);
    super(
      `The take couldn't be saved${reason}. It is kept: ${remedy}open another project and this one again to bring it back.`,
      code,
      options,
    );
  }
}

function whatHinders(cause: unknown): [reason: string, remedy: string] {
  if (isDiskFull(cause)) return [", since your disk is full", "make room there, then "];
  if (!isWriteRefused(cause)) return ["", ""];
  return [
    ", since the studio's folder can't be written to",
    "check that the folder's disk is connected and who may change the folder, then ",
  ];
}

type RecordingRepository = AudioImportRepository &
  AssetCatalog &
  Pick<SqliteLocalProjectRepository, "getLocalMutationByClientOpId">;

/** The takes whose sound is being brought into the project. */
const imports = new Map<string, Promise<CommittedTake>>();

/** Ends the running take and brings it into the project. The take stays on the disk until its clip is there too. */
export async function commitRecordedAudioClip({
  repo,
  ...destination
}: TakeDestination & { repo: RecordingRepository }): Promise<CommittedTake> {
  const take = await stopAudioInputCapture(destination).catch((error) => {
    const isKept = hasRunningSound();
    // The microphone may still be open. Nobody waits for the second try.
    void keepTakeLeftRunning();
    throw isKept ? new KeptTakeError(mapMediaIpcError(error).code, { cause: error }) : error;
  });
  if (take.capture.frameCount > 0) return importTake(repo, take);
  await removeTake(requireCaptureRoot(getUserDataDirectory()), take);
  throw new TakeError("Nothing was recorded: no sound has come from the audio input.");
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
  for (const { id } of await listTakeRecords(root)) {
    // The page that stopped the take may have gone since. What became of the import is in the record then.
    await imports.get(id)?.catch(() => {});
    const record = await readTakeRecord(root, id);
    if (record?.projectId !== projectId || isBeingRecorded(id)) continue;
    const take = await recoverTake(repo, root, record);
    if (take) recovered.push(take);
  }
  return recovered;
}

/** The take has its clip, or whoever recorded it wants none. It stays when it is the only copy of its sound. */
export async function forgetTake(repo: RecordingRepository, takeId: string): Promise<void> {
  const root = requireCaptureRoot(getUserDataDirectory());
  const record = await readTakeRecord(root, takeId);
  if (record) await removeUnneededTake(repo, root, record);
}

/** For the store: until a take has its clip, nothing in its project says that its sound is used. */
export function listAssetIdsHeldByTakes(projectId: string): string[] {
  const root = resolveContainedCaptureRoot(getUserDataDirectory());
  return root === null ? [] : listAssetIdsOfTakes(root, projectId);
}

async function removeUnneededTake(repo: RecordingRepository, root: string, record: TakeRecord): Promise<void> {
  if (!record.importResult || (await isInProject(repo, record))) return removeTake(root, record);
  console.warn(`[audio-recording] Take ${record.id} is kept, since its project doesn't have its sound.`);
}

/** Looks at the file itself: the capture may be the only other copy. */
async function isInProject(repo: RecordingRepository, { projectId, importResult }: TakeRecord): Promise<boolean> {
  if (!importResult) return false;
  const { assetId } = importResult;
  const asset = { repo, userDataPath: getUserDataDirectory(), projectId, assetId };
  return resolveVerifiedProjectAsset(asset).then(
    () => true,
    () => false,
  );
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
    const capture = record.capture ?? (sound && (await readCutOffTake(sound, record)));
    // The page may have gone after the clip was made, and before it could say so.
    const hasClip = (await repo.getLocalMutationByClientOpId(projectId, id)) !== null;
    if (!capture || capture.frameCount === 0) {
      await removeTake(root, record);
      return undefined;
    }
    if (hasClip) {
      await removeUnneededTake(repo, root, record);
      return undefined;
    }
    if (importResult && (await isInProject(repo, record))) {
      return { ok: true, ...destination, requestKey: id, importResult, capture };
    }
    return { ok: true, ...destination, ...(await importTake(repo, { ...record, clipName, capture })) };
  } catch (error) {
    console.error("[audio-recording] A kept take couldn't be brought into its project:", error);
    const { message } = error instanceof KeptTakeError ? error : mapMediaIpcError(error);
    return { ok: false, ...destination, error: message };
  }
}

/** Whoever wants the same take meanwhile joins. */
function importTake(repo: RecordingRepository, take: StoppedTake): Promise<CommittedTake> {
  return joinRunning(imports, take.id, () => bringIntoProject(repo, take));
}

async function bringIntoProject(repo: RecordingRepository, take: StoppedTake): Promise<CommittedTake> {
  const { id, projectId, clipName, capture } = take;
  const root = requireCaptureRoot(getUserDataDirectory());
  try {
    const importResult = await importAudioFileForProject({
      repo,
      userDataPath: getUserDataDirectory(),
      projectId,
      absolutePath: findTakeSound(root, take) ?? capture.outputFilePath,
      // There is no other way for it into the song, and it may be of any length.
      maxBytes: Number.POSITIVE_INFINITY,
      ...(clipName && { clipName }),
    });
    await rewriteTakeRecord(root, { ...take, importResult });
    return { requestKey: id, importResult, capture };
  } catch (error) {
    throw await keepTake(root, take, error);
  }
}

async function keepTake(root: string, take: TakeRecord, cause: unknown): Promise<KeptTakeError> {
  const { code } = mapMediaIpcError(cause);
  const path = keptTakePath(root, take.id);
  const sound = findTakeSound(root, take);
  if (sound && sound !== path) await whenFree(() => rename(sound, path));
  console.error(`[audio-recording] The take is kept at "${path}", since it can't be imported:`, cause);
  return new KeptTakeError(code, { cause });
}
