/*
 * Applies clip operations to a working snapshot: creating, changing, deleting, splitting and
 * duplicating clips. Control runs the same way through them: look up the clips and tracks, settle
 * the new values, check them against the rules for room, names and track kinds, then change the
 * clip list and note the touched ids for the batch. Because the checks come before the first
 * change, a clip refused by one of them leaves the list as it was. Versions start at 1 for an
 * added clip and go up by one with each change.
 */
import { AUDIO_CLIP_BEAT_EPSILON, cloneAudioStateWithoutCrossfade } from "./audioClipState.ts";
import { clampAudioClipState, migrateLegacyAudioClipState } from "./audioSourceWindow.ts";
import { audioWindowLengthBeats } from "./audioTime.ts";
import {
  assertClipHasRoom,
  assertClipMatchesTrackKind,
  assertCompatibleTrackKinds,
  clampLengthBeats,
  MIN_CLIP_LENGTH_BEATS,
} from "./clipRules.ts";
import { clipsOnTrack, requireUniqueClipName } from "./clipsOnTrack.ts";
import { entityVersion, nextEntityVersion } from "./clocks.ts";
import { firstAvailableDisplayName, nextCopyDisplayName } from "./displayNames.ts";
import { ProjectOpError } from "./errors.ts";
import { assertExpectedVersion } from "./guards.ts";
import type { OperationOf } from "./operationForms.ts";
import { CLIP_CONTENT, clipContent } from "./recordFields/clipFields.ts";
import { pickPresent } from "./recordFields/fieldTable.ts";
import type { ClipRecord } from "./records.ts";
import { type ClipWindow, type SplitRejection, splitWindow } from "./windowEdits.ts";
import {
  appendClip,
  appendUnique,
  type BatchIds,
  findClip,
  findTrack,
  removeClip,
  replaceClip,
  type WorkingSnapshot,
} from "./workingSnapshot.ts";

const DEFAULT_CLIP_NAME = "Clip";
const DEFAULT_CLIP_LENGTH_BEATS = 4;

/**
 * A create with nothing but an id and a track gives an empty clip from beat 0 to 4 with a free
 * name made from "Clip". It is refused if another clip of that track reaches into those beats.
 */
export function applyClipCreate(
  snapshot: WorkingSnapshot,
  { clip: given }: OperationOf<"clip.create">,
  ids: BatchIds,
): void {
  assertFreeClipId(snapshot, given.id);
  const track = findTrack(snapshot, given.trackId);
  if (!track) throw refusal("Track not found for clip.create");

  const { id, trackId, ravoscript = "", startBeat = 0, asset } = given;
  const window = soundingWindow(snapshot, {
    asset,
    audioState: asset && given.audioState,
    lengthBeats: given.lengthBeats ?? DEFAULT_CLIP_LENGTH_BEATS,
    contentOffsetBeats: given.contentOffsetBeats ?? 0,
  });
  // Room is checked with the settled length, not the given one, since an audio clip's length comes
  // from its state.
  assertClipHasRoom(snapshot, { id, trackId, startBeat, lengthBeats: window.lengthBeats });
  assertClipMatchesTrackKind(track, { ravoscript, ...window });
  const name =
    given.name === undefined
      ? firstAvailableDisplayName(DEFAULT_CLIP_NAME, clipsOnTrack(snapshot, trackId).names)
      : requireUniqueClipName(snapshot, trackId, given.name).display;

  // The window is spread last, so that its settled length, offset and audio fields win over the
  // raw ones in the operation.
  addClip(snapshot, { ...given, name, ravoscript, startBeat, ...window });
  appendUnique(ids.affectedTrackIds, trackId);
  appendUnique(ids.affectedClipIds, id);
}

export function applySharedClipMutation(
  snapshot: WorkingSnapshot,
  op: OperationOf<"clip.move" | "clip.transfer" | "clip.resize" | "clip.update" | "clip.content.replace">,
  ids: BatchIds,
): void {
  // The other kinds carry some of the patch's fields, under the same names.
  const patch: OperationOf<"clip.update">["patch"] = op.type === "clip.update" ? op.patch : op;
  // The version check comes first, before any of the patch is looked at.
  const clip = requireClip(snapshot, op.clipId, patch.expectedVersion);

  const content = pickPresent(patch, CLIP_CONTENT);
  // These are the values after the change: the patch's where it has them, otherwise the clip's
  // own.
  const { trackId, ravoscript } = { ...clip, ...content };
  // The clip is passed along so that its own name doesn't stand in its way. That matters only
  // while it stays on its track.
  const newName = patch.name === undefined ? undefined : requireUniqueClipName(snapshot, trackId, patch.name, clip);
  const track = findTrack(snapshot, trackId);
  const formerTrack = findTrack(snapshot, clip.trackId);
  if (!track || !formerTrack) throw refusal("Target track not found");
  if (track !== formerTrack) {
    assertCompatibleTrackKinds(formerTrack, track);
    // A clip that changes track under its old name needs that name to be free there too. Only the
    // check counts here, so its result is dropped.
    if (!newName) requireUniqueClipName(snapshot, trackId, clip.name);
  }

  // The defaults stand in for undefined but not for null. On a clip with audio, a null asset alone
  // therefore meets the old audioState and is refused below, and both must be null to take the
  // audio off.
  const { asset = clip.asset, audioState = clip.audioState } = patch;
  if (audioState && !asset) throw refusal("audioState requires an audio asset");
  // The length is clamped before the call because soundingWindow clamps it only for clips without
  // an asset, while an asset without a state has its length passed on to the migration.
  const window = soundingWindow(snapshot, {
    asset,
    audioState,
    lengthBeats: clampLengthBeats(patch.lengthBeats ?? clip.lengthBeats),
    contentOffsetBeats: patch.contentOffsetBeats ?? clip.contentOffsetBeats,
  });
  assertClipMatchesTrackKind(track, { ravoscript, ...window });

  // Later entries win: the window comes after the content, so an unclamped length or offset from
  // the patch can't get into the record.
  const changed: ClipRecord = {
    ...clip,
    ...content,
    name: newName?.display ?? clip.name,
    ...window,
    version: nextEntityVersion(clip.version),
  };
  // Clips may overlap already, as after a change of tempo: what stays in its place must still be editable.
  if (track !== formerTrack || hasMoved(clip, changed)) assertClipHasRoom(snapshot, changed);
  replaceClip(snapshot, changed);
  // After a change of track both tracks are noted, the one left and the one entered.
  appendUnique(ids.affectedTrackIds, clip.trackId);
  appendUnique(ids.affectedTrackIds, trackId);
  appendUnique(ids.affectedClipIds, clip.id);
}

/**
 * Differences up to the epsilon count as none, so a length computed again from the audio state
 * with a tiny rounding doesn't bring on the room check. Shortening a clip by more than that does
 * count as a move. The track is compared by the caller.
 */
function hasMoved(before: ClipRecord, after: ClipRecord): boolean {
  return (
    Math.abs(after.startBeat - before.startBeat) > AUDIO_CLIP_BEAT_EPSILON ||
    Math.abs(after.lengthBeats - before.lengthBeats) > AUDIO_CLIP_BEAT_EPSILON
  );
}

export function applyClipDelete(snapshot: WorkingSnapshot, op: OperationOf<"clip.delete">, ids: BatchIds): void {
  const clip = requireClip(snapshot, op.clipId, op.expectedVersion);
  removeClip(snapshot, clip);
  appendUnique(ids.affectedTrackIds, clip.trackId);
  appendUnique(ids.deletedClipIds, clip.id);
}

/**
 * The record type demands a text for each rejection. The 0.25 is written out in the last one, so
 * it has to change together with MIN_CLIP_LENGTH_BEATS.
 */
export const SPLIT_REJECTION_MESSAGES: Readonly<Record<SplitRejection, string>> = {
  "outside-window": "Split point must fall within clip bounds.",
  "outside-source": "Split point must resolve within audio source bounds.",
  "piece-too-short": "Split point must leave at least 0.25 beats on both sides of the clip.",
};

/** Both pieces keep the whole text: each shows its own part of it. */
export function applyClipSplit(snapshot: WorkingSnapshot, op: OperationOf<"clip.split">, ids: BatchIds): void {
  const clip = requireClip(snapshot, op.clipId, op.expectedVersion);
  const { trackId, asset } = clip;
  const audioState = clip.audioState && asset ? clampAudioClipState(clip.audioState, asset) : null;
  // Pieces with audio state have no minimum length here. Without it, a clip of 1 beat can be split
  // only between 0.25 and 0.75 beats from its start.
  const minimumPieceBeats = audioState ? 0 : MIN_CLIP_LENGTH_BEATS;
  const pieces = splitWindow({ ...clip, audioState }, op.splitBeat, snapshot.project.tempo, { minimumPieceBeats });
  if (!pieces.ok) throw refusal(SPLIT_REJECTION_MESSAGES[pieces.rejection]);

  // A sum may have passed the end of the source by a rounding. The next edit would put it right, and pass for a change of
  // the sound.
  const settled = (piece: ClipWindow) =>
    audioState ? { ...piece, ...soundingWindow(snapshot, { ...piece, asset }) } : piece;
  const [left, right] = [settled(pieces.left), settled(pieces.right)];
  // The left piece keeps the clip's name, so the right one needs another, by default derived from
  // that name.
  const name =
    op.rightClipName === undefined
      ? firstAvailableDisplayName(clip.name, clipsOnTrack(snapshot, trackId).names)
      : requireUniqueClipName(snapshot, trackId, op.rightClipName).display;
  // This has to come before replaceClip: a refusal after it would leave the clip shortened and its
  // right part gone.
  assertFreeClipId(snapshot, op.createdClipId);

  // The left piece lives on under the old id, one version higher. Room isn't checked, so a clip
  // that already overlaps another can still be split.
  replaceClip(snapshot, {
    ...clip,
    lengthBeats: left.lengthBeats,
    contentOffsetBeats: left.contentOffsetBeats,
    ...(left.audioState && { audioState: left.audioState }),
    version: nextEntityVersion(clip.version),
  });
  addClip(snapshot, { ...clipContent(clip), id: op.createdClipId, name, ...right });
  appendUnique(ids.affectedTrackIds, trackId);
  appendUnique(ids.affectedClipIds, clip.id);
  appendUnique(ids.affectedClipIds, op.createdClipId);
}

/**
 * Without a track or a beat of its own the copy would lie exactly on its source, and the room
 * check refuses that, since it leaves out only the copy's id and not the source's.
 */
export function applyClipDuplicate(snapshot: WorkingSnapshot, op: OperationOf<"clip.duplicate">, ids: BatchIds): void {
  const source = requireClip(snapshot, op.sourceClipId, op.expectedVersion);
  assertFreeClipId(snapshot, op.newClipId);
  const { trackId = source.trackId, startBeat = source.startBeat } = op;
  const track = findTrack(snapshot, trackId);
  if (!track) throw refusal("Target track not found");
  const sourceTrack = findTrack(snapshot, source.trackId);
  if (!sourceTrack) throw refusal("Source track not found");
  assertCompatibleTrackKinds(sourceTrack, track);

  const copy = {
    ...clipContent(source),
    id: op.newClipId,
    trackId,
    startBeat,
    contentOffsetBeats: source.audioState ? 0 : source.contentOffsetBeats,
    audioState: cloneAudioStateWithoutCrossfade(source.audioState),
  };
  assertClipMatchesTrackKind(track, copy);
  assertClipHasRoom(snapshot, copy);
  // The name has to be free on the track that receives the copy, which needn't be the source's.
  const name =
    op.name === undefined
      ? nextCopyDisplayName(source.name, clipsOnTrack(snapshot, trackId).names)
      : requireUniqueClipName(snapshot, trackId, op.name).display;

  addClip(snapshot, { ...copy, name });
  appendUnique(ids.affectedTrackIds, trackId);
  // The source's track is noted even when the copy goes to another one, but the source clip itself
  // isn't.
  appendUnique(ids.affectedTrackIds, source.trackId);
  appendUnique(ids.affectedClipIds, copy.id);
}

/** An audio clip's window follows from its state alone, whatever length and offset an operation gives. */
function soundingWindow(
  { project: { tempo } }: WorkingSnapshot,
  given: Pick<ClipRecord, "lengthBeats" | "contentOffsetBeats" | "asset" | "audioState">,
): Pick<ClipRecord, "lengthBeats" | "contentOffsetBeats" | "asset" | "audioState"> {
  const { asset } = given;
  if (!asset) {
    // A length of 0.1 and an offset of -1 become 0.25 and 0. Both audio fields come back as null,
    // so a state can't outlive its asset.
    const lengthBeats = clampLengthBeats(given.lengthBeats);
    return { lengthBeats, contentOffsetBeats: Math.max(0, given.contentOffsetBeats), asset: null, audioState: null };
  }
  // An asset without a state gets one worked out from the given length and offset at the project's
  // tempo. The "!" counts on the migration giving a state whenever there is an asset.
  const audioState = given.audioState
    ? clampAudioClipState(given.audioState, asset)
    : migrateLegacyAudioClipState({ ...given, asset }, tempo)!;
  return { lengthBeats: audioWindowLengthBeats(audioState, tempo), contentOffsetBeats: 0, asset, audioState };
}

/**
 * Null audio fields are left out of the record instead of being stored as null.
 */
function addClip(snapshot: WorkingSnapshot, { asset, audioState, ...clip }: Omit<ClipRecord, "version">): void {
  appendClip(snapshot, {
    ...clip,
    version: entityVersion(1),
    ...(asset && { asset }),
    ...(audioState && { audioState }),
  });
}

/**
 * Each operation on an existing clip gets it here, so none can skip the comparison of versions.
 */
function requireClip(snapshot: WorkingSnapshot, clipId: string, expectedVersion: number | undefined): ClipRecord {
  const clip = findClip(snapshot, clipId);
  if (!clip) throw refusal("Clip not found");
  assertExpectedVersion("clip", expectedVersion, clip.version);
  return clip;
}

function assertFreeClipId(snapshot: WorkingSnapshot, clipId: string): void {
  if (findClip(snapshot, clipId)) throw refusal(`Clip already exists: ${clipId}`);
}

/**
 * Returns the error rather than throwing it, so that the "throw" stands at the call and TypeScript
 * knows that the value checked there exists afterwards.
 */
function refusal(message: string): ProjectOpError {
  return new ProjectOpError(message, "P0001");
}
