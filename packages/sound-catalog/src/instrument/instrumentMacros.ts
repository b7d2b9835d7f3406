import { defaultsOf, type FieldValues, numberRule } from "../fieldRules.ts";
import { paramRule } from "../params/paramRule.ts";
import type { DeviceKind } from "../params/paramSpec.ts";

/** What samplers and drum kits can be told, a row for each control. */
export const INSTRUMENT_MACRO_FIELDS = {
  levelDb: paramRule("Level", numberRule(-24, 24, 0), { unit: "dB", interpolation: "log" }),
  tone: paramRule("Tone", numberRule(0, 1, 0.5)),
  attack: paramRule("Attack", numberRule(0, 1, 0.5)),
  release: paramRule("Release", numberRule(0, 1, 0.5)),
  dynamics: paramRule("Dynamics", numberRule(0, 1, 0.5)),
};

export type InstrumentMacros = Readonly<FieldValues<typeof INSTRUMENT_MACRO_FIELDS>>;
export type InstrumentMacroKey = keyof InstrumentMacros;

export const INSTRUMENT_MACRO_KEYS = Object.freeze(Object.keys(INSTRUMENT_MACRO_FIELDS) as InstrumentMacroKey[]);

/** What a newly chosen instrument gets anew: the former one's would be heard, without a control that shows it. */
export function macrosOfNewInstrument(kind: DeviceKind, formerKind: DeviceKind | undefined): Partial<InstrumentMacros> {
  if (kind === "synth") return { levelDb: INSTRUMENT_MACRO_FIELDS.levelDb.default };
  return kind === "drums" && formerKind !== kind ? defaultsOf(INSTRUMENT_MACRO_FIELDS) : {};
}
