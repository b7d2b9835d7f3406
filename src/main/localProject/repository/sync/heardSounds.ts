import type { LocalProjectOperation, OperationMetadata } from "@corvane/agent";
import {
  AUDIO_CLIP_TIME_EPSILON_SECONDS,
  type AudioClipStateV1,
  type ClipRecord,
  carryChange,
  type EngineProjectSnapshot,
  findClip,
  knownDuration,
  type OperationOf,
  type ProjectOperation,
  type ProjectTempo,
  secondsToAudioBeats,
  selectById,
  sourceWindowEnd,
  valuesEqual,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { afterOps, isAt, originOf, soundSettings } from "./carriedCuts.ts";

// A recording can be slipped within its clip, or turned around: it plays another part of its sound then, or the same one backwards,
// where it lies. Whoever cuts, trims or moves it meanwhile does that to what they hear.

/** The part of its sound that a clip plays, in the direction in which it does. */
export function endsOf({ audioState }: ClipRecord): SoundEnds {
  const { sourceStartSeconds: start, reversed } = audioState!;
  const end = sourceWindowEnd(audioState!);
  return reversed ? { start: -end, end: -start } : { start, end };
}

export interface SoundEnds {
  readonly start: number;
  readonly end: number;
}

export const isSameTime = (seconds: number, other: number) =>
  Math.abs(seconds - other) < AUDIO_CLIP_TIME_EPSILON_SECONDS;

/** By how much the sound of a clip, or of a part of it, was slipped, in seconds of the sound. One that was moved or trimmed wasn't. */
export function slipOf(whole: ClipRecord, part: ClipRecord): number {
  if (!whole.audioState || !part.audioState) return 0;
  const { reversed } = whole.audioState;
  const [was, is] = [endsOf(whole), endsOf(withSound(part, { reversed }))];
  if (isSameTime(was.start, is.start) || isSameTime(was.end, is.end)) return 0;
  const [from, to] = [placeOf(whole), placeOf(part)];
  const [beatsPerSecond, present] = [whole, part].map(
    (clip) => clip.lengthBeats / clip.audioState!.sourceDurationSeconds,
  );
  // By another tempo, only the start is in its place.
  const isComparable = Math.abs(present! / beatsPerSecond! - 1) < 1e-6;
  const isWithin = isComparable && from.start < to.start && to.end < from.end;
  const endsThere = isComparable && isAt(from.end, to.end);
  if (!isWithin && !endsThere && !isAt(from.start, to.start)) return 0;
  const seconds = endsThere ? is.end - was.end : is.start - was.start - (to.start - from.start) / beatsPerSecond!;
  return isSameTime(seconds, 0) ? 0 : reversed ? -seconds : seconds;
}

const placeOf = ({ startBeat, lengthBeats }: ClipRecord) => ({ start: startBeat, end: startBeat + lengthBeats });

export type SoundSettings = { readonly [Name in keyof AudioClipStateV1]?: AudioClipStateV1[Name] | undefined };

export const withSound = (clip: ClipRecord, settings: SoundSettings): ClipRecord =>
  clip.audioState ? { ...clip, audioState: { ...clip.audioState, ...settings } as AudioClipStateV1 } : clip;

export const turned = (clip: ClipRecord): ClipRecord => withSound(clip, { reversed: !clip.audioState?.reversed });

/** Whether a part of their sound is the same. */
export const playSameSound = ({ audioState: one }: ClipRecord, { audioState: other }: ClipRecord): boolean =>
  !!one &&
  !!other &&
  Math.max(one.sourceStartSeconds, other.sourceStartSeconds) + AUDIO_CLIP_TIME_EPSILON_SECONDS <
    Math.min(sourceWindowEnd(one), sourceWindowEnd(other));

/** Whether one of them plays its sound backwards, and the other doesn't. */
export const isTurned = ({ audioState: was }: ClipRecord, { audioState: is }: ClipRecord): boolean =>
  !!was && !!is && was.reversed !== is.reversed;

/** In the direction of another one: only like that can places of their sound be compared. */
export const along = (clip: ClipRecord, { audioState }: ClipRecord): ClipRecord =>
  isTurned(clip, { ...clip, audioState }) ? turned(clip) : clip;

/**
 * A clip that comes back, and what others have kept of it, in one direction. They may have turned all of it around before they cut
 * it, or only a part since.
 */
export function inOneDirection(
  whole: ClipRecord,
  parts: readonly ClipRecord[],
  tempo: ProjectTempo,
): { readonly whole: ClipRecord; readonly parts: readonly ClipRecord[] } {
  const isPartOf = (clip: ClipRecord) => (part: ClipRecord) =>
    isAt(originOf(along(part, clip), tempo), originOf(clip, tempo));
  const others = parts.filter((part) => isTurned(whole, part));
  if (others.length === 0) return { whole, parts };
  const isWholeTurned = others.some(isPartOf(turned(whole))) && !others.some(isPartOf(whole));
  const heard = isWholeTurned ? turned(whole) : whole;
  return { whole: heard, parts: parts.map((part) => along(part, heard)) };
}

/** The recordings that the operations have slipped. */
export function slippedSounds(
  before: Pick<EngineProjectSnapshot, "clips">,
  after: Pick<EngineProjectSnapshot, "clips">,
  ops: readonly ProjectOperation[],
): readonly string[] {
  return ops.flatMap((op) => {
    const isSet = op.type === "clip.update" && op.patch.audioState;
    const [earlier, later] = isSet ? [findClip(before, op.clipId), findClip(after, op.clipId)] : [];
    return earlier?.asset && later && slipOf(earlier, later) !== 0 ? earlier.asset.assetId : [];
  });
}

/** Twice the place of the sound about which a recording was turned around. Undefined where more than the direction is another one. */
export function mirrorOf(from: ClipRecord, to: ClipRecord | undefined): number | undefined {
  const [was, is] = [from.audioState, to?.audioState];
  if (!was || !is || was.reversed === is.reversed) return undefined;
  const isInPlace = from.trackId === to!.trackId && from.startBeat === to!.startBeat;
  const isAsLong = isSameTime(was.sourceDurationSeconds, is.sourceDurationSeconds);
  return isInPlace && isAsLong && was.gainDb === is.gainDb ? was.sourceStartSeconds + sourceWindowEnd(is) : undefined;
}

/** Those that waiting entries have slipped. */
export function soundsSlippedHere(entries: readonly LocalProjectOperation[]): readonly string[] {
  return entries.flatMap(({ ops, metadata }) => {
    const isSet = ops.some((op) => op.type === "clip.update" && op.patch.audioState);
    const receipt = isSet ? readLocalMutationReceipt(metadata) : null;
    if (!receipt) return [];
    const { beforeSnapshots: before, afterSnapshots: after } = receipt.revert;
    return slippedSounds({ clips: Object.values(before.clips) }, { clips: Object.values(after.clips) }, ops);
  });
}

/** Where the recording has no more sound, the clip ends. */
function slippedBy(clip: ClipRecord, seconds: number, tempo: ProjectTempo): ClipRecord {
  const state = clip.audioState;
  if (!state || seconds === 0) return clip;
  const [start, end] = [state.sourceStartSeconds + seconds, sourceWindowEnd(state) + seconds];
  const [from, to] = [Math.max(0, start), Math.min(knownDuration(clip.asset) ?? end, end)];
  if (to - from < AUDIO_CLIP_TIME_EPSILON_SECONDS) return clip;
  const sourceDurationSeconds = from === start && to === end ? state.sourceDurationSeconds : to - from;
  const silentFront = state.reversed ? end - to : from - start;
  return {
    ...withSound(clip, { sourceStartSeconds: from, sourceDurationSeconds }),
    startBeat: clip.startBeat + secondsToAudioBeats(silentFront, tempo),
    lengthBeats: secondsToAudioBeats(sourceDurationSeconds, tempo),
  };
}

/** Whether it only plays another part of its sound, in the same place. */
export function isSlipped(before: ClipRecord, after: ClipRecord): boolean {
  const [was, is] = [before.audioState, after.audioState];
  if (!was || !is || was.reversed !== is.reversed || before.startBeat !== after.startBeat) return false;
  return (
    isSameTime(was.sourceDurationSeconds, is.sourceDurationSeconds) &&
    !isSameTime(was.sourceStartSeconds, is.sourceStartSeconds)
  );
}

/** The clip, or a part of it, as others have it, slipped to where it was put here. */
export function withSlip(before: ClipRecord, mine: ClipRecord, theirs: ClipRecord, tempo: ProjectTempo): ClipRecord {
  if (!isSlipped(before, mine)) return theirs;
  const slip = mine.audioState!.sourceStartSeconds - before.audioState!.sourceStartSeconds;
  return slippedBy(theirs, slip - slipOf(before, theirs), tempo);
}

/** Whether it was slipped or turned around, or got another level. */
export const isSoundSet = (before: ClipRecord, after: ClipRecord): boolean =>
  isSlipped(before, after) || !valuesEqual(soundSettings(before), soundSettings(after));

/** The same done to a part of it. */
export function withSoundSet(before: ClipRecord, mine: ClipRecord, part: ClipRecord, tempo: ProjectTempo): ClipRecord {
  if (!part.audioState) return part;
  const [was, is, present] = [before, mine, part].map(soundSettings);
  return withSound(withSlip(before, mine, part, tempo), carryChange(was, is, present) ?? {});
}

interface HeardProject {
  readonly heard: EngineProjectSnapshot;
  /** The operations that were carried over to that, as they are to be applied to the project as it is. */
  readonly asItIs: (ops: readonly ProjectOperation[]) => readonly ProjectOperation[];
}

export interface HeardOptions {
  readonly piecesOf: (clipId: string) => readonly string[];
  /** Those that others have slipped since: trims at another tempo look the same. */
  readonly slippedSounds: ReadonlySet<string>;
}

/** What others have done to a clip's sound since. */
interface Change {
  readonly slip: number;
  readonly isTurned: boolean;
}

/**
 * The project with its recordings as they were heard when an entry was made: others have slipped them or turned them around since.
 * What the entry itself has slipped or turned is carried over along with its settings.
 */
export function asHeard(
  live: EngineProjectSnapshot,
  metadata: OperationMetadata | undefined,
  { piecesOf, slippedSounds }: HeardOptions,
): HeardProject {
  const receipt = live.clips.some(({ audioState }) => audioState) ? readLocalMutationReceipt(metadata) : null;
  const { beforeSnapshots: before, afterSnapshots: after } = receipt?.revert ?? {};
  const { tempo } = live.project;
  const heard = new Map<string, ClipRecord>();
  const changes = new Map<string, Change>();
  for (const whole of Object.values(before?.clips ?? {})) {
    const { audioState } = whole;
    const mine = after!.clips[whole.id] ?? whole;
    if (!audioState || mine.audioState?.reversed !== audioState.reversed || slipOf(whole, mine) !== 0) continue;
    const pieces = piecesOf(whole.id).filter((id) => !before!.clips[id]);
    const parts = selectById(live.clips, [whole.id, ...pieces]).filter((part) => part.audioState);
    const slips = slippedSounds.has(whole.asset?.assetId ?? "") ? parts.map((part) => slipOf(whole, part)) : [];
    // What lies beside it, since it was cut off as well, tells of a slip only along with the others.
    const shared = slips.find((slip) => slip !== 0) ?? 0;
    const isBeside = (part: ClipRecord) =>
      isAt(originOf(slippedBy(part, -shared, tempo), tempo), originOf(whole, tempo));
    for (const [index, part] of parts.entries()) {
      const slip = slips[index] || (isBeside(part) ? shared : 0);
      const isTurned = part.audioState!.reversed !== audioState.reversed;
      if (slip === 0 && !isTurned) continue;
      changes.set(part.id, { slip, isTurned });
      heard.set(part.id, withSound(slippedBy(part, -slip, tempo), { reversed: audioState.reversed }));
    }
  }
  if (heard.size === 0) return { heard: live, asItIs: (ops) => ops };
  return {
    heard: { ...live, clips: live.clips.map((clip) => heard.get(clip.id) ?? clip) },
    asItIs: (ops) => changedBack(live, ops, changes),
  };
}

function changedBack(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  others: ReadonlyMap<string, Change>,
): readonly ProjectOperation[] {
  const changes = new Map(others);
  const carried: ProjectOperation[] = [];
  for (const op of ops) {
    const change = "clipId" in op ? changes.get(op.clipId ?? "") : undefined;
    if (change && op.type === "clip.split") {
      changes.set(op.createdClipId, change);
      carried.push(...(change.isTurned ? cutAsHeard(live, carried, op) : [op]));
    } else if (change && op.type === "clip.update" && op.patch.audioState) {
      const { slip, isTurned } = change;
      const clip = { ...findClip(afterOps(live, carried), op.clipId), ...op.patch } as ClipRecord;
      const slipped = slippedBy(clip, slip, live.project.tempo);
      const { startBeat, audioState } = isTurned ? turned(slipped) : slipped;
      const place = startBeat === clip.startBeat ? {} : { startBeat };
      carried.push({ ...op, patch: { ...op.patch, ...place, audioState: audioState! } });
    } else {
      carried.push(op);
    }
  }
  return carried;
}

/** Each part of a recording that others have turned around is to play what it did: it is turned back for the cut. */
function cutAsHeard(
  live: EngineProjectSnapshot,
  earlier: readonly ProjectOperation[],
  cut: OperationOf<"clip.split">,
): readonly ProjectOperation[] {
  const clip = findClip(afterOps(live, earlier), cut.clipId);
  if (!clip?.audioState) return [cut];
  const ops = [turn(clip), cut];
  const parts = selectById(afterOps(live, [...earlier, ...ops]).clips, [cut.clipId, cut.createdClipId]);
  return parts.length < 2 ? [cut] : [...ops, ...parts.map(turn)];
}

const turn = (clip: ClipRecord): ProjectOperation => ({
  type: "clip.update",
  clipId: clip.id,
  patch: { audioState: turned(clip).audioState! },
});

/**
 * Without what an earlier plan has turned around for a cut: others may have turned that again since. What the entry itself has
 * set of the parts stays.
 */
export function withoutTurns(ops: readonly ProjectOperation[]): readonly ProjectOperation[] {
  const turns = turnsForCuts(ops);
  return turns.size > 0 ? ops.filter((op) => !turns.has(op)) : ops;
}

/** What `cutAsHeard` has added. */
export function turnsForCuts(ops: readonly ProjectOperation[]): ReadonlySet<ProjectOperation> {
  const turns = new Set<ProjectOperation>();
  for (const [index, cut] of ops.entries()) {
    if (cut.type !== "clip.split") continue;
    const around = [ops[index - 1], ops[index + 1], ops[index + 2]];
    const [whole, ...parts] = around.map((op) => (op?.type === "clip.update" ? op : undefined));
    const isTurnedBack = [cut.clipId, cut.createdClipId].every((id) =>
      parts.some(
        (part) => part?.clipId === id && part.patch.audioState?.reversed === !whole?.patch.audioState?.reversed,
      ),
    );
    if (whole?.clipId === cut.clipId && whole.patch.audioState && isTurnedBack) for (const op of around) turns.add(op!);
  }
  return turns;
}
