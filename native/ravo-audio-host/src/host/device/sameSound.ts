import {
  framesAhead,
  framesBetween,
  noteRenewal,
  RING_FRAMES,
  type SoundRing,
  soundAt,
  writeSound,
  writtenFrames,
} from "../live/soundRing.ts";

// Two streams of one microphone give the same sound, one of them a little later.

const COMPARED_FRAMES = 1024;
/** The newer stream may be later by so much, and earlier by as much as the older one has been held up. */
const MAX_LATER_FRAMES = 2048;
const MAX_EARLIER_FRAMES = RING_FRAMES / 4;

/**
 * By how much of its energy the sound may differ: some systems convert the rate of each stream by itself. Another place
 * in the sound must differ by several times more, or a steady tone would be taken for any other part of it.
 */
const MAX_DIFFERENCE = 0.01;
const MIN_CONTRAST = 4;
/** Places this close to each other are one. */
const NEAR_FRAMES = 8;

/** Compared once more when one stream takes over from the other. */
const LAST_FRAMES = 128;

export interface SamePlace {
  /** From a frame's count in the older ring to that of the same sound in the newer one. */
  readonly shift: number;
  /** By how many frames the newer ring is ahead. */
  readonly lead: number;
}

/** Finds what the older ring got last in the frames that the newer one got since `newerStart`. */
export function findSameSound(older: SoundRing, newer: SoundRing, newerStart: number): SamePlace | null {
  const newerEnd = writtenFrames(newer);
  const olderEnd = writtenFrames(older);
  const wantedStart = olderEnd - MAX_LATER_FRAMES - COMPARED_FRAMES;
  const wanted = mixed(soundAt(older, wantedStart, COMPARED_FRAMES));
  const most = COMPARED_FRAMES + MAX_LATER_FRAMES + MAX_EARLIER_FRAMES;
  const sound = mixed(soundAt(newer, newerEnd - most, most));
  const first = Math.max(0, most - framesBetween(newerStart, newerEnd));
  const limit = MAX_DIFFERENCE * energyOf(wanted);
  let [best, place, next] = [limit, -1, limit];
  for (let start = first; start + COMPARED_FRAMES <= most; start++) {
    const difference = differenceAt(sound, start, wanted, limit);
    if (difference >= limit) continue;
    const isNear = place >= 0 && start - place <= NEAR_FRAMES;
    if (difference < best) {
      if (!isNear) next = best;
      [best, place] = [difference, start];
    } else if (!isNear) next = Math.min(next, difference);
  }
  if (place < 0 || next <= MIN_CONTRAST * best) return null;
  const shift = framesBetween(wantedStart, newerEnd - most + place);
  return { shift, lead: framesBetween(olderEnd + shift, newerEnd) };
}

/** Goes on in the older ring with the sound of the newer one, unless it is no longer the same. */
export function takeOver(older: SoundRing, newer: SoundRing, shift: number): boolean {
  const start = writtenFrames(older) + shift;
  const frames = framesBetween(start, writtenFrames(newer));
  if (frames < 0 || framesAhead(older) + frames > RING_FRAMES) return false;
  const last = mixed(soundAt(older, writtenFrames(older) - LAST_FRAMES, LAST_FRAMES));
  const limit = MAX_DIFFERENCE * energyOf(last);
  if (differenceAt(mixed(soundAt(newer, start - LAST_FRAMES, LAST_FRAMES)), 0, last, limit) >= limit) return false;
  const sound = soundAt(newer, start - 1, 1 + frames);
  const ends = soundAt(older, writtenFrames(older) - 1, 1);
  for (const [channel, samples] of sound.entries()) {
    // Where their rates were converted, they may lie a part of a frame apart.
    const step = ends[channel][0] - samples[0];
    for (let frame = 1; frame < LAST_FRAMES; frame++) samples[frame] += step * (1 - frame / LAST_FRAMES);
  }
  const [left, right] = sound.map((samples) => samples.subarray(1));
  writeSound(older, left, right, frames);
  noteRenewal(older);
  return true;
}

/** In such a way that no two channels take each other away. */
function mixed([left, right]: readonly Float32Array[]): Float32Array {
  return left.map((sample, frame) => sample + right[frame] / 2);
}

function energyOf(sound: Float32Array): number {
  return sound.reduce((energy, sample) => energy + sample * sample, 0);
}

function differenceAt(sound: Float32Array, start: number, wanted: Float32Array, limit: number): number {
  let difference = 0;
  for (let frame = 0; frame < wanted.length && difference < limit; frame++) {
    difference += (sound[start + frame] - wanted[frame]) ** 2;
  }
  return difference;
}
