import { type AppView, getAppView } from "@corvane/page/appState";
import { selectProjectView, trackDeviceKind } from "@corvane/page/project/read";
import type { AutomationLaneRecord, TrackRecord } from "@corvane/project-ops";
import type { AutomationTarget, ParamSpecContext } from "@corvane/sound-catalog";
import { sampleAutomationValue } from "../sampleAutomationValue.ts";
import { automationTargetKey, effectKindOfAutomationTarget } from "../targets/automationTargetKey.ts";
import { automationTargetStaticValue } from "../targets/automationTargetStaticValue.ts";
import { isLaneEnabled } from "../targets/findLanes.ts";
import { automationRecorder, type RecordingTarget } from "./AutomationRecorder.ts";
import { automationRecordingStore } from "./automationRecordingSlice.ts";
import { readRecordingBeat } from "./recordingBeat.ts";

interface WritePassTarget extends RecordingTarget {
  readonly lane: AutomationLaneRecord;
}

/** All that is written over from the moment that the song starts. */
export function listWritePassTargets(view: AppView): readonly WritePassTarget[] {
  const { projectId, automationLanes, tracks } = selectProjectView(view);
  if (!projectId) return [];
  const { isAutomationWriteEnabled } = automationRecordingStore.getState();
  return [...automationLanes.values()].flatMap((lane) => {
    const track = lane.trackId === null ? undefined : tracks.get(lane.trackId);
    if (track?.automationMode !== "write" || !isLaneEnabled(lane)) return [];
    const targetKey = automationTargetKey(lane.target, deviceContext(lane.target, track));
    if (!isAutomationWriteEnabled(targetKey)) return [];
    return [{ targetKey, laneId: lane.id, trackId: track.id, mode: "write" as const, projectId, lane }];
  });
}

const deviceContext = (target: AutomationTarget, track: TrackRecord): ParamSpecContext =>
  target.kind === "instrument" || target.kind === "midi" ? { deviceKind: trackDeviceKind(track) } : {};

/** What the lane's values mean on this track. */
export const laneContext = ({ target }: AutomationLaneRecord, track: TrackRecord | undefined): ParamSpecContext => ({
  effectKind: effectKindOfAutomationTarget(target, track?.effects),
  deviceKind: track && trackDeviceKind(track),
});

/** Nobody should be recording into lanes that can't be seen. */
export function stopWritingTrack(trackId: string): void {
  const { automationLanes, tracks } = selectProjectView(getAppView());
  const { setAutomationWriteEnabled } = automationRecordingStore.getState();
  for (const lane of automationLanes.values()) {
    if (lane.trackId !== trackId) continue;
    setAutomationWriteEnabled(automationTargetKey(lane.target, laneContext(lane, tracks.get(trackId))), false);
  }
}

/** Cuts the lane where the song starts, and goes on from the value that it has there. */
export function seedWritePass(view: AppView, { lane, ...target }: WritePassTarget): void {
  const track = view.entities.tracks.get(target.trackId);
  automationRecorder.ensureSession(target, lane);
  const beat = readRecordingBeat();
  const value =
    lane.points.length > 0
      ? sampleAutomationValue(lane, beat, laneContext(lane, track))
      : automationTargetStaticValue(lane.target, track);
  automationRecorder.recordWritePoint(target.targetKey, beat, value);
}
