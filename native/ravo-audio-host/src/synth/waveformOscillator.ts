import { core } from "../dsp/core.ts";
import * as stretch from "./stretch.ts";
import { MAX_PAIRS, MAX_VOICES, Unison } from "./unison.ts";
import { CORE_WAVETABLES, SINE, WAVETABLES, type Wavetable, wavetable } from "./wavetables.ts";

const middle = stretch.middle;
const side = stretch.side;
const samples = WAVETABLES;

const CYCLE = 2 ** 32;
/**
 * Where the unison voices start in their cycle. Chosen so that any number of them is as loud together as a single one, also
 * while they are hardly detuned or not at all: evenly spread, they would cancel each other out.
 */
const START_PHASES = [0, 0.04, 0.36, 0.08, 0.43, 0.56, 0.16, 0.62, 0.42].map((phase) => phase * CYCLE);
/** A gliding pitch moves in steps of this many frames, too small to be heard as steps. */
const STAIR_FRAMES = 16;

/** Masks for places in the tables. As they limit the range, the compiler leaves out checks in the loops. */
const PLACES = 0xff_ffff;
const EVEN_PLACES = 0xff_fffe;

/** A waveform with its current level and its level at the end of the stretch. */
interface Layer {
  table: Wavetable;
  level: number;
  goal: number;
}

/** Up to eight voices in unison that read the same waveforms. */
export class WaveformOscillator {
  // The settings for the end of the next stretch. They are reached in straight lines, so no step is heard.
  cyclesPerFrame = 0;
  shape = 0;
  level = 0;
  readonly unison = new Unison();

  /** A shape between two waveforms takes two layers, and as many may be fading out. */
  readonly #layers: readonly Layer[] = Array.from({ length: 4 }, () => ({
    table: wavetable(SINE, 1),
    level: 0,
    goal: 0,
  }));

  readonly #levelsBefore = new Float64Array(1 + MAX_PAIRS);
  readonly #widthsBefore = new Float64Array(1 + MAX_PAIRS);
  readonly #phases = new Int32Array(MAX_VOICES);
  readonly #steps = new Int32Array(MAX_VOICES);
  #cyclesBefore = 0;
  #shapeBefore = 0;
  #levelBefore = 0;

  /** Starts with the current pitch, shape and level, without a glide. */
  start() {
    this.#phases.set(START_PHASES);
    this.unison.arrange();
    this.#chooseLayers();
    this.#arrive();
  }

  /** Adds its sound to the stretch that is being rendered. */
  add(frames: number) {
    if (this.level === 0 && this.#levelBefore === 0) return;
    const isRearranged = this.unison.arrange();
    const climb = (this.cyclesPerFrame - this.#cyclesBefore) / frames;
    const isSteady = climb === 0 && this.shape === this.#shapeBefore && this.level === this.#levelBefore;
    if (isSteady && !isRearranged) return this.#draw(0, frames, frames);

    this.#chooseLayers();
    const stair = climb === 0 ? frames : STAIR_FRAMES;
    for (let from = 0; from < frames; from += stair) {
      const to = Math.min(from + stair, frames);
      this.#setSteps(this.#cyclesBefore + (climb * (from + to)) / 2);
      this.#draw(from, to, frames);
    }
    this.#arrive();
  }

  /** Picks the waveforms on both sides of the shape, with as many partials as fit below half the sample rate. */
  #chooseLayers() {
    for (const layer of this.#layers) layer.goal = 0;
    const highest = this.cyclesPerFrame * this.unison.ratios[1];
    // A pitch above half the sample rate can't be played: the voices stay silent.
    if (highest >= 0.5) return;
    const room = Math.floor(0.5 / highest);
    const waveform = Math.floor(this.shape);
    const blend = this.shape - waveform;
    this.#layerOf(wavetable(waveform, room)).goal = this.level * (1 - blend);
    if (blend > 0) this.#layerOf(wavetable(waveform + 1, room)).goal = this.level * blend;
  }

  #layerOf(table: Wavetable): Layer {
    const layers = this.#layers;
    for (let index = 0; index < layers.length; index++) if (layers[index].table === table) return layers[index];
    let free = 0;
    while (layers[free].level !== 0 || layers[free].goal !== 0) free++;
    layers[free].table = table;
    return layers[free];
  }

  #setSteps(cyclesPerFrame: number) {
    for (let voice = 0; voice < MAX_VOICES; voice++) {
      this.#steps[voice] = Math.min(cyclesPerFrame * this.unison.ratios[voice], 0.49) * CYCLE;
    }
  }

  #arrive() {
    this.#setSteps(this.cyclesPerFrame);
    this.#cyclesBefore = this.cyclesPerFrame;
    this.#shapeBefore = this.shape;
    this.#levelBefore = this.level;
    for (const layer of this.#layers) layer.level = layer.goal;
    for (let pair = 0; pair <= MAX_PAIRS; pair++) {
      this.#levelsBefore[pair] = this.unison.levels[pair];
      this.#widthsBefore[pair] = this.unison.widths[pair];
    }
  }

  #draw(from: number, to: number, frames: number) {
    for (let pair = 0; pair <= MAX_PAIRS; pair++) {
      if (this.#levelsBefore[pair] === 0 && this.unison.levels[pair] === 0) continue;
      for (const layer of this.#layers) {
        if (layer.level !== 0 || layer.goal !== 0) this.#drawPair(layer, pair, from, to, frames);
      }
      for (let voice = Math.max(0, 2 * pair - 1); voice <= 2 * pair; voice++) {
        this.#phases[voice] += Math.imul(this.#steps[voice], to - from);
      }
    }
  }

  /**
   * Adds a pair of voices, or the middle one, whose number is 0.
   *
   * The loops take half the time in a function of their own. This one is too large for the compiler to put it into
   * another, and gets no fractions as arguments, which would be boxed with every call.
   */
  #drawPair({ table, level: layerBefore, goal }: Layer, pair: number, from: number, to: number, frames: number) {
    const start = table.start & PLACES;
    const shift = table.shift | 0;
    const fraction = table.fraction | 0;
    const end = to | 0;
    let level = layerBefore * this.#levelsBefore[pair];
    const levelChange = (goal * this.unison.levels[pair] - level) / frames;
    level += from * levelChange;
    let lower = this.#phases[2 * pair];
    const lowerStep = this.#steps[2 * pair];
    const coreTable = CORE_WAVETABLES.byteOffset + 4 * start;
    const middleAt = middle.byteOffset + 8 * from;
    if (pair === 0) {
      if (core) {
        core.drawWave(coreTable, shift, fraction, lower, lowerStep, middleAt, end - from, level, levelChange);
        return;
      }
      for (let frame = from | 0; frame < end; frame++) {
        const place = start + ((lower >>> shift) & EVEN_PLACES);
        level += levelChange;
        middle[frame] += level * (samples[place] + (lower & fraction) * samples[place + 1]);
        lower = (lower + lowerStep) | 0;
      }
      return;
    }
    let width = layerBefore * this.#widthsBefore[pair];
    const widthChange = (goal * this.unison.widths[pair] - width) / frames;
    width += from * widthChange;
    let upper = this.#phases[2 * pair - 1];
    const upperStep = this.#steps[2 * pair - 1];
    if (core) {
      core.drawPair(
        coreTable,
        shift,
        fraction,
        upper,
        upperStep,
        lower,
        lowerStep,
        middleAt,
        side.byteOffset + 8 * from,
        end - from,
        level,
        levelChange,
        width,
        widthChange,
      );
      return;
    }
    for (let frame = from | 0; frame < end; frame++) {
      let place = start + ((upper >>> shift) & EVEN_PLACES);
      const high = samples[place] + (upper & fraction) * samples[place + 1];
      place = start + ((lower >>> shift) & EVEN_PLACES);
      const low = samples[place] + (lower & fraction) * samples[place + 1];
      level += levelChange;
      width += widthChange;
      middle[frame] += level * (high + low);
      side[frame] += width * (low - high);
      upper = (upper + upperStep) | 0;
      lower = (lower + lowerStep) | 0;
    }
  }
}
