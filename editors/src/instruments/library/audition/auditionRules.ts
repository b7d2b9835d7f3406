/*
 * Decides which sounds can be heard before they are chosen, with which note, and what is said when
 * that fails.
 */
import { messageOf } from "@corvane/page/log";
import type { PresetAuditionOptions } from "@corvane/playback/host";
import { getSynthFactoryPreset } from "@corvane/sound-catalog";
import type { InstrumentOption } from "../catalog/instrumentOptions.ts";

/** The note at which a factory preset shows itself best. */
export function factoryAuditionDefaults(
  id: string,
): Pick<PresetAuditionOptions, "pitch" | "velocity" | "durationMs"> | undefined {
  return getSynthFactoryPreset(id)?.audition;
}

export const auditionErrorMessage = (error: unknown): string => messageOf(error, "Unable to audition this preset.");

export function canAuditionOption(
  option: Pick<InstrumentOption, "isUserPreset" | "isFactoryPreset" | "isBasicSynth" | "instrumentId">,
  isInstalled: (instrumentId: string) => boolean,
): boolean {
  // Has to come first, since factory presets are basic synths too. "Init" is a basic synth but
  // neither kind of preset, so it gets false.
  if (option.isUserPreset || option.isFactoryPreset) return true;
  return !option.isBasicSynth && isInstalled(option.instrumentId);
}
