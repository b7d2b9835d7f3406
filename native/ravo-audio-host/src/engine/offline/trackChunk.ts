import { BLOCK_FRAMES } from "../parts.ts";
import type { StereoBlock } from "../stereoBlock.ts";
import type { Track, TrackFeed } from "../track/track.ts";

/** So many blocks go from thread to thread at a time: two thirds of a second, as each handing over takes a moment. */
export const CHUNK_BLOCKS = 256;

/** The sound of one track for several blocks, in memory that two threads share. */
export interface TrackChunk {
  readonly trackId: number;
  readonly sound: StereoBlock;
  /** What it gives to the shared buses; none for a track that gives nothing. */
  readonly returns: readonly StereoBlock[];
}

export function newTrackChunk({ id, returns }: Track): TrackChunk {
  return { trackId: id, sound: newSharedSound(), returns: (returns ?? []).map(newSharedSound) };
}

/** Adds the track's latest block, so many frames from the chunk's beginning. */
export function putBlock(chunk: TrackChunk, track: Track, from: number, frames: number): void {
  put(chunk.sound, track.sound, from, frames);
  for (const [bus, sound] of chunk.returns.entries()) put(sound, track.returns![bus], from, frames);
}

/** Plays a track's chunks, one after the other. */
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
