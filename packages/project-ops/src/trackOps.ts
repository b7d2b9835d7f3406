/*
 * Applies the operations that create, delete, update and reorder a track to a working snapshot,
 * and notes in the batch which ids were touched. The operations on an existing track look it up
 * and compare the expected version before they change anything. An update then brings the
 * automation lanes into line with the new effects and device while the old track is still stored,
 * since the lane helpers read it. Reordering and an update with a new index share one path, which
 * places the track first and raises its version afterwards.
 */
import { pickDefined } from "@corvane/sound-catalog";
import { entityVersion } from "./clocks.ts";
import {
  dropDrumPadsOnKitChange,
  keepOneSamplerSource,
  resolveDeviceKind,
  resolveInstrumentId,
} from "./deviceIdentity.ts";
import { firstAvailableDisplayName, requireUniqueTrackName } from "./displayNames.ts";
import { ProjectOpError } from "./errors.ts";
import { trackCreateSeedsInitialClip } from "./generatedIds.ts";
import { assertExpectedVersion } from "./guards.ts";
import type { OperationOf } from "./operationForms.ts";
import type { TrackRecord } from "./records.ts";
import {
  assertTrackUpdateDoesNotOrphanEffectAutomation,
  assertTrackUpdateDoesNotOrphanInstrumentMidiAutomation,
  deleteAutomationLanesForTrack,
  migrateLegacySlotAutomationBeforeTopology,
} from "./trackAutomation.ts";
import { assertNewTrackId, requireTrack, storeChangedTrack } from "./trackChange.ts";
import { isAudioTrack, resolveTrackKind } from "./trackKind.ts";
import { insertTrackAtOrderIndex, normalizeTrackOrder } from "./trackOrder.ts";
import { appendClip, appendUnique, type BatchIds, findClip, type WorkingSnapshot } from "./workingSnapshot.ts";

/**
 * Four bars of 4 beats make a first clip of 16 beats when no length is given.
 */
const DEFAULT_INITIAL_CLIP_BARS = 4;
/** Whatever the project's meter: the clip's length can be changed, its notes don't depend on it. */
const BEATS_PER_INITIAL_CLIP_BAR = 4;

export function applyTrackCreate(
  snapshot: WorkingSnapshot,
  { track: given }: OperationOf<"track.create">,
  generateId: () => string,
  ids: BatchIds,
): void {
  const id = given.id ?? generateId();
  assertNewTrackId(snapshot, id);
  // The two clip fields are taken out so that they don't end up in the track record. They are read
  // from `given` again further down.
  const { initialClipId, initialClipLengthBars, ...content } = given;
  // What follows `content` overrides it. The track's own `ravoscript` is set empty because a given
  // text goes to the first clip instead.
  const created: TrackRecord = pickDefined({
    ...content,
    id,
    projectId: snapshot.projectId,
    name: requireUniqueTrackName(snapshot, given.name).display,
    ravoscript: "",
    version: entityVersion(1),
    orderIndex: given.orderIndex ?? snapshot.tracks.length,
    recordArmed: given.recordArmed ?? false,
    monitorEnabled: given.monitorEnabled ?? false,
    instrumentId: resolveInstrumentId(given.instrumentId, given.presetId, undefined),
    presetId: given.presetId || undefined,
    trackKind: resolveTrackKind(given.trackKind, undefined),
    colorIndex: given.colorIndex ?? 0,
    effects: given.effects ?? { insertOrder: [] },
    instrumentSource: given.instrumentSource ?? {},
  });
  // There is no earlier track to compare with, so the created one stands on both sides. What
  // remains is the rule that pads and samples must fit the device.
  const track = keepOneSamplerSource(created, dropDrumPadsOnKitChange(created, created), false);
  // Tracks that have to make room are noted during the insertion, before the new id is added.
  insertTrackAtOrderIndex(snapshot, track, track.orderIndex, ids.affectedTrackIds);
  appendUnique(ids.affectedTrackIds, id);

  // An audio track gets no first clip, even when the caller gave a clip id or a length.
  if (isAudioTrack(track) || !trackCreateSeedsInitialClip(given)) return;
  const clipId = given.initialClipId ?? generateId();
  if (findClip(snapshot, clipId)) throw new ProjectOpError(`Clip already exists: ${clipId}`, "P0001");
  appendClip(snapshot, {
    id: clipId,
    trackId: id,
    name: firstAvailableDisplayName(`${track.name} Clip 1`, []),
    ravoscript: given.ravoscript ?? "",
    version: entityVersion(1),
    startBeat: 0,
    lengthBeats: (given.initialClipLengthBars ?? DEFAULT_INITIAL_CLIP_BARS) * BEATS_PER_INITIAL_CLIP_BAR,
    contentOffsetBeats: 0,
  });
  appendUnique(ids.affectedClipIds, clipId);
}

export function applyTrackDelete(
  snapshot: WorkingSnapshot,
  { trackId, expectedVersion }: OperationOf<"track.delete">,
  ids: BatchIds,
): void {
  assertExpectedVersion("track", expectedVersion, requireTrack(snapshot, trackId).version);
  // The ids are collected before the filter below removes the clips they come from.
  for (const clip of snapshot.clips) if (clip.trackId === trackId) appendUnique(ids.deletedClipIds, clip.id);
  snapshot.clips = snapshot.clips.filter((clip) => clip.trackId !== trackId);
  snapshot.tracks = snapshot.tracks.filter(({ id }) => id !== trackId);
  deleteAutomationLanesForTrack(snapshot, trackId, ids.deletedAutomationLaneIds);
  appendUnique(ids.deletedTrackIds, trackId);
  // Runs after the removal to close the gap, and notes only the tracks whose index changes:
  // deleting the second of three affects the third.
  normalizeTrackOrder(snapshot, ids.affectedTrackIds);
}

export function applyTrackUpdate(
  snapshot: WorkingSnapshot,
  { trackId, updates }: OperationOf<"track.update">,
  ids: BatchIds,
): void {
  const before = requireTrack(snapshot, trackId);
  // The fields named here need a rule of their own. What is left in `replaced` simply takes the
  // place of the stored value.
  const { version, name, trackKind, instrumentId, presetId, deviceKind, orderIndex, ...replaced } = updates;
  assertExpectedVersion("track", version, before.version);
  // Both sides are resolved, so a track without a kind accepts `midi`, and an omitted kind never
  // counts as a change.
  if (resolveTrackKind(trackKind, before.trackKind) !== resolveTrackKind(undefined, before.trackKind)) {
    throw new ProjectOpError("Cannot change track kind", "P0001");
  }
  // The order matters: slots are first turned into instances against the old order, then the lanes
  // are checked against the new one. Checked by slot, a lane could pass because a different effect
  // had moved into its place.
  if (replaced.effects !== undefined) {
    migrateLegacySlotAutomationBeforeTopology(snapshot, trackId, ids.affectedAutomationLaneIds);
    assertTrackUpdateDoesNotOrphanEffectAutomation(snapshot, trackId, replaced.effects);
  }
  const nextDeviceKind = resolveDeviceKind(deviceKind, before.deviceKind);
  // The check uses the device kind as resolved, not as sent. The track kind can be the old one,
  // since a change of it was refused above.
  if (deviceKind !== undefined) {
    assertTrackUpdateDoesNotOrphanInstrumentMidiAutomation(snapshot, trackId, nextDeviceKind, before.trackKind);
  }

  // The inner `pickDefined` keeps an undefined update from erasing a stored value. The outer one
  // removes the preset key when null was sent. An empty preset string keeps the old preset.
  const changed: TrackRecord = pickDefined({
    ...before,
    ...pickDefined(replaced),
    name: name === undefined ? before.name : requireUniqueTrackName(snapshot, name, trackId).display,
    instrumentId: resolveInstrumentId(instrumentId, presetId ?? undefined, before.instrumentId),
    presetId: presetId === null ? undefined : presetId || before.presetId,
    deviceKind: nextDeviceKind,
  });
  // The last argument says whether an instrument was named. `Piano` gives true and ends a sampler
  // sample, while null or an omitted field gives false.
  const track = keepOneSamplerSource(before, dropDrumPadsOnKitChange(before, changed), Boolean(instrumentId));
  if (orderIndex === undefined) storeChangedTrack(snapshot, track, ids);
  else moveTrack(snapshot, track, orderIndex, ids);
}

export function applyTrackReorder(
  snapshot: WorkingSnapshot,
  { trackId, toIndex, expectedVersion }: OperationOf<"track.reorder">,
  ids: BatchIds,
): void {
  const track = requireTrack(snapshot, trackId);
  assertExpectedVersion("track", expectedVersion, track.version);
  moveTrack(snapshot, track, toIndex, ids);
}

function moveTrack(snapshot: WorkingSnapshot, track: TrackRecord, toIndex: number, ids: BatchIds): void {
  insertTrackAtOrderIndex(snapshot, track, toIndex, ids.affectedTrackIds);
  // The track is read again because the insertion has settled its index in the snapshot. Storing
  // the `track` passed in would write the old index back: 2 instead of 0 for a third track moved
  // to the front.
  storeChangedTrack(snapshot, requireTrack(snapshot, track.id), ids);
}
