/*
 * Holds the catalogue of one-shot samples that oscillators can play and answers lookups by id.
 * Each row states only what differs between samples; curatedSource adds the shared values and
 * gathers the file's facts under asset. The finished array is frozen in depth while the module
 * loads, and the map and the id list are then derived from it, so both follow its content and
 * order. Lookups take any value and answer false or null for what is no known id.
 */
import { deepFreeze } from "../../record.ts";
import { DRUM_KIT_SAMPLE_FILES } from "./drumKitSampleFiles.ts";

/** A built-in sample that an oscillator can play; patches and presets store its id. */
export interface SynthCuratedSource {
  /**
   * Must stay as it is once it is in use, because a stored patch finds its sample by nothing else.
   */
  readonly id: string;
  /**
   * The same "1" for each sample, set in curatedSource and not in the rows.
   */
  readonly revision: string;
  readonly label: string;
  readonly category: "texture" | "synth" | "percussion" | "pluck";
  readonly tags: readonly string[];
  readonly asset: SynthCuratedAsset;
  /**
   * The note of the recording itself: 60 for the C4 samples, 69 for the A4 one.
   */
  readonly rootMidiNote: number;
  /**
   * True for the four tonal samples and false for the kick and the snare.
   */
  readonly pitchTracking: boolean;
  /**
   * In milliseconds; 0 for the two drums, whose attack a fade would soften.
   */
  readonly fadeInMs: number;
  readonly fadeOutMs: number;
  readonly playbackMode: "oneShot";
  /** Loudness facts; none are measured yet. */
  readonly normalization: Readonly<Record<string, never>>;
  readonly provenance: SynthCuratedProvenance;
}

interface SynthCuratedAsset {
  /** Below the folder of instrument samples. */
  readonly relativePath: string;
  /**
   * Belongs to the exact bytes of the file, as byteLength does, so a replaced file needs both
   * renewed.
   */
  readonly contentHash: string;
  readonly byteLength: number;
  readonly mediaType: "audio/flac" | "audio/wav";
  readonly durationSeconds: number;
  readonly channels: number;
  readonly sampleRate: number;
}

interface SynthCuratedProvenance {
  readonly kind: "curated";
  readonly license: "pending-rights-review";
  readonly sourceLabel: string;
  readonly notes: string;
}

/**
 * One frozen empty object serves all samples; the type allows no entry in it until
 * SynthCuratedSource is widened.
 */
const NOT_MEASURED: SynthCuratedSource["normalization"] = Object.freeze({});

/**
 * Shared by all samples. deepFreeze passes over an object that is already frozen, so a nested
 * object added here would have to be frozen here as well.
 */
const PROVENANCE: SynthCuratedProvenance = Object.freeze({
  kind: "curated",
  license: "pending-rights-review",
  sourceLabel: "Ravo starter-instrument one-shots",
  notes:
    "The final license and provenance wording still awaits a rights review. " +
    "The pending value is not an approved license grant.",
});

/**
 * The order of the rows is the order of SYNTH_OSCILLATOR_SAMPLE_IDS, which a test pins. Ids must
 * differ: of two equal ones the map would keep the later row, while the list would show both.
 */
export const SYNTH_CURATED_SOURCE_CATALOG: readonly SynthCuratedSource[] = deepFreeze([
  curatedSource({
    id: "lofi-c4-one-shot",
    label: "Lofi C4",
    category: "texture",
    tags: ["lofi", "keys", "oneshot", "c4"],
    rootMidiNote: 60,
    pitchTracking: true,
    fadeInMs: 1,
    fadeOutMs: 20,
    relativePath: "og-multisampled/Lofi/Lofi-C4.flac",
    contentHash: "58cb5def6d7141d57fc9c9aa37df9247c561cc66fb630dbae8d0bc63ddb24172",
    byteLength: 1089931,
    mediaType: "audio/flac",
    durationSeconds: 10.6666666667,
  }),
  curatedSource({
    id: "square-saw-c4-one-shot",
    label: "Square Saw C4",
    category: "synth",
    tags: ["square", "saw", "synth", "oneshot", "c4"],
    rootMidiNote: 60,
    pitchTracking: true,
    fadeInMs: 1,
    fadeOutMs: 15,
    relativePath: "og-multisampled/SquareSaw/SquareSaw-C4.flac",
    contentHash: "1b300b41ce11f9dfb748c53dbb79b648a8ee7395ddad80a6a54b3a8ca5cec41f",
    byteLength: 1359943,
    mediaType: "audio/flac",
    durationSeconds: 8,
  }),
  curatedSource({
    id: "kick-transient",
    label: "Kick Transient",
    category: "percussion",
    tags: ["kick", "drums", "transient", "oneshot"],
    rootMidiNote: 36,
    pitchTracking: false,
    fadeInMs: 0,
    fadeOutMs: 10,
    relativePath: `og-multisampled/ElectronicDrumsKit/${DRUM_KIT_SAMPLE_FILES.ElectronicDrumsKit[35]}`,
    contentHash: "590b288006ff79f98c63792034adf2f53fa027bd291cac91ad792c7c77358ef6",
    byteLength: 90292,
    mediaType: "audio/wav",
    durationSeconds: 0.2552154195,
  }),
  curatedSource({
    id: "snare-transient",
    label: "Snare Transient",
    category: "percussion",
    tags: ["snare", "drums", "transient", "oneshot"],
    rootMidiNote: 38,
    pitchTracking: false,
    fadeInMs: 0,
    fadeOutMs: 10,
    relativePath: `og-multisampled/AcousticDrumKit/${DRUM_KIT_SAMPLE_FILES.AcousticDrumKit[38]}`,
    contentHash: "391bf50496c06f8d6b668d0648be59fcc11bd6c2cab5de8776861560fb96eec7",
    byteLength: 1007644,
    mediaType: "audio/wav",
    durationSeconds: 2.8554875283,
  }),
  curatedSource({
    id: "synth_oneshot_pluck_c4",
    label: "Pluck C4",
    category: "pluck",
    tags: ["pluck", "oneshot", "c4"],
    rootMidiNote: 60,
    pitchTracking: true,
    fadeInMs: 1,
    fadeOutMs: 20,
    relativePath: "og-multisampled/WidePluck/WidePluck-C4.flac",
    contentHash: "7bfbb72c9495a75bb0d70b20c4f3f262e9888945a9d142d736ae7c456dab265d",
    byteLength: 468362,
    mediaType: "audio/flac",
    durationSeconds: 4,
  }),
  curatedSource({
    id: "synth_oneshot_click_a4",
    label: "Click A4",
    category: "pluck",
    tags: ["click", "pluck", "oneshot", "a4"],
    rootMidiNote: 69,
    pitchTracking: true,
    fadeInMs: 1,
    fadeOutMs: 15,
    relativePath: "og-multisampled/WidePluck/WidePluck-A4.flac",
    contentHash: "6d63475862f847cfb7aaff322e3a33ea8773699f703afea9cac82c5624f05ad1",
    byteLength: 492892,
    mediaType: "audio/flac",
    durationSeconds: 4,
  }),
]);

/**
 * The key type is unknown so that unchecked input can be looked up without a cast. A Map compares
 * without conversion, so 3 or null just misses, and names such as "toString" find nothing, as they
 * would on a plain object.
 */
export const SYNTH_CURATED_SOURCE_BY_ID: ReadonlyMap<unknown, SynthCuratedSource> = new Map(
  SYNTH_CURATED_SOURCE_CATALOG.map((source) => [source.id, source]),
);

export const SYNTH_OSCILLATOR_SAMPLE_IDS: readonly string[] = Object.freeze(
  SYNTH_CURATED_SOURCE_CATALOG.map(({ id }) => id),
);

/** What an oscillator plays when it becomes a sampler and nothing else is named. */
export const DEFAULT_SYNTH_OSCILLATOR_SAMPLE_ID = "synth_oneshot_pluck_c4";

export function isKnownSynthOscillatorSampleId(sampleId: unknown): boolean {
  return SYNTH_CURATED_SOURCE_BY_ID.has(sampleId);
}

/**
 * Turns the map's undefined into null, so callers have one value to test for a missing sample.
 */
export function getSynthCuratedSource(sourceId: unknown): SynthCuratedSource | null {
  return SYNTH_CURATED_SOURCE_BY_ID.get(sourceId) ?? null;
}

/**
 * What a row has to state. Channels and sample rate are left out because curatedSource sets them
 * for all files.
 */
type CuratedFacts = Pick<
  SynthCuratedSource,
  "id" | "label" | "category" | "tags" | "rootMidiNote" | "pitchTracking" | "fadeInMs" | "fadeOutMs"
> &
  Omit<SynthCuratedAsset, "channels" | "sampleRate">;

function curatedSource(facts: CuratedFacts): SynthCuratedSource {
  // The rest pattern collects whatever is not named here, which is the path, hash, length, media
  // type and duration. A new fact about the sound rather than the file must be named in this list,
  // or it ends up inside asset.
  const { id, label, category, tags, rootMidiNote, pitchTracking, fadeInMs, fadeOutMs, ...file } = facts;
  // The fixed values hold for each row: a mono file, or one at 48000 Hz, could not be described
  // until channels and sampleRate became part of CuratedFacts.
  return {
    id,
    revision: "1",
    label,
    category,
    tags,
    asset: { ...file, channels: 2, sampleRate: 44100 },
    rootMidiNote,
    pitchTracking,
    fadeInMs,
    fadeOutMs,
    playbackMode: "oneShot",
    normalization: NOT_MEASURED,
    provenance: PROVENANCE,
  };
}
