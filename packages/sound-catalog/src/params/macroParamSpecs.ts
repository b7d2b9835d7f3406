/*
 * Builds the macro parameters of samplers and drum kits from one shared table of rules, so that
 * the two differ only in id and display name.
 */
import { INSTRUMENT_MACRO_FIELDS, INSTRUMENT_MACRO_KEYS } from "../instrument/instrumentMacros.ts";
import { instrumentParamSpec } from "./paramRule.ts";
import type { DeviceKind, ParamSpec } from "./paramSpec.ts";

/** Samplers and drum kits share their five macros. */
export const SAMPLER_INSTRUMENT_PARAM_SPECS: readonly ParamSpec[] = macroParams("sampler", "Sampler");
export const DRUMS_INSTRUMENT_PARAM_SPECS: readonly ParamSpec[] = macroParams("drums", "Drums");

/**
 * For "drums", the key "tone" gives the id "instrument.drums.tone".
 */
function macroParams(deviceKind: DeviceKind, deviceName: string): ParamSpec[] {
  return INSTRUMENT_MACRO_KEYS.map((key) =>
    instrumentParamSpec(deviceKind, key, deviceName, INSTRUMENT_MACRO_FIELDS[key]),
  );
}
