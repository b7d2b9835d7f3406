import { readFileSync } from "node:fs";

// The engine's innermost loops are there twice: in TypeScript, and several times as fast in WebAssembly, which only
// reaches memory of its own. Each thread has its own.

/** The loops that are written in the folder "assembly". They get the address of each array. */
export interface CoreLoops {
  listen(left: number, right: number, levels: number, frames: number, numbers: number): void;
  silence(left: number, right: number, frames: number): void;
  hold(
    ringLeft: number,
    ringRight: number,
    mask: number,
    position: number,
    distance: number,
    left: number,
    right: number,
    toLeft: number,
    toRight: number,
    frames: number,
  ): void;
  add(toLeft: number, toRight: number, left: number, right: number, frames: number): void;
  sumOf(left: number, right: number, frames: number): number;
  fade(
    left: number,
    right: number,
    frames: number,
    leftGain: number,
    leftStep: number,
    rightGain: number,
    rightStep: number,
  ): number;
  measure(left: number, right: number, frames: number, result: number): void;
  place(
    left: number,
    right: number,
    levels: number,
    toLeft: number,
    toRight: number,
    frames: number,
    leftToLeft: number,
    leftToRight: number,
    rightToLeft: number,
    rightToRight: number,
  ): void;
  copy(left: number, right: number, toLeft: number, toRight: number, frames: number): void;
  blend(
    left: number,
    right: number,
    otherLeft: number,
    otherRight: number,
    frames: number,
    share: number,
    step: number,
  ): void;
  widen(
    left: number,
    right: number,
    toLeft: number,
    toRight: number,
    frames: number,
    mid: number,
    midStep: number,
    side: number,
    sideStep: number,
  ): void;
  diffuse(
    stages: number,
    count: number,
    sound: number,
    frames: number,
    back: number,
    step: number,
    unheard: number,
  ): void;
  filter(left: number, right: number, frames: number, numbers: number): void;
  interpolate(
    weights: number,
    rowBytes: number,
    phases: number,
    before: number,
    sourceLeft: number,
    sourceRight: number,
    position: number,
    step: number,
    left: number,
    right: number,
    frames: number,
  ): void;
  reverberate(
    ring: number,
    lineFrames: number,
    settings: number,
    outputs: number,
    position: number,
    gone: number,
    left: number,
    right: number,
    frames: number,
  ): void;
  feedSwinging(
    ring: number,
    mask: number,
    position: number,
    swing: number,
    sound: number,
    frames: number,
    base: number,
    baseStep: number,
    feedback: number,
    feedbackStep: number,
    share: number,
    shareStep: number,
  ): void;
  addSwinging(
    ring: number,
    mask: number,
    position: number,
    sines: number,
    cosines: number,
    sound: number,
    frames: number,
    base: number,
    baseStep: number,
    share: number,
    shareStep: number,
    cosine: number,
    sine: number,
  ): void;
  drawWave(
    table: number,
    shift: number,
    fraction: number,
    phase: number,
    step: number,
    middle: number,
    frames: number,
    level: number,
    levelStep: number,
  ): void;
  drawPair(
    table: number,
    shift: number,
    fraction: number,
    upper: number,
    upperStep: number,
    lower: number,
    lowerStep: number,
    middle: number,
    side: number,
    frames: number,
    level: number,
    levelStep: number,
    width: number,
    widthStep: number,
  ): void;
  filterVoice(middle: number, side: number, frames: number, numbers: number): void;
  releaseVoice(
    middle: number,
    side: number,
    left: number,
    right: number,
    frames: number,
    leftGain: number,
    leftStep: number,
    rightGain: number,
    rightStep: number,
  ): void;
  turnDown(left: number, right: number, levels: number, frames: number, isMoving: boolean, numbers: number): void;
  peakBetween(sound: number, frames: number, taps: number): number;
  transform(
    left: number,
    right: number,
    order: number,
    window: number,
    real: number,
    imaginary: number,
    turns: number,
    size: number,
  ): void;
  weigh(left: number, right: number, frames: number, numbers: number): number;
}

/** The part of WebAssembly's interface that is used here. Its full types belong to those of a browser. */
interface Assembly {
  Memory: new (size: { initial: number; maximum: number; shared: true }) => Memory;
  Module: new (code: Uint8Array) => object;
  Instance: new (module: object, imports: { env: { memory: Memory } }) => { exports: unknown };
}

interface Memory {
  readonly buffer: SharedArrayBuffer;
}

declare const inCore: unique symbol;
/**
 * Arrays in the memory that the loops reach, where `byteOffset` is their address. Without the loops they are ordinary
 * arrays.
 */
export type CoreFloats = Float32Array & { readonly [inCore]: true };
type CoreDoubles = Float64Array & { readonly [inCore]: true };

const MEGABYTE = 2 ** 20;
const PAGE_BYTES = 65_536;
/** This much is only reserved: the system hands out memory when it is used. */
const MEMORY_BYTES = 144 * MEGABYTE;
/**
 * The address of the first array for the loops. Other arrays begin at the start of their own memory or not far from it,
 * so `byteOffset` tells them apart.
 */
const START = 16 * MEGABYTE;
/** Vectors of 16 bytes are read fastest from their own multiples. */
const ALIGNMENT = 16;
/** The loops make four frames at a time, and so may write up to three behind the last one that is wanted. */
const SPARE_FRAMES = 3;
/** What borrowed arrays must leave free for the others, which can't do without. */
const RESERVE_BYTES = 8 * MEGABYTE;

const { WebAssembly } = globalThis as unknown as { WebAssembly: Assembly };
const memory = newMemory();
let end = START;
/** The addresses of arrays that were given back, by their length. */
const free = new Map<number, number[]>();

/** Null where WebAssembly isn't to be had, or lacks what the loops need. */
export const core: CoreLoops | null = memory && loadLoops(memory);

/** Whether the loops reach both channels of a sound. */
export function isInCore(left: Float32Array, right: Float32Array): boolean {
  return left.byteOffset >= START && right.byteOffset >= START;
}

/** Makes an array for the loops that is kept for good: it can't be given back. */
export function newCoreFloats(length: number): CoreFloats {
  if (!core) return new Float32Array(length) as CoreFloats;
  return new Float32Array(memory!.buffer, takeBytes(4 * (length + SPARE_FRAMES)), length) as CoreFloats;
}

export function newCoreDoubles(length: number): CoreDoubles {
  if (!core) return new Float64Array(length) as CoreDoubles;
  return new Float64Array(memory!.buffer, takeBytes(8 * length), length) as CoreDoubles;
}

export function newCoreInts(length: number): Int32Array {
  return core ? new Int32Array(memory!.buffer, takeBytes(4 * length), length) : new Int32Array(length);
}

/**
 * Lends a silent array that is to be given back. Null without the loops, or when there is no more room: then the caller
 * has to use an ordinary array.
 */
export function borrowCoreFloats(length: number): CoreFloats | null {
  if (!core) return null;
  const before = free.get(length)?.pop();
  if (before === undefined && end + 4 * length > MEMORY_BYTES - RESERVE_BYTES) return null;
  const borrowed = before === undefined ? newCoreFloats(length) : new Float32Array(memory!.buffer, before, length);
  // New memory is silent already. But the system hands it out only when it is touched, which must not happen while
  // playing.
  return borrowed.fill(0) as CoreFloats;
}

/** Gives back a borrowed array. With an ordinary array, it does nothing. */
export function returnCoreFloats({ length, byteOffset }: Float32Array): void {
  if (byteOffset < START) return;
  const places = free.get(length) ?? [];
  places.push(byteOffset);
  free.set(length, places);
}

function takeBytes(bytes: number): number {
  const start = end;
  end = Math.ceil((end + bytes) / ALIGNMENT) * ALIGNMENT;
  if (end > MEMORY_BYTES) throw new Error("The engine's memory is used up.");
  return start;
}

function newMemory(): Memory | null {
  const pages = MEMORY_BYTES / PAGE_BYTES;
  try {
    return new WebAssembly.Memory({ initial: pages, maximum: pages, shared: true });
  } catch {
    return null;
  }
}

function loadLoops(memory: Memory): CoreLoops | null {
  try {
    const module = new WebAssembly.Module(readFileSync(new URL("../../assembly/core.wasm", import.meta.url)));
    // A plain copy, from which the compiler can call them directly.
    return { ...(new WebAssembly.Instance(module, { env: { memory } }).exports as CoreLoops) };
  } catch {
    return null;
  }
}
