// How a device's parameters are named, and what a change of them means for a track's instrument settings.
import {
  combineTrackInstrumentSourceUpdates,
  type DeviceKind,
  INSTRUMENT_MACRO_KEYS,
  type InstrumentMacroKey,
  isCompleteSynthPatchDocument,
  isDeviceParameterPath,
  isRecord,
  normalizeSynthPatch,
  normalizeSynthVoiceParamsUpdate,
  SYNTH_PATCH_UPDATE_TOP_LEVEL_KEYS,
  type SynthPatchUpdate,
  type SynthVoiceParamsUpdate,
  synthPatchUpdateInputSchema,
  type TrackInstrumentSourceUpdate,
} from "@corvane/sound-catalog";

type Fields = Record<string, unknown>;

/** What samplers and drum kits have in common. */
export const SAMPLER_MACRO_KEYS = INSTRUMENT_MACRO_KEYS;
type SamplerMacroKey = InstrumentMacroKey;

export const SYNTH_PATCH_KEY_SET: ReadonlySet<string> = new Set(SYNTH_PATCH_UPDATE_TOP_LEVEL_KEYS);

export function isSamplerMacroKey(key: string): key is SamplerMacroKey {
  // The cast only widens the element type, so that `includes` accepts any string.
  return (SAMPLER_MACRO_KEYS as readonly string[]).includes(key);
}

export const isWritableDeviceParameterPath = isDeviceParameterPath;

/** By the path's beginning alone, whether or not there is such a parameter. */
export function resolveDeviceKindFromPath(path: string): DeviceKind | undefined {
  // The dot after the family is required: `instrument.synth` alone yields undefined, while
  // `instrument.synth.nothing` yields `synth`.
  return /^instrument\.(synth|sampler|drums)\./.exec(path)?.[1] as DeviceKind | undefined;
}

/**
 * Synth parameters go beneath `synthPatch`, macros to the top level: `instrument.synth.filter.q`
 * with 2 gives `{ synthPatch: { filter: { q: 2 } } }`, and `instrument.sampler.tone` with 0.2
 * gives `{ tone: 0.2 }`.
 */
export function deviceParameterPathToSourceUpdate(path: string, value: unknown): TrackInstrumentSourceUpdate {
  if (!isWritableDeviceParameterPath(path)) throw new Error(`Unknown device parameter path "${path}"`);
  // Number.isFinite converts nothing, so a numeric string is refused as well.
  if (!Number.isFinite(value)) throw new Error(`Device parameter "${path}" requires a finite numeric value`);
  const [, device, ...keys] = path.split(".");
  const update: Fields = {};
  setNested(update, device === "synth" ? ["synthPatch", ...keys] : keys, value);
  return update;
}

export function deviceParameterMapToSourceUpdate(
  params: Readonly<Record<string, unknown>>,
): TrackInstrumentSourceUpdate {
  // Each path becomes an update of its own before they are combined, so one bad path fails the
  // whole map. An empty map gives an empty update.
  return Object.entries(params)
    .map(([path, value]) => deviceParameterPathToSourceUpdate(path, value))
    .reduce(combineTrackInstrumentSourceUpdates, {});
}

/** Makes the records on the way, also in place of what isn't one. */
export function setNested(target: Fields, [key, ...rest]: readonly string[], value: unknown): void {
  // An empty path writes nothing.
  if (key === undefined) return;
  if (rest.length === 0) {
    target[key] = value;
    return;
  }
  // The own-property check keeps inherited values from being entered as if they were the target's
  // records. For `__proto__` it fails, so the assignment gives this target a new object as its
  // prototype, and the next step writes there instead of into the prototype that all records
  // share.
  if (!Object.hasOwn(target, key) || !isRecord(target[key])) target[key] = {};
  setNested(target[key] as Fields, rest, value);
}

export function assertPathsMatchDeviceKind(paths: readonly string[], deviceKind: DeviceKind | undefined): void {
  for (const path of paths) {
    const family = resolveDeviceKindFromPath(path);
    // A path without a family is let through, because the conversion is what refuses unknown
    // paths.
    if (!family || family === deviceKind) continue;
    throw new Error(
      `Wrong device family: path "${path}" targets ${family} but track deviceKind is ${deviceKind ?? "unset"}`,
    );
  }
}

export function assertPatchMatchesDeviceKind(
  patch: Readonly<Record<string, unknown>>,
  deviceKind: DeviceKind | undefined,
): void {
  const track = `(track is ${deviceKind ?? "unset"})`;
  // This check comes first, so a mixed patch on drums is reported for its synth fields and on a
  // synth for its macros. No kind satisfies both checks.
  if (patchHasSynthFields(patch) && deviceKind !== "synth") {
    throw new Error(`Wrong device family: synth patch fields require deviceKind "synth" ${track}`);
  }
  if (patchHasMacroFields(patch) && deviceKind !== "sampler" && deviceKind !== "drums") {
    throw new Error(`Wrong device family: sampler/drums macros require deviceKind "sampler" or "drums" ${track}`);
  }
}

export function patchHasSynthFields(patch: Readonly<Record<string, unknown>>): boolean {
  // Only keys count, not values, so `synthVoice: null` is a synth field as well.
  return Object.keys(patch).some((key) => key === "synthPatch" || key === "synthVoice" || SYNTH_PATCH_KEY_SET.has(key));
}

export function patchHasMacroFields(patch: Readonly<Record<string, unknown>>): boolean {
  return Object.keys(patch).some(isSamplerMacroKey);
}

/** Throws when the patch holds anything that a track's instrument settings can't take. */
export function devicePatchToSourceUpdate(patch: Readonly<Record<string, unknown>>): TrackInstrumentSourceUpdate {
  const macros: Partial<Record<SamplerMacroKey, number>> = {};
  // The voice has three states: an empty record means nothing to change, null means removal, and a
  // filled record is a change.
  let voice: SynthVoiceParamsUpdate | null = {};
  let removesPatch = false;
  let sections: Fields | undefined;

  // The order of keys matters, since a section given later replaces one given earlier.
  for (const [key, value] of Object.entries(patch)) {
    if (isSamplerMacroKey(key)) {
      if (!Number.isFinite(value)) throw new Error(`Patch macro "${key}" requires a finite numeric value`);
      macros[key] = value as number;
    } else if (key === "synthVoice") {
      // Null passes through as the sign for removal; a record is normalized, which brings a gain
      // of 7 down to 1 and drops unknown fields.
      voice = recordOrNull(key, value) && normalizeSynthVoiceParamsUpdate(value);
    } else if (key === "synthPatch") {
      const given = recordOrNull(key, value);
      // Sections are spread one level deep and not merged: `oscA: { octave: 1 }` followed by a
      // `synthPatch` whose `oscA` is `{ level: 0.4 }` leaves just the level.
      if (given) sections = { ...sections, ...given };
      else removesPatch = true;
    } else if (SYNTH_PATCH_KEY_SET.has(key)) {
      sections = { ...sections, [key]: value };
    } else {
      throw new Error(`Unsupported device patch key "${key}"`);
    }
  }

  // This waits until the loop is over, so the conflict is found whichever of the two came first.
  if (removesPatch && sections) {
    throw new Error("device.applyPatch cannot mix synthPatch:null with synth patch fields");
  }
  // A key appears only when there is something to say about it, because absent means untouched
  // while null means removed.
  return {
    ...macros,
    ...((voice === null || Object.keys(voice).length > 0) && { synthVoice: voice }),
    ...(removesPatch && { synthPatch: null }),
    ...(sections && { synthPatch: synthPatchOf(sections) }),
  };
}

function recordOrNull(key: string, value: unknown): Fields | null {
  // Undefined is refused too, so a key that is present must hold a record or null.
  if (value === null || isRecord(value)) return value;
  throw new Error(`patch.${key} must be an object or null`);
}

/** A whole patch when every section is there, so that it replaces the track's; otherwise a change to it. */
function synthPatchOf(sections: Fields): TrackInstrumentSourceUpdate["synthPatch"] {
  // The version is set aside for the validation, but completeness is judged on `sections`, which
  // still has it.
  const { version, ...update } = sections;
  const parsed = synthPatchUpdateInputSchema.safeParse(update);
  if (!parsed.success) {
    // Only the first issue is reported.
    const fault = parsed.error.issues[0]?.message ?? "invalid synth patch";
    throw new Error(`Invalid device applyPatch synth fields: ${fault}`);
  }
  // A partial patch stays partial: sections that weren't given are not filled in, as that would
  // overwrite the track's own.
  return isCompleteSynthPatchDocument(sections) ? normalizeSynthPatch(sections) : (parsed.data as SynthPatchUpdate);
}
