/*
 * Turns whatever was asked for into a preset id and says how it was found. Synthesizer ids are
 * settled first, without reading the manifest; then come an exact id, a name from the library and
 * a name of the synthesizer. A request that fits nothing still yields an id, marked "fallback" and
 * accompanied by suggestions, so callers have to look at matchedBy. The restriction to allowed
 * presets applies at every step and to the list as well.
 */
import { instrumentBaseId, normalizeInstrumentDisplayId } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { getInstrumentManifest, type ManifestPreset } from "@corvane/playback/library";
import { isSyntheticPresetId, SYNTH_FACTORY_PRESET_CATALOG } from "@corvane/sound-catalog";
import { formatPresetLabel, isPresetAllowed, normalizePresetKey } from "./presetNames.ts";
import { type PresetCandidate, suggestInstrumentPresets } from "./suggestPresets.ts";

interface PresetRestriction {
  /** Without them, or with none, every preset may be chosen. */
  readonly allowedPresetIds?: readonly string[];
}

export interface ResolvedPreset extends PresetCandidate {
  /** "fallback": nothing fits, and the id is only what the request would be as one. */
  readonly matchedBy: "synthetic" | "preset-id" | "name" | "fallback";
  /**
   * Present only with "fallback", and may be empty even then.
   */
  readonly suggestions?: readonly string[];
}

const INIT: PresetCandidate = { presetId: "Sine Wave", presetName: "Init" };

/** Finds the preset that somebody means by an id, an instrument's name or something close to it. */
export async function resolveInstrumentPreset(
  request: unknown,
  { allowedPresetIds }: PresetRestriction = {},
): Promise<ResolvedPreset> {
  // Anything that isn't a string, or is blank, counts as a request for the plain sound.
  const wanted = (typeof request === "string" && request.trim()) || INIT.presetId;
  const presetId = normalizeInstrumentDisplayId(wanted);
  const asRequested = { presetId, presetName: formatPresetLabel(presetId) || presetId };
  if (isSyntheticPresetId(wanted) || isSyntheticPresetId(presetId)) {
    if (isPresetAllowed(presetId, allowedPresetIds)) return { ...asRequested, matchedBy: "synthetic" };
    // Takes the first three allowed synthesizer ids in the order given, not by closeness.
    const suggestions = (allowedPresetIds ?? []).filter(isSyntheticPresetId).slice(0, 3).map(formatPresetLabel);
    return { ...asRequested, matchedBy: "fallback", suggestions };
  }

  const presets = await readManifestPresets();
  const allowed = presets.filter(({ id }) => isPresetAllowed(id, allowedPresetIds));
  // Only a request with a colon can be an exact id. One that exists but isn't allowed goes on to
  // the names below, where just the allowed presets are indexed.
  const exact = wanted.includes(":") && presets.find(({ id }) => id === wanted || id === presetId);
  if (exact && allowed.includes(exact)) return { ...toCandidate(exact), matchedBy: "preset-id" };
  const { byKey, candidates } = indexByName(allowed);
  const ofSynth = synthPresets(allowedPresetIds);
  const wantedKey = normalizePresetKey(wanted);
  // The order decides when names clash: the library's presets win over the synthesizer's.
  const named =
    byKey.get(wantedKey) ??
    byKey.get(normalizePresetKey(presetId)) ??
    ofSynth.find(({ presetName }) => normalizePresetKey(presetName) === wantedKey);
  if (named) return { ...named, matchedBy: "name" };
  const suggestions = suggestInstrumentPresets(wanted, [...candidates, ...ofSynth]);
  return { ...asRequested, matchedBy: "fallback", suggestions };
}

/** What can be asked for at this moment: the synthesizer's sounds, then the library's. */
export async function listInstrumentPresets({
  allowedPresetIds,
}: PresetRestriction = {}): Promise<readonly PresetCandidate[]> {
  const presets = await readManifestPresets();
  const allowed = presets.filter(({ id }) => isPresetAllowed(id, allowedPresetIds));
  return [...synthPresets(allowedPresetIds), ...indexByName(allowed).candidates];
}

function synthPresets(allowedPresetIds: PresetRestriction["allowedPresetIds"]): readonly PresetCandidate[] {
  const factory = SYNTH_FACTORY_PRESET_CATALOG.map(({ id, name }) => ({ presetId: id, presetName: name }));
  return [INIT, ...factory].filter(({ presetId }) => isPresetAllowed(presetId, allowedPresetIds));
}

async function readManifestPresets(): Promise<readonly ManifestPreset[]> {
  try {
    // A missing or unreadable manifest counts as an empty library, so the synthesizer's sounds can
    // still be found and listed.
    return (await getInstrumentManifest())?.presets ?? [];
  } catch (error) {
    pageLogger.debug("[resolveInstrumentPreset] instrument manifest unavailable", error);
    return [];
  }
}

function toCandidate({ id, displayName }: ManifestPreset): PresetCandidate {
  const presetId = normalizeInstrumentDisplayId(id);
  return { presetId, presetName: formatPresetLabel(displayName || id) || formatPresetLabel(presetId) };
}

/** Of several presets with one name, the library's first is meant. */
function indexByName(presets: readonly ManifestPreset[]) {
  const byKey = new Map<string, PresetCandidate>();
  const byId = new Map<string, PresetCandidate>();
  for (const preset of presets) {
    const candidate = toCandidate(preset);
    if (!byId.has(candidate.presetId)) byId.set(candidate.presetId, candidate);
    // Each preset can be found by four spellings. A key that is taken stays with the earlier
    // preset, even if it is the later one's own display name.
    for (const name of [preset.id, preset.displayName, candidate.presetName, instrumentBaseId(candidate.presetId)]) {
      const key = normalizePresetKey(name);
      if (key && !byKey.has(key)) byKey.set(key, candidate);
    }
  }
  return { byKey, candidates: [...byId.values()] };
}
