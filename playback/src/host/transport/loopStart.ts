/** A loop starts only inside itself; its end belongs to what comes after it. */
function isInLoopRange(beats: number, loopStart: number, loopEnd: number): boolean {
  return beats >= loopStart && beats < loopEnd;
}

/** Whether playback would begin elsewhere than at this position. */
export function isPlaybackStartIgnored(
  beats: number | null | undefined,
  isLooping: boolean,
  loopStart: number,
  loopEnd: number,
): boolean {
  return isLooping && beats != null && !isInLoopRange(beats, loopStart, loopEnd);
}

export function clampStartToLoop(beats: number | null | undefined, loopStart: number, loopEnd: number): number {
  return beats != null && isInLoopRange(beats, loopStart, loopEnd) ? beats : loopStart;
}
