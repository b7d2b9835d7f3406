import {
  DEFAULT_SYNTH_PATCH,
  DESTINATION_INPUTS,
  isRecord,
  SYNTH_INSTRUMENT_PARAM_SPECS,
  SYNTH_MOD_DESTINATION_IDS,
  SYNTH_MOD_DESTINATIONS,
  type SynthModDestinationId,
} from "@corvane/sound-catalog";
import { SINE, SQUARE } from "./wavetables.ts";

// What a patch is made of, each part a number. The modulation destinations come first, in their own order.

interface Parameter {
  /** Where the engine's patch has it. */
  path: string;
  min: number;
  max: number;
  /** Only for what the default patch lacks. */
  fallback?: number;
  /** Makes the number where the patch holds something else. */
  read?: (value: unknown) => unknown;
  /** Is played in octaves, so that it glides and is modulated by what is heard. */
  octaves?: boolean;
  /** How much longer than others it glides; 0 where there is nothing between two of its values. */
  glide?: number;
}

/** What the filter lets through of its input, of its band and of what lies below the cutoff. */
const FILTER_MIXES: Readonly<Record<string, readonly number[]>> = {
  off: [1, 0, 0],
  lowpass: [0, 0, 1],
  highpass: [1, -1, -1],
  bandpass: [0, 1, 0],
  notch: [1, -1, 0],
};

/** The source of an oscillator that plays a waveform; any other is the number of a sample's buffer. */
export const WAVEFORM_SOURCE = -1;
const MISSING_SAMPLE = -2;

/** The pitch wheel bends by two semitones, as players expect, unless the patch has a use of its own for it. */
const BEND_CENTS = 200;

export const LFO_SHAPES = ["sine", "triangle", "saw", "square", "sampleHold"];

const OSCILLATOR = {
  On: gliding("enabled", 0, 1),
  Octave: whole("octave", -2, 2),
  Semitones: whole("coarseSemitones", -48, 48),
  // One voice after another comes or goes.
  Voices: { ...whole("unison.voices", 1, 8), glide: 3 },
  Source: { ...jumping("source", MISSING_SAMPLE, Number.MAX_SAFE_INTEGER), read: readSource },
  RootNote: jumping("source.rootMidiNote", 0, 127, 60),
  TracksPitch: jumping("source.pitchTracking", 0, 1, 1),
  End: jumping("source.endMs", 0, 5000, Number.POSITIVE_INFINITY),
  FadeIn: jumping("source.fadeInMs", 0, 500, 0),
  // The editor shows this length for a fade that was never set.
  FadeOut: jumping("source.fadeOutMs", 0, 500, 20),
  EndsWithNote: { ...jumping("source.playbackMode", 0, 1, 0), read: (mode: unknown) => mode === "gate" },
};

const LFO = {
  On: gliding("enabled", 0, 1),
  Shape: { ...jumping("waveform", 0, 4), read: (waveform: unknown) => LFO_SHAPES.indexOf(String(waveform)) },
  Retriggers: jumping("retrigger", 0, 1),
  /** In beats; 0 stands for a free rate. */
  Period: jumping("syncPeriodBeats", 0, 1024, 0),
};

const VOICE = {
  subOn: gliding("sub.enabled", 0, 1),
  subShape: { ...gliding("sub.waveform", SINE, SQUARE), read: (name: unknown) => (name === "square" ? SQUARE : SINE) },
  subOctave: whole("sub.octave", -2, -1),
  noiseOn: gliding("noise.enabled", 0, 1),
  filterInput: { ...gliding("filter", -1, 1), read: (filter: unknown) => readFilterMix(filter)[0] },
  filterBand: { ...gliding("filter", -1, 1), read: (filter: unknown) => readFilterMix(filter)[1] },
  filterLow: { ...gliding("filter", -1, 1), read: (filter: unknown) => readFilterMix(filter)[2] },
  velocityToAmp: gliding("velocityToAmp", 0, 1),
  masterLevel: gliding("masterLevel", 0, 1),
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
type ParameterName =
  | SynthModDestinationId
  | `${OscillatorId}${keyof typeof OSCILLATOR}`
  | `${LfoId}${keyof typeof LFO}`
  | keyof typeof VOICE;

const ROWS: readonly (readonly [ParameterName, Parameter])[] = [
  ...DESTINATION_INPUTS.map(({ id, param }) => [id, destination(id, param)] as const),
  ...section("oscA", OSCILLATOR),
  ...section("oscB", OSCILLATOR),
  ...section("lfo1", LFO),
  ...section("lfo2", LFO),
  ...(Object.entries(VOICE) as [keyof typeof VOICE, Parameter][]),
];

export const PARAMETER_COUNT = ROWS.length;
const PARAMETERS = ROWS.map(([, parameter]) => parameter);
const KEYS = PARAMETERS.map(({ path }) => path.split("."));

const { amp, ...defaultSections } = DEFAULT_SYNTH_PATCH;
const DEFAULT_PATCH = { ...defaultSections, ampEnvelope: amp.envelope, velocityToAmp: amp.velocityToAmp };
const FALLBACKS = PARAMETERS.map(({ fallback }, place) => fallback ?? numberAt(place, valueAt(DEFAULT_PATCH, place)));

/** The place of each parameter in the list. */
export const AT = Object.fromEntries(ROWS.map(([name], place) => [name, place])) as Readonly<
  Record<ParameterName, number>
>;

/** What the length of a glide is multiplied by for each parameter. */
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

/** The engine's patch holds the amplitude's settings one step higher than the patch that is edited. */
function wirePath(path: string): string {
  return path.replace("amp.envelope", "ampEnvelope").replace("amp.velocityToAmp", "velocityToAmp");
}

function section<Id extends string, Name extends string>(id: Id, parameters: Record<Name, Parameter>) {
  return (Object.entries(parameters) as [Name, Parameter][]).map(
    ([name, parameter]) => [`${id}${name}`, { ...parameter, path: `${id}.${parameter.path}` }] as const,
  );
}

function gliding(path: string, min: number, max: number, fallback?: number): Parameter {
  return { path, min, max, fallback };
}

function whole(path: string, min: number, max: number): Parameter {
  return { path, min, max, read: (value) => Math.round(Number(value)) };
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
