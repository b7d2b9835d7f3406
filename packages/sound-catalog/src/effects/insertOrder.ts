import {
  DEFAULT_TRACK_INSERT_ORDER,
  effectInstanceIdForKind,
  isTrackEffectKind,
  type TrackEffectKind,
} from "./effectKinds.ts";

/** An effect as it stands in a track's chain. */
interface TrackEffectInstance {
  id: string;
  kind: TrackEffectKind;
  order: number;
  bypassed: boolean;
}

/** No order means no effects; one that can't be read means all of them, so that none falls silent unseen. */
export function normalizeInsertOrder(order: unknown): TrackEffectKind[] {
  if (order === undefined || order === null) return [];
  if (!Array.isArray(order)) return [...DEFAULT_TRACK_INSERT_ORDER];
  const kinds = [...new Set<unknown>(order)];
  return kinds.length === order.length && kinds.every(isTrackEffectKind) ? kinds : [...DEFAULT_TRACK_INSERT_ORDER];
}

export function resolveEffectKindAtSlot(
  insertOrder: readonly TrackEffectKind[],
  slot: number,
): TrackEffectKind | undefined {
  return Number.isInteger(slot) ? insertOrder[slot] : undefined;
}

export function effectInstancesFromInsertOrder(
  insertOrder: readonly TrackEffectKind[],
  enabledByKind: Readonly<Partial<Record<TrackEffectKind, boolean>>> = {},
): TrackEffectInstance[] {
  return insertOrder.map((kind, order) => ({
    id: effectInstanceIdForKind(kind),
    kind,
    order,
    bypassed: enabledByKind[kind] === false,
  }));
}
