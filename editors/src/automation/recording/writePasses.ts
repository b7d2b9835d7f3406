import { type AppView, getAppView } from "@corvane/page/appState";
import { selectProjectView, trackDeviceKind } from "@corvane/page/project/read";
import type { AutomationLaneRecord, TrackRecord } from "@corvane/project-ops";
import type { AutomationTarget, ParamSpecContext } from "@corvane/sound-catalog";
import { sampleAutomationValue } from "../sampleAutomationValue.ts";
import { automationTargetKey, effectKindOfAutomationTarget } from "../targets/automationTargetKey.ts";
import { automationTargetStaticValue } from "../targets/automationTargetStaticValue.ts";
import { isLaneEnabled } from "../targets/findLanes.ts";
import { automationRecorder, type RecordingTarget } from "./AutomationRecorder.ts";
import { linearPoint } from "./automationPoints.ts";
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
  const heard = heardLane(lane, track);
  automationRecorder.ensureSession(target, heard);
  const beat = readRecordingBeat();
  const value = sampleAutomationValue(heard, beat, laneContext(lane, track));
  automationRecorder.recordWritePoint(target.targetKey, beat, value);
}

/** While a lane is empty, the track's own value is heard. It goes on before and after what is recorded. */
export function heardLane(lane: AutomationLaneRecord, track: TrackRecord | undefined): AutomationLaneRecord {
  if (lane.points.length > 0) return lane;
  return { ...lane, points: [linearPoint(0, automationTargetStaticValue(lane.target, track))] };
}
