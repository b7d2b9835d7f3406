import { clamp01, displayFrequencyFromPosition, displayFrequencyToPosition } from "@corvane/page/ui";
import {
  effectParamNames,
  type FieldRule,
  type KnobRule,
  TRACK_EFFECT_FIELDS,
  TRACK_EFFECT_KINDS,
  type TrackEffectKind,
} from "@corvane/sound-catalog";

/** The range of one continuous control of the rack, in the parameter's own unit. */
export interface RackNumericSpec {
  readonly min: number;
  readonly max: number;
  /** Of the field in which the value is typed. */
  readonly step: number;
  readonly defaultValue: number;
  /** Where a value stands on its control, from 0 to 1. Without it and its inverse, the control is linear. */
  readonly toUiValue?: (value: number) => number;
  readonly fromUiValue?: (position: number) => number;
}

/** `"effect.delay.feedback"`, as in the catalogue of parameters. */
export const effectParamKey = (kind: TrackEffectKind, param: string): string => `effect.${kind}.${param}`;

export const positionToValue = (position: number, min: number, max: number): number =>
  min + clamp01(position) * (max - min);

export const valueToPosition = (value: number, min: number, max: number): number =>
  clamp01((value - min) / (max - min));

const { min: TONE_MIN_HZ, max: TONE_MAX_HZ } = TRACK_EFFECT_FIELDS.distortion.toneHz;

export const toneHzFromPosition = (position: number): number =>
  Math.round(TONE_MIN_HZ * (TONE_MAX_HZ / TONE_MIN_HZ) ** clamp01(position));

const toneHzToPosition = (hz: number): number =>
  clamp01(Math.log(hz / TONE_MIN_HZ) / Math.log(TONE_MAX_HZ / TONE_MIN_HZ));

const CONVERTERS: Readonly<Record<string, Pick<RackNumericSpec, "toUiValue" | "fromUiValue">>> = {
  "effect.filter.cutoffHz": {
    toUiValue: (hz) => clamp01(displayFrequencyToPosition(hz)),
    fromUiValue: displayFrequencyFromPosition,
  },
  "effect.distortion.toneHz": { toUiValue: toneHzToPosition, fromUiValue: toneHzFromPosition },
};

/** By parameter key, as automation has it: a time effect's level stands here for each of its routes. */
export const RACK_NUMERIC_SPECS: ReadonlyMap<string, RackNumericSpec> = new Map(
  TRACK_EFFECT_KINDS.flatMap((kind) =>
    Object.entries<FieldRule | KnobRule>(TRACK_EFFECT_FIELDS[kind]).flatMap(([field, rule]) => {
      if (!("step" in rule)) return [];
      const { min, max, step, default: defaultValue } = rule;
      const keys = effectParamNames(kind, field).map((param) => effectParamKey(kind, param));
      return keys.map((key) => [key, { min, max, step, defaultValue, ...CONVERTERS[key] }] as const);
    }),
  ),
);

export const findRackNumericSpec = (key: string): RackNumericSpec | undefined => RACK_NUMERIC_SPECS.get(key);

export function getRackNumericSpec(key: string): RackNumericSpec {
  const spec = findRackNumericSpec(key);
  if (!spec) throw new Error(`No rack numeric spec for "${key}"`);
  return spec;
}
