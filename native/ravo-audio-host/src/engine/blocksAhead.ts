import { BLOCK_FRAMES } from "./parts.ts";
import type { Playback } from "./playback.ts";
import type { SharedVoices } from "./track/instrument.ts";
import type { Track } from "./track/track.ts";

/**
 * Rendering a track leaves its memory and code in the processor's cache, but with a hundred tracks they are pushed out
 * again before the next block. So each track is rendered for several blocks in a row, which halves the time.
 */
export const MAX_BLOCKS_AHEAD = 16;

/**
 * How many whole blocks each track can be rendered for in a row. All must sound as it does block by block, so nothing
 * may happen meanwhile that concerns several tracks.
 */
export function countBlocksAhead(
  most: number,
  tracks: readonly Track[],
  voices: SharedVoices,
  playback: Playback,
  clock: number,
): number {
  let blocks = playback.blocksToChange(clock, Math.min(most, MAX_BLOCKS_AHEAD));
  for (const { isLeaving, schedule } of tracks) {
    if (isLeaving) return 1;
    blocks = Math.min(blocks, Math.floor((schedule.nextFrame - clock) / BLOCK_FRAMES));
  }
  if (blocks <= 1 || playback.frame === null) return Math.max(1, blocks);
  for (const kind of ["synth", "sampler"] as const) {
    const start = playback.frame;
    let first = Number.POSITIVE_INFINITY;
    let count = 0;
    for (const track of tracks) {
      const starts = track.countStarts(kind, start + blocks * BLOCK_FRAMES);
      if (starts === 0) continue;
      count += starts;
      first = Math.min(first, track.nextStart);
    }
    // Which notes lose their voice to others depends on all that sound at that moment, so voice stealing needs block
    // after block.
    if (count > 0 && !voices[kind === "synth" ? "synth" : "sampled"].hasRoomFor(count)) {
      blocks = Math.floor((first - start) / BLOCK_FRAMES);
    }
  }
  return Math.max(1, blocks);
}
