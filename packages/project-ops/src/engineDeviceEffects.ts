/*
 * Refuses the device and effect operations that reach these functions: each one throws the error
 * that unsupportedOperation builds from op.type and does nothing else. The snapshot, the lists of
 * affected ids and the orphan checks are taken as parameters but neither read nor changed, so a
 * refused operation leaves no trace in them. The error is a ProjectOpError with the code "22023",
 * which marks the operation itself as wrong, whatever the project holds.
 */
import { unsupportedOperation } from "./errors.ts";
import type { OperationOf } from "./operationForms.ts";
import type {
  assertTrackUpdateDoesNotOrphanEffectAutomation,
  assertTrackUpdateDoesNotOrphanInstrumentMidiAutomation,
} from "./trackOps.ts";
import type { WorkingSnapshot } from "./workingSnapshot.ts";

/**
 * Taken with typeof from a type-only import, so the signature follows the function in trackOps.ts
 * while nothing of that module is loaded at run time for it.
 */
type EffectOrphanCheck = typeof assertTrackUpdateDoesNotOrphanEffectAutomation;
type InstrumentOrphanCheck = typeof assertTrackUpdateDoesNotOrphanInstrumentMidiAutomation;

/**
 * For this operation the message reads "Unsupported project operation type: device.assign". The
 * return type is void, so the compiler doesn't tell a caller that control never comes back from
 * here.
 */
export function applyDeviceAssign(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"device.assign">,
  _affectedTrackIds: string[],
  _assertNoOrphans: InstrumentOrphanCheck,
): void {
  throw unsupportedOperation(op.type);
}

export function applyDeviceSetParam(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"device.setParam">,
  _affectedTrackIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applyDeviceSetParams(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"device.setParams">,
  _affectedTrackIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applyDeviceApplyPatch(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"device.applyPatch">,
  _affectedTrackIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applyDeviceClearPatch(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"device.clearPatch">,
  _affectedTrackIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

/**
 * The throw is the first statement, so neither id list grows and the orphan check isn't called.
 */
export function applyEffectAdd(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"effect.add">,
  _affectedTrackIds: string[],
  _affectedAutomationLaneIds: string[],
  _assertNoOrphans: EffectOrphanCheck,
): void {
  throw unsupportedOperation(op.type);
}

export function applyEffectRemove(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"effect.remove">,
  _affectedTrackIds: string[],
  _affectedAutomationLaneIds: string[],
  _assertNoOrphans: EffectOrphanCheck,
): void {
  throw unsupportedOperation(op.type);
}

export function applyEffectReorder(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"effect.reorder">,
  _affectedTrackIds: string[],
  _affectedAutomationLaneIds: string[],
  _assertNoOrphans: EffectOrphanCheck,
): void {
  throw unsupportedOperation(op.type);
}

export function applyEffectSetBypass(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"effect.setBypass">,
  _affectedTrackIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applyEffectSetRoute(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"effect.setRoute">,
  _affectedTrackIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applyEffectApplyPreset(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"effect.applyPreset">,
  _affectedTrackIds: string[],
): void {
  throw unsupportedOperation(op.type);
}

export function applyEffectSetParams(
  _snapshot: WorkingSnapshot,
  op: OperationOf<"effect.setParams">,
  _affectedTrackIds: string[],
): void {
  throw unsupportedOperation(op.type);
}
