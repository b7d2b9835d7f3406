import { placeBesideOthers } from "@corvane/agent";
import { type ClipRecord, carryChange, type ProjectTempo } from "@corvane/project-ops";
import { isAt, originOf, soundSettings } from "./carriedCuts.ts";
import { type CutPiece, showSamePart } from "./cutPieces.ts";
import { isSoundSet } from "./heardSounds.ts";

/** Whether the clip was moved, slipped or turned around, or got another level: that is done to all that was cut off it. */
export const takesPiecesAlong = (from: ClipRecord, to: ClipRecord): boolean => isMove(from, to) || isSoundSet(from, to);

/** The piece of a clip that goes from the one state to the other. What others have set of the piece itself stays. */
export function followClip(piece: ClipRecord, step: Step, cuts: readonly CutPiece[], tempo: ProjectTempo): ClipRecord {
  const cutBeat = cuts.findLast(({ id }) => id === piece.id)?.cutBeat;
  const sounding = isSoundSet(...step) ? withSoundOf(piece, step, cutBeat, tempo) : piece;
  return { ...sounding, ...placeBesides(piece, step, tempo) };
}

type Step = readonly [from: ClipRecord, to: ClipRecord];

/** A move of the clip is left out: `placeBesides` tells where the piece goes then. */
function withSoundOf(piece: ClipRecord, [from, to]: Step, cutBeat = piece.startBeat, tempo: ProjectTempo): ClipRecord {
  if (!piece.audioState) return piece;
  // A piece that still begins with the sound that lay at the cut was moved since, and not slipped, though both can lead to the
  // same place: the clip is taken as if it had been moved along.
  const moved = piece.startBeat - cutBeat;
  const along = isAt(originOf(piece, tempo) - moved, originOf(from, tempo)) ? moved : 0;
  const startBeat = from.startBeat + along;
  const reached = isMove(from, to) ? startBeat : to.startBeat + along;
  const step: Step = [
    { ...from, startBeat },
    { ...to, startBeat: reached },
  ];
  const { audioState, ...placed } = placeBesideOthers(piece, step, tempo) ?? piece;
  const settings = carryChange(soundSettings(from), soundSettings(piece), soundSettings(to));
  return { ...placed, audioState: { ...audioState!, ...settings } };
}

type Place = Pick<ClipRecord, "trackId" | "startBeat">;

const isMove = (from: ClipRecord, to: ClipRecord): boolean =>
  showSamePart(from, to) && (from.trackId !== to.trackId || from.startBeat !== to.startBeat);

/** Where a piece goes when its clip does; nowhere once it has been taken elsewhere. */
function placeBesides(piece: ClipRecord, [from, to]: Step, tempo: ProjectTempo): Place | null {
  const beats = piece.startBeat - from.startBeat;
  const isWithin = beats > 0 && beats < from.lengthBeats;
  const isBeside = isWithin || isAt(originOf(piece, tempo), originOf(from, tempo));
  return isBeside && piece.trackId === from.trackId && isMove(from, to)
    ? { trackId: to.trackId, startBeat: to.startBeat + beats }
    : null;
}
