import {
  DEFAULT_AUTOMATION_RECORDING_MODE,
  normalizeTrackInstrumentSource,
  pickDefined,
  UserPresetError,
} from "@corvane/sound-catalog";
import type { ProjectOperation } from "../operationForms.ts";
import { trackFieldsRestoredBy } from "../recordFields/trackFields.ts";
import type { TrackRecord } from "../records.ts";
import { isAudioTrack } from "../trackKind.ts";
import { valuesEqual } from "../valueEqual.ts";
import { buildDeviceDeltaOps, namedIdentity } from "./deviceRestoreOps.ts";
import { installedEffects } from "./effectReading.ts";
import { buildExactEffectOps } from "./exactEffectOps.ts";
import { trackAfter } from "./trackAfter.ts";

type TrackRestore =
  | { readonly supported: true; readonly ops: readonly ProjectOperation[] }
  | { readonly supported: false; readonly reason: string };

/**
 * The operations that take a track back from `after` to `before`, or why there are none. Its kind, its own text and a
 * proposed text are beyond them, and so is a field that `before` doesn't have.
 */
export function buildTrackRestoreOps(before: TrackRecord, after: TrackRecord): TrackRestore {
  const ops: ProjectOperation[] = [];
  let reached = after;
  const take = (operations: readonly ProjectOperation[]) => {
    ops.push(...operations);
    reached = trackAfter(reached, operations) ?? reached;
  };

  const { automationMode = DEFAULT_AUTOMATION_RECORDING_MODE } = before;
  if (automationMode !== (after.automationMode ?? DEFAULT_AUTOMATION_RECORDING_MODE)) {
    take([{ type: "automation.mode.set", trackId: before.id, mode: automationMode }]);
  }

  if (!hasSameIdentity(before, after)) {
    const identity = canRestoreDeviceIdentity(before, after);
    if (!identity.ok) return { supported: false, reason: identity.reason };
    take([identityRestore(before, after)]);
  }

  // Another instrument can have taken settings with it, so these are compared once it is there.
  const sourceFault = (fault: string) =>
    ({ supported: false, reason: `Cannot inverse instrumentSource change on track ${before.id}: ${fault}` }) as const;
  if (!valuesEqual(before.instrumentSource, reached.instrumentSource)) {
    if (!before.instrumentSource) {
      return sourceFault("before state is absent and cannot be exactly restored with supported ops");
    }
    take(sourceRestore(before, reached));
    if (!valuesEqual(before.instrumentSource, reached.instrumentSource)) {
      return sourceFault("the instrument has no place for a sample in it");
    }
  }

  if (!valuesEqual(installedEffects(before.effects), installedEffects(reached.effects))) {
    take(buildExactEffectOps(reached, before.effects));
  }

  const updates = changedFields(before, after);
  if (Object.keys(updates).length > 0) take([{ type: "track.update", trackId: before.id, updates }]);
  return { supported: true, ops };
}

function hasSameIdentity(before: TrackRecord, after: TrackRecord): boolean {
  return (["instrumentId", "presetId", "deviceKind"] as const).every((field) => before[field] === after[field]);
}

/** An assignment can name a device, but not take one away. */
export function canRestoreDeviceIdentity(
  before: TrackRecord,
  after: TrackRecord,
): { readonly ok: true } | { readonly ok: false; readonly reason: string } {
  const missing = !restoresOwnSample(before) && missingIdentity(before, after);
  const fault = missing
    ? `${missing.assignment} on track ${before.id}: before state has no ${missing.field}`
    : !before.deviceKind && after.deviceKind
      ? `device.assign on track ${before.id}: before state has no deviceKind`
      : undefined;
  return fault ? { ok: false, reason: `Cannot inverse ${fault} to restore with supported ops` } : { ok: true };
}

function missingIdentity(before: TrackRecord, after: TrackRecord) {
  if (!before.instrumentId && !before.presetId) {
    return { assignment: "first-time device.assign", field: "instrumentId/presetId" };
  }
  if (!before.instrumentId) return { assignment: "device.assign", field: "instrumentId" };
  return !before.presetId && after.presetId ? { assignment: "device.assign", field: "presetId" } : undefined;
}

function restoresOwnSample({ instrumentId, instrumentSource }: TrackRecord): boolean {
  return !instrumentId && Boolean(instrumentSource?.samplerSample);
}

function identityRestore(before: TrackRecord, after: TrackRecord): ProjectOperation {
  const { id: trackId, presetId, deviceKind, instrumentSource = {} } = before;
  if (restoresOwnSample(before)) {
    const preset = presetId || (after.presetId ? null : undefined);
    return { type: "track.update", trackId, updates: pickDefined({ presetId: preset, deviceKind, instrumentSource }) };
  }
  const identity = namedIdentity(before);
  // An audio track takes no device, but it may have come with the name of one.
  if (isAudioTrack(before)) return { type: "track.update", trackId, updates: identity };
  return { type: "device.assign", trackId, ...identity };
}

/** Parameter by parameter where that leads to the very same settings, else whole. */
function sourceRestore(before: TrackRecord, reached: TrackRecord): ProjectOperation[] {
  const { instrumentSource } = before;
  if (normalizedSource(reached.instrumentSource) && valuesEqual(instrumentSource, normalizedSource(instrumentSource))) {
    const changes = buildDeviceDeltaOps(before.id, { ...before, instrumentSource: reached.instrumentSource }, before);
    if (valuesEqual(trackAfter(reached, changes)?.instrumentSource, instrumentSource)) return changes;
  }
  // A sample of the track's own goes as soon as the track names an instrument of another kind.
  const withoutInstrument = restoresOwnSample(before) && reached.instrumentId && { instrumentId: null };
  return [{ type: "track.update", trackId: before.id, updates: { ...withoutInstrument, instrumentSource } }];
}

/** None for the settings of an older track that hold a sample which tracks may no longer have. */
export function normalizedSource(source: TrackRecord["instrumentSource"]): TrackRecord["instrumentSource"] {
  try {
    return normalizeTrackInstrumentSource(source);
  } catch (error) {
    if (error instanceof UserPresetError) return undefined;
    throw error;
  }
}

const PLAIN_FIELDS = [...trackFieldsRestoredBy(), ...trackFieldsRestoredBy("order")];

/** What the track didn't have before can't be taken away again. */
function changedFields(before: TrackRecord, after: TrackRecord): Partial<TrackRecord> {
  const changed = PLAIN_FIELDS.filter(
    (field) => before[field] !== undefined && !valuesEqual(before[field], after[field]),
  );
  return Object.fromEntries(changed.map((field) => [field, before[field]]));
}
