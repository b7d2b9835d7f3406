/*
 * Corrects the case and outer spaces of effect kinds, instance ids, presets and parameter names by
 * the catalogue's lists, one operation at a time. The effect is settled first, since it picks the
 * lists for presets and parameters. What matches nothing passes through unchanged.
 */
import {
  EFFECT_PRESET_IDS_BY_KIND,
  isRecord,
  TRACK_EFFECT_FIELDS,
  TRACK_EFFECT_KINDS,
  type TrackEffectKind,
} from "@corvane/sound-catalog";

/** The input of edit_effect_chain with effects, presets and parameters spelt as the catalogue has them: "Reverb", "hall". */
export function withEffectNames(input: unknown): unknown {
  if (!isRecord(input) || !Array.isArray(input.operations)) return input;
  return { ...input, operations: input.operations.map(withNamesOfOne) };
}

function withNamesOfOne(edit: unknown): unknown {
  if (!isRecord(edit)) return edit;
  const { kind, effectInstanceId, effectInstanceIds, presetId, params } = edit;
  const named = {
    ...edit,
    ...("kind" in edit && { kind: spelt(kind, TRACK_EFFECT_KINDS) }),
    ...("effectInstanceId" in edit && { effectInstanceId: spelt(effectInstanceId, TRACK_EFFECT_KINDS) }),
    ...(Array.isArray(effectInstanceIds) && {
      effectInstanceIds: effectInstanceIds.map((id) => spelt(id, TRACK_EFFECT_KINDS)),
    }),
  };
  // An instance id counts only where there is no kind, and only if it equals one. An unknown kind
  // leaves presets and parameters as they came.
  const effect = TRACK_EFFECT_KINDS.find((each) => each === (named.kind ?? named.effectInstanceId));
  if (!effect) return named;
  return {
    ...named,
    ...("presetId" in edit && { presetId: spelt(presetId, EFFECT_PRESET_IDS_BY_KIND[effect]) }),
    ...(isRecord(params) && { params: withParameterNames(params, effect) }),
  };
}

/**
 * Two spellings of one parameter become one key, and the later value stays.
 */
const withParameterNames = (params: Record<string, unknown>, effect: TrackEffectKind) =>
  Object.fromEntries(
    Object.entries(params).map(([name, value]) => [spelt(name, Object.keys(TRACK_EFFECT_FIELDS[effect])), value]),
  );

const spelt = (name: unknown, names: readonly string[]): unknown =>
  typeof name === "string" ? (names.find((each) => each.toLowerCase() === name.trim().toLowerCase()) ?? name) : name;
