// Undo compares and restores the fields of an entity in groups: what belongs together is never half restored.
import { valuesEqual } from "../valueEqual.ts";

export interface FieldGroup {
  readonly fields: readonly string[];
  /** The one field holds a record whose parts are compared and restored one by one. */
  readonly isDeep?: true;
}

export const TRACK_GROUPS: readonly FieldGroup[] = [
  { fields: ["name"] },
  { fields: ["instrumentId", "presetId", "deviceKind"] },
  { fields: ["instrumentSource"] },
  { fields: ["effects"], isDeep: true },
  { fields: ["automationMode"] },
  { fields: ["colorIndex"] },
  { fields: ["volume"] },
  { fields: ["pan"] },
  { fields: ["muted"] },
  { fields: ["solo"] },
  { fields: ["orderIndex"] },
  { fields: ["recordArmed"] },
  { fields: ["monitorEnabled"] },
];

export const CLIP_GROUPS: readonly FieldGroup[] = [
  { fields: ["name"] },
  { fields: ["ravoscript"] },
  { fields: ["trackId"] },
  { fields: ["startBeat", "lengthBeats", "contentOffsetBeats", "asset", "audioState"] },
];

export const PROJECT_GROUPS: readonly FieldGroup[] = [
  { fields: ["name"] },
  { fields: ["description"] },
  { fields: ["tags"] },
  { fields: ["tempo"] },
  { fields: ["key", "scale"] },
  { fields: ["timeSignature"] },
  { fields: ["loopStart", "loopEnd"] },
  { fields: ["loopEnabled"] },
  { fields: ["masterVolumeDb"] },
  { fields: ["quantization"] },
];

export const LANE_GROUPS: readonly FieldGroup[] = [
  { fields: ["target"] },
  { fields: ["points"] },
  { fields: ["enabled"] },
];

export type Defaults = Readonly<Record<string, unknown>>;

/** What a field that is absent stands for. */
export const HISTORY_RESTORE_DEFAULTS: { readonly track: Defaults; readonly project: Defaults } = {
  track: { muted: false, solo: false, pan: 0, instrumentSource: {} },
  project: { masterVolumeDb: 0 },
};

export function groupValue(entity: object, { fields }: FieldGroup, defaults: Defaults = {}): unknown[] {
  return fields.map((field) => fieldOf(entity, field) ?? defaults[field] ?? null);
}

/** Absent and null are the same. */
export function same(left: unknown, right: unknown): boolean {
  return valuesEqual(left ?? null, right ?? null);
}

/** Whether the entity still is as expected, so that deleting it would take nothing of anyone else's. */
export function unchangedSince(live: object, expected: object, groups: readonly FieldGroup[]): boolean {
  return groups.every((group) => same(groupValue(live, group), groupValue(expected, group)));
}

export function fieldOf(entity: object, field: string): unknown {
  return (entity as Readonly<Record<string, unknown>>)[field];
}

/** The entity with the given fields, where an absent value takes the field away. */
export function withFields<Entity extends object>(entity: Entity, fields: Readonly<Record<string, unknown>>): Entity {
  const entries = Object.entries({ ...entity, ...fields }).filter(([, value]) => value !== undefined);
  return Object.fromEntries(entries) as Entity;
}
