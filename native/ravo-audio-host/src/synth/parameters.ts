import {
  DEFAULT_SYNTH_PATCH,
  DESTINATION_INPUTS,
  type FieldRule,
  isRecord,
  SYNTH_FIELD_BY_PATH,
  SYNTH_INSTRUMENT_PARAM_SPECS,
  SYNTH_LFO_WAVEFORMS,
  SYNTH_MOD_DESTINATION_IDS,
  SYNTH_MOD_DESTINATIONS,
  type SynthFieldPath,
  type SynthModDestinationId,
  type SynthModulatedPath,
} from "@corvane/sound-catalog";
import { SINE, SQUARE } from "./wavetables.ts";

// The parameters of a patch, as one list of numbers. The modulation destinations come first, in their own order.

interface Parameter {
  /** The parameter's path in the engine's patch. */
  path: string;
  min: number;
  max: number;
  /** The value for patches that lack the parameter, where it is neither the default patch's value nor `usual`. */
  fallback?: number;
  /** The field's default value, for fields that the default patch lacks. */
  usual?: unknown;
  /** Turns the field's value into a number where it isn't one. */
  read?: (value: unknown) => unknown;
  /** Kept as a logarithm to base 2, so that glides and modulation move it in octaves, as it is heard. */
  octaves?: boolean;
  /** The factor by which its glides are longer than others; 0 if there is nothing between two of its values. */
  glide?: number;
}

/** The filter types, as levels of the filter's input, band and low output. */
const FILTER_MIXES: Readonly<Record<string, readonly number[]>> = {
  off: [1, 0, 0],
  lowpass: [0, 0, 1],
  highpass: [1, -1, -1],
  bandpass: [0, 1, 0],
  notch: [1, -1, 0],
};

/** The source of an oscillator that plays a waveform. Any other source is the id of a sample buffer. */
export const WAVEFORM_SOURCE = -1;
const MISSING_SAMPLE = -2;

/** The pitch wheel bends by two semitones, as players expect, unless the patch routes it somewhere itself. */
const BEND_CENTS = 200;

export const LFO_SHAPES: readonly string[] = SYNTH_LFO_WAVEFORMS;

/** The engine's name for a field of the patch, and what the catalog's rule for it doesn't say. */
type Place = readonly [name: string, details?: Omit<Partial<Parameter>, "path">];

/**
 * The fields that can't be modulated. A new one doesn't compile before it has an entry; null stands for a field without
 * a parameter of its own.
 */
type Places<Path extends string> = Readonly<Record<Path, Place | null>>;
type Unmodulated = Exclude<SynthFieldPath, SynthModulatedPath>;
type FieldOf<Section extends string> = Unmodulated extends infer Path
  ? Path extends `${Section}.${infer Field}`
    ? Field
    : never
  : never;

/** For parameters with nothing between two of their values, which jump instead of gliding. */
const JUMPS = { glide: 0 };

const OSCILLATOR = {
  enabled: ["On"],
  octave: ["Octave"],
  coarseSemitones: ["Semitones"],
  // Voices come and go one after the other, which takes a longer glide.
  "unison.voices": ["Voices", { glide: 3 }],
  // Not rounded, since the pitch of a recording may lie between two keys.
  "source.rootMidiNote": ["RootNote", { ...JUMPS, read: Number }],
  "source.pitchTracking": ["TracksPitch", JUMPS],
  // Its parameter is among the modulation destinations.
  "source.startMs": null,
  "source.endMs": ["End", { ...JUMPS, fallback: Number.POSITIVE_INFINITY }],
  "source.fadeInMs": ["FadeIn", JUMPS],
  // The editor shows this length for a fade-out that was never set.
  "source.fadeOutMs": ["FadeOut", { ...JUMPS, fallback: 20 }],
  "source.playbackMode": ["EndsWithNote"],
} as const satisfies Places<FieldOf<"oscA">>;

const LFO = {
  enabled: ["On"],
  waveform: ["Shape"],
  // The engine's patch has the period in beats instead.
  rateMode: null,
  retrigger: ["Retriggers", JUMPS],
} as const satisfies Places<FieldOf<"lfo1">>;

const VOICE = {
  "sub.enabled": ["subOn"],
  "sub.waveform": [
    "subShape",
    { min: SINE, max: SQUARE, read: (name: unknown) => (name === "square" ? SQUARE : SINE), glide: 1 },
  ],
  "sub.octave": ["subOctave"],
  "noise.enabled": ["noiseOn"],
  "noise.type": null,
  // The parameters `filterInput`, `filterBand` and `filterLow` stand for both.
  "filter.enabled": null,
  "filter.mode": null,
  "amp.velocityToAmp": ["velocityToAmp"],
  masterLevel: ["masterLevel"],
} as const satisfies Places<Exclude<Unmodulated, `${OscillatorId | LfoId}.${string}`>>;

/** What the engine's patch has in addition to the fields of the edited patch. */
const OTHERS = {
  oscASource: source("oscA"),
  oscBSource: source("oscB"),
  lfo1Period: period("lfo1"),
  lfo2Period: period("lfo2"),
  filterInput: { ...gliding("filter", -1, 1), read: (filter: unknown) => readFilterMix(filter)[0] },
  filterBand: { ...gliding("filter", -1, 1), read: (filter: unknown) => readFilterMix(filter)[1] },
  filterLow: { ...gliding("filter", -1, 1), read: (filter: unknown) => readFilterMix(filter)[2] },
  gain: gliding("gain", 0, 16, 1),
  bendCents: {
    ...gliding("modMatrix", 0, BEND_CENTS),
    read: (matrix: unknown) => (hasBendRoute(matrix) ? 0 : BEND_CENTS),
  },
  // These come from the track, not from its patch.
  modWheel: gliding("modWheel", 0, 1, 0),
  pitchBend: gliding("pitchBend", -1, 1, 0),
  tempo: jumping("tempo", 1, 1000, 120),
};

type OscillatorId = "oscA" | "oscB";
type LfoId = "lfo1" | "lfo2";
type NameIn<Section> = Extract<Section[keyof Section], Place>[0];
type ParameterName =
  | SynthModDestinationId
  | `${OscillatorId}${NameIn<typeof OSCILLATOR>}`
  | `${LfoId}${NameIn<typeof LFO>}`
  | NameIn<typeof VOICE>
  | keyof typeof OTHERS;

const ROWS: readonly (readonly [ParameterName, Parameter])[] = [
  ...DESTINATION_INPUTS.map(({ id, param }) => [id, destination(id, param)] as const),
  ...section("oscA", OSCILLATOR),
  ...section("oscB", OSCILLATOR),
  ...section("lfo1", LFO),
  ...section("lfo2", LFO),
  ...section("", VOICE),
  ...(Object.entries(OTHERS) as [keyof typeof OTHERS, Parameter][]),
];

export const PARAMETER_COUNT = ROWS.length;
const PARAMETERS = ROWS.map(([, parameter]) => parameter);
const KEYS = PARAMETERS.map(({ path }) => path.split("."));

const { amp, ...defaultSections } = DEFAULT_SYNTH_PATCH;
const DEFAULT_PATCH = { ...defaultSections, ampEnvelope: amp.envelope, velocityToAmp: amp.velocityToAmp };
const FALLBACKS = PARAMETERS.map(
  ({ fallback, usual }, place) => fallback ?? numberAt(place, valueAt(DEFAULT_PATCH, place) ?? usual),
);

/** The place of each parameter in the list. */
export const AT = Object.fromEntries(ROWS.map(([name], place) => [name, place])) as Readonly<
  Record<ParameterName, number>
>;

/** The factor for the length of each parameter's glides. */
export const GLIDES = Float64Array.from(PARAMETERS, ({ glide = 1 }) => glide);

const PLACE_BY_AUTOMATION_PATH = new Map(
  SYNTH_INSTRUMENT_PARAM_SPECS.map(({ targetId }) => {
    const path = targetId.slice("instrument.synth.".length);
    return [path, PARAMETERS.findIndex((parameter) => parameter.path === wirePath(path))];
  }),
);

/** Fills the list from an engine patch. What the patch lacks is played as in the default one. */
export function readParameters(patch: unknown, into: Float64Array) {
  for (let place = 0; place < PARAMETER_COUNT; place++) into[place] = playedValue(place, valueAt(patch, place));
}

/** The place of an automated parameter, such as "filter.cutoffHz"; undefined for one that the synthesizer lacks. */
export function automatedPlace(path: string): number | undefined {
  return PLACE_BY_AUTOMATION_PATH.get(path);
}

export function playedValue(place: number, value: unknown): number {
  const { min, max, octaves } = PARAMETERS[place];
  const given = numberAt(place, value);
  const held = Number.isFinite(given) ? Math.min(Math.max(given, min), max) : FALLBACKS[place];
  return octaves ? Math.log2(held) : held;
}

function valueAt(patch: unknown, place: number): unknown {
  let value = patch;
  for (const key of KEYS[place]) value = isRecord(value) ? value[key] : undefined;
  return value;
}

function numberAt(place: number, value: unknown): number {
  const { read } = PARAMETERS[place];
  return value === undefined || value === null ? Number.NaN : Number(read ? read(value) : value);
}

function destination(id: SynthModDestinationId, param: string | undefined): Parameter {
  const { curve, min, max } = SYNTH_MOD_DESTINATIONS[SYNTH_MOD_DESTINATION_IDS.indexOf(id)];
  if (param) return { path: wirePath(param), min, max, octaves: curve === "octaves" };
  if (curve === "sampleLength") return jumping(`${id.slice(0, 4)}.source.startMs`, min, max, 0);
  // The patch has no value for the others: they are what the note itself brings.
  return gliding(id, 0, 1, curve === "gain" ? 1 : 0);
}

/** The engine's patch has the fields of `amp` one level higher than the edited patch. */
function wirePath(path: string): string {
  return path.replace("amp.envelope", "ampEnvelope").replace("amp.", "");
}

function section(id: "" | OscillatorId | LfoId, places: Places<string>) {
  return Object.entries(places).flatMap(([field, place]) => {
    if (!place) return [];
    const [name, details] = place;
    const path = (id ? `${id}.${field}` : field) as SynthFieldPath;
    return [[`${id}${name}` as ParameterName, { path: wirePath(path), ...readingOf(path), ...details }] as const];
  });
}

/** How a field becomes a number: a switch is 0 or 1, a text its place among the choices. */
function readingOf(path: SynthFieldPath): Omit<Parameter, "path"> {
  const rule: FieldRule = SYNTH_FIELD_BY_PATH[path];
  const usual = rule.default;
  if (rule.kind === "switch") return { min: 0, max: 1, usual };
  if (rule.kind === "number") {
    const { min, max, isWhole } = rule;
    return { min, max, usual, ...(isWhole && { read: (value) => Math.round(Number(value)) }) };
  }
  const choices: readonly unknown[] = rule.choices;
  const numbers = choices.filter((choice) => typeof choice === "number");
  if (numbers.length > 0) return { min: Math.min(...numbers), max: Math.max(...numbers), usual };
  return { min: 0, max: choices.length - 1, usual, read: (value) => choices.indexOf(value), ...JUMPS };
}

function source(id: OscillatorId): Parameter {
  return { ...jumping(`${id}.source`, MISSING_SAMPLE, Number.MAX_SAFE_INTEGER), read: readSource };
}

/** The LFO's period in beats; 0 stands for a free rate. */
function period(id: LfoId): Parameter {
  return jumping(`${id}.syncPeriodBeats`, 0, 1024, 0);
}

function gliding(path: string, min: number, max: number, fallback?: number): Parameter {
  return { path, min, max, fallback };
}

function jumping(path: string, min: number, max: number, fallback?: number): Parameter {
  return { path, min, max, fallback, glide: 0 };
}

function readSource(source: unknown): number {
  if (!isRecord(source) || source.mode !== "sample") return WAVEFORM_SOURCE;
  return typeof source.bufferId === "number" ? source.bufferId : MISSING_SAMPLE;
}

function hasBendRoute(matrix: unknown): boolean {
  return Array.isArray(matrix) && matrix.some((route) => isRecord(route) && route.source === "pitchBend");
}

function readFilterMix(filter: unknown): readonly number[] {
  if (!isRecord(filter) || filter.enabled === false) return FILTER_MIXES.off;
  return FILTER_MIXES[String(filter.mode)] ?? FILTER_MIXES.lowpass;
}
