import { isFaderDown, isLaneEnabled } from "@corvane/editors/automation";
import type { ProjectMutationReceipt } from "@corvane/page/project/core";
import { type AutomationLaneRecord, type ClipRecord, type EngineProjectSnapshot, findClip } from "@corvane/project-ops";
import { formerPlaces } from "./formerPlaces.ts";

/** Nothing is left to the ear, though a lane goes on to -70: fade-outs are often drawn to -60, or not quite down to the bottom. */
const SILENT_DB = -40;

/** Lengths in seconds become beats that are a little off. */
const INAUDIBLE_BEATS = 0.01;

/**
 * Clips that an edit has put where nothing is heard: on a track that is muted or turned down, or where a lane is silent, such as
 * behind the fade-out at the end of the song.
 */
export function silencedClips(
  { affected, ops }: ProjectMutationReceipt,
  after: EngineProjectSnapshot,
  before: EngineProjectSnapshot,
): string[] {
  const places = formerPlaces(ops, before);
  const placed = [...new Set(affected.clipIds)].flatMap((id) => {
    const [clip, earlier] = [findClip(after, id), places.get(id)];
    const stayed = clip && clip.startBeat === earlier?.startBeat && clip.trackId === earlier.trackId;
    return clip && !stayed ? [clip] : [];
  });
  const arrived = placed.filter(({ id, trackId }) => places.get(id)?.trackId !== trackId);
  const isAnySoloed = after.tracks.some(({ solo }) => solo);
  const inTracks = after.tracks.flatMap((track) => {
    const { id, name, muted, solo } = track;
    const clips = namesOf(arrived.filter(({ trackId }) => trackId === id));
    if (!clips) return [];
    if (muted) return `Not heard, as "${name}" is muted: ${clips}.`;
    if (isAnySoloed && !solo) return `Not heard, as another track than "${name}" is soloed: ${clips}.`;
    return isFaderDown(track, after.automationLanes ?? [])
      ? `Not heard, as the fader of "${name}" is all the way down: ${clips}.`
      : [];
  });
  const lengthened = [...new Set(affected.clipIds)].flatMap(
    (id) => addedPart(findClip(after, id), places.get(id)) ?? [],
  );
  const inLanes = (after.automationLanes ?? []).flatMap((lane) => {
    const clips = namesOf(placed.filter((clip) => isSilentIn(lane, clip)));
    const longer = namesOf(lengthened.filter((part) => isSilentIn(lane, part)));
    return [
      ...(clips
        ? [`Lane "${lane.id}" is silent where ${clips} now lies, so nothing is heard there: edit its points.`]
        : []),
      ...(longer
        ? [`Lane "${lane.id}" is silent where ${longer} is longer now, so that part isn't heard: edit its points.`]
        : []),
    ];
  });
  return [...inTracks, ...inLanes];
}

/** What is drawn out again of a clip often lies where a fade was made for its former edge. */
function addedPart(clip: ClipRecord | undefined, former: ClipRecord | undefined): ClipRecord | undefined {
  if (!clip || former?.trackId !== clip.trackId) return undefined;
  const before = former.startBeat - clip.startBeat;
  const behind = clip.lengthBeats - former.lengthBeats - before;
  if (Math.abs(before) < INAUDIBLE_BEATS && behind > INAUDIBLE_BEATS) {
    return { ...clip, startBeat: former.startBeat + former.lengthBeats, lengthBeats: behind };
  }
  return before > INAUDIBLE_BEATS && Math.abs(behind) < INAUDIBLE_BEATS ? { ...clip, lengthBeats: before } : undefined;
}

const namesOf = ([first, ...others]: readonly ClipRecord[]): string | undefined =>
  first && `"${first.name}"${others.length > 0 ? ` and ${others.length} more` : ""}`;

export const hasSilence = ({ points }: AutomationLaneRecord): boolean => points.some(({ value }) => value <= SILENT_DB);

export function isSilentIn(
  lane: AutomationLaneRecord,
  { trackId, startBeat, lengthBeats }: Pick<ClipRecord, "trackId" | "startBeat" | "lengthBeats">,
): boolean {
  const { target } = lane;
  const isLevel =
    target.kind === "master" || (target.kind === "track" && target.param === "volume" && target.trackId === trackId);
  if (!isLevel || !isLaneEnabled(lane)) return false;
  const points = lane.points.toSorted((one, other) => one.timeBeats - other.timeBeats);
  const from = points.findLastIndex(({ timeBeats }) => timeBeats <= startBeat);
  const until = points.findIndex(({ timeBeats }) => timeBeats >= startBeat + lengthBeats);
  const there = points.slice(Math.max(0, from), until < 0 ? undefined : until + 1);
  return there.length > 0 && there.every(({ value }) => value <= SILENT_DB);
}
