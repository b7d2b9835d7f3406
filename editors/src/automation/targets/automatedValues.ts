// Some parameters are automated as other numbers than the project keeps or the control shows.

import { clamp01 } from "@corvane/page/ui";
import type { DelayTimeMode, InstrumentMacros } from "@corvane/sound-catalog";

export const delayTimeModeToNumber = (mode: DelayTimeMode): number => (mode === "tape" ? 1 : 0);
export const delayTimeModeFromNumber = (value: number): DelayTimeMode => (value >= 0.5 ? "tape" : "digital");

const SAMPLER_MACRO_PARAMS = { level: "levelDb", attack: "attack", release: "release", tone: "tone" } as const;

type SamplerMacroParam = (typeof SAMPLER_MACRO_PARAMS)[keyof typeof SAMPLER_MACRO_PARAMS];

/** Nothing for a macro that can't be automated. */
export const samplerMacroAutomationParam = (macro: string): SamplerMacroParam | undefined =>
  Object.hasOwn(SAMPLER_MACRO_PARAMS, macro)
    ? SAMPLER_MACRO_PARAMS[macro as keyof typeof SAMPLER_MACRO_PARAMS]
    : undefined;

export function samplerMacroValue(macro: string, source: Readonly<Pick<InstrumentMacros, SamplerMacroParam>>): number {
  const param = samplerMacroAutomationParam(macro);
  return param ? source[param] : 0;
}

/** Where the macro's knob stands: the level runs from -24 to 24 dB. */
export const samplerMacroDisplayValue = (macro: string, value: number): number =>
  macro === "level" ? clamp01((value + 24) / 48) : value;
