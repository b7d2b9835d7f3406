/*
 * Tells whether two versions of a clip differ in anything that playback depends on, with a JSON
 * comparison for nested values.
 */
import type { ClipRecord } from "@corvane/project-ops";

/** Whether the clip sounds otherwise, or at another time. Names and previews can't be heard. */
export function isClipPlaybackChanged(before: ClipRecord | undefined, after: ClipRecord | undefined): boolean {
  // A clip that came or went counts as changed, two missing ones don't.
  if (!before || !after) return before !== after;
  return (
    before.trackId !== after.trackId ||
    before.ravoscript !== after.ravoscript ||
    before.startBeat !== after.startBeat ||
    before.lengthBeats !== after.lengthBeats ||
    before.contentOffsetBeats !== after.contentOffsetBeats ||
    before.asset?.assetId !== after.asset?.assetId ||
    before.asset?.contentHash !== after.asset?.contentHash ||
    !isSameJson(before.audioState, after.audioState)
  );
}

/**
 * Undefined equals null here, but key order counts: {a: 1, b: 2} differs from {b: 2, a: 1}.
 */
export const isSameJson = (one: unknown, other: unknown): boolean =>
  one === other || JSON.stringify(one ?? null) === JSON.stringify(other ?? null);
