import type { Listener } from "../meter.ts";
import { SpectrumStream } from "../spectrumStream.ts";

const STEPS_PER_SECOND = 100;
const WINDOW_SECONDS = 0.02;
const BANDS = 24;
const LOWEST_HZ = 40;
const HIGHEST_HZ = 16000;
/** Changes below this level can't be heard as an onset. */
const FLOOR_DB = -70;

/** Measures how much the sound rises with each step: the mean rise of all frequency bands, in dB. */
export class OnsetStrength implements Listener {
  readonly stepsPerSecond: number;
  readonly strengths: number[] = [];
  readonly #spectra: SpectrumStream;
  readonly #edges: number[];
  readonly #scale: number;
  /**
   * The last three levels of each band. Neighbouring windows overlap, so a level is compared with the two before the
   * latest.
   */
  readonly #levels: [Float64Array, Float64Array, Float64Array];

  constructor(sampleRate: number) {
    const size = 2 ** Math.round(Math.log2(WINDOW_SECONDS * sampleRate));
    const hop = Math.round(sampleRate / STEPS_PER_SECOND);
    this.stepsPerSecond = sampleRate / hop;
    this.#edges = bandEdges(sampleRate, size);
    this.#scale = 2 / size ** 2;
    const silence = () => new Float64Array(this.#edges.length - 1).fill(FLOOR_DB);
    this.#levels = [silence(), silence(), silence()];
    this.#spectra = new SpectrumStream(size, hop, (powers) => this.strengths.push(this.#rise(powers)));
  }

  prepare(left: Float32Array, right: Float32Array, from: number, to: number): void {
    this.measure(left, right, from, to);
    this.strengths.length = 0;
  }

  measure(left: Float32Array, right: Float32Array, from: number, to: number): void {
    this.#spectra.write(left, right, from, to);
  }

  #rise(powers: Float64Array): number {
    const [oldest, older, recent] = this.#levels;
    let rise = 0;
    for (let band = 0; band < oldest.length; band++) {
      let sum = 0;
      for (let bin = this.#edges[band]; bin < this.#edges[band + 1]; bin++) sum += powers[bin];
      const level = Math.max(FLOOR_DB, 10 * Math.log10(sum * this.#scale));
      rise += Math.max(0, level - Math.max(oldest[band], older[band]));
      oldest[band] = older[band];
      older[band] = recent[band];
      recent[band] = level;
    }
    return rise / oldest.length;
  }
}

function bandEdges(sampleRate: number, size: number): number[] {
  const highest = Math.min(HIGHEST_HZ, sampleRate / 2);
  const edges = Array.from({ length: BANDS + 1 }, (_, edge) => {
    const hz = LOWEST_HZ * (highest / LOWEST_HZ) ** (edge / BANDS);
    return Math.max(1, Math.round((hz * size) / sampleRate));
  });
  // At low frequencies, several narrow bands fall on the same bin of the spectrum: only one of them stays.
  return [...new Set(edges)];
}
