// What the target of a lane means in a project, and which targets a lane may have there.
import {
  AUTOMATION_PARAM_LINKAGE,
  automationTargetIdentityKey,
  automationTargetToSpecId,
  type DeviceKind,
  effectKindFromInstanceId,
  lookupParamSpec,
  migrateSlotEffectTargetToInstance,
  type ParamSpecContext,
  resolveEffectKindAtSlot,
} from "@corvane/sound-catalog";
import { currentInsertOrder } from "./effectTrackProjection.ts";
import { ProjectOpError } from "./errors.ts";
import type { AutomationLaneRecord, EngineProjectSnapshot, TrackRecord } from "./records.ts";
import { isAudioTrack } from "./trackKind.ts";
import { findTrack } from "./workingSnapshot.ts";

type Target = AutomationLaneRecord["target"];

/** What the catalogue must know of the project to find the target's parameter. */
export function automationLaneParseContext(
  snapshot: EngineProjectSnapshot,
  { trackId, target }: Pick<AutomationLaneRecord, "trackId" | "target">,
): ParamSpecContext {
  const track = trackId === null ? undefined : findTrack(snapshot, trackId);
  if (!track) return {};
  switch (target.kind) {
    case "effect":
      return { effectKind: resolveEffectKindAtSlot(currentInsertOrder(track), target.slot) };
    case "effectInstance": {
      const effectKind = effectKindFromInstanceId(target.effectInstanceId);
      return effectKind && currentInsertOrder(track).includes(effectKind) ? { effectKind } : {};
    }
    case "instrument":
    case "midi":
      return hostsInstrumentAutomation(track) ? { deviceKind: track.deviceKind } : {};
    default:
      return {};
  }
}

/** The same for two lanes that move the same parameter, whether they name an effect by its slot or by itself. */
export function automationTargetKey(
  snapshot: EngineProjectSnapshot,
  { target }: Pick<AutomationLaneRecord, "target">,
): string {
  const track = target.kind === "effect" ? findTrack(snapshot, target.trackId) : undefined;
  const instance = track && migrateSlotEffectTargetToInstance(target, currentInsertOrder(track));
  return automationTargetIdentityKey(instance ?? target);
}

/** The lane as it goes on meaning the same when effects change their places. */
export function withLastingTarget(lane: AutomationLaneRecord, tracks: readonly TrackRecord[]): AutomationLaneRecord {
  const track = tracks.find(({ id }) => id === lane.trackId);
  const target = (track && migrateSlotEffectTargetToInstance(lane.target, currentInsertOrder(track))) ?? lane.target;
  if (target.kind !== "effectInstance") return lane;
  const { slot, ...lasting } = target;
  return { ...lane, target: lasting };
}

export function findLaneByTarget(
  snapshot: EngineProjectSnapshot,
  lane: Pick<AutomationLaneRecord, "target">,
): AutomationLaneRecord | undefined {
  const key = automationTargetKey(snapshot, lane);
  return snapshot.automationLanes?.find((other) => automationTargetKey(snapshot, other) === key);
}

/** By the kind that the track states: one that a preset merely implies could change unseen. */
function hostsInstrumentAutomation(track: Pick<TrackRecord, "deviceKind" | "trackKind">): boolean {
  return !isAudioTrack(track) && isInstrumentAutomationHostDeviceKind(track.deviceKind);
}

export function isInstrumentAutomationHostDeviceKind(kind: DeviceKind | undefined): kind is "synth" | "sampler" {
  return kind === "synth" || kind === "sampler";
}

export function assertInstrumentMidiAutomationTrack(
  snapshot: EngineProjectSnapshot,
  { target }: Pick<AutomationLaneRecord, "target">,
): void {
  if (target.kind !== "instrument" && target.kind !== "midi") return;
  const track = findTrack(snapshot, target.trackId);
  if (track && hostsInstrumentAutomation(track)) return;
  throw new ProjectOpError("Instrument automation requires a synth or sampler track", "P0001");
}

/** Whether the project has what the lane moves. */
export function hasAutomationTarget(snapshot: EngineProjectSnapshot, lane: AutomationLaneRecord): boolean {
  try {
    assertInstrumentMidiAutomationTrack(snapshot, lane);
    validateAutomationLaneForProject(snapshot, lane);
    return lookupParamSpec(lane.target, automationLaneParseContext(snapshot, lane)) !== undefined;
  } catch (error) {
    if (error instanceof ProjectOpError) return false;
    throw error;
  }
}

/** Refuses a lane whose target the project doesn't have. */
export function validateAutomationLaneForProject(snapshot: EngineProjectSnapshot, lane: AutomationLaneRecord): void {
  const { target } = lane;
  if (target.kind === "master") return;
  const track = findTrack(snapshot, target.trackId);
  if (!track) throw new ProjectOpError(`Track not found for automation lane: ${target.trackId}`, "P0001");
  if (target.kind !== "effect" && target.kind !== "effectInstance") return;

  const { effectKind } = automationLaneParseContext(snapshot, lane);
  const instance = target.kind === "effectInstance" ? `EffectInstance "${target.effectInstanceId}"` : undefined;
  if (instance && !effectKind) throw new ProjectOpError(`${instance} is not installed on track`, "P0001");
  assertAutomationWritableTarget(target, { effectKind });
}

export function assertAutomationWritableTarget(target: Target, context: ParamSpecContext): void {
  const targetId = automationTargetToSpecId(target, context);
  if (targetId !== null && AUTOMATION_PARAM_LINKAGE.targetIds.includes(targetId)) return;
  throw new ProjectOpError(`Automation target "${targetId}" is not automation-writable`, "P0001");
}
