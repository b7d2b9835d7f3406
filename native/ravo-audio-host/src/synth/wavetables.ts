import { core, newCoreFloats } from "../dsp/core.ts";
import { FourierTransform } from "../dsp/fourierTransform.ts";

// One cycle of each plain waveform, once for every number of partials that a pitch leaves room for: a note then holds
// none above half the sample rate, and nothing folds back.

export interface Wavetable {
  /** Where it begins in `WAVETABLES`. */
  readonly start: number;
  /** What a phase of 32 bits is moved by to give the sample's place, and its bits that remain as the fraction. */
  readonly shift: number;
  readonly fraction: number;
}

/** The first and the last waveform. A shape is a number between them. */
export const SINE = 0;
export const SQUARE = 3;

const MAX_PARTIALS = 1024;
/** At four tables an octave the highest partial always lies above 18 kHz. */
const TABLES_PER_OCTAVE = 4;
/** With this many samples to a cycle of the highest partial, linear interpolation is exact to -80 dB. */
const SAMPLES_PER_PARTIAL = 16;
const CYCLE_LENGTHS = [2048, 4096, 8192, MAX_PARTIALS * SAMPLES_PER_PARTIAL];

/** The amplitude of each partial, all of them sines: blending two waveforms then cancels nothing. */
const WAVEFORMS: readonly ((partial: number) => number)[] = [
  (partial) => (partial === 1 ? 1 : 0),
  (partial) => (partial % 2 ? (8 / Math.PI ** 2) * (partial % 4 === 1 ? 1 : -1) * partial ** -2 : 0),
  (partial) => 2 / Math.PI / partial,
  (partial) => (partial % 2 ? 4 / Math.PI / partial : 0),
];

const PARTIAL_COUNTS = [
  ...new Set(
    Array.from({ length: Math.log2(MAX_PARTIALS) * TABLES_PER_OCTAVE + 1 }, (_, step) =>
      Math.round(2 ** (step / TABLES_PER_OCTAVE)),
    ),
  ),
];
const TABLE_BY_ROOM = Uint8Array.from({ length: MAX_PARTIALS + 1 }, (_, room) =>
  Math.max(
    0,
    PARTIAL_COUNTS.findLastIndex((count) => count <= room),
  ),
);
const TRANSFORMS = CYCLE_LENGTHS.map((size) => new FourierTransform(size));
const CYCLES = WAVEFORMS.map(drawCycles);
const ALL_CYCLES = [...new Set(CYCLES.flat())];

/** All tables, each sample followed by its distance to the next one as a factor for the phase's fraction. */
export const WAVETABLES = new Float64Array(2 * ALL_CYCLES.reduce((length, cycle) => length + cycle.length, 0));

/** A copy for the loops of the WebAssembly core, for which 32 bits are exact enough. */
export const CORE_WAVETABLES = newCoreFloats(core ? WAVETABLES.length : 0);

let end = 0;
const TABLE_OF_CYCLE = new Map(ALL_CYCLES.map((cycle) => [cycle, store(cycle)]));
if (core) CORE_WAVETABLES.set(WAVETABLES);
const TABLES = CYCLES.map((cycles) => cycles.map((cycle) => TABLE_OF_CYCLE.get(cycle)!));

/**
 * Finds the table of a waveform for a pitch. `room` is how many partials fit below half the sample rate, at least one.
 */
export function wavetable(waveform: number, room: number): Wavetable {
  return TABLES[waveform][TABLE_BY_ROOM[Math.min(room, MAX_PARTIALS)]];
}

/** Draws a cycle for each number of partials. Where a number adds none, it gets the same cycle as the one before. */
function drawCycles(amplitude: (partial: number) => number): Float64Array[] {
  const drawn = new Map<number, Float64Array>();
  return PARTIAL_COUNTS.map((count) => {
    let highest = count;
    while (amplitude(highest) === 0) highest--;
    const cycle = drawn.get(highest) ?? drawCycle(amplitude, highest);
    drawn.set(highest, cycle);
    return cycle;
  });
}

function drawCycle(amplitude: (partial: number) => number, highest: number): Float64Array {
  const transform = TRANSFORMS.find(({ size }) => size >= highest * SAMPLES_PER_PARTIAL)!;
  const cycle = new Float64Array(transform.size);
  const partials = new Float64Array(transform.size);
  for (let partial = 1; partial <= highest; partial++) partials[partial] = amplitude(partial);
  // Of imaginary partials the real part is made of sines.
  transform.transform(cycle, partials);
  return cycle;
}

function store(cycle: Float64Array): Wavetable {
  const { length } = cycle;
  const bits = Math.log2(length);
  const start = end;
  for (let index = 0; index < length; index++) {
    WAVETABLES[start + 2 * index] = cycle[index];
    WAVETABLES[start + 2 * index + 1] = (cycle[(index + 1) & (length - 1)] - cycle[index]) / 2 ** (32 - bits);
  }
  end += 2 * length;
  return { start, shift: 31 - bits, fraction: 2 ** (32 - bits) - 1 };
}
