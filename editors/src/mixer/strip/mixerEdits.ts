// Moves volume, pan, mute and solo of several tracks at once, each time as one step to undo.
import { getAppView } from "@corvane/page/appState";
import { beginHistoryGesture, type HistoryGesture } from "@corvane/page/project/core";
import {
  type AutomationGesturePolicy,
  applyParameterEdit,
  beginJointWrite,
  beginParameterOverlay,
  cancelParameterOverlay,
  commitParameterInteraction,
  type JointWrite,
  type ParameterCommitResult,
  playParameterAtOnce,
  previewParameterInteraction,
  readTrackMixerValue,
  resolveAutomationGesturePolicy,
  resolveGestureTrackIds,
  type TrackMix,
  trackMixOf,
} from "@corvane/page/project/read";
import { transportStore } from "@corvane/playback/host";
import type { AutomationLaneRecord } from "@corvane/project-ops";
import { DEFAULT_AUTOMATION_RECORDING_MODE } from "@corvane/sound-catalog";
import {
  automationLaneFaderPosition,
  automationLaneValueOr,
  automationRecordingStore,
  automationTargetKey,
  beginValueGesture,
  isLaneEnabled,
  setAutomationLaneEnabled,
  tellPunchOut,
} from "../../automation/index.ts";

export type MixerParam = "volume" | "pan";

const MIXER_PARAM_RANGES = { volume: [0, 1], pan: [-1, 1] } as const satisfies Record<
  MixerParam,
  readonly [min: number, max: number]
>;

/** Several tracks that are dragged by one fader. */
export interface MixerGroupGesture {
  readonly param: MixerParam;
  readonly trackIds: readonly string[];
  /** The overlay of each track. */
  readonly generations: ReadonlyMap<string, number>;
  readonly startValues: ReadonlyMap<string, number>;
  readonly history: HistoryGesture;
  readonly punchedOutLaneIds: readonly string[];
}

const mixerTarget = (trackId: string) => ({ domain: "mixer", trackId }) as const;

const mixOf = (trackId: string): TrackMix => readTrackMixerValue(trackId) ?? trackMixOf(undefined);

export function beginMixerGroupGesture(param: MixerParam, startValues: ReadonlyMap<string, number>): MixerGroupGesture {
  const history = beginHistoryGesture("mixer");
  const trackIds = [...startValues.keys()];
  const punchedOutLaneIds = punchOutTrackAutomation(trackIds, param, history);
  const generations = new Map(trackIds.map((id) => [id, beginParameterOverlay(mixerTarget(id))]));
  // A track whose lane has just been switched off would be heard at its own level until the next picture.
  for (const [id, value] of startValues) playParameterAtOnce(mixerTarget(id), generations.get(id)!, { [param]: value });
  return { param, trackIds, generations, startValues, history, punchedOutLaneIds };
}

export function previewMixerGroupGesture(gesture: MixerGroupGesture, draggedTrackId: string, value: number): void {
  const { param, generations, startValues } = gesture;
  for (const [trackId, shifted] of shiftMixerGroupValues(param, startValues, draggedTrackId, value)) {
    previewParameterInteraction(mixerTarget(trackId), generations.get(trackId)!, { [param]: shifted });
  }
}

/** All move by as much as the dragged one, and stop at the end of the range. */
export function shiftMixerGroupValues(
  param: MixerParam,
  startValues: ReadonlyMap<string, number>,
  draggedTrackId: string,
  value: number,
): ReadonlyMap<string, number> {
  const [min, max] = MIXER_PARAM_RANGES[param];
  const start = startValues.get(draggedTrackId);
  const shift = Number.isFinite(start) ? value - start! : 0;
  const shifted = (from: number) => Math.min(max, Math.max(min, (Number.isFinite(from) ? from : min) + shift));
  return new Map([...startValues].map(([trackId, from]) => [trackId, shifted(from)]));
}

export async function finishMixerGroupGesture(
  gesture: MixerGroupGesture,
  draggedTrackId: string,
  value: number,
): Promise<readonly ParameterCommitResult[]> {
  const { trackIds, generations, history } = gesture;
  previewMixerGroupGesture(gesture, draggedTrackId, value);
  return writeTogether(trackIds, history, (id, joint) =>
    commitParameterInteraction(mixerTarget(id), generations.get(id)!, history, joint),
  );
}

function writeTogether(
  trackIds: readonly string[],
  history: HistoryGesture,
  commit: (trackId: string, joint: JointWrite) => Promise<ParameterCommitResult>,
): Promise<readonly ParameterCommitResult[]> {
  const release = history.reserve();
  const joint = beginJointWrite(history);
  const commits = trackIds.map((id) => commit(id, joint));
  joint.submit();
  history.seal();
  return Promise.all(commits).finally(release);
}

/** As if nothing had been touched: lanes that the drag has switched off are on again. */
export function cancelMixerGroupGesture({ generations, history, punchedOutLaneIds }: MixerGroupGesture): void {
  for (const [trackId, generation] of generations) cancelParameterOverlay(mixerTarget(trackId), generation);
  history.seal(true);
  for (const laneId of punchedOutLaneIds) switchLane(laneId, true);
}

/** A change without a drag: a key, a reset, a switch. */
export async function editTrackMixes(
  trackIds: readonly string[],
  updatesOf: (trackId: string) => Partial<TrackMix>,
  punchOutParam?: MixerParam,
): Promise<readonly ParameterCommitResult[]> {
  const history = beginValueGesture("mixer");
  if (punchOutParam) punchOutTrackAutomation(trackIds, punchOutParam, history);
  return writeTogether(trackIds, history, (id, joint) =>
    applyParameterEdit(mixerTarget(id), updatesOf(id), history, joint),
  );
}

export const movesTrackParam =
  (trackId: string, param: MixerParam) =>
  ({ target }: AutomationLaneRecord): boolean =>
    target.kind === "track" && target.trackId === trackId && target.param === param;

const enabledLanesOf = (trackId: string, param: MixerParam): readonly AutomationLaneRecord[] => {
  const { entities, lists } = getAppView();
  return (lists.automationLanesByTrack.get(trackId) ?? [])
    .flatMap((id) => entities.automationLanes.get(id) ?? [])
    .filter((lane) => isLaneEnabled(lane) && movesTrackParam(trackId, param)(lane));
};

const automationModeOf = (trackId: string) =>
  getAppView().entities.tracks.get(trackId)?.automationMode ?? DEFAULT_AUTOMATION_RECORDING_MODE;

function gesturePolicyOf(trackId: string, param: MixerParam): AutomationGesturePolicy {
  const targetKey = automationTargetKey({ kind: "track", trackId, param });
  return resolveAutomationGesturePolicy({
    mode: automationModeOf(trackId),
    isPlaying: transportStore.getState().isPlaying,
    hasEnabledLane: enabledLanesOf(trackId, param).length > 0,
    isWriteEnabled: automationRecordingStore.getState().isAutomationWriteEnabled(targetKey),
  });
}

/** What a fader shows that follows its lane. */
export const laneValueAt = {
  volume: automationLaneFaderPosition,
  pan: (lane: AutomationLaneRecord, beat: number, pan: number) => automationLaneValueOr(lane, beat, {}, pan),
} as const;

/** As it is heard: what is stored for an automated track is something else while the song plays. */
export function heardMixerValue(trackId: string, param: MixerParam): number {
  const stored = mixOf(trackId)[param];
  const [lane] = enabledLanesOf(trackId, param);
  if (!lane || !gesturePolicyOf(trackId, param).readback) return stored;
  return laneValueAt[param](lane, transportStore.getState().playheadPosition, stored);
}

/** The selected tracks that a hand may move. A lane that is being written goes on: its track would be moved unheard. */
export const movableGestureTrackIds = (trackId: string, param: MixerParam): readonly string[] =>
  resolveGestureTrackIds(trackId).filter((id) => {
    const { blockManualMove, allowRecordingGesture, allowWritePassRecording } = gesturePolicyOf(id, param);
    return !(blockManualMove || allowRecordingGesture || allowWritePassRecording);
  });

/** Switches off the lanes that would take the moved tracks back. Answers which. */
export function punchOutTrackAutomation(
  trackIds: readonly string[],
  param: MixerParam,
  history: HistoryGesture,
): readonly string[] {
  const lanes = trackIds
    .filter((id) => automationModeOf(id) === "read")
    .flatMap((trackId) => enabledLanesOf(trackId, param));
  for (const { id } of lanes) switchLane(id, false, history);
  if (lanes.length > 0) tellPunchOut();
  return lanes.map(({ id }) => id);
}

function switchLane(laneId: string, enabled: boolean, gesture?: HistoryGesture): void {
  const { projectId } = getAppView();
  if (!projectId) return;
  const release = gesture?.reserve();
  setAutomationLaneEnabled(projectId, laneId, enabled, {
    coalesceKey: `automation:lane:${laneId}:enabled`,
    history: gesture ? { label: gesture.label, gesture } : null,
    intent: { automationLanes: { [laneId]: { enabled } } },
  })
    // The lane then stays as it was, and its control shows that.
    .catch(() => {})
    .finally(release);
}
