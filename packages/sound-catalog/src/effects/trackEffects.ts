import {
  choiceRule,
  type FieldRules,
  type FieldValues,
  type NumberRule,
  numberRule,
  switchRule,
} from "../fieldRules.ts";
import type { ParamSpec } from "../params/paramSpec.ts";
import { FILTER_MODES, FILTER_Q_MAX, FILTER_Q_MIN, type TrackEffectKind } from "./effectKinds.ts";

export const TIME_EFFECT_ROUTES = ["insert", "send"] as const;
export type TimeEffectRoute = (typeof TIME_EFFECT_ROUTES)[number];

export const DELAY_MODES = ["stereo", "pingPong"] as const;
export type DelayMode = (typeof DELAY_MODES)[number];

export const DELAY_TIME_MODES = ["digital", "tape"] as const;
export type DelayTimeMode = (typeof DELAY_TIME_MODES)[number];

/** Straight, dotted and triplet note values. */
export const DELAY_SYNC_DIVISIONS = [
  ...(["1/1", "1/2", "1/4", "1/8", "1/16"] as const),
  ...(["1/2.", "1/4.", "1/8.", "1/16."] as const),
  ...(["1/2T", "1/4T", "1/8T", "1/16T"] as const),
] as const;
export type DelaySyncDivision = (typeof DELAY_SYNC_DIVISIONS)[number];

export const COMPRESSOR_DETECTOR_MODES = ["peak", "rms"] as const;
export type CompressorDetectorMode = (typeof COMPRESSOR_DETECTOR_MODES)[number];

/** A number that a person turns at in the rack. */
export interface KnobRule extends NumberRule {
  /** By which it changes in the field where it can be typed. */
  readonly step: number;
}

/** How a field is automated. Without a unit it is a plain number, and moves evenly from point to point. */
interface EffectLane extends Partial<Pick<ParamSpec, "unit" | "interpolation">> {
  /** After the effect's own name. */
  readonly name: string;
  /** False for what can have a lane, but isn't offered in the menu that adds one. */
  readonly isOffered?: false;
}

export interface EffectRow<Fields extends FieldRules = FieldRules> {
  readonly label: string;
  readonly fields: Fields;
  readonly lanes: { readonly [Field in keyof NoInfer<Fields>]?: EffectLane };
}

/**
 * What an effect of each kind is, a row for each: its name, its parameters, and which of them can be automated. A
 * parameter's type, default, schema, normalising, knob and lane are made from it, and it is passed on to the audio host as
 * it is. The catalogue of parameters has the lanes in this order: what is new comes last.
 */
export const TRACK_EFFECT_TABLE = {
  filter: effect({
    label: "Filter",
    fields: {
      enabled: switchRule(),
      cutoffHz: knobRule(20, 20000, 20000, 1),
      q: knobRule(FILTER_Q_MIN, FILTER_Q_MAX, 1, 0.1),
      mix: knobRule(0, 1, 1, 0.01),
      mode: choiceRule(FILTER_MODES, "lowpass"),
      slopeDbOct: choiceRule([12, 24], 12),
    },
    lanes: { cutoffHz: { name: "Cutoff", unit: "Hz", interpolation: "log" }, q: { name: "Q" }, mix: { name: "Mix" } },
  }),
  reverb: effect({
    label: "Reverb",
    fields: {
      enabled: switchRule(),
      decaySeconds: knobRule(0.1, 10, 1.5, 0.01),
      wet: knobRule(0, 1, 0, 0.01),
      route: choiceRule(TIME_EFFECT_ROUTES, "insert"),
      preDelayMs: knobRule(0, 200, 0, 1),
      size: knobRule(0.5, 1.5, 1, 0.01),
      dampingHz: knobRule(500, 16000, 6000, 1),
      lowCutHz: knobRule(20, 1000, 160, 1),
      width: knobRule(0, 2, 1, 0.01),
    },
    lanes: { wet: { name: "Mix" }, decaySeconds: { name: "Decay", unit: "seconds", isOffered: false } },
  }),
  delay: effect({
    label: "Delay",
    fields: {
      enabled: switchRule(),
      timeSeconds: knobRule(0.01, 2, 0.25, 0.001),
      feedback: knobRule(0, 0.95, 0.25, 0.01),
      wet: knobRule(0, 1, 0, 0.01),
      route: choiceRule(TIME_EFFECT_ROUTES, "insert"),
      dampingHz: knobRule(2000, 10000, 6000, 1),
      mode: choiceRule(DELAY_MODES, "stereo"),
      timeMode: choiceRule(DELAY_TIME_MODES, "digital"),
      stereoOffsetMs: numberRule(0, 500, 0),
    },
    lanes: {
      wet: { name: "Mix" },
      feedback: { name: "Feedback" },
      timeMode: { name: "Time Mode", unit: "enum", interpolation: "step" },
    },
  }),
  distortion: effect({
    label: "Distortion",
    fields: {
      enabled: switchRule(),
      amount: knobRule(0, 1, 0.2, 0.01),
      wet: knobRule(0, 1, 0, 0.01),
      curve: numberRule(0, 3, 0),
      toneHz: knobRule(1000, 20000, 8000, 1),
      outputDb: knobRule(-12, 12, 0, 0.1),
      quality: choiceRule([0, 1], 0),
    },
    lanes: { amount: { name: "Drive" }, wet: { name: "Mix" } },
  }),
  chorus: effect({
    label: "Chorus",
    fields: {
      enabled: switchRule(),
      frequencyHz: knobRule(0.01, 20, 1.5, 0.01),
      delayTimeMs: knobRule(0.1, 20, 3.5, 0.1),
      depth: knobRule(0, 1, 0.4, 0.01),
      wet: knobRule(0, 1, 0, 0.01),
      route: choiceRule(TIME_EFFECT_ROUTES, "insert"),
      voices: knobRule(2, 3, 2, 1),
      stereoPhaseDeg: knobRule(0, 180, 90, 1),
      feedback: knobRule(-0.95, 0.95, 0, 0.01),
    },
    lanes: { depth: { name: "Depth" }, wet: { name: "Mix" } },
  }),
  compressor: effect({
    label: "Compressor",
    fields: {
      enabled: switchRule(),
      thresholdDb: knobRule(-80, 0, -18, 0.1),
      ratio: knobRule(1, 20, 3, 0.1),
      attackSeconds: knobRule(0.0001, 1, 0.01, 0.001),
      releaseSeconds: knobRule(0.001, 2, 0.18, 0.001),
      kneeDb: knobRule(0, 24, 6, 0.1),
      makeupDb: knobRule(-24, 24, 0, 0.1),
      autoMakeup: switchRule(),
      sidechainHpfHz: numberRule(20, 500, 80),
      detectorMode: choiceRule(COMPRESSOR_DETECTOR_MODES, "peak"),
    },
    lanes: { thresholdDb: { name: "Threshold", unit: "dB" }, ratio: { name: "Ratio" } },
  }),
  eq: effect({
    label: "EQ",
    fields: {
      enabled: switchRule(),
      lowDb: knobRule(-24, 24, 0, 0.1),
      midDb: knobRule(-24, 24, 0, 0.1),
      highDb: knobRule(-24, 24, 0, 0.1),
    },
    lanes: {
      lowDb: { name: "Low", unit: "dB" },
      midDb: { name: "Mid", unit: "dB" },
      highDb: { name: "High", unit: "dB" },
    },
  }),
  limiter: effect({
    label: "Limiter",
    fields: {
      enabled: switchRule(),
      thresholdDb: knobRule(-80, 0, 0, 0.1),
      ceilingDb: knobRule(-80, 0, 0, 0.1),
      releaseMs: knobRule(20, 500, 50, 1),
      lookaheadMs: knobRule(0.5, 5, 2, 0.1),
      mode: choiceRule([0, 1], 0),
    },
    lanes: {
      thresholdDb: { name: "Threshold", unit: "dB", isOffered: false },
      ceilingDb: { name: "Ceiling", unit: "dB", isOffered: false },
    },
  }),
  spectrum: effect({
    label: "Spectrum",
    fields: { enabled: switchRule(), decay: knobRule(0, 1, 0.72, 0.01) },
    lanes: {},
  }),
} satisfies Record<TrackEffectKind, EffectRow>;

type TrackEffectFields = { readonly [Kind in TrackEffectKind]: (typeof TRACK_EFFECT_TABLE)[Kind]["fields"] };

export const TRACK_EFFECT_FIELDS = Object.fromEntries(
  Object.entries(TRACK_EFFECT_TABLE).map(([kind, { fields }]) => [kind, fields]),
) as unknown as TrackEffectFields;

export const EFFECT_KIND_LABELS = Object.fromEntries(
  Object.entries(TRACK_EFFECT_TABLE).map(([kind, { label }]) => [kind, label]),
) as Readonly<Record<TrackEffectKind, string>>;

type EffectParams = { [Kind in TrackEffectKind]: FieldValues<TrackEffectFields[Kind]> };

/** Every parameter that an effect of each kind has. */
export interface TrackEffectParams extends EffectParams {
  delay: EffectParams["delay"] & {
    /** Follows the project's tempo instead of `timeSeconds`. A stored set may hold a text unknown here. */
    syncDivision?: DelaySyncDivision;
  };
}

type KnobsOf<Fields> = { [Field in keyof Fields]: Fields[Field] extends KnobRule ? Field : never }[keyof Fields];

/** The parameters of a kind that have a knob. */
export type TrackEffectKnob<Kind extends TrackEffectKind> = KnobsOf<TrackEffectFields[Kind]> &
  keyof TrackEffectParams[Kind] &
  string;

/** A track's effects as stored. Those in the insert order are installed; a record alone installs nothing. */
export type TrackEffects = { insertOrder?: readonly TrackEffectKind[] } & {
  [Kind in TrackEffectKind]?: Partial<TrackEffectParams[Kind]>;
};

/** Lets the type of a row know its fields. */
function effect<Fields extends FieldRules>(row: EffectRow<Fields>) {
  return row;
}

function knobRule(min: number, max: number, defaultValue: number, step: number): KnobRule {
  return { ...numberRule(min, max, defaultValue), step };
}
