// Sound on its way from the engine to the sound card: memory that two threads share, one writing and one reading.

export interface SoundRing {
  readonly channels: readonly [left: Float32Array, right: Float32Array];
  /** Indexed by the constants below. */
  readonly counters: Int32Array;
}

/** Over a third of a second at any rate. */
export const RING_FRAMES = 1 << 16;

/** Frames are counted from the ring's making on. After 12 hours the counts begin anew; only differences matter. */
const WRITTEN = 0;
const READ = 1;
const UNDERRUNS = 2;
/** Incremented to wake up the writer, whatever the news is. */
const NEWS = 3;
/** 1 while the writer keeps the ring filled: only then does too little sound count as an underrun. */
const FED = 4;
/** Frames that were dropped because the ring was full. */
const MISSING = 5;
/** Frames of silence that the reader got because the ring was empty. */
const LACKING = 6;
/** How often the card ran out of sound that was in the ring: what it asked for came too late. */
const CARD_GAPS = 7;
/** How often a new stream of the same sound has taken over from the one before. */
const RENEWALS = 8;
/** 1 once it is decided what becomes of the sound. */
const CLAIMED = 9;
const COUNTERS = 10;

export function newSoundRing(): SoundRing {
  const channel = () => new Float32Array(new SharedArrayBuffer(RING_FRAMES * Float32Array.BYTES_PER_ELEMENT));
  return {
    channels: [channel(), channel()],
    counters: new Int32Array(new SharedArrayBuffer(COUNTERS * Int32Array.BYTES_PER_ELEMENT)),
  };
}

export function writtenFrames({ counters }: SoundRing): number {
  return Atomics.load(counters, WRITTEN);
}

export function readFrames({ counters }: SoundRing): number {
  return Atomics.load(counters, READ);
}

/** From one count of frames to a later one. */
export function framesBetween(from: number, to: number): number {
  return (to - from) | 0;
}

export function framesAhead(ring: SoundRing): number {
  return framesBetween(readFrames(ring), writtenFrames(ring));
}

/** The writer takes care never to be further ahead than the ring is long. */
export function writeSound(ring: SoundRing, left: Float32Array, right: Float32Array, frames: number): void {
  const { channels, counters } = ring;
  const start = writtenFrames(ring);
  for (let frame = 0; frame < frames; frame++) {
    const place = (start + frame) & (RING_FRAMES - 1);
    channels[0][place] = left[frame];
    channels[1][place] = right[frame];
  }
  Atomics.store(counters, WRITTEN, (start + frames) | 0);
}

/** What was written from this frame on: it stays there until so much has followed that the ring is full of that. */
export function soundAt({ channels }: SoundRing, start: number, frames: number): Float32Array[] {
  return channels.map((channel) =>
    Float32Array.from({ length: frames }, (_, at) => channel[(start + at) & (RING_FRAMES - 1)]),
  );
}

/** Takes all frames out of the ring. */
export function takeAll(ring: SoundRing): Float32Array[] {
  const frames = framesAhead(ring);
  const taken = ring.channels.map(() => new Float32Array(frames));
  readSound(ring, taken[0], taken[1]);
  return taken;
}

export function noteMissing({ counters }: SoundRing, frames: number): void {
  Atomics.add(counters, MISSING, frames);
}

export function missingFrames({ counters }: SoundRing): number {
  return Atomics.load(counters, MISSING);
}

/** Fills both channels. Where there is too little, silence follows and an underrun is counted. */
export function readSound(ring: SoundRing, left: Float32Array, right: Float32Array): void {
  const { channels } = ring;
  const start = readFrames(ring);
  const frames = Math.min(left.length, framesAhead(ring));
  for (let frame = 0; frame < frames; frame++) {
    const place = (start + frame) & (RING_FRAMES - 1);
    left[frame] = channels[0][place];
    right[frame] = channels[1][place];
  }
  left.fill(0, frames);
  right.fill(0, frames);
  if (frames < left.length) {
    noteUnderrun(ring);
    noteLacking(ring, left.length - frames);
  }
  skipSound(ring, frames);
  tellNews(ring);
}

export function skipSound(ring: SoundRing, frames: number): void {
  Atomics.store(ring.counters, READ, (readFrames(ring) + frames) | 0);
}

export function noteLacking({ counters }: SoundRing, frames: number): void {
  Atomics.add(counters, LACKING, frames);
}

export function lackingFrames({ counters }: SoundRing): number {
  return Atomics.load(counters, LACKING);
}

export function noteRenewal({ counters }: SoundRing): void {
  Atomics.add(counters, RENEWALS, 1);
}

export function renewals({ counters }: SoundRing): number {
  return Atomics.load(counters, RENEWALS);
}

/** True for the first who asks, whichever thread that is. */
export function claimSound({ counters }: SoundRing): boolean {
  return Atomics.exchange(counters, CLAIMED, 1) === 0;
}

export function noteUnderrun({ counters }: SoundRing): void {
  if (Atomics.load(counters, FED) === 1) Atomics.add(counters, UNDERRUNS, 1);
}

export function setFed({ counters }: SoundRing, isFed: boolean): void {
  Atomics.store(counters, FED, isFed ? 1 : 0);
}

export function isFed({ counters }: SoundRing): boolean {
  return Atomics.load(counters, FED) === 1;
}

export function underruns({ counters }: SoundRing): number {
  return Atomics.load(counters, UNDERRUNS);
}

export function noteCardGap({ counters }: SoundRing): void {
  Atomics.add(counters, CARD_GAPS, 1);
}

/** All gaps that somebody has heard, whatever they came from. */
export function dropouts(ring: SoundRing): number {
  return underruns(ring) + Atomics.load(ring.counters, CARD_GAPS);
}

export function resetDropouts({ counters }: SoundRing): void {
  Atomics.store(counters, UNDERRUNS, 0);
  Atomics.store(counters, CARD_GAPS, 0);
}

export function tellNews({ counters }: SoundRing): void {
  Atomics.add(counters, NEWS, 1);
  Atomics.notify(counters, NEWS);
}

export function newsCount({ counters }: SoundRing): number {
  return Atomics.load(counters, NEWS);
}

/** Blocks the thread until the news counter has passed `seen`, or for `maxMs`. */
export function waitForNews({ counters }: SoundRing, seen: number, maxMs: number): void {
  Atomics.wait(counters, NEWS, seen, maxMs);
}
