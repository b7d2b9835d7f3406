import type { LocalMutationReplayRecord } from "@corvane/agent";
import type { GeneratedAudioTarget } from "@corvane/agent-contracts";
import type { TrackRecord } from "@corvane/project-ops";
import { isVersionedSynthPatch, normalizeSynthPatch, type ProjectAssetReference } from "@corvane/sound-catalog";
import { generatedAudioClientOpId } from "./generatedAudioIds.ts";
import type { GeneratedAudioAssigningJobManifest, GeneratedAudioJob } from "./generatedAudioJob.ts";

// What a mutation that the store has applied did with a generated sound, read from what was recorded of it.

const OSCILLATORS = ["oscA", "oscB"] as const;

export interface SynthReceipt {
  readonly trackId: string;
  readonly oscillator: (typeof OSCILLATORS)[number];
  readonly assetId: string;
}

export interface AudioClipReceipt {
  readonly kind: "audioClip";
  readonly trackId: string;
  readonly clipId: string;
  readonly clipName: string;
  readonly startBeat: number;
  readonly assetId: string;
  readonly contentHash: string;
}

type GeneratedAudioReceipt = SynthReceipt | AudioClipReceipt;

/** The tool and the action by which a mutation with a generated sound is known. */
export const ORIGINS = {
  oneShot: { __originatingTool: "edit_device", __originatingAction: "generate_one_shot" },
  clip: { __originatingTool: "generate_audio", __originatingAction: "generate_audio" },
} as const;

/** The receipt of the one mutation that the job's invocation may make. Throws for any other. */
export function requireInvocationReceipt(
  replay: LocalMutationReplayRecord,
  { projectId, invocationId }: Pick<GeneratedAudioJob, "projectId" | "invocationId">,
): GeneratedAudioReceipt {
  if (replay.projectId !== projectId || replay.clientOpId !== generatedAudioClientOpId(invocationId)) {
    throw new Error("Generated-audio receipt identity does not match its invocation");
  }
  const receipt = deriveGeneratedAudioReceiptFromReplay(replay);
  if (!receipt) throw new Error("Generated-audio receipt is invalid");
  return receipt;
}

/**
 * As above, and the mutation must have used this very sound for its target. A clip's length, name and place are no part of
 * that: they follow from the project's tempo at the time, and from what others had put there by then.
 */
export function requireMatchingReceipt(
  replay: LocalMutationReplayRecord,
  manifest: GeneratedAudioAssigningJobManifest,
): GeneratedAudioReceipt {
  const receipt = requireInvocationReceipt(replay, manifest);
  // Where the target's track was deleted meanwhile, the sound has one that the same mutation made.
  const isOnItsTrack =
    receipt.trackId === manifest.target.trackId ||
    replay.ops.some((op) => op.type === "track.create" && op.track.id === receipt.trackId);
  if (!isOnItsTrack || !receiptMatchesGeneratedAudioTarget(receipt, manifest.target, manifest.assignment)) {
    throw new Error("Generated-audio receipt does not match its staged job");
  }
  return receipt;
}

function receiptMatchesGeneratedAudioTarget(
  receipt: GeneratedAudioReceipt,
  target: GeneratedAudioTarget,
  { assetId, contentHash }: GeneratedAudioAssigningJobManifest["assignment"],
): boolean {
  if (receipt.assetId !== assetId) return false;
  if ("oscillator" in receipt) return target.kind === "synthOscillator" && receipt.oscillator === target.oscillator;
  return target.kind === "audioClip" && receipt.contentHash === contentHash && receipt.clipId === target.clipId;
}

function deriveGeneratedAudioReceiptFromReplay(replay: LocalMutationReplayRecord): GeneratedAudioReceipt | null {
  return deriveSynthReceipt(replay) ?? deriveAudioReceipt(replay);
}

/** None unless exactly one oscillator began to play another sound of the project. */
function deriveSynthReceipt(replay: LocalMutationReplayRecord): SynthReceipt | null {
  if (!isFrom(replay, ORIGINS.oneShot)) return null;
  const { affectedTrackIds, ops, receiptBasis } = replay;
  const before = receiptBasis.revert.beforeSnapshots.tracks;
  const after = receiptBasis.revert.afterSnapshots.tracks;
  const trackIds = new Set([...Object.keys(before), ...Object.keys(after), ...affectedTrackIds]);
  const changes = [...trackIds].flatMap((trackId) =>
    OSCILLATORS.flatMap((oscillator) => {
      const assetId = projectAssetIdFromTrack(after[trackId], oscillator);
      const hasChanged = assetId && assetId !== projectAssetIdFromTrack(before[trackId], oscillator);
      return hasChanged ? [{ trackId, oscillator, assetId }] : [];
    }),
  );
  const [change] = changes;
  if (!change || changes.length > 1 || !affects(affectedTrackIds, change.trackId)) return null;
  const hasMatchingTrackUpdate = ops.some((op) => op.type === "track.update" && op.trackId === change.trackId);
  return hasMatchingTrackUpdate ? change : null;
}

function projectAssetIdFromTrack(
  track: TrackRecord | undefined,
  oscillator: SynthReceipt["oscillator"],
): string | undefined {
  const patch = track?.instrumentSource?.synthPatch;
  if (!isVersionedSynthPatch(patch)) return undefined;
  const { source } = normalizeSynthPatch(patch)[oscillator];
  return source.mode === "sample" && source.sampleRef.kind === "projectAsset"
    ? source.sampleRef.asset.assetId
    : undefined;
}

/** None unless the mutation made one clip, which is as it was asked for, and at most the track that it is on. */
function deriveAudioReceipt(replay: LocalMutationReplayRecord): AudioClipReceipt | null {
  const { affectedClipIds, affectedTrackIds, ops, receiptBasis } = replay;
  const operation = ops.at(-1);
  if (!isFrom(replay, ORIGINS.clip) || ops.length > 2 || operation?.type !== "clip.create") return null;
  const { clip: asked } = operation;
  const [first] = ops;
  if (first !== operation && (first?.type !== "track.create" || first.track.id !== asked.trackId)) return null;
  const { beforeSnapshots, afterSnapshots } = receiptBasis.revert;
  const clip = afterSnapshots.clips[asked.id];
  if (!clip?.asset || beforeSnapshots.clips[asked.id]) return null;
  const isAsAsked =
    clip.id === asked.id &&
    clip.trackId === asked.trackId &&
    clip.name === asked.name &&
    clip.startBeat === asked.startBeat &&
    clip.lengthBeats === asked.lengthBeats &&
    clip.contentOffsetBeats === (asked.contentOffsetBeats ?? 0) &&
    isSameAsset(clip.asset, asked.asset);
  if (!isAsAsked || !affects(affectedClipIds, clip.id) || !affects(affectedTrackIds, clip.trackId)) return null;
  const { assetId, contentHash } = clip.asset;
  const { id: clipId, trackId, name: clipName, startBeat } = clip;
  return { kind: "audioClip", trackId, clipId, clipName, startBeat, assetId, contentHash };
}

const ASSET_FACTS = [
  "assetId",
  "contentHash",
  "byteLength",
  "mediaType",
  "durationSeconds",
  "channels",
  "sampleRate",
] as const satisfies (keyof ProjectAssetReference)[];

const isSameAsset = (asset: ProjectAssetReference, other?: ProjectAssetReference | null): boolean =>
  ASSET_FACTS.every((fact) => asset[fact] === other?.[fact]);

const isFrom = (replay: LocalMutationReplayRecord, origin: (typeof ORIGINS)[keyof typeof ORIGINS]): boolean =>
  replay.originatingTool === origin.__originatingTool && replay.originatingAction === origin.__originatingAction;

/** An older receipt may say of nothing that it was touched. */
const affects = (ids: readonly string[], id: string): boolean => ids.length === 0 || ids.includes(id);
