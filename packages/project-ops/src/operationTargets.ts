import { isRecord } from "@corvane/sound-catalog";
import { patchHasSynthFields } from "./deviceParams.ts";
import type { ProjectOperation, ProjectOperationType } from "./operationForms.ts";

/** In the order in which a list of kinds names them. */
export const TARGET_KIND_ORDER = [
  "track",
  "clip",
  "automationLane",
  "effect",
  "instrument",
  "automationPoint",
] as const;
export type OperationTargetKind = (typeof TARGET_KIND_ORDER)[number];

/** Something that has to be in the project for an operation to apply. */
export interface OperationTarget {
  readonly kind: OperationTargetKind;
  /**
   * An effect's and a point's also hold the id of what they are on: see `effectId` and `automationPointId`. An instrument
   * is meant by what it has to have: see `instrumentId`.
   */
  readonly id: string;
}

export const EFFECT_TARGET_OPS: ReadonlySet<ProjectOperationType> = new Set([
  "effect.setBypass",
  "effect.setParams",
  "effect.setRoute",
  "effect.applyPreset",
  "effect.remove",
]);

export function targetsOf(operation: ProjectOperation): OperationTarget[] {
  const fields: Readonly<Record<string, unknown>> = { ...operation };
  const trackOf = (part: unknown) => (isRecord(part) ? part.trackId : undefined);
  return [
    ...named("track", fields.trackId, fields.sourceTrackId),
    ...named("clip", fields.clipId, fields.sourceClipId),
    ...named("automationLane", fields.laneId),
    ...named("track", trackOf(fields.patch), trackOf(fields.clip), trackOf(fields.lane)),
    ...subEntityTargets(operation),
  ];
}

function named(kind: OperationTargetKind, ...ids: readonly unknown[]): OperationTarget[] {
  return ids.filter((id) => typeof id === "string" && id !== "").map((id) => ({ kind, id: id as string }));
}

/** What lies within a track or a lane. */
export function subEntityTargets(op: ProjectOperation): OperationTarget[] {
  if (EFFECT_TARGET_OPS.has(op.type) && "effectInstanceId" in op && op.effectInstanceId) {
    return named("effect", effectId(op.trackId, op.effectInstanceId));
  }
  switch (op.type) {
    case "effect.reorder":
      return named("effect", ...op.effectInstanceIds.map((instanceId) => effectId(op.trackId, instanceId)));
    case "automation.lane.create": {
      const { target } = op.lane;
      if (target.kind === "instrument") return named("instrument", instrumentId(target.trackId, target.param));
      if (target.kind === "midi") return named("instrument", instrumentId(target.trackId, `cc${target.controller}`));
      return target.kind === "effectInstance" ? named("effect", effectId(target.trackId, target.effectInstanceId)) : [];
    }
    case "device.setParam":
      return named("instrument", instrumentId(op.trackId, op.path));
    case "device.setParams":
      return named("instrument", ...Object.keys(op.params).map((path) => instrumentId(op.trackId, path)));
    case "device.applyPatch":
      return patchHasSynthFields(op.patch) ? named("instrument", instrumentId(op.trackId, "instrument.synth.")) : [];
    case "automation.point.move":
    case "automation.point.delete":
      return named("automationPoint", automationPointId(op.laneId, op.timeBeats));
    case "track.duplicate":
      return [
        ...named("clip", ...Object.keys(op.clipIds)),
        ...named("automationLane", ...Object.keys(op.automationLaneIds ?? {})),
      ];
    default:
      return [];
  }
}

export function createdIds(op: ProjectOperation): string[] {
  switch (op.type) {
    case "track.create":
      return [op.track.id, op.track.initialClipId].filter((id) => id !== undefined);
    case "clip.create":
      return [op.clip.id];
    case "clip.split":
      return [op.createdClipId];
    case "clip.duplicate":
      return [op.newClipId];
    case "track.duplicate":
      return [op.newTrackId, ...Object.values(op.clipIds), ...Object.values(op.automationLaneIds ?? {})];
    case "automation.lane.create":
      return [op.lane.id];
    case "effect.add":
      return [effectId(op.trackId, op.effectInstanceId ?? op.kind)];
    case "device.assign":
      return [instrumentId(op.trackId, "")];
    case "automation.point.add":
      return [automationPointId(op.laneId, op.point.timeBeats)];
    case "automation.point.move": {
      const { timeBeats = op.timeBeats } = op.patch;
      return timeBeats === op.timeBeats ? [] : [automationPointId(op.laneId, timeBeats)];
    }
    default:
      return [];
  }
}

/** Whether operations that create these ids also make the target: what is on something new comes with that. */
export function isCreated(created: ReadonlySet<string>, { kind, id }: OperationTarget): boolean {
  const [ownerId = ""] = id.split("\0");
  return created.has(id) || created.has(ownerId) || (kind === "instrument" && created.has(instrumentId(ownerId, "")));
}

export function locallyCreatedIds(operations: readonly ProjectOperation[]): Set<string> {
  return new Set(operations.flatMap(createdIds));
}

function effectId(trackId: string, effectInstanceId: string): string {
  return `${trackId}\0${effectInstanceId}`;
}

/**
 * With the parameter that is automated, or the path of one that is set, which begins with the kind of its device. Without
 * either for an instrument that is chosen, whatever it has.
 */
function instrumentId(trackId: string, param: string): string {
  return `${trackId}\0${param}`;
}

export function automationPointId(laneId: string, timeBeats: number): string {
  return `${laneId}\0${timeBeats}`;
}
