import { BLOCK_FRAMES } from "../parts.ts";
import type { StereoBlock } from "../stereoBlock.ts";
import type { Track, TrackFeed } from "../track/track.ts";

/** How many blocks a thread hands over at a time. They last two thirds of a second, as each handover takes a moment. */
export const CHUNK_BLOCKS = 256;

/** The sound of one track for several blocks, in memory that two threads share. */
export interface TrackChunk {
  readonly trackId: number;
  readonly sound: StereoBlock;
  /** What the track sends to the shared buses; empty for a track that sends nothing. */
  readonly returns: readonly StereoBlock[];
}

export function newTrackChunk({ id, returns }: Track): TrackChunk {
  return { trackId: id, sound: newSharedSound(), returns: (returns ?? []).map(newSharedSound) };
}

/** Copies the track's latest block into the chunk, at `from` frames from its beginning. */
export function putBlock(chunk: TrackChunk, track: Track, from: number, frames: number): void {
  put(chunk.sound, track.sound, from, frames);
  for (const [bus, sound] of chunk.returns.entries()) put(sound, track.returns![bus], from, frames);
}

/** Gives a track the sound that another thread has rendered, chunk by chunk. */
export class ChunkFeed implements TrackFeed {
  isSounding = true;
  #chunk: TrackChunk | null = null;
  #position = 0;

  next(chunk: TrackChunk, isSounding: boolean): void {
    this.#chunk = chunk;
    this.#position = 0;
    this.isSounding = isSounding;
  }

  read(track: Track, frames: number): void {
    if (!this.#chunk) return;
    const { sound, returns } = this.#chunk;
    take(track.sound, sound, this.#position, frames);
    for (const [bus, block] of returns.entries()) take(track.returns![bus], block, this.#position, frames);
    this.#position += frames;
  }
}

function newSharedSound(): StereoBlock {
  const channel = () => {
    return new Float32Array(new SharedArrayBuffer(CHUNK_BLOCKS * BLOCK_FRAMES * Float32Array.BYTES_PER_ELEMENT));
  };
  return { left: channel(), right: channel() };
}

function put(long: StereoBlock, { left, right }: StereoBlock, from: number, frames: number) {
  for (let frame = 0; frame < frames; frame++) {
    long.left[from + frame] = left[frame];
    long.right[from + frame] = right[frame];
  }
}

function take({ left, right }: StereoBlock, long: StereoBlock, from: number, frames: number) {
  for (let frame = 0; frame < frames; frame++) {
    left[frame] = long.left[from + frame];
    right[frame] = long.right[from + frame];
  }
}
