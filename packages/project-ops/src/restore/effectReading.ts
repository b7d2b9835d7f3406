import { normalizeInsertOrder, normalizeTrackEffects, type TrackEffectKind } from "@corvane/sound-catalog";
import type { EffectRecord } from "../effectTrackProjection.ts";
import type { TrackRecord } from "../records.ts";

export type InstalledEffects = { readonly insertOrder: readonly TrackEffectKind[] } & {
  readonly [Kind in TrackEffectKind]?: EffectRecord;
};

/** A track's effects without what those that were removed have left behind. */
export function installedEffects(effects: TrackRecord["effects"]): InstalledEffects {
  const insertOrder = normalizeInsertOrder(effects?.insertOrder);
  return { insertOrder, ...Object.fromEntries(insertOrder.map((kind) => [kind, effects?.[kind] ?? {}])) };
}

/** The same with every parameter, whether it is stored or plays at its default. */
export function readEffects(effects: TrackRecord["effects"]): InstalledEffects {
  const complete = normalizeTrackEffects(effects);
  const { insertOrder, ...stored } = installedEffects(effects);
  // Values beyond the range that is played are kept as they were set.
  const records = insertOrder.map((kind) => [kind, { ...complete[kind], ...stored[kind] }]);
  return { insertOrder, ...Object.fromEntries(records) };
}
