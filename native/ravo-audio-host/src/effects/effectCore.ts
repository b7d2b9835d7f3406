import type { DynamicsMeter } from "./dynamics/dynamicsMeter.ts";

/**
 * What an effect does to the sound. Its dry sound, its on/off switch and its place in the chain are dealt with around
 * it.
 */
export interface EffectCore<Descriptor> {
  /** Glides to new settings within so many frames. With 0 frames they hold at once. */
  configure(descriptor: Descriptor, frames: number): void;
  /** False when these settings can't be reached by gliding: a second core then takes over from this one. */
  canGlideTo?(descriptor: Descriptor): boolean;
  /** Turns the dry sound into the wet one, in place and at most a block at a time. */
  process(left: Float32Array, right: Float32Array, from: number, to: number): void;
  /** Lets so many frames of silence pass without processing them. */
  passTime?(frames: number): void;
  clear(): void;
  /** Gives back its memory, which other effects are waiting for. It must not be used any more. */
  release?(): void;
  readonly latencyFrames: number;
  /** After so many frames of silence at the input, nothing audible is left inside. */
  readonly tailFrames: number;
  readonly meter?: DynamicsMeter;
}
