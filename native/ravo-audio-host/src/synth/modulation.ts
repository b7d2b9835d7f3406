import {
  isRecord,
  SYNTH_MOD_DESTINATION_IDS,
  SYNTH_MOD_DESTINATIONS,
  SYNTH_MOD_ROUTE_CAPACITY,
  SYNTH_MOD_SOURCE_IDS,
  type SynthModDestination,
} from "@corvane/sound-catalog";
import { Glide } from "./glide.ts";

const SOURCE_COUNT = SYNTH_MOD_SOURCE_IDS.length;
const DESTINATION_COUNT = SYNTH_MOD_DESTINATIONS.length;
const SOURCES = new Map<unknown, number>(SYNTH_MOD_SOURCE_IDS.map((id, source) => [id, source]));
const DESTINATIONS = new Map<unknown, number>(SYNTH_MOD_DESTINATION_IDS.map((id, destination) => [id, destination]));

const IS_SET_ONCE = SYNTH_MOD_DESTINATIONS.map(({ timing }) => timing === "noteOn");
const EXTENTS = Float64Array.from(SYNTH_MOD_DESTINATIONS, extentOf);
const BOUNDS = SYNTH_MOD_DESTINATIONS.map(boundsOf);
const LOWEST = Float64Array.from(BOUNDS, ([lowest]) => lowest);
const HIGHEST = Float64Array.from(BOUNDS, ([, highest]) => highest);

/** The number of possible routes. Their depths are listed by destination, and for each destination by source. */
export const ROUTE_COUNT = SYNTH_MOD_ROUTE_CAPACITY;

export function readRoutes(modMatrix: unknown, into: Float64Array) {
  into.fill(0);
  if (!Array.isArray(modMatrix)) return;
  for (const route of modMatrix) {
    if (!isRecord(route)) continue;
    const source = SOURCES.get(route.source);
    const destination = DESTINATIONS.get(route.target);
    if (source === undefined || destination === undefined || !Number.isFinite(route.depth)) continue;
    into[destination * SOURCE_COUNT + source] = Math.min(Math.max(Number(route.depth), -1), 1);
  }
}

/** The modulation of a sounding note: what its sources give, and how far they move each destination. */
export class Modulation {
  /** The current value of each source. */
  readonly sources = new Float64Array(SOURCE_COUNT);
  /** How far each destination is moved, as a part of its whole span. */
  readonly amounts = new Float64Array(DESTINATION_COUNT);
  readonly #depths = new Glide(ROUTE_COUNT);
  /** The routes in use, ordered by destination. */
  readonly #routes = new Uint16Array(ROUTE_COUNT);
  #routeCount = 0;

  /** The sources have to be set before: some destinations are modulated only once, when the note starts. */
  start(depths: Float64Array) {
    this.#depths.jumpTo(depths);
    this.amounts.fill(0);
    this.#routeCount = 0;
    for (let route = 0; route < ROUTE_COUNT; route++) {
      if (depths[route] === 0) continue;
      this.#routes[this.#routeCount++] = route;
      this.amounts[Math.floor(route / SOURCE_COUNT)] += depths[route] * this.sources[route % SOURCE_COUNT];
    }
  }

  glideTo(depths: Float64Array, frames: number) {
    for (let route = 0; route < ROUTE_COUNT; route++) this.#depths.glideTo(route, depths[route], frames);
    this.#collect(depths);
  }

  get isActive(): boolean {
    return this.#routeCount > 0;
  }

  /** Adds the modulation to a list that holds the destinations' own values. */
  apply(values: Float64Array, frames: number) {
    this.#depths.advance(frames);
    const depths = this.#depths.values;
    let index = 0;
    while (index < this.#routeCount) {
      const destination = Math.floor(this.#routes[index] / SOURCE_COUNT);
      const end = (destination + 1) * SOURCE_COUNT;
      let amount = 0;
      for (; index < this.#routeCount && this.#routes[index] < end; index++) {
        const route = this.#routes[index];
        amount += depths[route] * this.sources[route - end + SOURCE_COUNT];
      }
      if (!IS_SET_ONCE[destination]) this.amounts[destination] = amount;
      const moved = values[destination] + this.amounts[destination] * EXTENTS[destination];
      values[destination] = Math.min(Math.max(moved, LOWEST[destination]), HIGHEST[destination]);
    }
  }

  /**
   * Finds the routes in use. Among them are those whose depth is gliding to 0, and those to destinations that were set
   * when the note started.
   */
  #collect(depths: Float64Array) {
    this.#routeCount = 0;
    for (let route = 0; route < ROUTE_COUNT; route++) {
      const destination = Math.floor(route / SOURCE_COUNT);
      const isKept = IS_SET_ONCE[destination] && this.amounts[destination] !== 0;
      if (depths[route] !== 0 || this.#depths.values[route] !== 0 || isKept) this.#routes[this.#routeCount++] = route;
    }
  }
}

/**
 * How far a full modulation moves the destination, in the unit that it is played in: octaves, cents, milliseconds, or
 * the value itself.
 */
function extentOf({ curve, min, max, span }: SynthModDestination): number {
  switch (curve) {
    case "time":
      return max - min;
    case "sampleLength":
      // It is moved by a part of the recording's length, which only the oscillator knows.
      return 0;
    default:
      return span;
  }
}

function boundsOf({ curve, min, max }: SynthModDestination): readonly [number, number] {
  switch (curve) {
    case "octaves":
      return [Math.log2(min), Math.log2(max)];
    case "gain":
      return [0, Number.POSITIVE_INFINITY];
    case "phase":
      return [Number.NEGATIVE_INFINITY, Number.POSITIVE_INFINITY];
    default:
      return [min, max];
  }
}
