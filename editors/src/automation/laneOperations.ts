// The one way in which hands change lanes: each call is one step to undo.
import { type BeatSpan, type OperationMetadata, RECORDED_SPANS_METADATA_KEY } from "@corvane/agent";
import {
  commitProjectMutation,
  type HistoryGesture,
  type HistoryOptions,
  type IntentPatch,
  type ProjectMutationReceipt,
} from "@corvane/page/project/core";
import { sessionStore } from "@corvane/page/session";
import type { AutomationLaneRecord, ProjectOperation } from "@corvane/project-ops";
import {
  type AutomationPoint,
  type AutomationRecordingMode,
  type AutomationTarget,
  lookupParamSpec,
  type ParamSpecContext,
} from "@corvane/sound-catalog";
import { remapAutomationPoints } from "./remapAutomationPoints.ts";
import { isLaneEnabled } from "./targets/findLanes.ts";

interface AutomationSubmitOptions {
  /** The store carries out once what carries the same one. */
  readonly requestKey?: string;
  /** Later changes with the same key replace this one while it waits to be synchronised. */
  readonly coalesceKey?: string;
  /** Null keeps the change out of the undo history. */
  readonly history?: HistoryOptions | null;
  readonly intent?: IntentPatch;
  readonly metadata?: OperationMetadata;
}

export function submitAutomationOps(
  projectId: string,
  ops: readonly ProjectOperation[],
  options: AutomationSubmitOptions = {},
): Promise<ProjectMutationReceipt> {
  const { requestKey = crypto.randomUUID() } = options;
  const { coalesceKey = `automation:${requestKey}`, history = { label: "automation" }, ...rest } = options;
  return commitProjectMutation({ ...rest, projectId, ops, requestKey, coalesceKey, history: history ?? undefined });
}

interface RecordedPointsOptions {
  /** There, nobody else's points stay between those that were recorded. */
  readonly recordedSpans: readonly BeatSpan[];
  readonly requestKey: string;
  /** Undoes it. */
  readonly gesture: HistoryGesture;
}

export function replaceAutomationLanePoints(
  projectId: string,
  laneId: string,
  points: readonly AutomationPoint[],
  { recordedSpans = [], requestKey, gesture }: Partial<RecordedPointsOptions> = {},
): Promise<ProjectMutationReceipt> {
  return submitAutomationOps(projectId, [{ type: "automation.points.replace", laneId, points: [...points] }], {
    coalesceKey: `automation:points:${laneId}`,
    intent: { automationLanes: { [laneId]: { points } } },
    ...(requestKey && { requestKey }),
    ...(gesture && { history: { label: gesture.label, gesture } }),
    ...(recordedSpans.length > 0 && { metadata: { [RECORDED_SPANS_METADATA_KEY]: recordedSpans } }),
  });
}

interface NewAutomationLane {
  readonly projectId: string;
  readonly laneId: string;
  readonly target: AutomationTarget;
  readonly playheadBeat: number;
  /** What the track has at the moment, with which the lane begins. */
  readonly staticValue: number;
  readonly context?: ParamSpecContext;
}

export async function createAutomationLane(request: NewAutomationLane): Promise<void> {
  const { projectId, laneId, target, playheadBeat, staticValue, context } = request;
  const spec = lookupParamSpec(target, context);
  if (!spec) throw new Error("Cannot automate unsupported target");
  if (!(staticValue >= spec.min && staticValue <= spec.max)) {
    throw new Error("Cannot seed automation target from invalid static value");
  }
  const curveToNext = spec.interpolation === "step" ? "step" : "linear";
  const lane: AutomationLaneRecord = {
    id: laneId,
    trackId: target.kind === "master" ? null : target.trackId,
    target,
    enabled: true,
    points: [{ timeBeats: Math.max(0, playheadBeat), value: staticValue, curveToNext }],
  };
  await submitAutomationOps(projectId, [{ type: "automation.lane.create", lane }], {
    intent: { automationLanes: { [laneId]: lane } },
  });
}

export const deleteAutomationLane = (projectId: string, laneId: string): Promise<ProjectMutationReceipt> =>
  submitAutomationOps(projectId, [{ type: "automation.lane.delete", laneId }], {
    intent: { automationLanes: { [laneId]: null } },
  });

export const setAutomationLaneEnabled = (
  projectId: string,
  laneId: string,
  enabled: boolean,
  options?: AutomationSubmitOptions,
): Promise<ProjectMutationReceipt> =>
  submitAutomationOps(projectId, [{ type: "automation.lane.setEnabled", laneId, enabled }], {
    intent: { automationLanes: { [laneId]: { enabled } } },
    ...options,
  });

/** Nothing is recorded on a track that only reads, nor into a lane that is off. */
export async function makeLaneRecordable(
  projectId: string,
  lane: AutomationLaneRecord,
  mode: AutomationRecordingMode,
): Promise<void> {
  const { id: laneId, trackId } = lane;
  const isOff = !isLaneEnabled(lane);
  const leavesRead = mode === "read" && trackId !== null;
  if (!isOff && !leavesRead) return;
  const recording = { automationMode: "touch" } as const;
  await submitAutomationOps(
    projectId,
    [
      ...(isOff ? [{ type: "automation.lane.setEnabled", laneId, enabled: true } as const] : []),
      ...(leavesRead ? [{ type: "automation.mode.set", trackId, mode: recording.automationMode } as const] : []),
    ],
    {
      intent: {
        ...(isOff && { automationLanes: { [laneId]: { enabled: true } } }),
        ...(leavesRead && { tracks: { [trackId]: recording } }),
      },
      // How a track is readied for recording is no step by itself.
      ...(!isOff && { history: null }),
    },
  );
}

/** Lets a control that is moved by hand stay where it was put. Within a drag, it is undone with the drag. */
export async function disableAutomationLane(
  lane: AutomationLaneRecord | null | undefined,
  drag?: HistoryGesture,
): Promise<void> {
  const { projectId } = sessionStore.getState();
  if (!lane || !projectId || !isLaneEnabled(lane)) return;
  const release = drag?.reserve();
  const options = drag && { history: { label: drag.label, gesture: drag } };
  await setAutomationLaneEnabled(projectId, lane.id, false, options).finally(release);
}

interface LaneRetargeting {
  readonly projectId: string;
  readonly lane: AutomationLaneRecord;
  readonly fromContext?: ParamSpecContext;
  readonly target: AutomationTarget;
  readonly context?: ParamSpecContext;
}

/** The lane keeps its shape and moves something else of the same track. */
export async function replaceAutomationLaneTarget(request: LaneRetargeting): Promise<void> {
  const { projectId, lane, fromContext, target, context } = request;
  const points = remapAutomationPoints(lane.points, { target: lane.target, context: fromContext }, { target, context });
  const retargeted = { ...lane, target, points };
  await submitAutomationOps(
    projectId,
    [
      { type: "automation.lane.delete", laneId: lane.id },
      { type: "automation.lane.create", lane: retargeted },
    ],
    { intent: { automationLanes: { [lane.id]: retargeted } } },
  );
}
