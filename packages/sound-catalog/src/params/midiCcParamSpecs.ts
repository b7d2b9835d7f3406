/*
 * Lists the MIDI controllers that can be automated, each with the full controller range of 0 to
 * 127 and its own default.
 */
import type { ParamSpec } from "./paramSpec.ts";

export const MIDI_CC_PARAM_SPECS: readonly ParamSpec[] = [
  midiCcParam(1, "Mod Wheel (CC1)", 0),
  midiCcParam(7, "Channel Volume (CC7)", 127, { laneScale: "amplitude" }),
  midiCcParam(10, "Expression (CC10)", 127, { laneScale: "amplitude" }),
];

/**
 * The number must end the id, since the lookup by controller reads it back from there.
 */
function midiCcParam(
  controller: number,
  displayName: string,
  defaultValue: number,
  extras: Pick<ParamSpec, "laneScale"> = {},
): ParamSpec {
  return {
    targetId: `midi.cc${controller}`,
    displayName,
    unit: "midi",
    min: 0,
    max: 127,
    default: defaultValue,
    interpolation: "linear",
    category: "midi",
    tapPoint: "instrument",
    recordClass: "continuous",
    ...extras,
  };
}
