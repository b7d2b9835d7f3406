/*
 * Turns the parsed JSON of a manifest into typed instruments and presets, and is lenient about
 * single entries but not about the file's overall shape. `readManifest` reads the facts that
 * instruments and presets share with one helper, then presets with their zones. A list from before
 * presets gets one made for each instrument, so readers handle a single form. Sample values pass
 * through unchecked.
 */
import { type DeviceKind, isRecord } from "@corvane/sound-catalog";

/** What the instrument library offers, as its "manifest.json" lists it. */
export interface InstrumentManifest {
  /**
   * Decides how sample values are converted later on, so it has to be passed along with the
   * samples.
   */
  readonly version?: number;
  /** Which of the samples' values are in units that earlier versions hadn't. */
  readonly generatorUnits: Readonly<Record<string, unknown>>;
  readonly instruments: readonly ManifestInstrument[];
  readonly presets: readonly ManifestPreset[];
}

export interface ManifestInstrument extends ManifestFacts {
  readonly samples: readonly ManifestSample[];
}

/** A sample file with its place on the keyboard and its sound. `toSampleEntry` checks what is in it. */
export type ManifestSample = Readonly<Record<string, unknown>>;

export interface ManifestPreset extends ManifestFacts {
  readonly bank: number;
  readonly program: number;
  readonly globalGenerators?: Readonly<Record<string, unknown>>;
  readonly zones: readonly ManifestPresetZone[];
}

/**
 * Says which keys and velocities an instrument covers within a preset. Bounds the file doesn't
 * give as numbers become 0 and 127, the full MIDI range.
 */
export interface ManifestPresetZone {
  readonly id: string;
  readonly instrumentId: string;
  readonly keyLow: number;
  readonly keyHigh: number;
  readonly velocityLow: number;
  readonly velocityHigh: number;
  readonly generators?: Readonly<Record<string, unknown>>;
}

interface ManifestFacts {
  readonly id: string;
  /** The id, where the library gives no name. */
  readonly displayName: string;
  readonly category?: string;
  readonly deviceKind?: DeviceKind;
  readonly description?: string;
}

const OLDEST_VERSION_WITH_PRESETS = 2;

/** Nothing for what isn't such a list. Entries that can't be used are left out. */
export function readManifest(file: unknown): InstrumentManifest | undefined {
  // The array of instruments is the one thing a file must have; presets alone aren't enough.
  if (!isRecord(file) || !Array.isArray(file.instruments)) return undefined;
  const version = typeof file.version === "number" ? file.version : undefined;
  const instruments = records(file.instruments).flatMap((instrument) => {
    const facts = readFacts(instrument);
    return facts ? [{ ...facts, samples: records(instrument.samples) }] : [];
  });
  const presets = records(file.presets).flatMap(readPreset);
  const generatorUnits = isRecord(file.generatorUnits) ? file.generatorUnits : {};
  // A file of version 2 or later without presets is taken at its word and keeps an empty list.
  // Presets are made up only when there are none and the version is lower or missing.
  if (presets.length > 0 || (version ?? 0) >= OLDEST_VERSION_WITH_PRESETS)
    return { version, generatorUnits, instruments, presets };
  return {
    version: OLDEST_VERSION_WITH_PRESETS,
    generatorUnits,
    instruments,
    presets: instruments.map(wholeInstrumentPreset),
  };
}

/**
 * The id is the one required fact, and an empty one counts as missing. An empty display name also
 * falls back to the id, and an unknown device kind becomes undefined so that it can be derived
 * later.
 */
function readFacts({ id, displayName, category, deviceKind, description }: ManifestSample): ManifestFacts | undefined {
  if (typeof id !== "string" || !id) return undefined;
  return {
    id,
    displayName: text(displayName) || id,
    category: text(category),
    deviceKind: deviceKind === "synth" || deviceKind === "sampler" || deviceKind === "drums" ? deviceKind : undefined,
    description: text(description),
  };
}

/**
 * Returns a list of one or none, so that `flatMap` drops presets without an id.
 */
function readPreset(preset: ManifestSample): ManifestPreset[] {
  const facts = readFacts(preset);
  if (!facts) return [];
  return [
    {
      ...facts,
      bank: numberOr(preset.bank, 0),
      program: numberOr(preset.program, 0),
      globalGenerators: isRecord(preset.globalGenerators) ? preset.globalGenerators : undefined,
      zones: records(preset.zones).map((zone) => ({
        id: text(zone.id) ?? "",
        instrumentId: text(zone.instrumentId) ?? "",
        keyLow: numberOr(zone.keyLow, 0),
        keyHigh: numberOr(zone.keyHigh, 127),
        velocityLow: numberOr(zone.velocityLow, 0),
        velocityHigh: numberOr(zone.velocityHigh, 127),
        generators: isRecord(zone.generators) ? zone.generators : undefined,
      })),
    },
  ];
}

/** The first libraries had none. */
function wholeInstrumentPreset({ samples: _, deviceKind: __, ...facts }: ManifestInstrument): ManifestPreset {
  // "Piano" gives the preset "Piano:default" with the zone "Piano:default:zone0". The part before
  // the colon must stay the instrument's id, because the preset's device kind is derived from it.
  const id = `${facts.id}:default`;
  const zone = {
    id: `${id}:zone0`,
    instrumentId: facts.id,
    keyLow: 0,
    keyHigh: 127,
    velocityLow: 0,
    velocityHigh: 127,
  };
  // The new id has to follow the spread, or the instrument's own id would overwrite it.
  return { ...facts, id, bank: 0, program: 0, zones: [zone] };
}

/**
 * A missing or malformed list reads as empty, so callers can map over it without a check.
 */
const records = (value: unknown): readonly ManifestSample[] => (Array.isArray(value) ? value.filter(isRecord) : []);
const text = (value: unknown): string | undefined => (typeof value === "string" ? value : undefined);
/**
 * A number written as a string counts as missing: "64" gives the fallback. Numbers are taken as
 * they are, without a range check.
 */
const numberOr = (value: unknown, fallback: number): number => (typeof value === "number" ? value : fallback);
