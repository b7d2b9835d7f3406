import { z } from "zod";
import type { FieldRule, FieldRules, FieldValue } from "./fieldRules.ts";

type FieldSchemas<Rules extends FieldRules> = {
  [Field in keyof Rules]: z.ZodType<FieldValue<Rules[Field]>, FieldValue<Rules[Field]>>;
};

/** The shape of a record's schema: `z.strictObject(fieldSchemas(rules))`. */
export function fieldSchemas<Rules extends FieldRules>(rules: Rules): FieldSchemas<Rules> {
  return Object.fromEntries(
    Object.entries(rules).map(([field, rule]) => [field, fieldSchema(rule)]),
  ) as unknown as FieldSchemas<Rules>;
}

/** Refuses what lies outside the range instead of limiting it. */
function fieldSchema(rule: FieldRule): z.ZodType {
  switch (rule.kind) {
    case "number":
      return (rule.isWhole ? z.int() : z.number()).min(rule.min).max(rule.max);
    case "switch":
      return z.boolean();
    case "choice":
      return isTextChoice(rule.choices) ? z.enum(rule.choices) : z.literal(rule.choices);
  }
}

/** A single text is a constant to whoever reads the schema, not a choice. */
function isTextChoice(choices: readonly (string | number)[]): choices is readonly string[] {
  return choices.length > 1 && choices.every((choice) => typeof choice === "string");
}
