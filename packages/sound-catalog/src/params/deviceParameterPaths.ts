/*
 * Turns the instruments' parameter specs into the paths by which they can be set. The target ids
 * are collected per device, joined in the order sampler, drums, synth, and put into a set for
 * lookups.
 */
import { DRUMS_INSTRUMENT_PARAM_SPECS, SAMPLER_INSTRUMENT_PARAM_SPECS } from "./macroParamSpecs.ts";
import type { ParamSpec } from "./paramSpec.ts";
import { SYNTH_INSTRUMENT_PARAM_SPECS } from "./synthParamSpecs.ts";

export const SAMPLER_MACRO_PATHS = pathsOf(SAMPLER_INSTRUMENT_PARAM_SPECS);
export const DRUMS_MACRO_PATHS = pathsOf(DRUMS_INSTRUMENT_PARAM_SPECS);
export const SYNTH_CONTINUOUS_PATHS = pathsOf(SYNTH_INSTRUMENT_PARAM_SPECS);

/** Every instrument parameter that can be set by path; its `ParamSpec` has the path as its id. */
export const DEVICE_PARAMETER_PATHS: readonly string[] = Object.freeze([
  ...SAMPLER_MACRO_PATHS,
  ...DRUMS_MACRO_PATHS,
  ...SYNTH_CONTINUOUS_PATHS,
]);

/**
 * Built from the joined list, so list and set can't disagree.
 */
export const DEVICE_PARAMETER_PATH_SET: ReadonlySet<string> = new Set(DEVICE_PARAMETER_PATHS);

/**
 * The text must match exactly: " instrument.drums.tone" with its leading space is refused.
 */
export function isDeviceParameterPath(path: string): boolean {
  return DEVICE_PARAMETER_PATH_SET.has(path);
}

function pathsOf(specs: readonly ParamSpec[]): readonly string[] {
  return Object.freeze(specs.map((spec) => spec.targetId));
}
