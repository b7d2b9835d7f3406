import {
  type EntitySnapshots,
  type HistoryMeter,
  type HistoryStepBasis,
  withLastingTarget,
} from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import {
  CLIP_GROUPS,
  changedGroup,
  type Defaults,
  type FieldGroup,
  fieldOf,
  groupValue,
  HISTORY_RESTORE_DEFAULTS,
  LANE_GROUPS,
  PROJECT_GROUPS,
  same,
  TRACK_GROUPS,
  type Version,
  withFields,
} from "./fieldGroups.ts";
import { type LeafWrite, leafKeys, nestedLeaves, writeLeaves } from "./historyLeaves.ts";

/**
 * One step that does what all of them did, the oldest first. What someone else did between them isn't part of it.
 */
export function mergeHistorySteps(steps: readonly HistoryStepBasis[]): HistoryStepBasis {
  const { track, project } = HISTORY_RESTORE_DEFAULTS;
  const tracks = mergeEntities(steps, ({ tracks }) => tracks, TRACK_GROUPS, track);
  const clips = mergeEntities(steps, ({ clips }) => clips, CLIP_GROUPS);
  const automationLanes = mergeEntities(steps, lanesOf, LANE_GROUPS);
  const projects = steps
    .map(({ before, after }) => ({ before: before.project, after: after.project }))
    .filter((version) => version.before && version.after);
  const settings = projects.length > 0 ? mergeVersions(projects, PROJECT_GROUPS, project) : {};
  const side = (name: "before" | "after"): EntitySnapshots => ({
    tracks: tracks[name],
    clips: clips[name],
    automationLanes: automationLanes[name],
    ...(settings[name] && { project: settings[name] }),
  });
  const meter = uniformMeter(steps);
  return { before: side("before"), after: side("after"), ...(meter && { meter }) };
}

/** An older lane names its effect by the place that this has at the time, which another of the steps may change. */
function lanesOf({ tracks, automationLanes }: EntitySnapshots): EntitySnapshots["automationLanes"] {
  const lanes = Object.entries(automationLanes);
  return Object.fromEntries(lanes.map(([id, lane]) => [id, withLastingTarget(lane, Object.values(tracks))]));
}

/** Notes can't be put back under steps that were written in different meters. */
export function uniformMeter(steps: readonly HistoryStepBasis[]): HistoryMeter | undefined {
  const meter = steps[0]?.meter;
  if (!meter || steps.length === 1) return meter;
  const isUniform = steps.every((step) => step.meter?.before === meter.before && step.meter.after === meter.before);
  return isUniform ? { before: meter.before, after: meter.before } : undefined;
}

type ById<Entity> = Readonly<Record<string, Entity>>;

export function mergeEntities<Entity extends object>(
  steps: readonly HistoryStepBasis[],
  entitiesOf: (side: EntitySnapshots) => ById<Entity>,
  groups: readonly FieldGroup[],
  defaults?: Defaults,
): { readonly before: ById<Entity>; readonly after: ById<Entity> } {
  const versionsById = new Map<string, Version<Entity>[]>();
  for (const { before, after } of steps) {
    const [earlier, later] = [before, after].map((side) => new Map(Object.entries(entitiesOf(side))));
    for (const id of new Set([...earlier!.keys(), ...later!.keys()])) {
      const versions = versionsById.get(id) ?? [];
      versions.push({ before: earlier!.get(id), after: later!.get(id) });
      versionsById.set(id, versions);
    }
  }
  const merged = [...versionsById].map(([id, versions]) => [id, mergeVersions(versions, groups, defaults)] as const);
  const side = (name: "before" | "after") =>
    Object.fromEntries(merged.flatMap(([id, version]) => (version[name] ? [[id, version[name]]] : [])));
  return { before: side("before"), after: side("after") };
}

export function mergeVersions<Entity extends object>(
  versions: readonly Version<Entity>[],
  groups: readonly FieldGroup[],
  defaults: Defaults = {},
): Version<Entity> {
  const [only, ...others] = versions;
  if (only && others.length === 0) return only;
  const own = ownVersions(versions);
  let { before } = own[0] ?? {};
  let { after } = own.at(-1) ?? {};
  // Also of an entity that came or went with the steps: deleting it, or bringing it back, must not undo others' changes.
  for (const group of groups) {
    const sides = group.isDeep ? mergeDeep(own, group) : mergeGroup(own, group, defaults);
    before &&= withFields(before, sides.before);
    after &&= withFields(after, sides.after);
  }
  return { before, after };
}

/** Those since someone else last deleted the entity or brought it back. */
function ownVersions<Entity>(versions: readonly Version<Entity>[]): readonly Version<Entity>[] {
  const isThere = (entity: Entity | undefined) => entity !== undefined;
  const start = versions.findLastIndex(
    ({ before }, index) => index > 0 && isThere(before) !== isThere(versions[index - 1]!.after),
  );
  return versions.slice(Math.max(0, start));
}

type Fields = Readonly<Record<string, unknown>>;
type Sides = { readonly before: Fields; readonly after: Fields };

function mergeGroup<Entity extends object>(
  versions: readonly Version<Entity>[],
  group: FieldGroup,
  defaults: Defaults,
): Sides {
  const fieldsOf = (entity: Entity | undefined) =>
    entity ? Object.fromEntries(group.fields.map((field) => [field, fieldOf(entity, field)])) : {};
  const changers = versions.filter((version) => changedGroup(version, group, defaults));
  if (changers.length === 0) return { before: {}, after: fieldsOf(versions[0]?.before) };
  const compared = { fields: [...group.fields, ...(group.belongsTo ?? [])] };
  const run = uninterrupted(changers, isCreated(versions), ({ after }, { before }) => {
    if (!after || !before) return true;
    const madeRoom = group.isShared && versionOf(after) === versionOf(before);
    return madeRoom || same(groupValue(after, compared, defaults), groupValue(before, compared, defaults));
  });
  return { before: fieldsOf(run[0]?.before), after: fieldsOf(run.at(-1)?.after) };
}

function versionOf(entity: object): unknown {
  return fieldOf(entity, "version");
}

function isCreated([first]: readonly Version<unknown>[]): boolean {
  return first !== undefined && first.before === undefined;
}

/**
 * The last changes of a value that nobody else came between, for only these can be taken back. What the steps have
 * created keeps the first ones: it then shows that someone else has worked on it, and isn't deleted.
 */
function uninterrupted<Change>(
  changes: readonly Change[],
  isNew: boolean,
  follow: (earlier: Change, later: Change) => boolean,
): readonly Change[] {
  const isInterruption = (change: Change, index: number) => index > 0 && !follow(changes[index - 1]!, change);
  if (!isNew) return changes.slice(Math.max(0, changes.findLastIndex(isInterruption)));
  const end = changes.findIndex(isInterruption);
  return end < 0 ? changes : changes.slice(0, end);
}

function mergeDeep<Entity extends object>(versions: readonly Version<Entity>[], { fields }: FieldGroup): Sides {
  const [field = ""] = fields;
  const values = versions.map(({ before, after }) => ({
    before: before && fieldOf(before, field),
    after: after && fieldOf(after, field),
    isOnBothSides: before !== undefined && after !== undefined,
  }));
  const merged = mergeNestedLeaves(values, isCreated(versions));
  const before = isCreated(versions) ? merged.before : withOwnMembers(merged.before, values);
  return { before: { [field]: before }, after: { [field]: merged.after } };
}

/**
 * The earlier state with the effects in its order that the steps had found, but for those of others. The order is one
 * value: where it is taken back to is after the others' last change, with effects in it that the steps may have added.
 */
function withOwnMembers(merged: unknown, versions: readonly Version<unknown>[]): unknown {
  const orders = versions.map(({ before, after }) => ({ before: orderOf(before), after: orderOf(after) }));
  const order = [...orderOf(merged)];
  for (const kind of new Set(orders.flatMap(({ before, after }) => [...before, ...after]))) {
    const changers = orders.filter(({ before, after }) => before.includes(kind) !== after.includes(kind));
    // Whoever adds what others have removed, or the other way round, takes back only that.
    const [first] = uninterrupted(
      changers,
      false,
      ({ after }, { before }) => after.includes(kind) === before.includes(kind),
    );
    const place = order.indexOf(kind);
    const earlierPlace = first?.before.indexOf(kind) ?? place;
    if (place >= 0 && earlierPlace < 0) order.splice(place, 1);
    if (place < 0 && earlierPlace >= 0) order.splice(earlierPlace, 0, kind);
  }
  return isRecord(merged) && merged.insertOrder ? { ...merged, insertOrder: order } : merged;
}

function orderOf(effects: unknown): readonly unknown[] {
  return isRecord(effects) && Array.isArray(effects.insertOrder) ? effects.insertOrder : [];
}

export function mergeNestedLeaves(
  versions: readonly (Version<unknown> & { readonly isOnBothSides: boolean })[],
  isNew = false,
): Version<unknown> {
  const sides = versions.map(({ before, after, isOnBothSides }) => ({
    before: nestedLeaves(before),
    after: nestedLeaves(after),
    isOnBothSides,
  }));
  const beforeWrites: LeafWrite[] = [];
  const afterWrites: LeafWrite[] = [];
  for (const leaf of leafKeys(...sides.flatMap(({ before, after }) => [before, after]))) {
    const changers = sides.filter(
      ({ before, after, isOnBothSides }) => !isOnBothSides || !same(before.get(leaf), after.get(leaf)),
    );
    if (changers.length === 0) {
      afterWrites.push([leaf, sides[0]?.before.get(leaf)]);
      continue;
    }
    const run = uninterrupted(changers, isNew, ({ after }, { before }) => same(after.get(leaf), before.get(leaf)));
    beforeWrites.push([leaf, run[0]?.before.get(leaf)]);
    afterWrites.push([leaf, run.at(-1)?.after.get(leaf)]);
  }
  return {
    before: writeLeaves(versions[0]?.before, beforeWrites),
    after: writeLeaves(versions.at(-1)?.after, afterWrites),
  };
}
