import { isLaneEnabled } from "@corvane/editors/automation";
import type { ProjectMutationReceipt } from "@corvane/page/project/core";
import { type AutomationLaneRecord, type ClipRecord, type EngineProjectSnapshot, findClip } from "@corvane/project-ops";

const SILENT_DB = -70;

/** Clips that an edit has put where a lane is silent, such as behind the fade-out at the end of the song. */
export function silencedClips(
  { affected }: ProjectMutationReceipt,
  after: EngineProjectSnapshot,
  before: EngineProjectSnapshot,
): string[] {
  const placed = [...new Set(affected.clipIds)].flatMap((id) => {
    const [clip, earlier] = [findClip(after, id), findClip(before, id)];
    const stayed = clip && clip.startBeat === earlier?.startBeat && clip.trackId === earlier.trackId;
    return clip && !stayed ? [clip] : [];
  });
  return (after.automationLanes ?? []).flatMap((lane) => {
    const [first, ...others] = placed.filter((clip) => isSilentIn(lane, clip));
    if (!first) return [];
    const more = others.length > 0 ? ` and ${others.length} more` : "";
    return `Lane "${lane.id}" is silent where "${first.name}"${more} now lies, so nothing is heard there: edit its points.`;
  });
}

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
