import type { DeviceKind } from "../params/paramSpec.ts";
import { isSynthFactoryPresetId } from "../presets/factoryPresets.ts";
import { isUserPresetId } from "../presets/userPresetEnvelope.ts";

/** The plain waveforms, and what older projects call the synthesizer. */
export const SYNTHETIC_AND_LEGACY_PRESET_IDS: readonly string[] = Object.freeze([
  "Sine Wave",
  "Saw Wave",
  "Square Wave",
  "Triangle Wave",
  "Synth",
  "AMSynth",
  "FMSynth",
  "DuoSynth",
  "MembraneSynth",
  "MetalSynth",
  "Sine",
  "Saw",
  "Square",
  "Triangle",
]);

export const DRUM_KIT_INSTRUMENT_IDS: readonly string[] = Object.freeze([
  "AcousticDrumKit",
  "ElectronicDrumsKit",
  "StandardKit1",
  "StandardKit2",
  "StandardKit3",
  "Room",
  "RockKit",
  "ElectronicKit",
  "Tr808",
  "DanceKit",
  "JazzKit",
  "BrushKit",
  "OrchestraKit",
  "EthnicKit",
  "AsiaKit",
  "Cm64Kit",
]);

/** The device that plays a preset, or else an instrument: `"Tr808:default"` is played by the drums. */
export function inferDeviceKindFromAssignment(input: {
  readonly presetId?: string | null;
  readonly instrumentId?: string | null;
}): DeviceKind | undefined {
  const id = input.presetId?.trim() || input.instrumentId?.trim();
  if (!id) return undefined;
  const instrument = id.split(":", 1)[0] || id;
  if (isSyntheticPresetId(id) || isSyntheticPresetId(instrument)) return "synth";
  return DRUM_KIT_INSTRUMENT_IDS.includes(instrument) ? "drums" : "sampler";
}

/** Whether the id always means the synthesizer. */
export function isSyntheticPresetId(id: string): boolean {
  return SYNTHETIC_AND_LEGACY_PRESET_IDS.includes(id) || isSynthFactoryPresetId(id) || isUserPresetId(id);
}
