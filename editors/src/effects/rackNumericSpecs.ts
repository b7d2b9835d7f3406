import { clamp01, displayFrequencyFromPosition, displayFrequencyToPosition } from "@corvane/page/ui";
import { FX_PARAM_SPECS, type TrackEffectKind } from "@corvane/sound-catalog";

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

const TONE_MIN_HZ = 1000;
const TONE_MAX_HZ = 20_000;

export const toneHzFromPosition = (position: number): number =>
  Math.round(TONE_MIN_HZ * (TONE_MAX_HZ / TONE_MIN_HZ) ** clamp01(position));

const toneHzToPosition = (hz: number): number =>
  clamp01(Math.log(hz / TONE_MIN_HZ) / Math.log(TONE_MAX_HZ / TONE_MIN_HZ));

/** These have their range from the catalogue, so that a control and its automation agree. */
const CATALOGUED_STEPS: Readonly<Record<string, number>> = {
  "effect.filter.cutoffHz": 1,
  "effect.filter.q": 0.1,
  "effect.filter.mix": 0.01,
  "effect.eq.lowDb": 0.1,
  "effect.eq.midDb": 0.1,
  "effect.eq.highDb": 0.1,
  "effect.compressor.thresholdDb": 0.1,
  "effect.compressor.ratio": 0.1,
  "effect.distortion.amount": 0.01,
  "effect.distortion.wet": 0.01,
  "effect.limiter.thresholdDb": 0.1,
  "effect.limiter.ceilingDb": 0.1,
  "effect.chorus.depth": 0.01,
  "effect.chorus.wet": 0.01,
  "effect.chorus.sendLevel": 0.01,
  "effect.delay.feedback": 0.01,
  "effect.delay.wet": 0.01,
  "effect.delay.sendLevel": 0.01,
  "effect.reverb.decaySeconds": 0.01,
  "effect.reverb.wet": 0.01,
  "effect.reverb.sendLevel": 0.01,
};

/** These can't be automated: least, greatest, step, default. */
const OTHER_RANGES: Readonly<Record<string, readonly [min: number, max: number, step: number, defaultValue: number]>> =
  {
    "effect.compressor.attackSeconds": [0.0001, 1, 0.001, 0.01],
    "effect.compressor.releaseSeconds": [0.001, 2, 0.001, 0.18],
    "effect.compressor.kneeDb": [0, 24, 0.1, 6],
    "effect.compressor.makeupDb": [-24, 24, 0.1, 0],
    "effect.distortion.toneHz": [TONE_MIN_HZ, TONE_MAX_HZ, 1, 8000],
    "effect.distortion.outputDb": [-12, 12, 0.1, 0],
    "effect.limiter.releaseMs": [20, 500, 1, 50],
    "effect.limiter.lookaheadMs": [0.5, 5, 0.1, 2],
    "effect.chorus.frequencyHz": [0.01, 20, 0.01, 1.5],
    "effect.chorus.delayTimeMs": [0.1, 20, 0.1, 3.5],
    "effect.chorus.voices": [2, 3, 1, 2],
    "effect.chorus.feedback": [-0.95, 0.95, 0.01, 0],
    "effect.chorus.stereoPhaseDeg": [0, 180, 1, 90],
    "effect.delay.timeSeconds": [0.01, 2, 0.001, 0.25],
    "effect.delay.dampingHz": [2000, 10_000, 1, 6000],
    "effect.reverb.preDelayMs": [0, 200, 1, 0],
    "effect.reverb.size": [0.5, 1.5, 0.01, 1],
    "effect.reverb.dampingHz": [500, 16_000, 1, 6000],
    "effect.reverb.lowCutHz": [20, 1000, 1, 160],
    "effect.reverb.width": [0, 2, 0.01, 1],
    "effect.spectrum.decay": [0, 1, 0.01, 0.72],
  };

const CONVERTERS: Readonly<Record<string, Pick<RackNumericSpec, "toUiValue" | "fromUiValue">>> = {
  "effect.filter.cutoffHz": {
    toUiValue: (hz) => clamp01(displayFrequencyToPosition(hz)),
    fromUiValue: displayFrequencyFromPosition,
  },
  "effect.distortion.toneHz": { toUiValue: toneHzToPosition, fromUiValue: toneHzFromPosition },
};

/** By parameter key. */
export const RACK_NUMERIC_SPECS: ReadonlyMap<string, RackNumericSpec> = new Map([
  ...Object.entries(CATALOGUED_STEPS).map(([key, step]) => [key, cataloguedSpec(key, step)] as const),
  ...Object.entries(OTHER_RANGES).map(
    ([key, [min, max, step, defaultValue]]) => [key, { min, max, step, defaultValue, ...CONVERTERS[key] }] as const,
  ),
]);

function cataloguedSpec(key: string, step: number): RackNumericSpec {
  const spec = FX_PARAM_SPECS.find(({ targetId }) => targetId === key);
  if (!spec) throw new Error(`No FX_PARAM_SPECS entry for rack param "${key}"`);
  return { min: spec.min, max: spec.max, step, defaultValue: spec.default, ...CONVERTERS[key] };
}

export const findRackNumericSpec = (key: string): RackNumericSpec | undefined => RACK_NUMERIC_SPECS.get(key);

export function getRackNumericSpec(key: string): RackNumericSpec {
  const spec = findRackNumericSpec(key);
  if (!spec) throw new Error(`No rack numeric spec for "${key}"`);
  return spec;
}
