/*
 * Translates between an instrument's stored macros and the sampler's knobs, in both directions.
 * samplerKnobDescriptors turns a source into positions from 0 to 1, samplerKnobText words a
 * position, and samplerKnobEdit turns a moved knob into an update of the source. Only the level
 * needs a conversion, since it is stored in decibels.
 */
import { clamp01, formatEnvelopeTime, knobToLevelDb, levelDbToKnob } from "@corvane/page/ui";
import { macroToSeconds } from "@corvane/playback/sampler";
import type { InstrumentMacros, TrackInstrumentSourceUpdate } from "@corvane/sound-catalog";

type SamplerKnobKey = "attack" | "release" | "tone" | "dynamics" | "level";

export interface SamplerKnob {
  readonly key: SamplerKnobKey;
  readonly label: string;
  /** From 0 to 1. */
  readonly value: number;
  readonly text: string;
}

/**
 * The order here is the order on the card, because the descriptors are mapped from this list.
 */
const KNOBS: readonly { readonly key: SamplerKnobKey; readonly label: string }[] = [
  { key: "attack", label: "Attack" },
  { key: "release", label: "Release" },
  { key: "tone", label: "Tone" },
  { key: "dynamics", label: "Dynamics" },
  { key: "level", label: "Level" },
];

export const samplerKnobDescriptors = (source: InstrumentMacros): readonly SamplerKnob[] =>
  KNOBS.map(({ key, label }) => {
    const value = key === "level" ? levelDbToKnob(source.levelDb) : source[key];
    return { key, label, value, text: samplerKnobText(key, value) };
  });

export function samplerKnobText(key: SamplerKnobKey, value: number): string {
  switch (key) {
    case "attack":
      // macroToSeconds gives seconds and formatEnvelopeTime takes milliseconds, hence the factor
      // of 1000.
      return formatEnvelopeTime(macroToSeconds(value, 0.02, 0.001, 5) * 1000);
    case "release":
      return formatEnvelopeTime(macroToSeconds(value, 0.4, 0.001, 10) * 1000);
    case "level": {
      // Position 0 is -24 dB, 0.5 is 0 dB and 0.75 is 12, shown as "+12 dB". The text is rounded
      // to tenths, and zero gets no sign.
      const levelDb = Math.round((clamp01(value) * 48 - 24) * 10) / 10;
      return `${levelDb > 0 ? "+" : ""}${levelDb} dB`;
    }
    // Tone and dynamics: 0.333 reads "33%", and positions outside 0 to 1 read as the nearer end.
    default:
      return `${Math.round(clamp01(value) * 100)}%`;
  }
}

/** The level is stored in whole decibels. */
export const samplerKnobEdit = (key: SamplerKnobKey, value: number): TrackInstrumentSourceUpdate =>
  key === "level" ? { levelDb: knobToLevelDb(value) } : { [key]: value };
