// Undo compares and restores the fields of an entity in groups: what belongs together is never half restored.
import { CLIP_FIELDS, contentOf, LANE_CONTENT, PROJECT_FIELDS, TRACK_FIELDS, valuesEqual } from "@corvane/project-ops";
import { isRecord, pickDefined } from "@corvane/sound-catalog";

export interface FieldGroup {
  readonly fields: readonly string[];
  /** The one field holds a record whose parts are compared and restored one by one. */
  readonly isDeep?: true;
  /** Other entities can shift the value. That is no change of this one, and its version stays as it was. */
  readonly isShared?: true;
  /** What the value belongs to: a change of that by others comes between two changes of this. */
  readonly belongsTo?: readonly string[];
}

export const TRACK_GROUPS: readonly FieldGroup[] = groupsOf(TRACK_FIELDS).map((group) => {
  const [field] = group.fields;
  if (field === "effects") return { ...group, isDeep: true };
  if (field === "instrumentSource") return { ...group, belongsTo: ["instrumentId", "presetId", "deviceKind"] };
  return field === "orderIndex" ? { ...group, isShared: true } : group;
});
export const CLIP_GROUPS = groupsOf(CLIP_FIELDS);
export const PROJECT_GROUPS = groupsOf(PROJECT_FIELDS);
export const LANE_GROUPS: readonly FieldGroup[] = LANE_CONTENT.map((field) => ({ fields: [field] }));

function groupsOf(table: object): readonly FieldGroup[] {
  const groups = Map.groupBy(contentOf(table), ([field, { group = field }]) => group);
  return [...groups.values()].map((members) => ({ fields: members.map(([field]) => field) }));
}

export type Defaults = Readonly<Record<string, unknown>>;

/** What a field that is absent stands for. */
export const HISTORY_RESTORE_DEFAULTS: { readonly track: Defaults; readonly project: Defaults } = {
  track: { muted: false, solo: false, pan: 0, instrumentSource: {} },
  project: { masterVolumeDb: 0 },
};

export function groupValue(entity: object, { fields }: FieldGroup, defaults: Defaults = {}): unknown[] {
  return fields.map((field) => fieldOf(entity, field) ?? defaults[field] ?? null);
}

/** Far less than anybody hears or sees, and far more than working out a place once more moves it. */
const ROUNDING = 1e-9;

/** Absent and null are the same, and so are numbers that only rounding has moved. */
export function same(left: unknown, right: unknown): boolean {
  if (typeof left === "number" && typeof right === "number") {
    return Math.abs(left - right) <= ROUNDING * Math.max(1, Math.abs(left));
  }
  if (Array.isArray(left) && Array.isArray(right)) {
    return left.length === right.length && left.every((item, index) => same(item, right[index]));
  }
  if (isRecord(left) && isRecord(right)) {
    return Object.keys({ ...left, ...right }).every((name) => same(left[name], right[name]));
  }
  return valuesEqual(left ?? null, right ?? null);
}

/** One entity on both sides of a step; a side on which it didn't exist is absent. */
export interface Version<Entity> {
  readonly before?: Entity | undefined;
  readonly after?: Entity | undefined;
}

/** Coming into being and going away change everything. */
export function changedGroup({ before, after }: Version<object>, group: FieldGroup, defaults: Defaults = {}): boolean {
  return !before || !after || !same(groupValue(before, group, defaults), groupValue(after, group, defaults));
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
  return pickDefined({ ...entity, ...fields });
}
