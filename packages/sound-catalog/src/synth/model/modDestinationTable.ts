/*
 * Lists everything a modulation route can move, one row for each destination, and derives the id
 * and path types from those rows. Small helpers build the rows and fill in what a kind of
 * destination shares, such as its curve and timing. A row that names a synth parameter leaves its
 * range to be looked up when modDestinations.ts resolves the table; the others carry a range of
 * their own. The helpers stand below the table that calls them, which works because function
 * declarations are hoisted; as const arrow functions they would throw while the module loads.
 */
import { SYNTH_SAMPLE_WINDOW_FIELDS, type SynthParamPath } from "./synthFields.ts";

/** How a depth acts on its destination. */
export type SynthModCurve = "octaves" | "linear" | "pitch" | "gain" | "time" | "phase" | "sampleLength";

/** Whether a destination follows its source while the note sounds, or takes it once when the note starts. */
export type SynthModTiming = "continuous" | "noteOn";

/** The patch section that must be on for a route to be heard. */
export type SynthModRequirement = "filter" | "lfo1" | "lfo2";

/**
 * Both ends belong to the range. For the "octaves" curve min must be above 0 unless the row gives
 * a span, because the default span is the logarithm of max / min.
 */
export interface SynthModRange {
  readonly min: number;
  readonly max: number;
  readonly unit: string;
}

/**
 * A row as it is written, with optional parts left out; resolveDestination fills them in. The two
 * type parameters keep the literal id and path of each row, from which the types below are drawn.
 */
export interface SynthModDestinationInput<Id extends string = string, Param extends SynthParamPath = SynthParamPath> {
  /**
   * The name by which a route refers to its target.
   */
  readonly id: Id;
  /**
   * The short caption, such as "Res", where the title says "Filter Resonance".
   */
  readonly label: string;
  readonly title: string;
  readonly curve: SynthModCurve;
  readonly timing: SynthModTiming;
  /** The path of the synth parameter that is moved, which gives the range; without one, the row has a range. */
  readonly param?: Param;
  /**
   * Used only when the row has no param; a parameter's own range goes first.
   */
  readonly range?: SynthModRange;
  /**
   * Replaces the unit of the range, as "cents" does for the fine tune.
   */
  readonly unit?: string;
  /** What a depth of 1 covers, in the curve's own measure; derived from the range unless given. */
  readonly span?: number;
  /** Always has a row in the modulation grid. */
  readonly fixedRow?: true;
  /** The patch paths whose change counts as touching this destination. */
  readonly touch: readonly string[];
  readonly requires?: SynthModRequirement;
  /** The LFO that is required must not be synced to the tempo. */
  readonly requiresFreeRate?: true;
}

/**
 * The first twelve rows are the ones with a fixed place in the grid, and a test holds them to
 * that. "satisfies" checks each row without widening it; a type annotation instead would turn the
 * ids into plain strings and empty SynthModDestinationId of its meaning. The cutoff states a span
 * of 10 because its range of 20 to 18000 Hz would give log2(900), about 9.81 octaves.
 */
const ROWS = [
  gridRow("filter.cutoffHz", "filterCutoff", "Cutoff", "Filter Cutoff", "octaves", { span: 10, requires: "filter" }),
  gridRow("filter.q", "filterQ", "Res", "Filter Resonance", "octaves", { requires: "filter" }),
  gridRow("oscA.level", "oscALevel", "OSC A", "OSC A Level", "linear"),
  gridRow("oscB.level", "oscBLevel", "OSC B", "OSC B Level", "linear"),
  gridRow("oscA.source.waveformPosition", "oscAWaveformPosition", "Shape A", "OSC A Waveform Position", "linear"),
  gridRow("oscB.source.waveformPosition", "oscBWaveformPosition", "Shape B", "OSC B Waveform Position", "linear"),
  gridRow("sub.level", "subLevel", "Sub", "Sub Level", "linear"),
  gridRow("noise.level", "noiseLevel", "Noise", "Noise Level", "linear"),
  pitch("oscAPitch", "Pitch A", "OSC A Pitch", ["oscA.octave", "oscA.coarseSemitones"]),
  pitch("oscBPitch", "Pitch B", "OSC B Pitch", ["oscB.octave", "oscB.coarseSemitones"]),
  {
    id: "ampLevel",
    label: "Amp",
    title: "Amp Level",
    curve: "gain",
    timing: "continuous",
    range: { min: 0, max: 1, unit: "normalized" },
    span: 1,
    fixedRow: true,
    touch: ["masterLevel", "amp.velocityToAmp"],
  },
  {
    id: "pan",
    label: "Pan",
    title: "Pan",
    curve: "linear",
    timing: "continuous",
    range: { min: -1, max: 1, unit: "normalized" },
    fixedRow: true,
    touch: [],
  },
  moving("oscA.fineCents", "oscAFine", "Fine A", "OSC A Fine Tune", "linear", { unit: "cents" }),
  moving("oscA.unison.detuneCents", "oscAUnisonDetune", "Detune A", "OSC A Unison Detune", "linear", { unit: "cents" }),
  moving("oscA.unison.spread", "oscAUnisonSpread", "Spread A", "OSC A Unison Spread", "linear"),
  sampleStart("oscASampleStart", "Start A", "OSC A Sample Start", "oscA.source.startMs"),
  moving("oscB.fineCents", "oscBFine", "Fine B", "OSC B Fine Tune", "linear", { unit: "cents" }),
  moving("oscB.unison.detuneCents", "oscBUnisonDetune", "Detune B", "OSC B Unison Detune", "linear", { unit: "cents" }),
  moving("oscB.unison.spread", "oscBUnisonSpread", "Spread B", "OSC B Unison Spread", "linear"),
  sampleStart("oscBSampleStart", "Start B", "OSC B Sample Start", "oscB.source.startMs"),
  moving("filter.keytrack", "filterKeytrack", "Key Trk", "Filter Keytrack", "linear", { requires: "filter" }),
  moving("filter.velocityToFilter", "filterVelocity", "Vel Filt", "Filter Velocity", "linear", { requires: "filter" }),
  time("amp.envelope.delayMs", "ampDelay", "Amp Dly", "Amp Envelope Delay"),
  time("amp.envelope.attackMs", "ampAttack", "Amp Atk", "Amp Envelope Attack"),
  time("amp.envelope.decayMs", "ampDecay", "Amp Dec", "Amp Envelope Decay"),
  sustain("amp.envelope.sustain", "ampSustain", "Amp Sus", "Amp Envelope Sustain"),
  time("amp.envelope.releaseMs", "ampRelease", "Amp Rel", "Amp Envelope Release"),
  time("env2.envelope.attackMs", "env2Attack", "Env2 Atk", "Envelope 2 Attack"),
  time("env2.envelope.decayMs", "env2Decay", "Env2 Dec", "Envelope 2 Decay"),
  sustain("env2.envelope.sustain", "env2Sustain", "Env2 Sus", "Envelope 2 Sustain"),
  time("env2.envelope.releaseMs", "env2Release", "Env2 Rel", "Envelope 2 Release"),
  time("env3.envelope.attackMs", "env3Attack", "Env3 Atk", "Envelope 3 Attack"),
  time("env3.envelope.decayMs", "env3Decay", "Env3 Dec", "Envelope 3 Decay"),
  sustain("env3.envelope.sustain", "env3Sustain", "Env3 Sus", "Envelope 3 Sustain"),
  time("env3.envelope.releaseMs", "env3Release", "Env3 Rel", "Envelope 3 Release"),
  moving("lfo1.rateHz", "lfo1Rate", "LFO1 Rate", "LFO 1 Rate", "octaves", {
    span: 12,
    requires: "lfo1",
    requiresFreeRate: true,
  }),
  moving("lfo1.phaseDeg", "lfo1Phase", "LFO1 Phase", "LFO 1 Phase", "phase", { unit: "degrees", requires: "lfo1" }),
  time("lfo1.fadeInMs", "lfo1Fade", "LFO1 Fade", "LFO 1 Fade In", { requires: "lfo1" }),
  moving("lfo2.rateHz", "lfo2Rate", "LFO2 Rate", "LFO 2 Rate", "octaves", {
    span: 12,
    requires: "lfo2",
    requiresFreeRate: true,
  }),
  moving("lfo2.phaseDeg", "lfo2Phase", "LFO2 Phase", "LFO 2 Phase", "phase", { unit: "degrees", requires: "lfo2" }),
  time("lfo2.fadeInMs", "lfo2Fade", "LFO2 Fade", "LFO 2 Fade In", { requires: "lfo2" }),
] as const satisfies readonly SynthModDestinationInput[];

/**
 * Grows with the table: a new row's id is part of the union at once.
 */
export type SynthModDestinationId = (typeof ROWS)[number]["id"];

/** The synth parameters that a destination moves. */
export type SynthModulatedPath = ParamOf<(typeof ROWS)[number]>;
/**
 * Works through the union row by row. Rows written out without a param give never, and so do those
 * of pitch and sampleStart, whose param is typed never. NonNullable takes away the undefined that
 * an optional property brings along.
 */
type ParamOf<Row> = Row extends SynthModDestinationInput
  ? "param" extends keyof Row
    ? NonNullable<Row["param"]>
    : never
  : never;

/** Every modulation destination, in the order of the grid's rows. */
export const DESTINATION_INPUTS: readonly SynthModDestinationInput<SynthModDestinationId>[] = ROWS;

export const SYNTH_MOD_DESTINATION_IDS: readonly SynthModDestinationId[] = DESTINATION_INPUTS.map(({ id }) => id);

/**
 * Leaves out id and param, so that extras can adjust a row but not turn it into another
 * destination.
 */
type Extras = Partial<Omit<SynthModDestinationInput, "id" | "param">>;

/** A destination that is one synth parameter. */
function moving<Id extends string, Param extends SynthParamPath>(
  param: Param,
  id: Id,
  label: string,
  title: string,
  curve: SynthModCurve,
  extras: Extras = {},
): SynthModDestinationInput<Id, Param> {
  // Extras come last so that they win: time passes timing "noteOn", which replaces "continuous"
  // here. Without extras a row touches just its own parameter.
  return { id, label, title, curve, timing: "continuous", param, touch: [param], ...extras };
}

/**
 * Like moving, but with a row that is always in the grid.
 */
function gridRow<Id extends string, Param extends SynthParamPath>(
  param: Param,
  id: Id,
  label: string,
  title: string,
  curve: SynthModCurve,
  extras: Extras = {},
): SynthModDestinationInput<Id, Param> {
  return moving(param, id, label, title, curve, { fixedRow: true, ...extras });
}

/** The times and levels of an envelope are settled when its note starts. */
function time<Id extends string, Param extends SynthParamPath>(
  param: Param,
  id: Id,
  label: string,
  title: string,
  extras: Extras = {},
): SynthModDestinationInput<Id, Param> {
  // Serves the LFO fades as well as the envelope times, which makes twelve rows with this curve.
  return moving(param, id, label, title, "time", { timing: "noteOn", span: 1, ...extras });
}

/**
 * A level and not a time, hence linear. It states no span, so a depth of 1 covers the whole width
 * of the parameter's range.
 */
function sustain<Id extends string, Param extends SynthParamPath>(
  param: Param,
  id: Id,
  label: string,
  title: string,
): SynthModDestinationInput<Id, Param> {
  return moving(param, id, label, title, "linear", { timing: "noteOn" });
}

/**
 * Octave and coarse semitones together make the pitch, so there is no single param; touch names
 * both paths instead.
 */
function pitch<Id extends string>(
  id: Id,
  label: string,
  title: string,
  touch: readonly string[],
): SynthModDestinationInput<Id, never> {
  // 2400 cents are two octaves. The span is stated because the default, max - min, would be 4800:
  // with 2400 a depth of 0.5 moves the pitch by 1200 cents, one octave up.
  const range = { min: -2400, max: 2400, unit: "cents" };
  return { id, label, title, curve: "pitch", timing: "continuous", range, span: 2400, fixedRow: true, touch };
}

function sampleStart<Id extends string>(
  id: Id,
  label: string,
  title: string,
  touched: string,
): SynthModDestinationInput<Id, never> {
  // Read from the field's own rule, so that the range follows when the limits of startMs change.
  const { min, max } = SYNTH_SAMPLE_WINDOW_FIELDS.startMs;
  const range = { min, max, unit: "ms" };
  return { id, label, title, curve: "sampleLength", timing: "noteOn", range, span: 1, touch: [touched] };
}
