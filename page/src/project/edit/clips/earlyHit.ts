// Who comes in with the count-in plays the first note a touch early. A take's clip begins with it, just before its beat.
import { type ClipRecord, type ProjectTempo, sliceWindow } from "@corvane/project-ops";
import { getAppView } from "../../../appState/appView.ts";
import { savedTempo } from "./clipEditContext.ts";

/** Sound that begins earlier is something else. */
export const EARLIEST_HIT_SECONDS = 0.1;
/** Of all grids, those of triplets too. */
const STEPS_PER_BEAT = 24;
/** The agent's places have three decimals. */
const SAME_PLACE_BEATS = 0.001;

const openClips = (): ReadonlyMap<string, ClipRecord> => getAppView().entities.clips;

export function isOnGrid(beat: number): boolean {
  const steps = beat * STEPS_PER_BEAT;
  return Math.abs(steps - Math.round(steps)) < 1e-6;
}

/** The beat for which a place just before it stands. */
export function beatMeantBy(place: number, tempo: number, clips = openClips()): number {
  // Whoever has set it there means just that.
  if (isOnGrid(place)) return place;
  const isNear = (beat: number) => ((beat - place) * 60) / tempo <= EARLIEST_HIT_SECONDS;
  // A part written for another tempo begins between the beats, and so do its notes.
  const isPart = ({ asset, startBeat }: Place) => !asset && startBeat > place - SAME_PLACE_BEATS && isNear(startBeat);
  const next = clips.values().find(isPart)?.startBeat ?? Math.ceil(place * 2) / 2;
  return isNear(next) ? next : place;
}

type Sound = Partial<Pick<ClipRecord, "asset" | "audioState">>;
type Place = Pick<ClipRecord, "startBeat" | "lengthBeats"> & Sound;

/** By how much a clip begins before its beat. Wherever it goes, it stays in time only with that. */
export function earlyBeats(clip: Place, tempo = savedTempo(), clips = openClips()): number {
  if (!clip.asset || isOnGrid(clip.startBeat)) return 0;
  const { startBeat } = originalOf(clip, clips);
  const early = beatMeantBy(startBeat, tempo, clips) - startBeat;
  // One that is over by then isn't meant for the beat.
  return early < clip.lengthBeats ? early : 0;
}

/** Copies begin at the same place in the file, but for rounding. */
const SAME_START_SECONDS = 0.001;
const startSeconds = ({ audioState }: Sound): number => audioState?.sourceStartSeconds ?? 0;

/** A copy was only put where something else ends. What it was copied from lies on the grid, or before it. */
function originalOf(clip: Place, clips: ReadonlyMap<string, Place>): Place {
  let original = clip;
  for (const other of clips.values()) {
    if (other.asset?.assetId !== clip.asset?.assetId) continue;
    if (Math.abs(startSeconds(other) - startSeconds(clip)) >= SAME_START_SECONDS) continue;
    if (isOnGrid(other.startBeat)) return other;
    if (other.startBeat < original.startBeat) original = other;
  }
  return original;
}

/** A copy that lies beside the beat, other than its original. Moved by whole beats, it would never be in time. */
export function isStray(clip: Place, tempo: number, clips: ReadonlyMap<string, ClipRecord>): boolean {
  const isInTime = (startBeat: number) => isOnGrid(startBeat + earlyBeats(clip, tempo, clips));
  return Boolean(clip.asset) && !isInTime(clip.startBeat) && isInTime(originalOf(clip, clips).startBeat);
}

/**
 * It begins where somebody has cut it, as the hits of a loop in another tempo do, since another clip plays what comes
 * before it; or as a song whose silent start was trimmed, since its file would begin on the grid, where it was dropped:
 * a take's never does. Or it begins with its file, as one of several sounds that were dropped together, each where the one
 * before it ended: a take with an early first hit never does that either. By itself, it goes to the beat with that,
 * however early it began.
 */
export function isCutOut(
  clip: Sound & Pick<ClipRecord, "startBeat">,
  clips: ReadonlyMap<string, Sound> = openClips(),
  tempo = savedTempo(),
): boolean {
  const start = startSeconds(clip) - SAME_START_SECONDS;
  if (start <= 0) return Boolean(clip.asset);
  const assetId = clip.asset?.assetId;
  return (
    isOnGrid(clip.startBeat - (startSeconds(clip) * tempo) / 60) ||
    clips.values().some((other) => other.asset?.assetId === assetId && startSeconds(other) < start)
  );
}

type Window = Pick<ClipRecord, "startBeat" | "lengthBeats" | "contentOffsetBeats" | "audioState">;

/** Without what would lie before the song, for a clip that would begin there. */
export function cutToSongStart<Clip extends Window>(clip: Clip, startBeat: number, tempo: ProjectTempo): Clip {
  if (startBeat >= 0) return clip;
  const range = { startBeats: 0, endBeats: startBeat + clip.lengthBeats };
  return { ...clip, ...sliceWindow({ ...clip, startBeat }, range, tempo) };
}
