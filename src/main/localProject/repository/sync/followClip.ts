import { placeBesideOthers } from "@corvane/agent";
import { type ClipRecord, carryChange, type ProjectTempo } from "@corvane/project-ops";
import { soundSettings } from "./carriedCuts.ts";
import { showSamePart } from "./cutPieces.ts";
import { isSoundSet } from "./heardSounds.ts";

/** Whether the clip was moved, slipped or turned around, or got another level: that is done to all that was cut off it. */
export const takesPiecesAlong = (from: ClipRecord, to: ClipRecord): boolean => isMove(from, to) || isSoundSet(from, to);

/** The piece of a clip that goes from the one state to the other. What others have set of the piece itself stays. */
export function followClip(piece: ClipRecord, from: ClipRecord, to: ClipRecord, tempo: ProjectTempo): ClipRecord {
  return { ...(isSoundSet(from, to) ? withSoundOf(piece, from, to, tempo) : piece), ...placeBesides(piece, from, to) };
}

function withSoundOf(piece: ClipRecord, from: ClipRecord, to: ClipRecord, tempo: ProjectTempo): ClipRecord {
  if (!piece.audioState) return piece;
  const { audioState, ...placed } = placeBesideOthers(piece, [from, to], tempo) ?? piece;
  const settings = carryChange(soundSettings(from), soundSettings(piece), soundSettings(to));
  return { ...placed, audioState: { ...audioState!, ...settings } };
}

type Place = Pick<ClipRecord, "trackId" | "startBeat">;

const isMove = (from: ClipRecord, to: ClipRecord): boolean =>
  showSamePart(from, to) && (from.trackId !== to.trackId || from.startBeat !== to.startBeat);

/** Where a piece goes when its clip does; nowhere once it has been taken elsewhere. */
function placeBesides(piece: ClipRecord, from: ClipRecord, to: ClipRecord): Place | null {
  const beats = piece.startBeat - from.startBeat;
  const isBeside = piece.trackId === from.trackId && beats > 0 && beats < from.lengthBeats;
  return isBeside && isMove(from, to) ? { trackId: to.trackId, startBeat: to.startBeat + beats } : null;
}
