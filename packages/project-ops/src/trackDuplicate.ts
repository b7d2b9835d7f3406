/*
 * Copies a track together with its clips and automation lanes, under ids that the caller supplies.
 * The version, the ids and a given name are all checked before the first write, so a refused
 * operation leaves the snapshot as it was. The new track goes in first, then the clips in their
 * order, then the lanes, whose targets are turned to the new track. Each new id is noted in the
 * batch along the way.
 */
import { pickDefined } from "@corvane/sound-catalog";
import { cloneAudioStateWithoutCrossfade } from "./audioClipState.ts";
import { entityVersion } from "./clocks.ts";
import { requireClipCopyIds, requireLaneCopyIds } from "./copyIds.ts";
import { firstAvailableDisplayName, NamesInUse, requireUniqueTrackName, trackNames } from "./displayNames.ts";
import { assertExpectedVersion } from "./guards.ts";
import type { OperationOf } from "./operationForms.ts";
import { clipContent } from "./recordFields/clipFields.ts";
import { pickPresent } from "./recordFields/fieldTable.ts";
import { TRACK_CONTENT } from "./recordFields/trackFields.ts";
import type { AutomationLaneRecord, ClipRecord, TrackRecord } from "./records.ts";
import { assertNewTrackId, requireTrack } from "./trackChange.ts";
import { insertTrackAtOrderIndex } from "./trackOrder.ts";
import {
  appendClip,
  appendUnique,
  type BatchIds,
  ensureAutomationLanes,
  type WorkingSnapshot,
} from "./workingSnapshot.ts";

export function applyTrackDuplicate(
  snapshot: WorkingSnapshot,
  op: OperationOf<"track.duplicate">,
  ids: BatchIds,
): void {
  const { sourceTrackId, newTrackId, name } = op;
  const source = requireTrack(snapshot, sourceTrackId);
  assertExpectedVersion("track", op.expectedVersion, source.version);
  assertNewTrackId(snapshot, newTrackId);
  const clips = snapshot.clips.filter(({ trackId }) => trackId === sourceTrackId);
  // The map is checked against the source's clips and against every clip of the project, since a
  // new id must clash with none of them.
  const clipIds = requireClipCopyIds(op.clipIds, clips, snapshot.clips);
  // This is the snapshot's own list, and the copied lanes are pushed onto it below. `lanes` is a
  // separate filtered array, so the loop over it doesn't meet its own additions.
  const allLanes = ensureAutomationLanes(snapshot);
  const lanes = allLanes.filter(({ trackId }) => trackId === sourceTrackId);
  const laneIds = requireLaneCopyIds(op.automationLaneIds, lanes, allLanes);

  // Without a given index the copy lands right behind its source: a source at 0 gives 1.
  const copy = copyTrack(source, {
    id: newTrackId,
    projectId: snapshot.projectId,
    name:
      name === undefined
        ? firstAvailableDisplayName(source.name, trackNames(snapshot))
        : requireUniqueTrackName(snapshot, name).display,
    orderIndex: op.orderIndex ?? source.orderIndex + 1,
  });
  insertTrackAtOrderIndex(snapshot, copy, copy.orderIndex, ids.affectedTrackIds);
  appendUnique(ids.affectedTrackIds, newTrackId);

  // Starts empty because the copies only need to differ from each other on their new track. `Clip
  // 1` stays `Clip 1`, and a second clip of that name gets a number.
  const names = new NamesInUse([]);
  for (const clip of clips) {
    const copiedName = firstAvailableDisplayName(clip.name, names);
    names.add(copiedName);
    // The assertion holds because `requireClipCopyIds` has already refused a map that leaves out a
    // source clip.
    const id = clipIds.get(clip.id)!;
    appendClip(snapshot, copyClip(clip, { id, trackId: newTrackId, name: copiedName }));
    appendUnique(ids.affectedClipIds, id);
  }
  for (const lane of lanes) {
    const id = laneIds.get(lane.id)!;
    const target = rewriteAutomationTargetTrackId(lane.target, sourceTrackId, newTrackId);
    allLanes.push({ ...lane, id, trackId: newTrackId, target });
    appendUnique(ids.affectedAutomationLaneIds, id);
  }
}

/** Sounds like the source, but neither records nor monitors, and has no proposed text. */
function copyTrack(
  source: TrackRecord,
  place: Pick<TrackRecord, "id" | "projectId" | "name" | "orderIndex">,
): TrackRecord {
  const { ravoscript, trackKind, effects = {}, instrumentSource = {} } = source;
  // The order of the spreads matters: `place` overrides what the source held, and the fixed values
  // after it reset version, recording and monitoring. `pickDefined` then leaves out what the
  // source didn't have.
  return pickDefined({
    ...pickPresent(source, TRACK_CONTENT),
    ...place,
    ravoscript,
    version: entityVersion(1),
    recordArmed: false,
    monitorEnabled: false,
    trackKind,
    effects,
    instrumentSource,
  });
}

function copyClip(source: ClipRecord, place: Pick<ClipRecord, "id" | "trackId" | "name">): ClipRecord {
  // A crossfade names another clip by id, which on the copy would still be the source's neighbour.
  const audioState = cloneAudioStateWithoutCrossfade(source.audioState);
  // A clip with audio state gets offset 0, so an offset of 2 is dropped. A note clip keeps its 2,
  // or its notes would shift.
  return pickDefined({
    ...clipContent(source),
    ...place,
    version: entityVersion(1),
    contentOffsetBeats: audioState ? 0 : source.contentOffsetBeats,
    audioState,
  });
}

export function rewriteAutomationTargetTrackId(
  target: AutomationLaneRecord["target"],
  sourceTrackId: string,
  newTrackId: string,
): AutomationLaneRecord["target"] {
  // A master target has no track, and one that names some other track keeps pointing there. Both
  // come back as the same object.
  return target.kind !== "master" && target.trackId === sourceTrackId ? { ...target, trackId: newTrackId } : target;
}
