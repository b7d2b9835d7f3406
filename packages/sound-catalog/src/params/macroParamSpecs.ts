import type { DeviceKind, ParamSpec } from "./paramSpec.ts";

/** Samplers and drum kits share their five macros. */
export const SAMPLER_INSTRUMENT_PARAM_SPECS: readonly ParamSpec[] = macroParams("sampler", "Sampler");
export const DRUMS_INSTRUMENT_PARAM_SPECS: readonly ParamSpec[] = macroParams("drums", "Drums");

function macroParams(deviceKind: DeviceKind, deviceName: string): ParamSpec[] {
  const level = { unit: "dB", min: -24, max: 24, default: 0, interpolation: "log" } as const;
  const amount = { unit: "normalized", min: 0, max: 1, default: 0.5, interpolation: "linear" } as const;
  const macros = [
    ["levelDb", "Level", level],
    ["tone", "Tone", amount],
    ["attack", "Attack", amount],
    ["release", "Release", amount],
    ["dynamics", "Dynamics", amount],
  ] as const;
  return macros.map(([param, name, scale]) => ({
    targetId: `instrument.${deviceKind}.${param}`,
    displayName: `${deviceName} ${name}`,
    ...scale,
    category: "instrument",
    tapPoint: "instrument",
    recordClass: "continuous",
  }));
}
