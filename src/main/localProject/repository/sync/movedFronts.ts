import { createHash, randomUUID } from "node:crypto";
import {
  type ClipRecord,
  type ClipWindow,
  type EngineProjectSnapshot,
  selectById,
  splitWindow,
} from "@corvane/project-ops";
import { contentEnd, contentStart, isUpTo, lengthOf } from "./carriedCuts.ts";

// What one device trims off a clip's front, another one may have moved: then it comes back as a clip of its own. No cut in the log
// tells where that is from, so its id does.

export function newFrontId(clipId: string): string {
  const start = randomUUID().slice(0, MARK_START);
  return start + markOf(start, clipId);
}

export const isFrontOf = (id: string, clipId: string): boolean =>
  id.slice(MARK_START) === markOf(id.slice(0, MARK_START), clipId);

/** The last of the five groups of an id. */
const MARK_START = 24;

const markOf = (start: string, clipId: string): string =>
  createHash("sha1")
    .update(start + clipId)
    .digest("hex")
    .slice(0, 12);

/** What a clip that was trimmed gets back where such a front stays: nothing that this plays, nor what was cut off it since. */
export function windowBehindFront(
  { clips, project: { tempo } }: EngineProjectSnapshot,
  trimmed: ClipRecord,
  whole: ClipRecord,
  piecesOf: (clipId: string) => readonly string[],
): Partial<ClipWindow> | undefined {
  const [start, present] = [contentStart(whole, tempo), contentStart(trimmed, tempo)];
  if (isUpTo(present, start)) return undefined;
  const endOf = (clip: ClipRecord) => contentEnd(clip, tempo);
  const isWithin = (clip: ClipRecord) => start < endOf(clip) && isUpTo(endOf(clip), present);
  const fronts = clips.filter((clip) => isWithin(clip) && isFrontOf(clip.id, trimmed.id));
  if (fronts.length === 0) return undefined;
  const cutOff = fronts.flatMap(({ id }) => piecesOf(id));
  const parts = [...fronts, ...selectById(clips, cutOff).filter(isWithin)];
  const splitBeat = whole.startBeat + Math.max(...parts.map(endOf)) - start;
  const window = { ...whole, lengthBeats: lengthOf(whole, tempo) };
  const split = splitWindow(window, splitBeat, tempo, { minimumPieceBeats: 0 });
  if (!split.ok) return undefined;
  const { audioState, contentOffsetBeats, ...place } = split.right;
  return { ...place, ...(audioState ? { audioState } : { contentOffsetBeats }) };
}
