/**
 * Names the categories of the synthesizer's factory presets; the type, the order and the guard all
 * derive from this one object, so the order of its keys matters.
 */
export const SYNTH_FACTORY_PRESET_CATEGORY_LABEL = Object.freeze({
  bass: "Bass",
  lead: "Lead",
  pad: "Pad",
  pluck: "Pluck",
  keys: "Keys",
  fx: "FX",
});

export type SynthFactoryPresetCategory = keyof typeof SYNTH_FACTORY_PRESET_CATEGORY_LABEL;

/** As the instrument picker shows them. */
export const SYNTH_FACTORY_PRESET_CATEGORY_ORDER: readonly SynthFactoryPresetCategory[] = Object.freeze(
  Object.keys(SYNTH_FACTORY_PRESET_CATEGORY_LABEL) as SynthFactoryPresetCategory[],
);

export function isSynthFactoryPresetCategory(value: unknown): value is SynthFactoryPresetCategory {
  // Asks for own keys only, since "toString" would pass an `in` check.
  return typeof value === "string" && Object.hasOwn(SYNTH_FACTORY_PRESET_CATEGORY_LABEL, value);
}
