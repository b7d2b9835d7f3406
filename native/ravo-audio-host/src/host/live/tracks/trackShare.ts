import { EFFECT_BUS_IDS } from "@corvane/agent/audioEngine";
import { MAX_BLOCKS_AHEAD } from "../../../engine/blocksAhead.ts";
import { BLOCK_FRAMES } from "../../../engine/parts.ts";
import type { StereoBlock } from "../../../engine/stereoBlock.ts";

// The tracks that one thread plays for another, in memory that both reach. They work side by side, a block at a time.

/** A track's sound for the blocks of one order, one behind the other, and what it gives to the shared buses. */
export interface SharedTrack {
  readonly id: number;
  readonly sound: StereoBlock;
  readonly returns: readonly StereoBlock[];
}

export interface TrackShare {
  readonly tracks: readonly SharedTrack[];
  /** 1 for each of them that can still be heard, block after block of the order. */
  readonly sounding: Int32Array;
}

/** The places of `newCounters`: blocks that were ordered and are done, and what rises with everything that is said. */
export const ORDERED = 0;
export const DONE = 1;
export const ORDERS = 2;
export const ANSWERS = 3;

export function newCounters(): Int32Array {
  return new Int32Array(new SharedArrayBuffer(4 * Int32Array.BYTES_PER_ELEMENT));
}

export function newTrackShare(ids: readonly number[]): TrackShare {
  return {
    tracks: ids.map((id) => ({ id, sound: newSound(), returns: Object.values(EFFECT_BUS_IDS).map(newSound) })),
    sounding: new Int32Array(new SharedArrayBuffer(MAX_BLOCKS_AHEAD * ids.length * Int32Array.BYTES_PER_ELEMENT)),
  };
}

export function tell(counters: Int32Array, place: number): void {
  Atomics.add(counters, place, 1);
  Atomics.notify(counters, place);
}

function newSound(): StereoBlock {
  const channel = () => {
    return new Float32Array(new SharedArrayBuffer(MAX_BLOCKS_AHEAD * BLOCK_FRAMES * Float32Array.BYTES_PER_ELEMENT));
  };
  return { left: channel(), right: channel() };
}
