/*
 * Works out what the control of one instrument parameter shows and how it answers a hand. The lane
 * and the gesture go into the gesture policy, the caller's handlers override what comes out, and
 * the displayed value is chosen last, from the result of both. Nothing is stored here, but a
 * gesture the caller doesn't mention is looked up in the shared recorder, so equal input can give
 * different results.
 */
import { type AutomationGesturePolicy, resolveAutomationGesturePolicy } from "@corvane/page/project/read";
import type { AutomationLaneRecord } from "@corvane/project-ops";
import type { AutomationRecordingMode, DeviceKind } from "@corvane/sound-catalog";
import { automationTargetKey, instrumentAutomationTarget } from "../targets/automationTargetKey.ts";
import { automationLaneValueOr, findInstrumentAutomationLane } from "../targets/findLanes.ts";
import { automationRecorder } from "./AutomationRecorder.ts";
import type { AutomationControlBinding } from "./controlBinding.ts";

type Handlers = Omit<AutomationControlBinding, "targetKey">;

interface InstrumentAutomationInput {
  readonly lanes: readonly AutomationLaneRecord[];
  readonly trackId: string;
  readonly deviceKind: DeviceKind;
  readonly param: string;
  readonly staticValue: number;
  readonly isPlaying: boolean;
  readonly playheadBeat: number;
  readonly isWriteEnabled?: boolean;
  readonly mode?: AutomationRecordingMode;
  readonly gestureActive?: boolean;
  /**
   * May be given in part: what is missing comes from the policy or does nothing.
   */
  readonly handlers?: Partial<Handlers>;
}

export interface InstrumentAutomationState extends Handlers {
  /** In the parameter's own unit. */
  readonly displayValue: number;
}

const doNothing = () => {};

/** How one parameter of an instrument stands to its automation. */
export function resolveInstrumentAutomationState(input: InstrumentAutomationInput): InstrumentAutomationState {
  const { lanes, trackId, deviceKind, param, staticValue, isPlaying, playheadBeat, handlers = {} } = input;
  const { isWriteEnabled = false, mode = "read" } = input;
  const lane = findInstrumentAutomationLane(lanes, trackId, param);
  const target = instrumentAutomationTarget(trackId, deviceKind, param);
  const targetKey = target ? automationTargetKey(target, { deviceKind }) : "";
  // The recorder is asked just when gestureActive is left out; a false that is passed stands.
  const { gestureActive = automationRecorder.isGestureActive(targetKey) } = input;
  const policy: AutomationGesturePolicy = resolveAutomationGesturePolicy({
    mode,
    isPlaying,
    isWriteEnabled,
    gestureActive,
    hasEnabledLane: Boolean(lane),
  });
  const { readback = policy.readback, allowWritePassRecording = policy.allowWritePassRecording } = handlers;
  // A write pass shows the lane even without readback. With both false, a lane at 0.7 and a
  // staticValue of 0.3 show 0.3.
  const isHeard = readback || allowWritePassRecording;
  // Later entries win, so the order counts: policy, empty handlers, then the caller's.
  return {
    ...policy,
    onPunchOut: doNothing,
    onPassValue: doNothing,
    onGestureStart: doNothing,
    onGestureMove: doNothing,
    onGestureEnd: doNothing,
    ...handlers,
    readback,
    displayValue: isHeard ? automationLaneValueOr(lane, playheadBeat, { deviceKind }, staticValue) : staticValue,
  };
}
