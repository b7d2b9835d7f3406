// What a change of a track means for the lanes that move its parameters: none may be left pointing at nothing.
import {
  type DeviceKind,
  effectKindFromInstanceId,
  lookupEffectParamSpec,
  lookupInstrumentParamSpec,
  lookupMidiCcParamSpec,
  migrateSlotEffectTargetToInstance,
  normalizeInsertOrder,
  resolveEffectKindAtSlot,
  type TrackEffectKind,
} from "@corvane/sound-catalog";
import { isInstrumentAutomationHostDeviceKind } from "./automationTargets.ts";
import { currentInsertOrder } from "./effectTrackProjection.ts";
import { ProjectOpError } from "./errors.ts";
import type { AutomationLaneRecord, TrackKind, TrackRecord } from "./records.ts";
import { requireTrack } from "./trackChange.ts";
import { appendUnique, ensureAutomationLanes, type WorkingSnapshot } from "./workingSnapshot.ts";

/**
 * Derived from the lane record, so a new kind of target shows up here without a second list to
 * keep in step.
 */
type Target = AutomationLaneRecord["target"];

/**
 * Picks lanes by the track they belong to, not by the track their target names. The kept lanes
 * stay in order, and each removed id is added to the caller's list.
 */
export function deleteAutomationLanesForTrack(
  snapshot: WorkingSnapshot,
  trackId: string,
  deletedAutomationLaneIds: string[],
): void {
  snapshot.automationLanes = ensureAutomationLanes(snapshot).filter((lane) => {
    if (lane.trackId !== trackId) return true;
    appendUnique(deletedAutomationLaneIds, lane.id);
    return false;
  });
}

/** Lanes of older projects name an effect by its place. Before places change, they get to name the effect itself. */
export function migrateLegacySlotAutomationBeforeTopology(
  snapshot: WorkingSnapshot,
  trackId: string,
  affectedAutomationLaneIds: string[],
): void {
  // A slot number means something only against the order still stored on the track, so this has to
  // run before the new effects are written.
  const insertOrder = currentInsertOrder(requireTrack(snapshot, trackId));
  snapshot.automationLanes = ensureAutomationLanes(snapshot).map((lane) => {
    const { target } = lane;
    // Lanes of other tracks, and those that already name an instance, pass through as the same
    // object and aren't reported as affected.
    if (target.kind !== "effect" || target.trackId !== trackId) return lane;
    const instance = migrateSlotEffectTargetToInstance(target, insertOrder);
    // Throwing inside the map leaves the snapshot's lane list as it was, because the new list is
    // assigned only once every lane has passed.
    if (!instance) {
      throw new ProjectOpError(
        `Cannot change effect topology: orphaned or ambiguous legacy slot automation lane ${lane.id} targeting slot ${target.slot} param "${target.param}"`,
        "P0001",
      );
    }
    appendUnique(affectedAutomationLaneIds, lane.id);
    return { ...lane, target: instance };
  });
}

/**
 * Judges the effects a track is about to get while the old ones are still stored. The first lane
 * that would lose its parameter stops the update.
 */
export function assertTrackUpdateDoesNotOrphanEffectAutomation(
  snapshot: WorkingSnapshot,
  trackId: string,
  prospectiveEffects: TrackRecord["effects"],
): void {
  const insertOrder = normalizeInsertOrder(prospectiveEffects?.insertOrder);
  for (const { id, target } of ensureAutomationLanes(snapshot)) {
    if (target.kind !== "effect" && target.kind !== "effectInstance") continue;
    if (target.trackId !== trackId || hasEffectParam(target, insertOrder)) continue;
    const effect =
      target.kind === "effect" ? `effect slot ${target.slot}` : `effectInstance "${target.effectInstanceId}"`;
    throw new ProjectOpError(
      `Cannot update track effects: would orphan automation lane ${id} targeting ${effect} param "${target.param}"`,
      "P0001",
    );
  }
}

function hasEffectParam(
  target: Extract<Target, { kind: "effect" | "effectInstance" }>,
  insertOrder: readonly TrackEffectKind[],
): boolean {
  const kind =
    target.kind === "effect"
      ? resolveEffectKindAtSlot(insertOrder, target.slot)
      : effectKindFromInstanceId(target.effectInstanceId);
  // All three must hold: the target resolves to a kind, the new order still has that kind, and the
  // kind knows the parameter. With `["eq"]` as the new order, a lane on `delay` fails at the
  // second.
  return kind !== undefined && insertOrder.includes(kind) && lookupEffectParamSpec(kind, target.param) !== undefined;
}

/**
 * Checks the prospective device against both instrument parameters and MIDI controllers, since
 * either can lose its host when the device changes.
 */
export function assertTrackUpdateDoesNotOrphanInstrumentMidiAutomation(
  snapshot: WorkingSnapshot,
  trackId: string,
  prospectiveDeviceKind: DeviceKind | undefined,
  prospectiveTrackKind: TrackKind | undefined,
): void {
  for (const { id, target } of ensureAutomationLanes(snapshot)) {
    if (target.kind !== "instrument" && target.kind !== "midi") continue;
    if (target.trackId !== trackId) continue;
    if (!deviceChangeOrphansAutomationTarget(target, prospectiveDeviceKind, prospectiveTrackKind)) continue;
    const detail = target.kind === "instrument" ? `instrument param "${target.param}"` : `MIDI CC ${target.controller}`;
    throw new ProjectOpError(
      `Cannot update track deviceKind: would orphan automation lane ${id} targeting ${detail}`,
      "P0001",
    );
  }
}

/**
 * Targets of other kinds don't depend on the device, so for them the answer is false.
 */
export function deviceChangeOrphansAutomationTarget(
  target: Target,
  deviceKind: DeviceKind | undefined,
  trackKind: TrackKind | undefined,
): boolean {
  if (target.kind !== "instrument" && target.kind !== "midi") return false;
  // A MIDI target holds a bare number, so controller 1 becomes `cc1`, the form that
  // `hostsAutomatedParam` takes apart again.
  return !hostsAutomatedParam(
    { deviceKind, trackKind },
    target.kind === "instrument" ? target.param : `cc${target.controller}`,
  );
}

/** A controller is meant by its number: `"cc7"`. */
export function hostsAutomatedParam(
  { deviceKind, trackKind }: Pick<TrackRecord, "deviceKind" | "trackKind">,
  param: string,
): boolean {
  if (trackKind === "audio" || !isInstrumentAutomationHostDeviceKind(deviceKind)) return false;
  // `cc7` yields the string `7` and goes to the controller lookup, while `filter.cutoffHz` doesn't
  // match and goes to the instrument lookup. The capture is a string, so `cc0` also counts as a
  // controller.
  const [, controller] = /^cc(\d+)$/.exec(param) ?? [];
  const spec = controller ? lookupMidiCcParamSpec(Number(controller)) : lookupInstrumentParamSpec(deviceKind, param);
  return spec !== undefined;
}
