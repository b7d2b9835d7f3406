import { AUDIO_EVIDENCE_FREQUENCY_BANDS } from "@corvane/agent-contracts";
import { powerToDb } from "../decibels.ts";
import type { Listener } from "../meter.ts";
import { SpectrumStream } from "../spectrumStream.ts";

/** Long enough to tell low notes apart. */
const WINDOW_SECONDS = 0.3;

/** Measures the level of each frequency band, and passes each spectrum on to whoever needs more of it. */
export class FrequencyBands implements Listener {
  readonly #spectra: SpectrumStream;
  readonly #edges: { from: number; to: number }[];
  readonly #energies = AUDIO_EVIDENCE_FREQUENCY_BANDS.map(() => 0);
  #frames = 0;

  constructor(sampleRate: number, onSpectrum?: (powers: Float64Array, binHz: number) => void) {
    const size = 2 ** Math.round(Math.log2(WINDOW_SECONDS * sampleRate));
    const binHz = sampleRate / size;
    const bin = (hz: number) => Math.min(Math.round(hz / binHz), size / 2);
    this.#edges = AUDIO_EVIDENCE_FREQUENCY_BANDS.map(({ lowHz, highHz }) => ({ from: bin(lowHz), to: bin(highHz) }));
    this.#spectra = new SpectrumStream(size, size / 2, (powers) => {
      this.#add(powers, size);
      onSpectrum?.(powers, binHz);
    });
  }

  measure(left: Float32Array, right: Float32Array, from: number, to: number): void {
    this.#spectra.write(left, right, from, to);
    this.#frames += to - from;
  }

  /** The level of each band; a band that holds the whole sound has the level of the sound. */
  read(): (number | null)[] {
    this.#spectra.finish();
    return this.#energies.map((energy) => powerToDb(energy / this.#frames));
  }

  #add(powers: Float64Array, size: number) {
    this.#edges.forEach(({ from, to }, band) => {
      let sum = 0;
      for (let bin = from; bin < to; bin++) sum += powers[bin];
      this.#energies[band] += sum / size;
    });
  }
}
