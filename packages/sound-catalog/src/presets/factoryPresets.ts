/*
 * Puts the factory presets into one ordered catalogue and finds them by id. The map is built from
 * the catalogue when the module loads, and the guard, the lookup and the copying all go through
 * it. Records are handed out as they are, frozen; a patch to be edited comes from
 * `copySynthFactoryPresetPatch`.
 */
import { deepFreeze } from "../record.ts";
import type { SynthPatch } from "../synth/model/synthPatch.ts";
import { normalizeSynthPatch } from "../synth/patch/normalizeSynthPatch.ts";
import {
  FACTORY_BASS_SUB,
  FACTORY_BASS_WARM,
  FACTORY_FX_IMPACT,
  FACTORY_FX_NOISE,
  FACTORY_KEYS_BELL,
  FACTORY_KEYS_POLY,
  FACTORY_LEAD_BRIGHT,
  FACTORY_LEAD_DETUNED,
  FACTORY_PAD_DARK,
  FACTORY_PAD_WIDE,
  FACTORY_PLUCK_FILTER,
  FACTORY_PLUCK_SAMPLE,
  type SynthFactoryPreset,
} from "./factoryPresetRecords.ts";

/**
 * A preset becomes known by being listed here; exporting its record isn't enough.
 */
export const SYNTH_FACTORY_PRESET_CATALOG: readonly SynthFactoryPreset[] = deepFreeze([
  FACTORY_BASS_SUB,
  FACTORY_BASS_WARM,
  FACTORY_LEAD_DETUNED,
  FACTORY_LEAD_BRIGHT,
  FACTORY_PAD_WIDE,
  FACTORY_PAD_DARK,
  FACTORY_PLUCK_SAMPLE,
  FACTORY_PLUCK_FILTER,
  FACTORY_KEYS_POLY,
  FACTORY_KEYS_BELL,
  FACTORY_FX_NOISE,
  FACTORY_FX_IMPACT,
]);

/**
 * Keys are typed as unknown so that any stored value can be looked up without a cast. Ids must be
 * unique: of two alike, the map would keep the later one.
 */
export const SYNTH_FACTORY_PRESET_BY_ID: ReadonlyMap<unknown, SynthFactoryPreset> = new Map(
  SYNTH_FACTORY_PRESET_CATALOG.map((preset) => [preset.id, preset]),
);

export function isSynthFactoryPresetId(id: unknown): id is string {
  return SYNTH_FACTORY_PRESET_BY_ID.has(id);
}

export function getSynthFactoryPreset(id: unknown): SynthFactoryPreset | null {
  // Null stands for an unknown id, where the map would give undefined.
  return SYNTH_FACTORY_PRESET_BY_ID.get(id) ?? null;
}

/** A patch of the caller's own, which shares nothing with the catalogue. */
export function copySynthFactoryPresetPatch(id: string): SynthPatch {
  const preset = getSynthFactoryPreset(id);
  if (!preset) throw new Error(`Unknown synth factory preset id: ${id}`);
  // Normalising builds new objects, so the result isn't frozen like the record.
  return normalizeSynthPatch(preset.patch);
}

/** The built-in samples that have to be there before the preset can be heard; one that both oscillators play comes twice. */
export function synthFactoryPresetCuratedSampleIds({ patch }: Pick<SynthFactoryPreset, "patch">): string[] {
  // Oscillator A comes first. Disabled oscillators and samples of other kinds add nothing.
  return [patch.oscA, patch.oscB].flatMap(({ enabled, source }) =>
    enabled && source.mode === "sample" && source.sampleRef.kind === "curated" ? [source.sampleRef.sourceId] : [],
  );
}
