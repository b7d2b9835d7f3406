/*
 * Judges whether a project can be exported and lists each obstacle as a blocker with a code and a
 * message. The query's kind and format hint settle a mode; the mode and kind decide which tracks,
 * samples and assets are needed, and those assets are held against a catalog.
 * evaluateExportReadiness gathers the findings in a fixed order, and the export is ready only when
 * there are none. Nothing is read from disk: the answer is as good as the input.
 */
import { collator, discoverTrackInstrumentAssets, type TrackInstrumentSettings } from "@corvane/project-ops";
import {
  isVersionedSynthPatch,
  normalizeSynthPatch,
  type ProjectAssetReference,
  type SynthSampleReference,
} from "@corvane/sound-catalog";
import { isFiniteNumber } from "../audioEngine/values.ts";
import type { ExportKind, ExportReadiness, ExportReadinessBlocker } from "../edges/plain/mediaExport.ts";
import {
  assetIdForClip,
  type ExportClip,
  type ExportTrack,
  hasNotes,
  listUnheardTrackIds,
} from "./exportableContent.ts";

// Evaluated by the page for its controls and by the main process for the export itself, each from what it knows.

export interface ExportReadinessQuery {
  /**
   * Wins over the hint where both are given; the hint must then agree with it.
   */
  kind?: ExportKind;
  formatHint?: string;
  rangeStartBeat?: number;
  rangeEndBeat?: number;
}

type AssetMetadata = Partial<Omit<ProjectAssetReference, "assetId">>;

interface ExportCatalogAsset extends AssetMetadata {
  assetId: string;
  /**
   * Only "present" makes an asset usable. Any other state ends up in the blocker's message.
   */
  localState: string;
}

interface ExportReadinessClip extends ExportClip {
  id: string;
  asset?: ({ assetId: string } & AssetMetadata) | null;
}

interface ExportReadinessTrack extends ExportTrack {
  instrumentSource?: TrackInstrumentSettings | null;
}

/**
 * The project's id and generation are copied into the answer without being judged, so that it can
 * be tied to the state it was made for.
 */
export interface ExportReadinessInput
  extends Pick<ExportReadiness, "projectId" | "workingGeneration" | "engineReady" | "engineDetail"> {
  query?: ExportReadinessQuery;
  clips?: readonly ExportReadinessClip[];
  tracks?: readonly ExportReadinessTrack[];
  assets?: readonly ExportCatalogAsset[];
  /** Taken instead of `assets`. */
  catalogById?: ReadonlyMap<string, ExportCatalogAsset>;
}

type FormatMode = "midi" | "wav" | "project_bundle" | "unsupported";

/**
 * Without the flag "g", which would make `test` remember its position between calls.
 */
export const CONTENT_HASH_RE = /^[0-9a-f]{64}$/i;

/**
 * What is compared between a reference and the catalog. The type catches a wrong name here but not
 * a forgotten one, so a new metadata field has to be added by hand.
 */
const METADATA_FIELDS = [
  "contentHash",
  "byteLength",
  "mediaType",
  "durationSeconds",
  "channels",
  "sampleRate",
] as const satisfies readonly (keyof AssetMetadata)[];

/**
 * The keys are in lower case, as modeOfHint looks them up.
 */
const MODE_BY_HINT = new Map<string, FormatMode>([
  ["midi", "midi"],
  ["mid", "midi"],
  ["wav", "wav"],
  ["project_bundle", "project_bundle"],
  ["bundle", "project_bundle"],
  ["ravobundle", "project_bundle"],
  ["corbundle", "project_bundle"],
]);

/**
 * A mix and stems share a mode, so the hint "wav" suits both.
 */
const MODE_BY_KIND: Readonly<Record<ExportKind, FormatMode>> = {
  midi: "midi",
  mix: "wav",
  stems: "wav",
  project_bundle: "project_bundle",
};

/** Whether the project can be exported as it is, and if not, why. */
export function evaluateExportReadiness(input: ExportReadinessInput): ExportReadiness {
  const { projectId, workingGeneration, engineReady, engineDetail, query = {}, clips = [], tracks = [] } = input;
  const { formatHint } = query;
  const kind = query.kind ?? defaultKindForFormat(formatHint);
  const mode = resolveFormatMode(kind, formatHint);
  // Follows the kind, while `mode` follows the hint. For a mix with the hint "mp3" the mode is
  // "unsupported", yet this is true.
  const isAudio = MODE_BY_KIND[kind] === "wav";

  // Mute and solo count only for a mix. Stems and bundles need the silent tracks as well.
  const unheard = new Set(kind === "mix" ? listUnheardTrackIds(tracks) : []);
  const neededClips = clips.filter(({ trackId }) => !unheard.has(trackId));
  const neededTracks = tracks.filter(({ id }) => !unheard.has(id));
  const references = mode === "midi" ? [] : referencedAssets(neededClips, neededTracks, isAudio);
  // With neither a map nor a list the catalog is empty, and each referenced asset counts as
  // missing.
  const catalog = input.catalogById ?? new Map(input.assets?.map((asset) => [asset.assetId, asset]));
  const unusable = findUnusableAssets(references, catalog, mode);

  // Looks at all clips and tracks, not just the needed ones, so a project whose tracks are all
  // muted isn't called empty.
  const hasRenderableContent =
    clips.some(hasNotes) ||
    tracks.some(hasNotes) ||
    (mode !== "midi" && clips.some((clip) => assetIdForClip(clip) !== undefined)) ||
    (mode === "project_bundle" && clips.length + tracks.length > 0);
  const rangeHintValid = isRangeValid(query);

  const blockers: ExportReadinessBlocker[] = [];
  const block = (code: string, message: string) => void blockers.push({ code, message });

  if (mode !== "midi") {
    // These samples have no asset id that findUnusableAssets could look up. Each oscillator gets
    // its own blocker, even for the same sample.
    for (const sample of neededTracks.flatMap(({ instrumentSource }) => oscillatorSamples(instrumentSource, isAudio))) {
      if (sample.kind !== "unavailableLegacy") continue;
      block("UNAVAILABLE_SYNTH_SOURCE", `Synth source is unavailable: ${sample.legacySampleId}`);
    }
  }
  // The kind matters too: a mix with an unsupported hint still reports the engine, as does the
  // kind "midi" with the hint "wav".
  if ((mode === "wav" || isAudio) && !engineReady) {
    block("ENGINE_NOT_READY", engineDetail ?? "Audio engine is not ready for export.");
  }
  // With an unsupported hint the assets don't block, though their ids are still in the answer.
  if (mode === "wav" || mode === "project_bundle") blockers.push(...unusable.values());
  if (!hasRenderableContent) {
    const content = mode === "midi" ? "MIDI" : "MIDI or audio";
    block("EMPTY_ARRANGEMENT", `Arrangement has no renderable ${content} content.`);
  }
  // Undefined means that no range was asked for, which is no fault.
  if (rangeHintValid === false) {
    const message = "Export range hint is missing, non-finite, or empty (end must be greater than start).";
    block("INVALID_RANGE_HINT", message);
  }
  if (mode === "unsupported") {
    block("UNSUPPORTED_FORMAT_HINT", `Unsupported export format hint: ${formatHint}`);
  } else if (mode !== MODE_BY_KIND[kind]) {
    block("UNSUPPORTED_FORMAT_HINT", `Format hint "${formatHint}" is incompatible with export kind "${kind}".`);
  }

  // `ready` follows from the blockers alone, so a new check needs only to add one. Optional fields
  // are left out rather than set to undefined.
  return {
    projectId,
    workingGeneration,
    kind,
    ready: blockers.length === 0,
    engineReady,
    ...(engineDetail !== undefined && { engineDetail }),
    hasRenderableContent,
    missingAssetIds: [...unusable.keys()],
    ...(rangeHintValid !== undefined && { rangeHintValid }),
    ...(formatHint !== undefined && { formatHintSupported: mode !== "unsupported" }),
    blockers,
  };
}

/** A hint never means stems. */
export function defaultKindForFormat(formatHint: string | undefined): ExportKind {
  // Hints for WAV, unknown ones and a missing one all lead to a mix.
  const mode = modeOfHint(formatHint);
  return mode === "midi" || mode === "project_bundle" ? mode : "mix";
}

/** An empty hint is a hint too, and means nothing that we know. */
export function resolveFormatMode(kind: ExportKind, formatHint: string | undefined): FormatMode {
  return formatHint === undefined ? MODE_BY_KIND[kind] : (modeOfHint(formatHint) ?? "unsupported");
}

/**
 * " MID " finds "midi". A missing hint is looked up as an empty text, which has no entry.
 */
const modeOfHint = (hint: string | undefined) => MODE_BY_HINT.get(hint?.trim().toLowerCase() ?? "");

/** Undefined when the query names no range. */
function isRangeValid({ rangeStartBeat, rangeEndBeat }: ExportReadinessQuery): boolean | undefined {
  if (rangeStartBeat === undefined && rangeEndBeat === undefined) return undefined;
  // Beats 0 to 8 are a range; 4 to 4 is not, and neither is a start without an end.
  return isFiniteNumber(rangeStartBeat) && isFiniteNumber(rangeEndBeat) && rangeEndBeat > rangeStartBeat;
}

type AssetUse = { assetId: string } & AssetMetadata;

function referencedAssets(
  clips: readonly ExportReadinessClip[],
  tracks: readonly ExportReadinessTrack[],
  onlyHeard: boolean,
): AssetUse[] {
  const ofClips = clips.flatMap((clip) => {
    const assetId = assetIdForClip(clip);
    // The id comes last, so that the one from assetIdForClip holds over the clip's own. Spreading
    // an asset that is null adds nothing.
    return assetId === undefined ? [] : [{ ...clip.asset, assetId }];
  });
  return [...ofClips, ...tracks.flatMap((track) => instrumentAssets(track, onlyHeard))];
}

/** Sound needs only the samples that are heard. A bundle takes those along, too, that an oscillator remembers. */
function instrumentAssets({ id, instrumentSource }: ExportReadinessTrack, onlyHeard: boolean): AssetUse[] {
  if (!onlyHeard || !instrumentSource) {
    return discoverTrackInstrumentAssets(id, instrumentSource).map(({ asset }) => asset);
  }
  const heard = oscillatorSamples(instrumentSource, onlyHeard);
  // The patch is taken out because discovery would also bring the samples in it that nobody hears.
  // The heard ones are added from the oscillators instead.
  const { synthPatch: _, ...others } = instrumentSource;
  return [
    ...heard.flatMap((sample) => (sample.kind === "projectAsset" ? [sample.asset] : [])),
    ...discoverTrackInstrumentAssets(id, others).map(({ asset }) => asset),
  ];
}

/** What the two oscillators play now. */
function oscillatorSamples(
  source: TrackInstrumentSettings | null | undefined,
  onlyHeard: boolean,
): SynthSampleReference[] {
  const patch: unknown = source?.synthPatch;
  // A patch that fails this test yields no samples, just like a track without one.
  if (!isVersionedSynthPatch(patch)) return [];
  const { oscA, oscB } = normalizeSynthPatch(patch);
  // When everything counts, a switched-off oscillator still gives its current sample, but not one
  // it only remembers.
  return [oscA, oscB].flatMap(({ enabled, source: played }) =>
    played.mode === "sample" && (enabled || !onlyHeard) ? [played.sampleRef] : [],
  );
}

/** Each with the reason, in the order of their ids. */
function findUnusableAssets(
  references: readonly AssetUse[],
  catalog: ReadonlyMap<string, ExportCatalogAsset>,
  mode: FormatMode,
): Map<string, ExportReadinessBlocker> {
  // An asset used by three clips is judged once, against what all three say of it, and gets at
  // most one blocker. The map keeps the sorted order, which the blockers and missingAssetIds then
  // take over.
  const uses = Map.groupBy(references, ({ assetId }) => assetId);
  const unusable = new Map<string, ExportReadinessBlocker>();
  for (const assetId of [...uses.keys()].sort(collator.compare)) {
    const blocker = assetBlocker(assetId, uses.get(assetId)!, catalog.get(assetId), mode);
    if (blocker) unusable.set(assetId, blocker);
  }
  return unusable;
}

/**
 * Only the first fault is told. Presence comes before the metadata, and the hash comes last and
 * for bundles only.
 */
function assetBlocker(
  assetId: string,
  uses: readonly AssetUse[],
  asset: ExportCatalogAsset | undefined,
  mode: FormatMode,
): ExportReadinessBlocker | undefined {
  if (!asset) {
    const message = `Registered asset reference is missing or invalid: ${assetId}`;
    return { code: "MISSING_ASSET_REFERENCE", message };
  }
  if (asset.localState !== "present") {
    return { code: "ASSET_NOT_PRESENT", message: `Registered asset is ${asset.localState}: ${assetId}` };
  }
  if (!uses.every((use) => specifiedAssetMetadataMatches(use, asset))) {
    const message = `Embedded project asset metadata does not match the trusted catalog: ${assetId}`;
    return { code: "ASSET_METADATA_MISMATCH", message };
  }
  if (mode === "project_bundle" && !CONTENT_HASH_RE.test(asset.contentHash ?? "")) {
    return { code: "INVALID_ASSET_HASH", message: `Registered asset is missing a valid content hash: ${assetId}` };
  }
  return undefined;
}

/** What the reference doesn't say can't differ. */
export function specifiedAssetMetadataMatches(reference: AssetMetadata, asset: AssetMetadata): boolean {
  // A reference that says 11 bytes fails against 10. One that gives a duration the catalog lacks
  // fails too, while one with nothing but an id matches.
  return METADATA_FIELDS.every((field) => reference[field] === undefined || reference[field] === asset[field]);
}
