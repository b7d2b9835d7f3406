// What a committed clip can still be told by its receipt alone, when the call that made it comes a second time.
import type { PublicMediaAudioAsset, RequestMediaActionMutationAction } from "@corvane/agent-contracts";
import type { ProjectMutationReceipt } from "@corvane/page/project/core";
import type { ClipRecord, EntitySnapshots, TrackRecord } from "@corvane/project-ops";
import { pickDefined } from "@corvane/sound-catalog";
import type { ProjectToolPort } from "../../ports/projectToolPort.ts";
import { type ReceiptEntityNames, receiptEntityNames } from "../../results/receiptNames.ts";
import type { CommittedMediaClip } from "./mediaOutcome.ts";

const TOOL = "request_media_action";

export type MediaReceiptSummary = Omit<CommittedMediaClip, "receipt">;

export interface MediaReplay extends CommittedMediaClip {
  readonly action: RequestMediaActionMutationAction;
}

/**
 * Reads from the snapshots that the receipt keeps for its revert, not from the project as it is
 * now, so later edits don't change the answer. The names in extras go first, and those of the
 * primary clip and track fill the gaps. A clip with an asset gets no noteCount. Undefined fields
 * must stay out: describeCommittedClip spreads this summary over its plan, where they would wipe
 * out planned values.
 */
export function deriveMediaReceiptSummary(receipt: ProjectMutationReceipt): MediaReceiptSummary {
  const { beforeSnapshots: before, afterSnapshots: after } = receipt.revert;
  const extras = receiptEntityNames(receipt, stateOf(after), stateOf(before));
  const clip = primaryClip(receipt);
  const track = primaryTrack(receipt, clip);
  return {
    extras,
    ...pickDefined({
      trackName: extras.trackNames[0] ?? track?.name,
      clipName: extras.clipNames[0] ?? clip?.name,
      startBeat: clip?.startBeat,
      noteCount: clip?.asset ? undefined : addedNotes(receipt, clip),
      asset: clip && assetOf(clip),
    }),
  };
}

const stateOf = ({ tracks, clips }: EntitySnapshots) => ({
  tracks: Object.values(tracks),
  clips: Object.values(clips),
});

/**
 * The first op that creates a clip or replaces its content decides; ops of other types are passed
 * over.
 */
const touchedClipId = ({ ops }: ProjectMutationReceipt): string | undefined => {
  for (const op of ops) {
    if (op.type === "clip.create") return op.clip.id;
    if (op.type === "clip.content.replace") return op.clipId;
  }
  return undefined;
};

function primaryClip(receipt: ProjectMutationReceipt): ClipRecord | undefined {
  const { beforeSnapshots: before, afterSnapshots: after } = receipt.revert;
  // The state after the change goes first; a clip found only in the state before it still counts.
  const find = (id: string | undefined) => (id ? (after.clips[id] ?? before.clips[id]) : undefined);
  const affected = receipt.affected.clipIds.map(find).find((clip) => clip !== undefined);
  // Tried in order: the affected ids, the clip named by an op, then the first clip in the
  // snapshots. Undefined only if the snapshots hold no clip.
  return affected ?? find(touchedClipId(receipt)) ?? Object.values({ ...before.clips, ...after.clips })[0];
}

function primaryTrack(receipt: ProjectMutationReceipt, clip: ClipRecord | undefined): TrackRecord | undefined {
  const { beforeSnapshots: before, afterSnapshots: after } = receipt.revert;
  const tracks = { ...before.tracks, ...after.tracks };
  // A known clip answers with its own track or with none; another track's name would be wrong for
  // it.
  if (clip) return tracks[clip.trackId];
  return receipt.affected.trackIds.map((id) => tracks[id]).find((track) => track) ?? Object.values(tracks)[0];
}

/** By how many notes the clip has grown. Unknown for one whose text isn't there. */
function addedNotes(receipt: ProjectMutationReceipt, clip: ClipRecord | undefined): number | undefined {
  const { beforeSnapshots: before, afterSnapshots: after } = receipt.revert;
  const id = touchedClipId(receipt) ?? clip?.id ?? "";
  const count = countNotes((after.clips[id] ?? clip)?.ravoscript);
  // With 3 notes before and 8 after, this gives 5. A new clip has no text before and counts from
  // 0, and a clip that has lost notes gives 0, not a negative number.
  return count === undefined ? undefined : Math.max(0, count - (countNotes(before.clips[id]?.ravoscript) ?? 0));
}

function countNotes(script: string | null | undefined): number | undefined {
  // Blank text is unknown, not zero: a script that has text but no note lines gives 0.
  if (!script?.trim()) return undefined;
  return script.split("\n").filter((line) => line.trimStart().startsWith("N:")).length;
}

function assetOf({ asset, name }: ClipRecord): PublicMediaAudioAsset | undefined {
  // Without both the id and the content hash no asset is told. Other values that are undefined get
  // the defaults below.
  if (!asset?.assetId || !asset.contentHash) return undefined;
  const { assetId, contentHash, byteLength = 0, mediaType = "audio/wav" } = asset;
  const { durationSeconds = 0, channels = 1, sampleRate = 48_000 } = asset;
  return Object.freeze({
    assetId,
    contentHash,
    byteLength,
    mediaType,
    durationSeconds,
    channels,
    sampleRate,
    extension: extensionOf(mediaType),
    clipName: name,
  });
}

/**
 * For example, "audio/mpeg" gives "mp3" and "audio/x-aiff" gives "aiff"; a type that matches
 * nothing gives "wav".
 */
function extensionOf(mediaType: string): string {
  if (/mpeg|mp3/.test(mediaType)) return "mp3";
  return ["flac", "ogg"].find((format) => mediaType.includes(format)) ?? (mediaType.includes("aif") ? "aiff" : "wav");
}

/** Fails for a receipt of another tool or action: its change isn't what this call asked for. */
export function mediaReplayOutcome(
  action: RequestMediaActionMutationAction,
  receipt: ProjectMutationReceipt,
): MediaReplay {
  const { originatingTool, originatingAction } = receipt;
  // A receipt that names no tool or no action is refused like one that names another, since
  // nothing then ties it to this call.
  if (!originatingTool) throw new Error(`clientOpId has no originating tool binding for "${TOOL}".`);
  if (originatingTool !== TOOL) throw new Error(`clientOpId belongs to tool "${originatingTool}", not "${TOOL}".`);
  if (!originatingAction) throw new Error(`clientOpId has no originating action binding for "${action}".`);
  if (originatingAction !== action) {
    throw new Error(`clientOpId belongs to action "${originatingAction}", not "${action}".`);
  }
  // The copy is marked idempotent, which tells a replay from a change made just now; the receipt
  // passed in stays as it was.
  return { ...deriveMediaReceiptSummary(receipt), receipt: { ...receipt, idempotent: true }, action };
}

export async function replayMediaMutation(
  port: ProjectToolPort,
  clientOpId: string | undefined,
  action: RequestMediaActionMutationAction,
): Promise<MediaReplay | undefined> {
  // An empty id, a port without replayProjectMutation and an unknown id all give undefined, and
  // the caller goes on as with a first call.
  const receipt = clientOpId ? await port.replayProjectMutation?.(clientOpId) : undefined;
  return receipt ? mediaReplayOutcome(action, receipt) : undefined;
}

interface PlannedClip extends Omit<CommittedMediaClip, "receipt" | "extras"> {
  readonly trackName: string;
  readonly clipName: string;
}

/** What the store has written. Whatever can't be read from its answer is told as it was planned: the clip is there. */
export function describeCommittedClip(
  action: RequestMediaActionMutationAction,
  receipt: ProjectMutationReceipt,
  planned: PlannedClip,
): CommittedMediaClip {
  const { trackName, clipName } = planned;
  // Stands in when the receipt gives no names or can't be read.
  const extras: ReceiptEntityNames = {
    trackNames: [trackName],
    clipNames: [clipName],
    clipSelectors: [{ trackName, clipName }],
  };
  try {
    // An idempotent receipt comes from an earlier call, so it goes through the checks of tool and
    // action; a fresh one is read directly.
    const told = receipt.idempotent
      ? mediaReplayOutcome(action, receipt)
      : { ...deriveMediaReceiptSummary(receipt), receipt };
    const isNamed = told.extras.trackNames.length > 0 || told.extras.clipNames.length > 0;
    const asset = told.asset && { ...planned.asset, ...told.asset };
    // Later spreads win: what the receipt tells replaces the plan, and the plan remains where the
    // receipt is silent. A planned asset stays if the receipt has none.
    return { ...planned, ...told, ...(asset && { asset }), extras: isNamed ? told.extras : extras };
  } catch {
    return { ...planned, receipt, extras };
  }
}
