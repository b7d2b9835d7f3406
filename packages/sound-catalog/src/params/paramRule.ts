import type { NumberRule } from "../fieldRules.ts";
import type { DeviceKind, ParamSpec } from "./paramSpec.ts";

/** A number of an instrument that can be set by path, shown to the agent and automated. */
export interface ParamRule extends NumberRule, Pick<ParamSpec, "unit" | "interpolation" | "laneScale"> {
  /** Without that of the section or device that it belongs to. */
  readonly name: string;
}

export function paramRule(
  name: string,
  rule: NumberRule,
  { unit = "normalized", interpolation = "linear", laneScale }: Partial<Omit<ParamRule, "name">> = {},
): ParamRule {
  return { ...rule, name, unit, interpolation, ...(laneScale && { laneScale }) };
}

export function instrumentParamSpec(deviceKind: DeviceKind, path: string, owner: string, rule: ParamRule): ParamSpec {
  const { name, unit, min, max, default: defaultValue, interpolation, laneScale } = rule;
  return {
    targetId: `instrument.${deviceKind}.${path}`,
    displayName: `${owner} ${name}`,
    unit,
    min,
    max,
    default: defaultValue,
    interpolation,
    category: "instrument",
    tapPoint: "instrument",
    recordClass: "continuous",
    ...(laneScale && { laneScale }),
  };
}
