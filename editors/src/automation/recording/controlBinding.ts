// What a control that can be automated does with its moves: they are recorded, or they end its automation.
import { getAppView } from "@corvane/page/appState";
import {
  type AutomationGesturePolicy,
  resolveAutomationGesturePolicy,
  useTrackAutomationMode,
} from "@corvane/page/project/read";
import { sessionStore } from "@corvane/page/session";
import { transportStore } from "@corvane/playback/host";
import type { AutomationLaneRecord } from "@corvane/project-ops";
import type { AutomationRecordingMode, AutomationTarget, ParamSpecContext } from "@corvane/sound-catalog";
import { useMemo, useRef } from "react";
import { automationTargetKey } from "../targets/automationTargetKey.ts";
import { automationRecorder } from "./AutomationRecorder.ts";
import { automationRecordingStore } from "./automationRecordingSlice.ts";
import { hearRecording } from "./heardRecording.ts";
import { punchOutLane } from "./punchOut.ts";
import { readRecordingBeat } from "./recordingBeat.ts";
import { isOneStroke, restHand, takeRestingHand } from "./restingHands.ts";
import { heardLane } from "./writePasses.ts";

interface AutomatedControl {
  readonly trackId: string;
  readonly target: AutomationTarget;
  /** The one that the control follows, unless it is switched off. */
  readonly lane: AutomationLaneRecord | null | undefined;
  readonly context?: ParamSpecContext;
  /** Shows a value that is recorded, in the control's own unit. */
  readonly liveApply: (value: number) => void;
  /** For a control whose values are others than its lane's. */
  readonly toLaneValue?: (value: number) => number;
}

interface AutomationControlInput extends AutomatedControl {
  readonly mode: AutomationRecordingMode;
  readonly isPlaying: boolean;
  readonly isWriteEnabled: boolean;
  readonly gestureActiveRef: { current: boolean };
}

export interface AutomationControlBinding extends AutomationGesturePolicy {
  readonly targetKey: string;
  /** Switches the lane off, once, however often it is called. */
  onPunchOut(value?: number): void;
  onGestureStart(value: number): void;
  onGestureMove(value: number): void;
  /** `whenLetGo` comes when the control follows its lane again: for a key or the wheel, a while later. */
  onGestureEnd(value: number, whenLetGo?: () => void): void;
  /** For a track that writes all the time. */
  onPassValue(value: number): void;
}

export function createAutomationControlBinding(input: AutomationControlInput): AutomationControlBinding {
  const { trackId, target, lane, context, mode, isPlaying, isWriteEnabled, gestureActiveRef, liveApply } = input;
  const { toLaneValue = (value: number) => value } = input;
  const targetKey = automationTargetKey(target, context);
  const situation = { mode, isPlaying, isWriteEnabled, hasEnabledLane: Boolean(lane) };
  const policy = resolveAutomationGesturePolicy(situation);

  function ensureSession() {
    const { projectId } = sessionStore.getState();
    if (!lane || !projectId) return;
    const track = getAppView().entities.tracks.get(trackId);
    automationRecorder.ensureSession({ targetKey, laneId: lane.id, trackId, mode, projectId }, heardLane(lane, track));
  }
  function nextBeat() {
    const beat = readRecordingBeat();
    automationRecorder.holdValue(targetKey, beat);
    return beat;
  }
  function apply(value: number) {
    hearRecording();
    liveApply(value);
  }
  function move(value: number) {
    automationRecorder.recordGesturePoint(targetKey, nextBeat(), toLaneValue(value));
    apply(value);
  }
  return {
    ...policy,
    targetKey,
    get readback() {
      return resolveAutomationGesturePolicy({ ...situation, gestureActive: gestureActiveRef.current }).readback;
    },
    onPunchOut(value) {
      if (policy.punchOutOnGesture && lane) punchOutLane(lane);
      if (value !== undefined) liveApply(value);
    },
    onGestureStart(value) {
      if (!policy.allowRecordingGesture || !lane) return;
      const goesOn = takeRestingHand(targetKey) && automationRecorder.isGestureActive(targetKey);
      gestureActiveRef.current = true;
      ensureSession();
      if (goesOn) return move(value);
      automationRecorder.beginGesture(targetKey, nextBeat(), toLaneValue(value));
      apply(value);
    },
    onGestureMove(value) {
      if (gestureActiveRef.current) move(value);
    },
    onGestureEnd(value, whenLetGo) {
      if (!gestureActiveRef.current) return whenLetGo?.();
      function letGo() {
        gestureActiveRef.current = false;
        whenLetGo?.();
      }
      function end() {
        gestureActiveRef.current = false;
        automationRecorder.endGesture(targetKey, nextBeat(), toLaneValue(value), mode);
        apply(value);
        whenLetGo?.();
      }
      if (!isOneStroke(targetKey)) return end();
      move(value);
      // The song may have stopped by then, which ends all that is recorded.
      return restHand(targetKey, () => (automationRecorder.isGestureActive(targetKey) ? end() : letGo()), letGo);
    },
    onPassValue(value) {
      if (!policy.allowWritePassRecording || !lane) return;
      ensureSession();
      const beat = nextBeat();
      // After the loop has come round, a pass goes on as a gesture.
      if (automationRecorder.isGestureActive(targetKey)) {
        automationRecorder.recordGesturePoint(targetKey, beat, toLaneValue(value));
      } else automationRecorder.recordWritePoint(targetKey, beat, toLaneValue(value));
      apply(value);
    },
  };
}

/** The parts of the input have to stay the same objects for as long as nothing of them changes. */
export function useAutomationControlBinding(control: AutomatedControl): AutomationControlBinding {
  const { trackId, target, lane, context, liveApply, toLaneValue } = control;
  const isPlaying = transportStore.use.isPlaying();
  const mode = useTrackAutomationMode(trackId);
  const targetKey = automationTargetKey(target, context);
  const isWriteEnabled = automationRecordingStore((state) => state.isAutomationWriteEnabled(targetKey));
  const gestureActiveRef = useRef(false);
  return useMemo(() => {
    const parts = { trackId, target, lane, context, liveApply, toLaneValue };
    return createAutomationControlBinding({ ...parts, mode, isPlaying, isWriteEnabled, gestureActiveRef });
  }, [trackId, target, lane, context, liveApply, toLaneValue, mode, isPlaying, isWriteEnabled]);
}
