import type { SamplerEnvelope, SamplerModulation } from "@corvane/agent/audioEngine";
import { clampNumber } from "@corvane/sound-catalog";

const MAX_CENTS = 14_400;
/** An attack follows the decibels of a growing level: this many lie between silence and the envelope's peak. */
const RISE_DECIBELS = 96;

/** The modulation of one note's sample: how far its envelope and LFOs move its pitch and its filter, in cents. */
export class SampleModulation {
  pitchCents = 0;
  filterCents = 0;
  #modulation: SamplerModulation | undefined;
  #ms = 0;
  #endMs = Number.POSITIVE_INFINITY;
  #endLevel = 0;

  start(modulation: SamplerModulation | undefined): void {
    this.#modulation = modulation;
    this.#ms = 0;
    this.#endMs = Number.POSITIVE_INFINITY;
    this.advance(0);
  }

  release(): void {
    const envelope = this.#modulation?.envelope;
    if (!envelope || this.#endMs <= this.#ms) return;
    this.#endLevel = levelAt(this.#ms, envelope);
    this.#endMs = this.#ms;
  }

  /** Settings that aren't valid numbers modulate nothing. */
  advance(ms: number): void {
    this.#ms += ms;
    let pitch = 0;
    let filter = 0;
    const envelope = this.#modulation?.envelope;
    if (envelope) {
      const level =
        this.#ms < this.#endMs
          ? levelAt(this.#ms, envelope)
          : Math.max(0, this.#endLevel - fallen(this.#ms - this.#endMs, envelope.releaseMs));
      pitch += level * envelope.pitchCents;
      filter += level * envelope.filterCents;
    }
    const lfos = this.#modulation?.lfos;
    for (let index = 0; lfos && index < lfos.length; index++) {
      const { delayMs, rateHz, pitchCents, filterCents } = lfos[index]!;
      const swing = swingAt((Math.max(0, this.#ms - delayMs) / 1000) * rateHz);
      pitch += swing * pitchCents;
      filter += swing * filterCents;
    }
    this.pitchCents = clampNumber(pitch, -MAX_CENTS, MAX_CENTS, 0);
    this.filterCents = clampNumber(filter, -MAX_CENTS, MAX_CENTS, 0);
  }
}

/** The envelope's level while the key is held: it rises to 1 and falls to the sustain level. */
function levelAt(ms: number, { delayMs, attackMs, holdMs, decayMs, sustain }: SamplerEnvelope): number {
  const topMs = delayMs + attackMs;
  if (ms >= topMs) return Math.max(sustain, 1 - fallen(ms - topMs - holdMs, decayMs));
  if (ms <= delayMs) return 0;
  return Math.max(0, 1 + (40 / RISE_DECIBELS) * Math.log10((ms - delayMs) / attackMs));
}

/** How far a decay or release has fallen after `ms`. `wholeMs` is the time for the whole way from 1 to 0. */
const fallen = (ms: number, wholeMs: number): number => (ms > 0 ? ms / wholeMs : 0);

/** The LFO's triangle wave: from 0 up to 1, down to -1 and back in one turn. */
const swingAt = (turns: number): number => Math.abs(((4 * turns + 3) % 4) - 2) - 1;
