import { indexById } from "../projection.ts";
import { trackFieldsRestoredBy } from "../recordFields/trackFields.ts";
import type { TrackRecord } from "../records.ts";
import { withTrackDefaults } from "../trackDefaults.ts";
import { findTrack } from "../workingSnapshot.ts";
import { freeName, isRenamed, numberTakenNames, sharesName } from "./freeNames.ts";
import { handOver } from "./freeSlots.ts";
import { buildTrackCreateOps } from "./trackCreateOps.ts";
import { buildTrackRestoreOps } from "./trackRestoreOps.ts";
import { attemptOperations, type Refusal, type Trial } from "./trial.ts";

/**
 * Gives tracks the state that is wanted of each but for their order, new ones included. Those that are about to go may
 * still have a name that another is to get.
 */
export function restoreTracks(trial: Trial, wanted: readonly TrackRecord[], goingIds: ReadonlySet<string>): Refusal[] {
  const present = indexById(trial.snapshot.tracks);
  const missing = wanted.filter(({ id }) => !present.has(id)).sort((a, b) => a.orderIndex - b.orderIndex);
  const changed = wanted.filter(({ id }) => present.has(id));
  const staying = indexById(trial.snapshot.tracks.filter(({ id }) => !goingIds.has(id)));
  const named = numberTakenNames([...missing, ...changed], staying);
  const collide = (track: TrackRecord, other: TrackRecord) =>
    isRenamed(track, present.get(track.id)) && sharesName(track, other);
  const steps = handOver(named, trial.snapshot.tracks, collide, (track, _, everything) => ({
    ...track,
    name: freeName(track, everything),
  }));
  return steps.flatMap((track) => restoreTrack(trial, track).map((reason) => ({ id: track.id, reason })));
}

/** What of a track can be restored when the rest can't. */
const PARTS = (["automationMode", "device", "effects", undefined] as const).map(trackFieldsRestoredBy);

/** Gives the reasons why parts of the track stay as they are. */
function restoreTrack(trial: Trial, wanted: TrackRecord): string[] {
  if (!findTrack(trial.snapshot, wanted.id)) {
    const refusal = attemptOperations(trial, buildTrackCreateOps(wanted));
    return refusal ? [refusal.message] : [];
  }
  if (attemptRestore(trial, wanted) === undefined) return [];
  return PARTS.flatMap((fields) => {
    const part = Object.fromEntries(fields.map((field) => [field, wanted[field]]));
    return attemptRestore(trial, { ...findTrack(trial.snapshot, wanted.id)!, ...part }) ?? [];
  });
}

/** The reason when the track can't be restored. */
function attemptRestore(trial: Trial, wanted: TrackRecord): string | undefined {
  const present = findTrack(trial.snapshot, wanted.id)!;
  const { orderIndex } = present;
  const restore = buildTrackRestoreOps({ ...withTrackDefaults(wanted), orderIndex }, withTrackDefaults(present));
  return restore.supported ? attemptOperations(trial, restore.ops)?.message : restore.reason;
}
