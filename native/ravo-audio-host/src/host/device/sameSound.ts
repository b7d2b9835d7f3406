import {
  claimSound,
  framesAhead,
  framesBetween,
  noteRenewal,
  RING_FRAMES,
  type SoundRing,
  soundAt,
  writeSound,
  writtenFrames,
} from "../live/soundRing.ts";

// Two streams of one microphone give the same sound, one of them a little later. Where a system converts the rate of each
// by itself, no two frames are quite the same: the older stream stays then, since a held chord that is only alike may be
// any other part of it, and all that follows would be out of time.

const COMPARED_FRAMES = 1024;
/** The newer stream may be later by so much, and earlier by as much as the older one has been held up. */
const MAX_LATER_FRAMES = 2048;
const MAX_EARLIER_FRAMES = RING_FRAMES / 4;

/** Compared once more when one stream takes over from the other. */
const LAST_FRAMES = 128;

export interface SamePlace {
  /** From a frame's count in the older ring to that of the same sound in the newer one. */
  readonly shift: number;
  /** By how many frames the newer ring is ahead. */
  readonly lead: number;
}

/** Finds what the older ring got last in the newer one, unless that has it in several places or hasn't got enough yet. */
export function findSameSound(older: SoundRing, newer: SoundRing): SamePlace | null {
  const newerEnd = writtenFrames(newer);
  const olderEnd = writtenFrames(older);
  const wantedStart = olderEnd - MAX_LATER_FRAMES - COMPARED_FRAMES;
  const wanted = soundAt(older, wantedStart, COMPARED_FRAMES);
  const most = COMPARED_FRAMES + MAX_LATER_FRAMES + MAX_EARLIER_FRAMES;
  if (newerEnd < most) return null;
  const sound = soundAt(newer, newerEnd - most, most);
  let place = -1;
  for (let start = 0; start + COMPARED_FRAMES <= most; start++) {
    if (!isSameAt(sound, start, wanted)) continue;
    if (place >= 0) return null;
    place = start;
  }
  if (place < 0) return null;
  const shift = framesBetween(wantedStart, newerEnd - most + place);
  return { shift, lead: framesBetween(olderEnd + shift, newerEnd) };
}

/** Goes on in the older ring with the sound of the newer one, unless that is no longer the same, or was given up. */
export function takeOver(older: SoundRing, newer: SoundRing, shift: number): boolean {
  const olderEnd = writtenFrames(older);
  const start = olderEnd + shift;
  const frames = framesBetween(start, writtenFrames(newer));
  if (frames < 0 || framesAhead(older) + frames > RING_FRAMES) return false;
  const last = soundAt(older, olderEnd - LAST_FRAMES, LAST_FRAMES);
  if (!isSameAt(soundAt(newer, start - LAST_FRAMES, LAST_FRAMES), 0, last) || !claimSound(newer)) return false;
  const [left, right] = soundAt(newer, start, frames);
  writeSound(older, left, right, frames);
  noteRenewal(older);
  return true;
}

function isSameAt(sound: readonly Float32Array[], start: number, wanted: readonly Float32Array[]): boolean {
  for (const [channel, samples] of wanted.entries()) {
    for (let frame = 0; frame < samples.length; frame++) {
      if (sound[channel][start + frame] !== samples[frame]) return false;
    }
  }
  return true;
}
