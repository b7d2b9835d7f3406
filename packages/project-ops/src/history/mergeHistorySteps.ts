/*
 * Folds a run of undo steps into one, entity by entity and field group by field group. The
 * versions of an entity are collected by id in step order; each group then takes its before value
 * from the first step that changed it and its after value from the last. A group that no step
 * changed gets equal values on both sides, which keeps other people's edits out of the result. The
 * steps must therefore come oldest first.
 */
import type { EntitySnapshots } from "../guardedInverse.ts";
import type { HistoryMeter, HistoryStepBasis } from "../historyStep.ts";
import {
  CLIP_GROUPS,
  type Defaults,
  type FieldGroup,
  fieldOf,
  groupValue,
  HISTORY_RESTORE_DEFAULTS,
  LANE_GROUPS,
  PROJECT_GROUPS,
  same,
  TRACK_GROUPS,
  withFields,
} from "./fieldGroups.ts";
import { type LeafWrite, leafKeys, nestedLeaves, writeLeaves } from "./historyLeaves.ts";

/** One entity on both sides of a step; a side on which it didn't exist is absent. */
export interface Version<Entity> {
  readonly before?: Entity | undefined;
  readonly after?: Entity | undefined;
}

/**
 * One step that does what all of them did, the oldest first. What someone else did between them isn't part of it.
 */
export function mergeHistorySteps(steps: readonly HistoryStepBasis[]): HistoryStepBasis {
  // Clips and lanes have no defaults, so for them an absent field equals null and nothing else.
  const { track, project } = HISTORY_RESTORE_DEFAULTS;
  const tracks = mergeEntities(steps, ({ tracks }) => tracks, TRACK_GROUPS, track);
  const clips = mergeEntities(steps, ({ clips }) => clips, CLIP_GROUPS);
  const automationLanes = mergeEntities(steps, ({ automationLanes }) => automationLanes, LANE_GROUPS);
  // Steps that didn't record the project on both sides say nothing about its settings and are
  // passed over.
  const projects = steps
    .map(({ before, after }) => ({ before: before.project, after: after.project }))
    .filter((version) => version.before && version.after);
  // With no such step both sides stay undefined, and the merged step gets no project at all.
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

/** Notes can't be put back under steps that were written in different meters. */
export function uniformMeter(steps: readonly HistoryStepBasis[]): HistoryMeter | undefined {
  const meter = steps[0]?.meter;
  // A single step keeps its meter even where it changes it, say from 4/4 to 3/4.
  if (!meter || steps.length === 1) return meter;
  // Each step must both start and end in the first one's meter. 4/4 to 3/4 followed by 3/4 to 3/4
  // fails at the first step already, and the merged step has no meter.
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
    // Ids from both sides, since a created entity is found only in the later one and a deleted
    // entity only in the earlier.
    for (const id of new Set([...earlier!.keys(), ...later!.keys()])) {
      const versions = versionsById.get(id) ?? [];
      // A missing side stays undefined, which later marks the step as a creation or deletion.
      versions.push({ before: earlier!.get(id), after: later!.get(id) });
      versionsById.set(id, versions);
    }
  }
  const merged = [...versionsById].map(([id, versions]) => [id, mergeVersions(versions, groups, defaults)] as const);
  // An entity created and deleted within the run has neither an outer before nor an outer after,
  // so it drops out of both sides.
  const side = (name: "before" | "after") =>
    Object.fromEntries(merged.flatMap(([id, version]) => (version[name] ? [[id, version[name]]] : [])));
  return { before: side("before"), after: side("after") };
}

export function mergeVersions<Entity extends object>(
  versions: readonly Version<Entity>[],
  groups: readonly FieldGroup[],
  defaults: Defaults = {},
): Version<Entity> {
  // The outermost records decide whether the entity exists on a side; the groups then correct
  // their fields.
  let { before } = versions[0] ?? {};
  let { after } = versions.at(-1) ?? {};
  // Also of an entity that came or went with the steps: deleting it, or bringing it back, must not undo others' changes.
  for (const group of groups) {
    const sides = group.isDeep ? mergeDeep(versions, group) : mergeGroup(versions, group, defaults);
    // An absent side stays absent: fields alone must not bring an entity into being.
    before &&= withFields(before, sides.before);
    after &&= withFields(after, sides.after);
  }
  return { before, after };
}

type Fields = Readonly<Record<string, unknown>>;
type Sides = { readonly before: Fields; readonly after: Fields };

function mergeGroup<Entity extends object>(
  versions: readonly Version<Entity>[],
  group: FieldGroup,
  defaults: Defaults,
): Sides {
  // A field the entity lacks is listed as undefined, so that withFields removes it instead of
  // keeping a later value.
  const fieldsOf = (entity: Entity | undefined) =>
    entity ? Object.fromEntries(group.fields.map((field) => [field, fieldOf(entity, field)])) : {};
  const changers = versions.filter((version) => changedGroup(version, group, defaults));
  // If both steps leave pan alone, but someone moved it from 0 to 0.5 between them, the last after
  // holds 0.5. It is set back to 0, so the merged step shows no change of pan.
  if (changers.length === 0) return { before: {}, after: fieldsOf(versions[0]?.before) };
  // With pan going 0 to 1 in one step, 1 to 2 by someone else and 2 to 3 in the next step, this
  // gives 0 before and 3 after.
  return { before: fieldsOf(changers[0]?.before), after: fieldsOf(changers.at(-1)?.after) };
}

/** Coming into being and going away change everything. */
export function changedGroup({ before, after }: Version<object>, group: FieldGroup, defaults: Defaults = {}): boolean {
  // With the defaults, a track whose muted goes from absent to false has not changed.
  return !before || !after || !same(groupValue(before, group, defaults), groupValue(after, group, defaults));
}

function mergeDeep<Entity extends object>(versions: readonly Version<Entity>[], { fields }: FieldGroup): Sides {
  const [field = ""] = fields;
  // Whether the entity was there is noted separately, because an undefined value can also mean
  // that it merely lacks the field.
  const values = versions.map(({ before, after }) => ({
    before: before && fieldOf(before, field),
    after: after && fieldOf(after, field),
    isOnBothSides: before !== undefined && after !== undefined,
  }));
  const merged = mergeNestedLeaves(values);
  return { before: { [field]: merged.before }, after: { [field]: merged.after } };
}

/**
 * Applies the rule of mergeGroup to each leaf of a nested record, so two people's changes to
 * different parts of one field stay apart.
 */
export function mergeNestedLeaves(
  versions: readonly (Version<unknown> & { readonly isOnBothSides: boolean })[],
): Version<unknown> {
  const sides = versions.map(({ before, after, isOnBothSides }) => ({
    before: nestedLeaves(before),
    after: nestedLeaves(after),
    isOnBothSides,
  }));
  const beforeWrites: LeafWrite[] = [];
  const afterWrites: LeafWrite[] = [];
  // Leaves are gathered from all steps, as one may have come or gone midway.
  for (const leaf of leafKeys(...sides.flatMap(({ before, after }) => [before, after]))) {
    const changers = sides.filter(
      ({ before, after, isOnBothSides }) => !isOnBothSides || !same(before.get(leaf), after.get(leaf)),
    );
    if (changers.length === 0) {
      // Only the after side needs correcting: the first before already holds this value.
      afterWrites.push([leaf, sides[0]?.before.get(leaf)]);
    } else {
      beforeWrites.push([leaf, changers[0]?.before.get(leaf)]);
      afterWrites.push([leaf, changers.at(-1)?.after.get(leaf)]);
    }
  }
  return {
    before: writeLeaves(versions[0]?.before, beforeWrites),
    after: writeLeaves(versions.at(-1)?.after, afterWrites),
  };
}
