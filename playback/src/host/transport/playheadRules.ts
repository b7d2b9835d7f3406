import type { LoopRange } from "@corvane/project-ops";
import { clampStartToLoop } from "./loopStart.ts";

/** Where the playhead is, and what decides where it goes. Positions are in beats. */
export interface PlayheadPlace extends LoopRange {
  readonly returnPlayheadOnStop: boolean;
  readonly playheadPosition: number;
  /** The marker that the user has set, if any. */
  readonly playbackStartPosition: number | null;
  readonly isLooping: boolean;
}

export function resolveStopPlayheadPosition(place: PlayheadPlace): {
  currentTime: number;
  playbackStartPosition: number | null;
} {
  const { returnPlayheadOnStop, playheadPosition, playbackStartPosition, isLooping, loopStart, loopEnd } = place;
  const returnPosition = isLooping
    ? clampStartToLoop(playbackStartPosition, loopStart, loopEnd)
    : (playbackStartPosition ?? 0);
  return { currentTime: returnPlayheadOnStop ? returnPosition : playheadPosition, playbackStartPosition };
}

/** A loop plays from inside itself, whatever start the command names. */
export function resolvePlayStartPosition({
  commandStartPositionBeats,
  ...place
}: PlayheadPlace & { readonly commandStartPositionBeats?: number | null }): number {
  const { returnPlayheadOnStop, playheadPosition, playbackStartPosition, isLooping, loopStart, loopEnd } = place;
  if (isLooping) {
    const staysInLoop =
      !returnPlayheadOnStop && clampStartToLoop(playheadPosition, loopStart, loopEnd) === playheadPosition;
    return staysInLoop ? playheadPosition : clampStartToLoop(playbackStartPosition, loopStart, loopEnd);
  }
  if (typeof commandStartPositionBeats === "number") return commandStartPositionBeats;
  return returnPlayheadOnStop ? (playbackStartPosition ?? playheadPosition) : playheadPosition;
}
