import { AUDIO_CLIP_BEAT_EPSILON, MIN_AUDIO_CLIP_LENGTH_BEATS } from "./audioClipState.ts";
import type { ProjectTempo } from "./audioTime.ts";
import { clipsOverlap } from "./clipRules.ts";
import { firstAvailableDisplayName } from "./displayNames.ts";
import type { OperationOf } from "./operationForms.ts";
import type { ClipRecord } from "./records.ts";
import { withSoundingLength } from "./restore/restoreClips.ts";
import { type ClipWindow, freeRanges, type KeepRange, rangeOf, sliceWindow } from "./windowEdits.ts";

const MIN_MIDI_PIECE_BEATS = 1;

export interface ClearSpanOptions {
  readonly tempo: ProjectTempo;
  /** Brings the text of a new piece into its stored form. */
  readonly normalize: (ravoscript: string) => string;
  readonly createClipId: () => string;
  /** The clip that is placed, when it stands on the track already. */
  readonly excludeClipId?: string;
  /** The names of clips that are about to be placed. */
  readonly reservedNames?: readonly string[];
  /**
   * For sounds that a faster tempo has laid over one another, when the operations are to apply at the slowest one: then only
   * those change that the clip covers.
   */
  readonly isSlow?: boolean;
  /** Where the clip lay on the track before. What it doesn't cover any further stays as it is. */
  readonly formerSpan?: Span;
}

type Span = Pick<ClipRecord, "startBeat" | "lengthBeats">;

type ClearSpanOperation = OperationOf<"clip.delete" | "clip.update" | "clip.create">;

/**
 * Makes room for a clip: deletes, trims or splits what lies there. To be applied before the clip is placed.
 *
 * A faster tempo lets sounds overlap that touched before, and the engine takes no change of a clip's place that leaves an
 * overlap. So those that have to change give way to the ones that begin later, and go on behind them.
 */
export function buildClearSpanOps(
  clips: readonly ClipRecord[],
  { trackId, startBeat, lengthBeats }: Span & Pick<ClipRecord, "trackId">,
  { tempo, normalize, createClipId, excludeClipId, reservedNames = [], isSlow, formerSpan }: ClearSpanOptions,
): ClearSpanOperation[] {
  const span = rangeOf({ startBeat, lengthBeats });
  // Until another tempo is stored, sounds are still recorded as long as they were.
  const onTrack = clips.filter((clip) => clip.trackId === trackId).map((clip) => withSoundingLength(clip, tempo));
  const takenNames = [...onTrack.map(({ name }) => name), ...reservedNames];
  const isCovered = (clip: ClipRecord) =>
    clipsOverlap(startBeat, lengthBeats, clip.startBeat, clip.lengthBeats) &&
    !(formerSpan && isWithinFormer(span, rangeOf(formerSpan), rangeOf(clip)));
  const standing = onTrack.filter((clip) => clip.id !== excludeClipId);
  if (!standing.some(isCovered)) return [];

  const changing = isSlow ? coveredClips(standing, isCovered, span) : changingClips(standing, isCovered);
  return changing.flatMap(({ clip, coveredBy }): ClearSpanOperation[] => {
    const shortest = clip.audioState ? MIN_AUDIO_CLIP_LENGTH_BEATS : MIN_MIDI_PIECE_BEATS;
    // A short clip that only gives way to a rounding is whole.
    const minimum = Math.min(shortest, clip.lengthBeats - AUDIO_CLIP_BEAT_EPSILON);
    const [first, ...others] = freeRanges(rangeOf(clip), [span, ...coveredBy])
      .filter(({ startBeats, endBeats }) => endBeats - startBeats >= minimum)
      .map((range) => sliceWindow(clip, range, tempo));
    if (!first) return [{ type: "clip.delete", clipId: clip.id, expectedVersion: clip.version }];

    const pieces = others.map((window): ClearSpanOperation => {
      const name = firstAvailableDisplayName(clip.name, takenNames);
      takenNames.push(name);
      const piece = {
        id: createClipId(),
        trackId,
        name,
        ravoscript: normalize(clip.ravoscript),
        ...placeOf(window),
        ...(clip.asset && { asset: clip.asset }),
      };
      return { type: "clip.create", clip: piece };
    });
    return [keepWindow(clip, first), ...pieces];
  });
}

interface ChangingClip {
  readonly clip: ClipRecord;
  /** The places of those that it gives way to. */
  readonly coveredBy: readonly KeepRange[];
}

/** The covered clips, and those before them that reach into one that changes. In the order of the timeline. */
function changingClips(clips: readonly ClipRecord[], isCovered: (clip: ClipRecord) => boolean): ChangingClip[] {
  const changing: ChangingClip[] = [];
  const later: KeepRange[] = [];
  let changedFrom = Number.POSITIVE_INFINITY;
  // Of two that begin together, the longer one gives way: so something of both is left.
  for (const clip of clips.toSorted((a, b) => b.startBeat - a.startBeat || a.lengthBeats - b.lengthBeats)) {
    const place = rangeOf(clip);
    if (isCovered(clip) || place.endBeats > changedFrom) {
      changing.push({ clip, coveredBy: later.filter(({ startBeats }) => startBeats < place.endBeats) });
      changedFrom = clip.startBeat;
    }
    later.push(place);
  }
  return changing.reverse();
}

/** Only the covered clips. Of several that go on behind the span, only one can begin there. */
function coveredClips(
  clips: readonly ClipRecord[],
  isCovered: (clip: ClipRecord) => boolean,
  { endBeats: behind }: KeepRange,
): ChangingClip[] {
  const isLater = (clip: ClipRecord, other: ClipRecord) =>
    other.startBeat > clip.startBeat || (other.startBeat === clip.startBeat && other.lengthBeats < clip.lengthBeats);
  return clips.filter(isCovered).map((clip) => {
    const later = clips.filter((other) => isLater(clip, other) && other.startBeat <= behind).map(rangeOf);
    const goingOn = later.filter(({ endBeats }) => endBeats > behind);
    return { clip, coveredBy: goingOn.map(({ endBeats }) => ({ startBeats: behind, endBeats })) };
  });
}

/** Whether a clip covers nothing of another one that it didn't cover in its former place. */
function isWithinFormer(span: KeepRange, former: KeepRange, other: KeepRange): boolean {
  const covered = {
    startBeats: Math.max(span.startBeats, other.startBeats),
    endBeats: Math.min(span.endBeats, other.endBeats),
  };
  return freeRanges(covered, [former]).every(
    ({ startBeats, endBeats }) => endBeats - startBeats <= AUDIO_CLIP_BEAT_EPSILON,
  );
}

function keepWindow(clip: ClipRecord, window: ClipWindow): ClearSpanOperation {
  return { type: "clip.update", clipId: clip.id, patch: { expectedVersion: clip.version, ...placeOf(window) } };
}

/** An operation on a MIDI clip says nothing of sound. */
function placeOf({ audioState, ...place }: ClipWindow) {
  return { ...place, ...(audioState && { audioState }) };
}
