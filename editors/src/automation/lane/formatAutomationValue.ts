/*
 * Turns a lane's value into text: the parameter's spec gives the unit, and the value's size
 * decides the digits or the change to kHz. A target without a spec gets two decimals and no unit.
 */
import type { AutomationLaneRecord } from "@corvane/project-ops";
import { lookupParamSpec, type ParamSpecContext } from "@corvane/sound-catalog";
import { isFaderAutomationTarget } from "./laneScale.ts";

/** `"−∞ dB"`, `"2.00 kHz"`, `"0.25 s"` */
export function formatAutomationValue(
  { target }: Pick<AutomationLaneRecord, "target">,
  value: number,
  context?: ParamSpecContext,
): string {
  const spec = lookupParamSpec(target, context);
  switch (spec?.unit) {
    case "dB":
      // Only a fader's lowest value means silence; an equaliser at its minimum still reads "−24.0
      // dB".
      if (isFaderAutomationTarget(target) && !(value > spec.min + 0.05)) return "−∞ dB";
      return formatDb(value);
    case "Hz":
      if (value >= 1000) return `${(value / 1000).toFixed(2)} kHz`;
      return `${value.toFixed(value < 10 ? 2 : 0)} Hz`;
    case "ms":
      return `${value.toFixed(value < 10 ? 1 : 0)} ms`;
    case "seconds":
      return `${value.toFixed(2)} s`;
    default:
      return value.toFixed(2);
  }
}

function formatDb(value: number): string {
  // Without this, −0.04 would read "−0.0 dB".
  if (Math.abs(value) < 0.05) return "0.0 dB";
  return `${value > 0 ? "+" : ""}${value.toFixed(1).replace("-", "−")} dB`;
}
