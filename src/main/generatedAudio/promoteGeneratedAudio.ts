/*
 * Moves a staged sound into its project and settles attempts that broke off. Promotion asks the
 * store for an earlier mutation, hashes the normalised file, writes the manifest and then has the
 * store assign the asset. When that throws, the store is asked again, and the job is either
 * answered as committed, rolled back or left as unknown. Reconciling after a restart follows the
 * same logic from the manifest alone. Both rely on an operation id derived from the invocation,
 * which is the same in each attempt.
 */
import { createHash, randomUUID } from "node:crypto";
import type {
  GeneratedAudioPromotion,
  GeneratedAudioPromotionOutcome,
  LocalMutationReplayRecord,
  LocalMutationResult,
  PeakCacheEntry,
} from "@corvane/agent";
import { isFiniteNumber, type ProjectAssetReference } from "@corvane/sound-catalog";
import { readPeakCacheEntry, writeAudioPeakCacheForFile } from "../audioFiles/index.ts";
import type { SqliteLocalProjectRepository } from "../localProject/index.ts";
import { withoutProjectState } from "../localProject/repository/projectedOutcome.ts";
import { generatedAudioClientOpId } from "./generatedAudioIds.ts";
import {
  type GeneratedAudioAssigningJobManifest,
  type GeneratedAudioJob,
  parseGeneratedAudioAssigningJobManifest,
} from "./generatedAudioJob.ts";
import {
  type AudioClipReceipt,
  ORIGINS,
  requireInvocationReceipt,
  requireMatchingReceipt,
  type SynthReceipt,
} from "./generatedAudioReceipt.ts";
import type { GeneratedAudioStaging } from "./generatedAudioStaging.ts";
import { buildGeneratedProvenance, musicalPlaceOf } from "./generatedSound.ts";
import { openStagedFile } from "./stagedFiles.ts";

// A generated sound gets into its project once or not at all, whatever breaks off in between: its manifest is on disk
// before the store is touched, and after every doubt the store is asked what became of the mutation.

export const NOT_COMMITTED = { ok: false, outcome: "definitely_not_committed" } as const;
/** Nothing was removed, so that it can be asked again. */
export const UNKNOWN = { ok: false, outcome: "unknown_retryable" } as const;

/**
 * Names just the store methods that are used here, so a caller can pass anything that has these
 * four.
 */
interface PromotionSurroundings {
  readonly staging: GeneratedAudioStaging;
  readonly repo: Pick<
    SqliteLocalProjectRepository,
    | "getLocalMutationByClientOpId"
    | "applyLocalMutation"
    | "assignCollectedAssetMutation"
    | "rollbackUncommittedCollectedAssetAssignment"
  >;
}

type RunBinding = GeneratedAudioPromotion["runBinding"];

/** Fails only while nothing can have got into the project. */
export async function promoteGeneratedAudioJob(
  around: PromotionSurroundings,
  job: GeneratedAudioJob,
  runBinding?: RunBinding,
): Promise<GeneratedAudioPromotionOutcome> {
  // Asked first, so that a repeated promotion answers with what was committed instead of assigning
  // the sound again.
  const earlier = await readReplay(around, job);
  if (earlier === "unknown") return UNKNOWN;
  if (earlier) return answerCommitted(around, job, earlier);

  const content = await readNormalizedContent(around.staging, job.jobId);
  // A job that already has a state brings its manifest along, and with it the asset id of the
  // first attempt. Otherwise the manifest must be on disk before assign is called, or a restart
  // would know nothing of the attempt.
  const manifest = "state" in job ? job : await writeManifest(around.staging, job, content.contentHash);
  // Can differ only for a manifest from an earlier attempt: the file is then no longer the sound
  // it names. The store has just said that nothing was committed, so the job can go.
  if (manifest.assignment.contentHash !== content.contentHash) {
    await deleteQuietly(around.staging, job.jobId);
    return NOT_COMMITTED;
  }
  try {
    return await assign(around, manifest, content.byteLength, runBinding);
  } catch (error) {
    console.debug("[generated-audio] A sound could not be assigned:", error);
    // An error doesn't tell whether the mutation went through, so the outcome is worked out from
    // the store.
    return settleFailedAssignment(around, manifest);
  }
}

/** Settles what an earlier process has left, and leaves what can't be settled yet. */
export async function reconcileGeneratedAudioJob(
  around: PromotionSurroundings,
  manifest: GeneratedAudioAssigningJobManifest,
): Promise<void> {
  const replay = await readReplay(around, manifest);
  // Without an answer from the store, neither removing nor keeping the asset would be right, so
  // the folder stays for another start.
  if (replay === "unknown") return;
  try {
    // A successful rollback means that nothing was committed, and the staged files can go.
    if (!replay && rollBack(around, manifest)) {
      await around.staging.deleteJob(manifest.jobId);
      return;
    }
    // Reached with a replay in hand, or when the rollback found the mutation after all, in which
    // case the store is asked once more.
    const committed = replay ?? (await readReplay(around, manifest));
    if (!committed || committed === "unknown") return;
    // Must come before the deletion: a receipt that doesn't match throws, and the job's files are
    // kept.
    requireMatchingReceipt(committed, manifest);
    await around.staging.deleteJob(manifest.jobId);
  } catch (error) {
    console.debug(`[generated-audio] Job ${manifest.jobId} stays unsettled:`, error);
  }
}

/** Null when the store has certainly not applied the invocation's mutation. */
async function readReplay(
  { repo }: PromotionSurroundings,
  { projectId, invocationId }: GeneratedAudioJob,
): Promise<LocalMutationReplayRecord | null | "unknown"> {
  try {
    return await repo.getLocalMutationByClientOpId(projectId, generatedAudioClientOpId(invocationId));
  } catch (error) {
    console.debug("[generated-audio] The store can't say what became of a sound:", error);
    // Kept apart from null, because null allows a rollback and a failed lookup must not.
    return "unknown";
  }
}

async function answerCommitted(
  { staging, repo }: PromotionSurroundings,
  job: GeneratedAudioJob,
  replay: LocalMutationReplayRecord,
): Promise<GeneratedAudioPromotionOutcome> {
  try {
    // A manifest names its asset and can be compared with the receipt in full. A job without one
    // can only be matched by its invocation.
    const receipt = "state" in job ? requireMatchingReceipt(replay, job) : requireInvocationReceipt(replay, job);
    const { projectId, clientOpId, ops } = replay;
    // The store knows the mutation, so it applies nothing and answers as it did then.
    const outcome = promotionResult(receipt, await repo.applyLocalMutation({ projectId, clientOpId, ops }));
    // The answer is ready by now, so a failed deletion doesn't change it.
    await deleteQuietly(staging, job.jobId);
    return outcome;
  } catch (error) {
    console.debug(`[generated-audio] Job ${job.jobId} stays unsettled:`, error);
    return UNKNOWN;
  }
}

interface NormalizedContent {
  readonly contentHash: string;
  readonly byteLength: number;
}

async function readNormalizedContent(staging: GeneratedAudioStaging, jobId: string): Promise<NormalizedContent> {
  const unsafe = "Generated-audio normalized output is unsafe";
  await using file = await openStagedFile(staging.normalizedPath(jobId), unsafe);
  const hash = createHash("sha256");
  let byteLength = 0;
  // Read in chunks, so the sound is never in memory as a whole. The handle belongs to the "await
  // using" above, which closes it, hence autoClose is off.
  for await (const chunk of file.handle.createReadStream({ autoClose: false })) {
    hash.update(chunk);
    // Counted from the very bytes that are hashed, so size and hash describe the same content.
    byteLength += chunk.length;
  }
  return { contentHash: hash.digest("hex"), byteLength };
}

async function writeManifest(
  staging: GeneratedAudioStaging,
  job: GeneratedAudioJob,
  contentHash: string,
): Promise<GeneratedAudioAssigningJobManifest> {
  // The asset id is drawn once and saved with the manifest, so that later attempts and the
  // rollback speak of the same asset.
  const assignment = { assetId: randomUUID(), contentHash };
  const manifest = parseGeneratedAudioAssigningJobManifest({ ...job, state: "assigning", assignment });
  await staging.writeAssigning(manifest);
  return manifest;
}

async function assign(
  { staging, repo }: PromotionSurroundings,
  manifest: GeneratedAudioAssigningJobManifest,
  byteLength: number,
  runBinding: RunBinding,
): Promise<GeneratedAudioPromotionOutcome> {
  const { projectId, jobId, invocationId, target, normalization, assignment } = manifest;
  // Comes before the assignment, so that a sound whose peaks can't be made fails while the store
  // is still untouched.
  await ensurePeakCache(staging, manifest);
  const asset: ProjectAssetReference = {
    ...assignment,
    byteLength,
    mediaType: "audio/wav",
    durationSeconds: normalization.outputDurationSeconds,
    channels: normalization.outputChannels,
    sampleRate: normalization.outputSampleRate,
  };
  // The same invocation gives the same id, which is how the store recognises a repeated attempt.
  const clientOpId = generatedAudioClientOpId(invocationId);
  const result = await repo.assignCollectedAssetMutation({
    projectId,
    sourcePath: staging.normalizedPath(jobId),
    asset,
    provenance: buildGeneratedProvenance(manifest),
    clientOpId,
    metadata: target.kind === "synthOscillator" ? ORIGINS.oneShot : ORIGINS.clip,
    target,
    ...(runBinding && { runBinding }),
    ...musicalPlaceOf(manifest),
  });
  // The store had this mutation already. Its receipt must fit the manifest; if it doesn't, the
  // error leads through settleFailedAssignment to UNKNOWN and the files stay.
  if (result.idempotent) {
    const replay = await repo.getLocalMutationByClientOpId(projectId, clientOpId);
    if (replay) requireMatchingReceipt(replay, manifest);
  }
  // Only after the store has answered, since until then the manifest is what a restart would go
  // by.
  await deleteQuietly(staging, jobId);
  return promotionResult({ ...target, assetId: assignment.assetId }, result);
}

/** A clip shows the outline of its sound at once. */
async function ensurePeakCache(
  staging: GeneratedAudioStaging,
  { jobId, generationKind, assignment: { contentHash } }: GeneratedAudioAssigningJobManifest,
): Promise<void> {
  // A one-shot goes to an oscillator and not to a clip, so no outline is needed.
  if (generationKind === "one_shot") return;
  const { userDataPath } = staging;
  const known = readPeakCacheEntry(userDataPath, contentHash);
  // Cached peaks are looked up by content hash and used again if they are sound; damaged ones are
  // computed anew.
  if (known && hasUsablePeakData(known)) return;
  const sourcePath = staging.normalizedPath(jobId);
  const written = await writeAudioPeakCacheForFile({ userDataPath, sourcePath, extension: "wav", contentHash });
  if (!hasUsablePeakData(written)) throw new Error("Generated-audio peak cache is invalid");
}

/**
 * Peaks are usable when both lists are filled, equally long and ordered in each pair: [-1] with
 * [1] passes, [0.5] with [0.2] doesn't, and neither do empty lists. The counts must be whole
 * numbers above zero.
 */
function hasUsablePeakData(peaks: Omit<PeakCacheEntry, "version" | "contentHash" | "createdAt">): boolean {
  const { min, max, channels, sampleRate, frameCount, durationSeconds } = peaks;
  return (
    min.length > 0 &&
    min.length === max.length &&
    min.every((low, index) => isFiniteNumber(low) && isFiniteNumber(max[index]) && low <= max[index]) &&
    [channels, sampleRate, frameCount].every((count) => Number.isInteger(count) && count > 0) &&
    isFiniteNumber(durationSeconds) &&
    durationSeconds > 0
  );
}

async function settleFailedAssignment(
  around: PromotionSurroundings,
  manifest: GeneratedAudioAssigningJobManifest,
): Promise<GeneratedAudioPromotionOutcome> {
  // Three ways out: no answer gives UNKNOWN, a replay is answered as committed, and null leads to
  // the rollback.
  const replay = await readReplay(around, manifest);
  if (replay === "unknown") return UNKNOWN;
  if (replay) return answerCommitted(around, manifest, replay);
  try {
    // False means that the mutation is there although the lookup didn't find it. UNKNOWN lets the
    // caller ask again, and the next lookup can then find it.
    if (!rollBack(around, manifest)) return UNKNOWN;
    await around.staging.deleteJob(manifest.jobId);
    return NOT_COMMITTED;
  } catch (error) {
    console.debug(`[generated-audio] Job ${manifest.jobId} stays unsettled:`, error);
    return UNKNOWN;
  }
}

/** Takes the sound's copy out of the project again. False when the mutation is there after all. */
function rollBack(
  { repo }: PromotionSurroundings,
  { projectId, invocationId, assignment }: GeneratedAudioAssigningJobManifest,
): boolean {
  const clientOpId = generatedAudioClientOpId(invocationId);
  // Passes the asset id and content hash from the manifest, so that just this attempt's copy is
  // meant.
  return repo.rollbackUncommittedCollectedAssetAssignment({ projectId, clientOpId, ...assignment });
}

function promotionResult(
  place: Pick<SynthReceipt, "assetId" | "oscillator"> | Pick<AudioClipReceipt, "assetId" | "clipId">,
  mutation: LocalMutationResult,
): GeneratedAudioPromotionOutcome {
  const result = withoutProjectState(mutation);
  const { assetId } = place;
  // The place tells the kind: one with an oscillator belongs to a synth, the other to a clip.
  return "oscillator" in place
    ? { ok: true, data: { assetId, oscillator: place.oscillator, result } }
    : { ok: true, data: { assetId, clipId: place.clipId, result } };
}

/** What stays is settled at the next start. */
const deleteQuietly = (staging: GeneratedAudioStaging, jobId: string): Promise<void> =>
  staging.deleteJob(jobId).catch(() => {});
