import {
  type ClipRecord,
  cloneAudioStateWithoutCrossfade,
  type EngineProjectSnapshot,
  findClip,
  type ProjectTempo,
  selectById,
  withSoundingLength,
} from "@corvane/project-ops";
import { mergeNotes } from "../notes/mergedNotes.ts";
import { besideOthersWindow } from "./besideOthersWindow.ts";
import { withJoinedFades, withPartsAsNow } from "./cutOffParts.ts";
import { CLIP_GROUPS, unchangedSince } from "./fieldGroups.ts";
import { reencodeNotes } from "./historyMeter.ts";
import { planEntities, type RestoreStep, type Wanted } from "./planEntities.ts";
import { type Tally, threeWay } from "./threeWay.ts";

/** What the project has by the time when clips are restored. */
interface ClipSurroundings {
  readonly trackIds: ReadonlySet<string>;
  readonly tempo: ProjectTempo;
  /** Whether the step's notes mean the same in the meter that the project then has. */
  readonly mayWriteNotes: boolean;
  /** Absent where they aren't known. */
  readonly meters: NoteMeters | undefined;
  /** Whether it is known in which meter they were written, so that they can be brought into another. */
  readonly mayRecreate: boolean;
}

/** In which notes are written as the step left them, as they are now, and as they are to be. */
interface NoteMeters {
  readonly from: string;
  readonly live: string;
  readonly final: string;
}

export function planClips(step: RestoreStep, surroundings: ClipSurroundings): Wanted<ClipRecord> {
  const { live, from, to, tally } = step;
  const { trackIds, tempo, mayWriteNotes, meters, mayRecreate } = surroundings;
  const read = (clip: ClipRecord) => withSoundingLength(clip, tempo);
  const wanted = planEntities<ClipRecord>(
    {
      live: selectById(live.clips, [...Object.keys(from.clips), ...Object.keys(to.clips)]).map(read),
      from: Object.values(from.clips).map((clip) => read(to.clips[clip.id] ? clip : withoutEndedCrossfade(clip, live))),
      to: Object.values(to.clips).map(read),
      isAsRecorded: (current, recorded) => unchangedSince(current, recorded, CLIP_GROUPS),
      merge: (current, expected, target) => {
        const step = mayWriteNotes
          ? besideOthersNotes(current, expected, target, meters)
          : withoutRavoscript(current, expected, target, tally);
        const merged = threeWay(current, ...besideOthersWindow(current, step, tempo, tally), CLIP_GROUPS, tally);
        return onLiveTrack(merged, current, trackIds, tally);
      },
      recreate: (clip) => {
        const hasTrack = trackIds.has(clip.trackId);
        if (!hasTrack) tally.skipped += 1;
        else if (mayRecreate) tally.restored += 1;
        else tally.meterSkipped += 1;
        return hasTrack && mayRecreate ? clip : undefined;
      },
    },
    tally,
  );
  return withJoinedFades(withPartsAsNow(wanted, step, tempo), step, tempo);
}

/** Another tempo ends a crossfade, and so does a change of the next clip. Whoever does that hasn't worked on this one. */
function withoutEndedCrossfade(clip: ClipRecord, live: EngineProjectSnapshot): ClipRecord {
  const hasEnded = clip.audioState?.crossfadeToNext && !findClip(live, clip.id)?.audioState?.crossfadeToNext;
  return hasEnded ? { ...clip, audioState: cloneAudioStateWithoutCrossfade(clip.audioState) } : clip;
}

/** The step on either side as if the notes that others have written since had been there, so that they stay. */
function besideOthersNotes(
  current: ClipRecord,
  expected: ClipRecord,
  target: ClipRecord,
  meters: NoteMeters | undefined,
) {
  const texts = new Set([expected, current, target].map(({ ravoscript }) => ravoscript));
  if (!meters || texts.size < 3) return [expected, target] as const;
  const { from, live, final } = meters;
  const merged = mergeNotes(
    reencodeNotes(expected.ravoscript, from, final),
    reencodeNotes(current.ravoscript, live, final),
    target.ravoscript,
    final,
    { takesBack: "theirs" },
  );
  if (merged === current.ravoscript) return [expected, target] as const;
  return [
    { ...expected, ravoscript: current.ravoscript },
    { ...target, ravoscript: merged },
  ] as const;
}

/** The step on either side with the notes that the clip has now, as if it had left them alone. */
function withoutRavoscript(current: ClipRecord, expected: ClipRecord, target: ClipRecord, tally: Tally) {
  if (expected.ravoscript === target.ravoscript) return [expected, target] as const;
  const { ravoscript } = current;
  if (ravoscript !== target.ravoscript) tally.meterSkipped += 1;
  return [
    { ...expected, ravoscript },
    { ...target, ravoscript },
  ] as const;
}

function onLiveTrack(merged: ClipRecord, current: ClipRecord, trackIds: ReadonlySet<string>, tally: Tally): ClipRecord {
  if (merged.trackId === current.trackId || trackIds.has(merged.trackId)) return merged;
  tally.restored -= 1;
  tally.skipped += 1;
  return { ...merged, trackId: current.trackId };
}
