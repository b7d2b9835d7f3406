import type { FieldRule, FieldRules, FieldValues } from "../../fieldRules.ts";
import { hasOnlyKeys, isBoolean, isFiniteNumberInRange, isIntegerInRange } from "./strictRecord.ts";

/** The fields that the rules name, all of them within their rules, and no other. */
export function hasExactFields<Rules extends FieldRules>(value: unknown, rules: Rules): value is FieldValues<Rules> {
  return hasOnlyKeys(value, Object.keys(rules)) && areFieldsValid(value, rules);
}

/** Whether each of the fields holds what its rule allows; one that is missing doesn't. */
export function areFieldsValid(value: Record<string, unknown>, rules: FieldRules): boolean {
  for (const field in rules) if (!isFieldValid(value[field], rules[field])) return false;
  return true;
}

export function isFieldValid(value: unknown, rule: FieldRule): boolean {
  switch (rule.kind) {
    case "number":
      return (rule.isWhole ? isIntegerInRange : isFiniteNumberInRange)(value, rule.min, rule.max);
    case "switch":
      return isBoolean(value);
    case "choice":
      return rule.choices.includes(value as string | number);
  }
}
