// A faster tempo lays sounds over one another that touched before. The store takes no new place on another clip, so they
// are changed while the project is slow: as if the faster tempo had been set afterwards.

import {
  atSlowestTempo,
  type ClipRecord,
  canPassSlowestTempo,
  type ProjectOperation,
  type ProjectTempo,
  SLOWEST_TEMPO,
  withoutGuardVersion,
  withSoundingLength,
} from "@corvane/project-ops";
import type { NewClip } from "../../core/commands/clipCommands.ts";
import { applyClipOpsToList } from "../importing/applyClipOpsToList.ts";
import { clearSpanOps } from "./clearSpanOps.ts";
import { savedTempo, trackClips } from "./clipEditContext.ts";
import { endOfClips } from "./cursorPlace.ts";

interface PlaceOptions {
  /** The clip as it stands on a track already. */
  readonly former?: ClipRecord;
  /** Makes room where others lie. Otherwise the store refuses the clip there. */
  readonly overwrite: boolean;
}

/** The operation that places a clip, and those that make room for it. */
export function placeClipOps(
  clip: NewClip,
  place: ProjectOperation,
  { former, overwrite }: PlaceOptions,
): readonly ProjectOperation[] {
  const standing = trackClips(clip.trackId);
  const isAmongOverlapping = Boolean(clip.audioState) && haveOverlaps(standing, savedTempo());
  const slowly = isAmongOverlapping && placeSlowly(clip, place, { former, overwrite });
  if (slowly) return slowly;
  const room = overwrite ? clearSpanOps(clip) : [];
  // While the clip itself lies on the others, these can't be cut.
  const isInTheWay = isAmongOverlapping && room.length > 0 && former?.trackId === clip.trackId;
  if (!isInTheWay) return [...room, place];
  return [startAt(clip, endOfClips(standing)), ...room, place, startAt(clip, clip.startBeat)].map(withoutGuardVersion);
}

const startAt = ({ id }: NewClip, startBeat: number): ProjectOperation => ({
  type: "clip.update",
  clipId: id,
  patch: { startBeat },
});

/** Null where others would have to give way and may not, and where sounds lie over one another at any tempo. */
function placeSlowly(
  clip: NewClip,
  place: ProjectOperation,
  { former, overwrite }: PlaceOptions,
): readonly ProjectOperation[] | null {
  const tempo = savedTempo();
  const isOnTrack = former?.trackId === clip.trackId;
  const room = clearSpanOps(clip, {
    isSlow: true,
    ...(isOnTrack && { formerSpan: withSoundingLength(former, tempo) }),
  });
  if (!canPassSlowestTempo(tempo) || (room.length > 0 && !overwrite)) return null;
  const operations = [...room, place].map(withoutGuardVersion);
  const standing = [...trackClips(clip.trackId), ...(former && !isOnTrack ? [former] : [])];
  const placed = applyClipOpsToList(standing, operations);
  return haveOverlaps(placed, SLOWEST_TEMPO) ? null : atSlowestTempo(operations, tempo);
}

/** Also where another tempo is only being stored, and sounds are still shown as long as they were. */
function haveOverlaps(clips: readonly ClipRecord[], tempo: ProjectTempo): boolean {
  let end = 0;
  return clips
    .map((clip) => withSoundingLength(clip, tempo))
    .sort((one, other) => one.startBeat - other.startBeat)
    .some(({ startBeat, lengthBeats }) => {
      const isOverlapped = startBeat < end;
      end = Math.max(end, startBeat + lengthBeats);
      return isOverlapped;
    });
}
