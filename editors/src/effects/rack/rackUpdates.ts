import {
  enabledTrackEffectKinds,
  isTrackEffectKindEnabled,
  type TrackEffectKind,
  type TrackEffectsUpdate,
} from "@corvane/sound-catalog";
import type { AddEffectOption } from "../adding/addEffectOptions.ts";

type Order = readonly TrackEffectKind[];

export const buildEffectKindUpdate = <Kind extends TrackEffectKind>(
  kind: Kind,
  record: NonNullable<TrackEffectsUpdate[Kind]>,
  insertOrder?: Order,
): TrackEffectsUpdate => ({ [kind]: record, ...(insertOrder && { insertOrder }) });

export const buildRemoveEffectUpdate = (kind: TrackEffectKind, insertOrder: Order): TrackEffectsUpdate =>
  buildEffectKindUpdate(
    kind,
    { enabled: false },
    insertOrder.filter((each) => each !== kind),
  );

/** A new effect comes last. One that is there already gets the sound and keeps its place. */
export function buildAddEffectUpdate({ key, update }: AddEffectOption, insertOrder: Order): TrackEffectsUpdate | null {
  if (!isTrackEffectKindEnabled(key)) return null;
  return { ...update, insertOrder: insertOrder.includes(key) ? insertOrder : [...insertOrder, key] };
}

/** The order after `kind` was dropped on the card of `target`. Kinds without a card go to the end. */
export function reorderedInserts(insertOrder: Order, kind: unknown, target: unknown): Order | null {
  const order = enabledTrackEffectKinds(insertOrder);
  const [from, to] = [order.indexOf(kind as TrackEffectKind), order.indexOf(target as TrackEffectKind)];
  if (from < 0 || to < 0 || from === to) return null;
  order.splice(to, 0, ...order.splice(from, 1));
  return [...order, ...insertOrder.filter((each) => !isTrackEffectKindEnabled(each))];
}

/** Who gets the focus when a card goes: the next one, else the one before. */
export function neighbourInRack(kind: TrackEffectKind, order: Order): TrackEffectKind | undefined {
  const index = order.indexOf(kind);
  return index < 0 ? undefined : (order[index + 1] ?? order[index - 1]);
}
