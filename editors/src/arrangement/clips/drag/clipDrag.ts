// What a drag makes of clips: pure, from the pointer's place to what is to be written.

import { cutToSongStart, earlyBeats, isCutOut, isOnGrid, isStray } from "@corvane/page/project/edit";
import {
  AUDIO_CLIP_TIME_EPSILON_SECONDS,
  type ClipRecord,
  isAudioTrack,
  normalizeAudioProjectTempo,
  type ProjectTempo,
  type TrackRecord,
  trimClipEndToBeat,
  trimClipStartToBeat,
  valuesEqual,
} from "@corvane/project-ops";
import type { ClipDragPreview, ClipDragRecord, ClipPlacement, DraggedClip } from "./clipDragState.ts";

const SHORTEST_MIDI_CLIP_BEATS = 1;
/** One that is shorter already may stay so. */
const SHORTEST_AUDIO_CLIP_BEATS = 0.01;
const SAME_BEAT = 1e-6;

/** The beat under the pointer. Left of the lane, it is the lane's first. */
export const laneBeatAtClientX = (
  clientX: number,
  laneLeft: number,
  scrollBeats: number,
  pixelsPerBeat: number,
): number => scrollBeats + Math.max(0, (clientX - laneLeft) / pixelsPerBeat);

interface ClipDragPlace {
  readonly pointerBeat: number;
  readonly trackId: string;
  readonly tempo: ProjectTempo;
  /** Never gives a beat before 0. */
  readonly snapBeat: (beat: number) => number;
  /** It keeps to larger steps than the grid's. */
  readonly isFarOut: boolean;
  /** From top to bottom. */
  readonly orderedTrackIds: readonly string[];
  readonly tracks: ReadonlyMap<string, Pick<TrackRecord, "trackKind">>;
  /** All of the project. */
  readonly clips: ReadonlyMap<string, ClipRecord>;
}

export function computeClipDragPreview(drag: ClipDragRecord, place: ClipDragPlace): ClipDragPreview {
  const { pointerBeat, trackId, tempo, snapBeat, tracks } = place;
  const [held, ...others] = drag.clips as [ClipRecord, ...ClipRecord[]];
  if (drag.mode === "move") {
    const savedTempo = normalizeAudioProjectTempo(tempo);
    const isHit = others.length === 0 && isCutOut(held, place.clips, savedTempo);
    const earlyOf = (clip: ClipRecord) => (isHit ? 0 : earlyBeats(clip, savedTempo, place.clips));
    const isOnLine = (clip: ClipRecord) => {
      const beat = clip.startBeat + earlyOf(clip);
      return Math.abs(snapBeat(beat) - beat) < SAME_BEAT;
    };
    // What was doubled behind a take's end is beside the beat, wherever it is held: its beginning goes there.
    const first = drag.clips.reduce((one, other) => (other.startBeat < one.startBeat ? other : one));
    const isBeside = place.isFarOut
      ? !drag.clips.some(({ startBeat }) => isOnGrid(startBeat)) && isStray(first, savedTempo, place.clips)
      : !drag.clips.some(isOnLine);
    const lead = isBeside ? { ...first, trackId: held.trackId } : held;
    // Held at a piece that was recorded into it, a whole loop would go beside the beat.
    const isBySteps = !isBeside && (place.isFarOut || !isOnLine(held));
    const leadBeat = pointerBeat - drag.offsetBeats + lead.startBeat - held.startBeat;
    const beats = wayOf(lead, leadBeat, earlyOf(lead), { ...place, isBySteps });
    // To look up the beats of all of them would take too long for each step of the pointer.
    const tooEarly = drag.clips.filter((clip) => clip.startBeat + beats < 0);
    const limits = tooEarly.map((clip) => -clip.startBeat - earlyOf(clip));
    return moveClips([held, ...others], Math.max(beats, ...limits), place);
  }
  const minimumLengthBeats = held.audioState
    ? Math.min(SHORTEST_AUDIO_CLIP_BEATS, held.lengthBeats)
    : SHORTEST_MIDI_CLIP_BEATS;
  const trim = drag.mode === "resize-start" ? trimClipStartToBeat : trimClipEndToBeat;
  const window = trim(held, pointerBeat, tempo, { minimumLengthBeats, snapBeat });
  // A hand that strays beside the row doesn't lose the edge that it holds.
  return [
    { clip: held, placement: { ...window, trackId: fitsTrack(held, tracks.get(trackId)) ? trackId : held.trackId } },
  ];
}

/**
 * To the grid. Far out, a clip goes by whole steps instead, and one that is only put on another track stays in time: an
 * upbeat would come late, and nobody would see it.
 */
function wayOf(
  { startBeat, trackId }: ClipRecord,
  beat: number,
  early: number,
  { snapBeat, isBySteps, ...place }: ClipDragPlace & { readonly isBySteps: boolean },
): number {
  const way = beat - startBeat;
  const steps = snapBeat(Math.abs(way));
  const isOnlyLifted = steps === 0 && place.trackId !== trackId;
  return isBySteps || isOnlyLifted ? Math.sign(way) * steps : snapBeat(beat + early) - early - startBeat;
}

/**
 * Clips that move together keep their distances: the first to reach an end of the arrangement stops all. Only an early
 * first hit loses what it has before the song: all others would be late by that.
 */
function moveClips(
  clips: readonly [ClipRecord, ...ClipRecord[]],
  beats: number,
  { trackId, orderedTrackIds, tempo }: ClipDragPlace,
): ClipDragPreview {
  const rows = clips.map((clip) => orderedTrackIds.indexOf(clip.trackId));
  const wantedRows = orderedTrackIds.indexOf(trackId) - rows[0]!;
  const movedRows = Math.min(Math.max(wantedRows, -Math.min(...rows)), orderedTrackIds.length - 1 - Math.max(...rows));
  return clips.map((clip, index): DraggedClip => {
    const startBeat = clip.startBeat + beats;
    const { lengthBeats, contentOffsetBeats, audioState } = cutToSongStart(clip, startBeat, tempo);
    const place = {
      trackId: orderedTrackIds[rows[index]! + movedRows] ?? clip.trackId,
      startBeat: Math.max(0, startBeat),
    };
    return { clip, placement: { ...place, lengthBeats, contentOffsetBeats, audioState } };
  }) as unknown as ClipDragPreview;
}

const fitsTrack = ({ asset }: ClipRecord, track: Pick<TrackRecord, "trackKind"> | undefined): boolean =>
  !track || isAudioTrack(track) === Boolean(asset);

export function assertFitsTrack(clip: ClipRecord, track: TrackRecord | undefined): void {
  if (fitsTrack(clip, track)) return;
  throw new Error(
    clip.asset
      ? "A recording can't be moved to a MIDI track. Drop it on an audio track."
      : "Notes can't be moved to an audio track. Drop them on a MIDI track.",
  );
}

type PlaceFields = Partial<ClipPlacement>;

export type ClipDragCommit =
  | { readonly kind: "audio-trim"; readonly edge: "start" | "end"; readonly durationDeltaSeconds: number }
  | { readonly kind: "update"; readonly patch: PlaceFields };

/** What the drag has changed of a clip; null when it is where it was. */
export function resolveClipDragCommit(
  mode: ClipDragRecord["mode"],
  { clip, placement }: DraggedClip,
): ClipDragCommit | null {
  if (mode !== "move" && clip.audioState && placement.audioState) {
    const durationDeltaSeconds = placement.audioState.sourceDurationSeconds - clip.audioState.sourceDurationSeconds;
    // At the file's end only the rounding differs, and even such a trim would take away the crossfade.
    const isTrimmed = Math.abs(durationDeltaSeconds) > AUDIO_CLIP_TIME_EPSILON_SECONDS;
    const isChanged = isTrimmed || placement.trackId !== clip.trackId;
    return isChanged
      ? { kind: "audio-trim", edge: mode === "resize-start" ? "start" : "end", durationDeltaSeconds }
      : null;
  }
  const patch = changedFields(clip, placement);
  return Object.keys(patch).length > 0 ? { kind: "update", patch } : null;
}

const PLACE_FIELDS = ["trackId", "startBeat", "lengthBeats", "contentOffsetBeats", "audioState"] as const;

const changedFields = (before: ClipPlacement, after: ClipPlacement): PlaceFields =>
  Object.fromEntries(
    PLACE_FIELDS.filter((field) => before[field] !== after[field]).map((field) => [field, after[field]]),
  );

/**
 * Others may have changed the clip while it was dragged. Only its place must be as it was: one that was cut meanwhile
 * would be moved onto its own end.
 */
export function assertUnchangedSince(now: ClipRecord | undefined, before: ClipRecord, commit: ClipDragCommit): void {
  if (!now) throw new Error(`“${before.name}” was deleted while you dragged it.`);
  const writesSound = commit.kind === "update" && commit.patch.audioState !== undefined;
  const isSame =
    valuesEqual(placeOf(now), placeOf(before)) && (!writesSound || valuesEqual(now.audioState, before.audioState));
  if (!isSame) throw new Error(`“${before.name}” was changed while you dragged it. It stays as it is now.`);
}

const placeOf = ({ trackId, startBeat, lengthBeats, contentOffsetBeats, audioState }: ClipRecord) => [
  trackId,
  startBeat,
  lengthBeats,
  contentOffsetBeats,
  audioState && [audioState.sourceStartSeconds, audioState.sourceDurationSeconds, audioState.reversed],
];
