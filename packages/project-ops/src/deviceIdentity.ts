// Which instrument a track plays, and what of its settings goes when that changes.
import { type DeviceKind, inferDeviceKindFromAssignment } from "@corvane/sound-catalog";
import type { TrackRecord } from "./records.ts";
import { valuesEqual } from "./valueEqual.ts";

export type DeviceIdentity = Pick<TrackRecord, "instrumentId" | "presetId" | "deviceKind">;

/** All of a track that is its device. */
export type DeviceState = DeviceIdentity & Pick<TrackRecord, "instrumentSource">;

export function isSameDevice(one: DeviceIdentity, other: DeviceIdentity): boolean {
  return (["presetId", "instrumentId", "deviceKind"] as const).every(
    (field) => (one[field] ?? null) === (other[field] ?? null),
  );
}

export function hasSameSound(one: DeviceState, other: DeviceState): boolean {
  return isSameDevice(one, other) && valuesEqual(one.instrumentSource ?? {}, other.instrumentSource ?? {});
}

/** As the track says, or else as its preset or instrument implies. */
export function effectiveTrackDeviceKind(track: DeviceIdentity): DeviceKind | undefined {
  return track.deviceKind ?? inferDeviceKindFromAssignment(track);
}

export function resolveDeviceKind(
  value: DeviceKind | undefined,
  current: DeviceKind | undefined,
): DeviceKind | undefined {
  return value || current;
}

/** Null takes the instrument away. */
export function resolveInstrumentId(
  instrumentId: string | null | undefined,
  presetId: string | undefined,
  current: string | null | undefined,
): string | null | undefined {
  return instrumentId === null ? null : resolveAssignInstrumentId(instrumentId, presetId, current);
}

/** A preset that comes without its instrument stands for it. */
export function resolveAssignInstrumentId(
  instrumentId: string | undefined,
  presetId: string | undefined,
  current: string | null | undefined,
): string | null | undefined {
  return instrumentId || presetId || current;
}

/** Samples that were put on a kit's pads belong to that kit. */
export function dropDrumPadsOnKitChange(before: DeviceIdentity, track: TrackRecord): TrackRecord {
  const { drumPads, ...rest } = track.instrumentSource ?? {};
  if (!drumPads) return track;
  const keepsKit =
    !holdsOtherDevice(track, "drums") &&
    track.instrumentId === before.instrumentId &&
    track.presetId === before.presetId &&
    track.deviceKind === before.deviceKind;
  return keepsKit ? track : { ...track, instrumentSource: rest };
}

/** A sampler plays a sample of its own or a library instrument, never both: the one that came last stays. */
export function keepOneSamplerSource(
  before: Pick<DeviceIdentity, "instrumentId">,
  track: TrackRecord,
  assignsInstrument: boolean,
): TrackRecord {
  const { samplerSample, ...rest } = track.instrumentSource ?? {};
  if (!samplerSample) return track;
  const getsInstrument = assignsInstrument && Boolean(track.instrumentId) && track.instrumentId !== before.instrumentId;
  return getsInstrument || holdsOtherDevice(track, "sampler")
    ? { ...track, instrumentSource: rest }
    : { ...track, instrumentId: null };
}

function holdsOtherDevice(track: DeviceIdentity, kind: DeviceKind): boolean {
  return (effectiveTrackDeviceKind(track) ?? kind) !== kind;
}
