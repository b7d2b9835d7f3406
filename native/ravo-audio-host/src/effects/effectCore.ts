import type { DynamicsMeter } from "./dynamics/dynamicsMeter.ts";

/** What an effect does to the sound, without its dry sound, its switch and its place in the chain. */
export interface EffectCore<Descriptor> {
  /** Takes over new settings within so many frames; at once when there are none. */
  configure(descriptor: Descriptor, frames: number): void;
  /** False when the way to these settings can't be glided: then a second core takes over from this one. */
  canGlideTo?(descriptor: Descriptor): boolean;
  /** Turns the dry sound into the wet one, in place and at most a block at a time. */
  process(left: Float32Array, right: Float32Array, from: number, to: number): void;
  /** Goes on by so many frames of silence, in which nothing is processed. */
  passTime?(frames: number): void;
  clear(): void;
  /** Gives back memory that others are waiting for. It is not used any more. */
  release?(): void;
  readonly latencyFrames: number;
  /** After so many frames of silence nothing that could be heard is left inside. */
  readonly tailFrames: number;
  readonly meter?: DynamicsMeter;
}
