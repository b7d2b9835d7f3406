import { isRecord } from "@corvane/sound-catalog";
import { ROUTE_COUNT, readRoutes } from "./modulation.ts";
import { PARAMETER_COUNT, readParameters } from "./parameters.ts";

/** A patch as lists of numbers, which can be copied in one go and can glide. */
export interface SynthSettings {
  readonly parameters: Float64Array;
  readonly routes: Float64Array;
}

/** The settings of the default patch. */
export function newSynthSettings(): SynthSettings {
  const settings = { parameters: new Float64Array(PARAMETER_COUNT), routes: new Float64Array(ROUTE_COUNT) };
  readSynthPatch({}, settings);
  return settings;
}

export function readSynthPatch(patch: unknown, into: SynthSettings) {
  readParameters(patch, into.parameters);
  readRoutes(isRecord(patch) ? patch.modMatrix : undefined, into.routes);
}
