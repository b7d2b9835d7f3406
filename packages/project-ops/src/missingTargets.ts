import { effectKindFromInstanceId } from "@corvane/sound-catalog";
import { effectiveTrackDeviceKind } from "./deviceIdentity.ts";
import { resolveDeviceKindFromPath } from "./deviceParams.ts";
import { currentInsertOrder } from "./effectTrackProjection.ts";
import type { ProjectOperation } from "./operationForms.ts";
import {
  automationPointId,
  createdIds,
  isCreated,
  type OperationTarget,
  type OperationTargetKind,
  TARGET_KIND_ORDER,
  targetsOf,
} from "./operationTargets.ts";
import type { EngineProjectSnapshot } from "./records.ts";
import { hostsAutomatedParam } from "./trackAutomation.ts";
import { findAutomationLane, findClip, findTrack } from "./workingSnapshot.ts";

/** What is known on this device, and keeps an entity that isn't there from counting as deleted elsewhere. */
interface LocalFacts {
  readonly confirmed: EngineProjectSnapshot;
  /** By local operations that still wait. */
  readonly createdIds: ReadonlySet<string>;
  /** Given when it doesn't follow from the confirmed snapshot and the waiting operations. */
  readonly storedWorking?: EngineProjectSnapshot;
}

/**
 * The kinds of the entities that the operations lack, if each of them was deleted on another device. None when anything
 * else may be the matter.
 */
export function remotelyDeletedTargetKinds(
  snapshot: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
  local: LocalFacts,
): OperationTargetKind[] {
  const missing = missingTargets(snapshot, operations);
  const areDeleted = missing.every(
    (target) =>
      !exists(local.confirmed, target) &&
      !isCreated(local.createdIds, target) &&
      !(local.storedWorking && exists(local.storedWorking, target)),
  );
  return areDeleted ? TARGET_KIND_ORDER.filter((kind) => missing.some((target) => target.kind === kind)) : [];
}

/** What the operations need and neither the snapshot has nor an earlier one of them creates. */
export function missingTargets(
  snapshot: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): OperationTarget[] {
  const created = new Set<string>();
  return operations.flatMap((operation) => {
    const missing = targetsOf(operation).filter((target) => !isCreated(created, target) && !exists(snapshot, target));
    for (const id of createdIds(operation)) created.add(id);
    return missing;
  });
}

/** Those of the operations that lack nothing, once the others are left out. */
export function withoutMissingTargets(
  snapshot: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): ProjectOperation[] {
  const created = new Set<string>();
  return operations.filter((operation) => {
    const lacksNothing = targetsOf(operation).every((target) => isCreated(created, target) || exists(snapshot, target));
    if (lacksNothing) for (const id of createdIds(operation)) created.add(id);
    return lacksNothing;
  });
}

/**
 * What the operations can go on with when some of them lack their targets, to be tried one after the other. What they delete
 * may have been meant to go on in what is lost, or to make room for it: unless it `goesAnyway`, it goes only where something
 * else needs that room.
 */
export function partsWithoutMissingTargets(
  snapshot: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
  goesAnyway: (deletion: ProjectOperation) => boolean,
): readonly (readonly ProjectOperation[])[] {
  const possible = withoutMissingTargets(snapshot, operations);
  const isLost = (op: ProjectOperation) => !isDeletion(op) && !possible.includes(op);
  const rest = operations.some(isLost) ? possible.filter((op) => !isDeletion(op) || goesAnyway(op)) : possible;
  if (rest.length === 0) return [];
  return rest.length < possible.length ? [rest, possible] : [rest];
}

const DELETIONS: ReadonlySet<ProjectOperation["type"]> = new Set([
  "track.delete",
  "clip.delete",
  "automation.lane.delete",
  "effect.remove",
]);

export const isDeletion = ({ type }: ProjectOperation): boolean => DELETIONS.has(type);

export function exists(snapshot: EngineProjectSnapshot, target: OperationTarget): boolean {
  switch (target.kind) {
    case "track":
      return findTrack(snapshot, target.id) !== undefined;
    case "clip":
      return findClip(snapshot, target.id) !== undefined;
    case "automationLane":
      return findAutomationLane(snapshot, target.id) !== undefined;
    case "effect":
      return effectInstalled(snapshot, target);
    case "instrument":
      return playsParameter(snapshot, target);
    case "automationPoint": {
      const [laneId = ""] = target.id.split("\0");
      const points = findAutomationLane(snapshot, laneId)?.points ?? [];
      return points.some(({ timeBeats }) => automationPointId(laneId, timeBeats) === target.id);
    }
  }
}

export function effectInstalled(snapshot: EngineProjectSnapshot, { id }: OperationTarget): boolean {
  const [trackId = "", instanceId = ""] = id.split("\0");
  const track = findTrack(snapshot, trackId);
  const kind = effectKindFromInstanceId(instanceId);
  return track !== undefined && kind !== undefined && currentInsertOrder(track).includes(kind);
}

function playsParameter(snapshot: EngineProjectSnapshot, { id }: OperationTarget): boolean {
  const [trackId = "", param = ""] = id.split("\0");
  const track = findTrack(snapshot, trackId);
  if (!track) return false;
  const kind = resolveDeviceKindFromPath(param);
  return kind ? (effectiveTrackDeviceKind(track) ?? kind) === kind : hostsAutomatedParam(track, param);
}
