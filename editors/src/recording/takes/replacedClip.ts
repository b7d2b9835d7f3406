// A take over a loop replaces notes in one clip alone: those of its neighbours stay, although the song passes them too.
import { getAppView } from "@corvane/page/appState";
import { type BeatSpan, listTrackClips } from "@corvane/page/project/read";
import type { ClipRecord } from "@corvane/project-ops";
import { readLoop } from "./songTrail.ts";

const endOf = ({ startBeat, lengthBeats }: ClipRecord): number => startBeat + lengthBeats;

export const clipUnder = (trackId: string, beat: number): ClipRecord | undefined =>
  listTrackClips(getAppView(), trackId).find((clip) => clip.startBeat <= beat && beat < endOf(clip));

/** The clip under the take's start. On the way to a loop, it is the first one that the loop comes to. */
export function findReplacedClip(trackId: string, startBeat: number): string | null {
  const clips = listTrackClips(getAppView(), trackId).toSorted((a, b) => a.startBeat - b.startBeat);
  const loop = readLoop();
  const firstBetween = (from: number, to: number) =>
    clips.find((clip) => endOf(clip) > from && clip.startBeat < to)?.id ?? null;
  if (!loop || startBeat >= loop.endBeats) return clipUnder(trackId, startBeat)?.id ?? null;
  const from = Math.max(startBeat, loop.startBeats);
  return firstBetween(from, loop.endBeats) ?? firstBetween(loop.startBeats, from);
}

/** What of the span lies in the clip, wherever that is by now. */
export function replacedPart(clipId: string | null, { startBeats, endBeats }: BeatSpan): BeatSpan | null {
  const clip = getAppView().entities.clips.get(clipId ?? "");
  if (!clip) return null;
  const part = { startBeats: Math.max(startBeats, clip.startBeat), endBeats: Math.min(endBeats, endOf(clip)) };
  return part.startBeats < part.endBeats ? part : null;
}
