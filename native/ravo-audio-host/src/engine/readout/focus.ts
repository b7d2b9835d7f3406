import type { SlotEffect } from "../../effects/slotEffect.ts";
import { SpectrumTap } from "../../effects/spectrum/spectrumTap.ts";
import type { Track } from "../track/track.ts";

/** Provides the effects' spectra for one track at a time, since they take time and memory. */
export class Focus {
  readonly #sampleRate: number;
  readonly #taps: SpectrumTap[] = [];
  #watched: readonly SlotEffect[] = [];

  constructor(sampleRate: number) {
    this.#sampleRate = sampleRate;
  }

  /** To be called before each reading, since effects come and go. */
  set(track: Track | undefined): void {
    const effects = track?.effects.effects.map(({ effect }) => effect) ?? [];
    for (const effect of this.#watched) if (!effects.includes(effect)) this.#release(effect);
    for (const effect of effects) effect.tap ??= this.#taps.pop() ?? new SpectrumTap(this.#sampleRate);
    this.#watched = effects;
  }

  #release(effect: SlotEffect) {
    if (!effect.tap) return;
    effect.tap.clear();
    this.#taps.push(effect.tap);
    effect.tap = null;
  }
}
