import { AT, LFO_SHAPES } from "./parameters.ts";

/** The most that the value may change in a second. A jump in the waveform then takes 4 ms and doesn't click. */
const FASTEST = 500;

/** A low-frequency oscillator, from -1 to 1. */
export class Lfo {
  value = 0;
  /** The position within the cycle, from 0 to 1, with the phase setting added. */
  phase = 0;
  /** How long it has run: in cycles at its free rate, and in beats for a rate that is synced to the tempo. */
  #cycles = 0;
  #beats = 0;
  #frames = 0;
  #seed = 0;
  #goal = 0;
  #rate = 0;
  #hertz = 1;
  readonly #settings: Float64Array;
  readonly #places: ReturnType<typeof placesOf>;
  readonly #sampleRate: number;

  /** The LFO reads `settings` whenever it moves on, so a change takes effect while it runs. */
  constructor(id: "lfo1" | "lfo2", settings: Float64Array, sampleRate: number) {
    this.#settings = settings;
    this.#places = placesOf(id);
    this.#sampleRate = sampleRate;
  }

  /** Starts it for a note: from the beginning if it retriggers, else in step with `running`, the track's own LFO. */
  start(running: Lfo, noteSeed: number) {
    const retriggers = this.#settings[this.#places.retriggers] === 1;
    this.#cycles = retriggers ? 0 : running.#cycles;
    this.#beats = retriggers ? 0 : running.#beats;
    this.#seed = retriggers ? noteSeed : 0;
    this.#frames = 0;
    this.#aim(0);
    this.value = this.#goal;
  }

  /** Sets it to where it would be if it had run since the song's start. */
  locate(seconds: number, beats: number) {
    this.#followRate();
    this.#cycles = seconds * this.#hertz;
    this.#beats = beats;
  }

  advance(frames: number) {
    this.#aim(frames);
    const reach = (frames * FASTEST) / this.#sampleRate;
    this.value += Math.min(Math.max(this.#goal - this.value, -reach), reach);
  }

  #aim(frames: number) {
    const settings = this.#settings;
    const places = this.#places;
    const seconds = frames / this.#sampleRate;
    this.#followRate();
    this.#frames += frames;
    this.#cycles += seconds * this.#hertz;
    this.#beats += (seconds * settings[places.tempo]) / 60;
    this.#goal = 0;
    if (settings[places.on] === 0) return;

    const period = settings[places.period];
    // Notes begin with a whole frame, up to half a frame before their beat. A frame ahead, the LFO has reached it too:
    // else some notes would begin with the end of its last cycle.
    const ahead = 1 / this.#sampleRate;
    // The position is calculated from all the beats so far, so it stays in time when the period changes.
    const cycles =
      period > 0 ? (this.#beats + (ahead * settings[places.tempo]) / 60) / period : this.#cycles + ahead * this.#hertz;
    const position = cycles + settings[places.phase] / 360;
    const cycle = Math.floor(position);
    const phase = position - cycle;
    this.phase = phase;
    switch (LFO_SHAPES[settings[places.shape]]) {
      case "sine":
        this.#goal = Math.sin(2 * Math.PI * phase);
        break;
      case "triangle":
        // Like the sine, the triangle begins at zero and rises.
        this.#goal = 1 - 4 * Math.abs(phase - 0.25 - Math.floor(phase + 0.25));
        break;
      case "saw":
        this.#goal = 2 * phase - 1;
        break;
      case "square":
        this.#goal = phase < 0.5 ? 1 : -1;
        break;
      default:
        this.#goal = randomStep(cycle ^ this.#seed);
    }
    const fadeFrames = (settings[places.fade] / 1000) * this.#sampleRate;
    if (this.#frames < fadeFrames) this.#goal *= this.#frames / fadeFrames;
    this.#goal *= settings[places.on];
  }

  #followRate() {
    const rate = this.#settings[this.#places.rate];
    if (rate === this.#rate) return;
    this.#rate = rate;
    this.#hertz = 2 ** rate;
  }
}

/** A random value that is always the same for the same number, so that a song sounds the same each time. */
function randomStep(number: number): number {
  let bits = Math.imul(number ^ (number >>> 16), 0x45d9f3b);
  bits = Math.imul(bits ^ (bits >>> 16), 0x45d9f3b);
  return (bits ^ (bits >>> 16)) / 2 ** 31;
}

function placesOf(id: "lfo1" | "lfo2") {
  return {
    on: AT[`${id}On`],
    shape: AT[`${id}Shape`],
    retriggers: AT[`${id}Retriggers`],
    period: AT[`${id}Period`],
    rate: AT[`${id}Rate`],
    phase: AT[`${id}Phase`],
    fade: AT[`${id}Fade`],
    tempo: AT.tempo,
  };
}
