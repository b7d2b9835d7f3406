import { fieldsOf } from "../fields.ts";
import { isTrackEffectKindEnabled, TRACK_EFFECT_KINDS, type TrackEffectKind } from "./effectKinds.ts";
import { normalizeInsertOrder } from "./insertOrder.ts";
import { normalizeTrackEffects } from "./normalizeTrackEffects.ts";
import type { TrackEffectParams } from "./trackEffects.ts";

/** The fields to change. A null removes a field that may be absent, and a null order all effects. */
export type TrackEffectsUpdate = { insertOrder?: readonly TrackEffectKind[] | null } & {
  [Kind in TrackEffectKind]?: FieldsUpdate<TrackEffectParams[Kind]> | null;
};
type FieldsUpdate<Params> = {
  [Field in keyof Params]?: undefined extends Params[Field] ? Params[Field] | null : Params[Field];
};

export type InstalledTrackEffects = TrackEffectParams & { insertOrder: TrackEffectKind[] };

/** Setting a parameter of an effect that isn't installed appends it to the chain; only an insert order removes one. */
export function mergeTrackEffects(current: unknown, update?: TrackEffectsUpdate): InstalledTrackEffects {
  const effects = normalizeTrackEffects(current);
  const insertOrder = normalizeInsertOrder(fieldsOf(current).insertOrder);
  if (!update) return { ...effects, insertOrder };

  const merged = Object.fromEntries(
    TRACK_EFFECT_KINDS.map((kind) => [kind, { ...effects[kind], ...fieldsOf(update[kind]) }]),
  );
  return { ...normalizeTrackEffects(merged), insertOrder: updatedInsertOrder(insertOrder, update) };
}

function updatedInsertOrder(current: readonly TrackEffectKind[], update: TrackEffectsUpdate): TrackEffectKind[] {
  if (update.insertOrder !== undefined) return normalizeInsertOrder(update.insertOrder);
  const added = TRACK_EFFECT_KINDS.filter((kind) => !current.includes(kind) && updateActivatesEffectKind(update, kind));
  return [...current, ...added];
}

/** Switching an effect off must not install it, but setting any of its parameters does. */
export function updateActivatesEffectKind(update: TrackEffectsUpdate, kind: TrackEffectKind): boolean {
  const fields = fieldsOf(update[kind]);
  return (
    isTrackEffectKindEnabled(kind) &&
    (fields.enabled === true || Object.keys(fields).some((field) => field !== "enabled"))
  );
}

/** Joins the successive previews of one gesture into the update that is committed at its end. */
export function combineTrackEffectsUpdates(earlier: TrackEffectsUpdate, later: TrackEffectsUpdate): TrackEffectsUpdate {
  const kinds = TRACK_EFFECT_KINDS.filter((kind) => earlier[kind] !== undefined || later[kind] !== undefined);
  const combined: TrackEffectsUpdate = Object.fromEntries(
    kinds.map((kind) => [kind, { ...earlier[kind], ...later[kind] }]),
  );
  const insertOrder = later.insertOrder === undefined ? earlier.insertOrder : later.insertOrder;
  return insertOrder === undefined ? combined : { ...combined, insertOrder: [...(insertOrder ?? [])] };
}
