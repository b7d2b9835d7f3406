/*
 * Compares two stored states of a track's effects and writes the difference as operations.
 * `buildEffectDeltaOps` sorts the kinds by the two insert orders: those only in the earlier one
 * are removed, those only in the later one added, and those in both compared setting by setting.
 * An effect is addressed by an instance id derived from its kind, so a track is taken to have at
 * most one of each.
 */
import {
  effectInstanceIdForKind,
  pickDefined,
  TRACK_EFFECT_FIELDS,
  TRACK_EFFECT_KINDS,
  type TrackEffectKind,
} from "@corvane/sound-catalog";
import type { EffectRecord } from "../effectTrackProjection.ts";
import type { ProjectOperation } from "../operationForms.ts";
import type { TrackRecord } from "../records.ts";
import { valuesEqual } from "../valueEqual.ts";

type Effects = TrackRecord["effects"];

/** The kinds that can also stand on a send. */
export const ROUTE_KINDS: ReadonlySet<TrackEffectKind> = new Set(
  TRACK_EFFECT_KINDS.filter((kind) => "route" in TRACK_EFFECT_FIELDS[kind]),
);

/**
 * The operations that bring a track's effects nearly from the one state to the other. What they can't say is missing:
 * `buildExactEffectOps` adds it, and is the one to use.
 */
export function buildEffectDeltaOps(trackId: string, from: Effects, to: Effects): ProjectOperation[] {
  if (valuesEqual(from ?? {}, to ?? {})) return [];
  const [before, after] = [storedOrder(from), storedOrder(to)];
  // The reorder stands last because it names the whole later order, including effects that are
  // only added here.
  return [
    ...before
      .filter((kind) => !after.includes(kind))
      .map((kind): ProjectOperation => ({ type: "effect.remove", ...address(trackId, kind) })),
    ...after.flatMap((kind, index) =>
      before.includes(kind) ? [] : additionOf(trackId, kind, index, to?.[kind] ?? {}),
    ),
    ...TRACK_EFFECT_KINDS.filter((kind) => before.includes(kind) && after.includes(kind)).flatMap((kind) =>
      changesOf(trackId, kind, from?.[kind] ?? {}, to?.[kind] ?? {}),
    ),
    ...reorderingOf(trackId, before, after),
  ];
}

/**
 * Only the stored list counts: without one the track is taken to have no effects, even if records
 * of some are still there.
 */
function storedOrder(effects: Effects): readonly TrackEffectKind[] {
  return Array.isArray(effects?.insertOrder) ? effects.insertOrder : [];
}

function additionOf(trackId: string, kind: TrackEffectKind, index: number, effect: EffectRecord): ProjectOperation[] {
  // The switch and the route have operations of their own, which must follow the add. A delay with
  // `enabled` false, route "send" and `wet` 0.3 gives an add with `wet` 0.3, then a bypass, then
  // the route.
  const { enabled, route, ...rest } = effect;
  const params = pickDefined(rest);
  const added = { type: "effect.add", ...address(trackId, kind), kind, index } as const;
  return [
    Object.keys(params).length > 0 ? { ...added, params } : added,
    ...(enabled === false ? [bypass(trackId, kind, true)] : []),
    ...routeTo(trackId, kind, route),
  ];
}

function changesOf(trackId: string, kind: TrackEffectKind, from: EffectRecord, to: EffectRecord): ProjectOperation[] {
  const { enabled, route, ...params } = to;
  // Only settings in `to` are looked at, so one that has gone missing since `from` yields no
  // operation.
  const changed = Object.entries(params).filter(
    ([name, value]) => value !== undefined && !valuesEqual(from[name], value),
  );
  // Anything but true counts as off here, while for an added effect only an explicit false sends a
  // bypass.
  return [
    ...((from.enabled === true) !== (enabled === true) ? [bypass(trackId, kind, enabled !== true)] : []),
    ...(from.route === route ? [] : routeTo(trackId, kind, route)),
    ...setEffectParams(trackId, kind, Object.fromEntries(changed)),
  ];
}

function reorderingOf(trackId: string, before: readonly string[], after: readonly string[]): ProjectOperation[] {
  // Only the number of kinds is compared, not which they are: one removed and one added still
  // leaves room for a reorder, but three before and two after does not.
  const hasSameCount = new Set(before).size === new Set(after).size;
  if (!hasSameCount || after.length === 0 || valuesEqual(before, after)) return [];
  return [reorderEffects(trackId, after)];
}

function routeTo(trackId: string, kind: TrackEffectKind, route: unknown): ProjectOperation[] {
  if (!ROUTE_KINDS.has(kind) || typeof route !== "string") return [];
  return [{ type: "effect.setRoute", ...address(trackId, kind), route: route as "insert" | "send" }];
}

function bypass(trackId: string, kind: TrackEffectKind, bypassed: boolean): ProjectOperation {
  return { type: "effect.setBypass", ...address(trackId, kind), bypassed };
}

export function setEffectParams(trackId: string, kind: TrackEffectKind, params: EffectRecord): ProjectOperation[] {
  if (Object.keys(params).length === 0) return [];
  return [{ type: "effect.setParams", ...address(trackId, kind), params }];
}

export function reorderEffects(trackId: string, effectInstanceIds: readonly string[]): ProjectOperation {
  return { type: "effect.reorder", trackId, effectInstanceIds };
}

function address(trackId: string, kind: TrackEffectKind) {
  return { trackId, effectInstanceId: effectInstanceIdForKind(kind) };
}
