import { clampBoolean, clampChoice, clampInteger, clampNumber } from "./clamp.ts";
import type { Fields } from "./fields.ts";

/**
 * What one field of a synthesizer or an effect may hold, and what it holds when nobody said so. The field's type, its
 * schema, its strict test and what becomes of a stored value are made from this rule:
 * `normalizeFields({ mix: numberRule(0, 1, 1) }, { mix: 7, size: 2 })` gives `{ mix: 1 }`.
 */
export type FieldRule = NumberRule | SwitchRule | ChoiceRule;

export interface NumberRule {
  readonly kind: "number";
  readonly min: number;
  readonly max: number;
  readonly default: number;
  readonly isWhole: boolean;
}

interface SwitchRule {
  readonly kind: "switch";
  readonly default: boolean;
}

interface ChoiceRule<Choice extends string | number = string | number> {
  readonly kind: "choice";
  readonly choices: readonly Choice[];
  readonly default: Choice;
}

export type FieldRules = Readonly<Record<string, FieldRule>>;

export type FieldValues<Rules extends FieldRules> = { [Field in keyof Rules]: FieldValue<Rules[Field]> };

export type FieldValue<Rule extends FieldRule> =
  Rule extends ChoiceRule<infer Choice> ? Choice : Rule extends NumberRule ? number : boolean;

export function numberRule(min: number, max: number, defaultValue: number): NumberRule {
  return { kind: "number", min, max, default: defaultValue, isWhole: false };
}

export function wholeRule(min: number, max: number, defaultValue: number): NumberRule {
  return { ...numberRule(min, max, defaultValue), isWhole: true };
}

export function switchRule(defaultValue = false): SwitchRule {
  return { kind: "switch", default: defaultValue };
}

export function choiceRule<const Choice extends string | number>(
  choices: readonly Choice[],
  defaultValue: NoInfer<Choice>,
): ChoiceRule<Choice> {
  return { kind: "choice", choices, default: defaultValue };
}

export function defaultsOf<Rules extends FieldRules>(rules: Rules): FieldValues<Rules> {
  return normalizeFields(rules, {});
}

/** Every field, in the order of the rules: limited to its range, or the fallback's where what is given can't be used. */
export function normalizeFields<Rules extends FieldRules>(
  rules: Rules,
  given: Fields,
  fallback?: Readonly<FieldValues<Rules>>,
): FieldValues<Rules> {
  const values: Record<string, unknown> = {};
  for (const field in rules) {
    values[field] = normalizeField(rules[field], given[field], fallback ? fallback[field] : rules[field].default);
  }
  return values as FieldValues<Rules>;
}

export function normalizeField<Rule extends FieldRule>(
  rule: Rule,
  value: unknown,
  fallback: unknown = rule.default,
): FieldValue<Rule> {
  return normalizeByKind(rule, value, fallback) as FieldValue<Rule>;
}

function normalizeByKind(rule: FieldRule, value: unknown, fallback: unknown): unknown {
  switch (rule.kind) {
    case "number":
      return (rule.isWhole ? clampInteger : clampNumber)(value, rule.min, rule.max, fallback as number);
    case "switch":
      return clampBoolean(value, fallback as boolean);
    case "choice":
      return clampChoice(value, rule.choices, fallback as string | number);
  }
}

/** The fields as they are given, undefined where they aren't. */
export function pickFields<Rules extends FieldRules>(rules: Rules, given: Fields): { [Field in keyof Rules]: unknown } {
  const values = {} as { [Field in keyof Rules]: unknown };
  for (const field in rules) values[field] = given[field];
  return values;
}

/** The same with the numbers limited. What is no number passes, for a later step to settle. */
export function limitFields<Rules extends FieldRules>(
  rules: Rules,
  given: Fields,
): { [Field in keyof Rules]: unknown } {
  const values = pickFields(rules, given);
  for (const field in rules) {
    const rule: FieldRule = rules[field];
    if (rule.kind === "number" && Number.isFinite(values[field])) values[field] = normalizeField(rule, values[field]);
  }
  return values;
}
