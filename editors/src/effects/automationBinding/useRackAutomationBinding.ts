// Lets the plain controls of a track's rack follow their automation, and record it.
import { resolveAutomationGesturePolicy, useAutomationLanes, useTrackAutomationMode } from "@corvane/page/project/read";
import { transportStore } from "@corvane/playback/host";
import type { AutomationLaneRecord } from "@corvane/project-ops";
import {
  type AutomationRecordingMode,
  type AutomationTarget,
  type DeviceKind,
  effectKindFromInstanceId,
  type ParamSpecContext,
  type TrackEffectKind,
} from "@corvane/sound-catalog";
import { useEffect, useRef, useState } from "react";
import {
  type AutomationControlBinding,
  automationLaneValueOr,
  automationRecorder,
  automationRecordingStore,
  automationTargetKey,
  createAutomationControlBinding,
  effectInstanceAutomationTarget,
  findEffectAutomationLane,
  findInstrumentAutomationLane,
  type InstrumentAutomationState,
  instrumentAutomationTarget,
  isLaneEnabled,
  resolveInstrumentAutomationState,
  useParameterEditGesture,
} from "../../automation/index.ts";
import type { RackControl } from "../rackControl.ts";
import { effectLaneValue, instrumentLaneValue } from "./rackLaneValues.ts";

export interface EffectAutomationState {
  readonly lane: AutomationLaneRecord | undefined;
  /** The control follows its lane. */
  readonly readback: boolean;
  /**
   * The lane's value at the playhead while the control follows it or a write pass is running,
   * otherwise the static value that was handed in.
   */
  readonly displayValue: number;
}

export type AutomatedRackControl<Control extends RackControl = RackControl> = Control & {
  readonly automationReadback: boolean;
  readonly automationBlockManualMove?: boolean;
};

interface InstrumentAutomationBinding extends InstrumentAutomationState {
  /** Where a movement that is being recorded has got to, as the control counts. */
  readonly gesturePreviewUi: number | undefined;
}

export interface RackAutomationBinding {
  effectAutomation(kind: TrackEffectKind, param: string, staticValue: number): EffectAutomationState;
  bindAutomatableControl<Control extends RackControl>(
    kind: TrackEffectKind,
    param: string,
    staticValue: number,
    control: Control,
  ): AutomatedRackControl<Control>;
  /** For a control that has no automation: each movement is one step to undo. */
  holdControl<Control extends RackControl>(control: Control): Control;
  bindInstrumentAutomation(param: string, staticValue: number): InstrumentAutomationBinding;
}

const doNothing = () => {};

/**
 * Given for a device that is neither synth nor sampler: nothing is allowed and the handlers do
 * nothing, so a control can use the result without a test of its own.
 */
const NOT_AUTOMATED = {
  readback: false,
  blockManualMove: false,
  punchOutOnGesture: false,
  allowRecordingGesture: false,
  allowWritePassRecording: false,
  gesturePreviewUi: undefined,
  onPunchOut: doNothing,
  onPassValue: doNothing,
  onGestureStart: doNothing,
  onGestureMove: doNothing,
  onGestureEnd: doNothing,
};

/** What a binding is for: one effect of the rack, or its instrument. */
type RackPart = TrackEffectKind | "instrument";

/**
 * Tells whether a lane moves the given part of the rack. Lanes of the track's own volume or pan
 * move none.
 */
export function movesPart(
  { target }: AutomationLaneRecord,
  part: RackPart,
  insertOrder: readonly TrackEffectKind[],
): boolean {
  if (target.kind === "instrument") return part === "instrument";
  // This kind of target names a place in the chain: with an order of eq, delay, slot 1 is the
  // delay. A slot past the end gives undefined, which equals no part.
  if (target.kind === "effect") return insertOrder[target.slot] === part;
  return target.kind === "effectInstance" && effectKindFromInstanceId(target.effectInstanceId) === part;
}

/** With `part`, the view follows the playhead only while that part's own automation moves it. */
export function useRackAutomationBinding(
  trackId: string,
  insertOrder: readonly TrackEffectKind[],
  deviceKind: DeviceKind,
  part?: RackPart,
): RackAutomationBinding {
  const isPlaying = transportStore.use.isPlaying();
  const mode = useTrackAutomationMode(trackId);
  const lanes = useAutomationLanes(trackId);
  const writeEnabled = automationRecordingStore.use.automationWriteEnabled();
  // Without a part, the whole rack counts.
  const parts = part ? [part] : [...insertOrder, "instrument" as const];
  const followsPlayhead = lanes.some(
    (lane) => isLaneEnabled(lane) && parts.some((each) => movesPart(lane, each, insertOrder)),
  );
  // While no enabled lane moves these parts, the selected value stays 0 as the song runs, which
  // gives the view no reason to render with each step of the playhead.
  const playheadBeat = transportStore(({ playheadPosition }) => (followsPlayhead ? playheadPosition : 0));
  const previews = usePreviewValues(isPlaying, mode);
  // One set for the life of the hook, changed in place: a drag's start and the change that follows
  // must see each other without a render in between.
  const gestures = useRef(new Set<string>()).current;
  useEffect(() => {
    // The recorder has ended them with the song.
    if (!isPlaying) gestures.clear();
  }, [isPlaying, gestures]);
  const edit = useRackEditGesture(trackId);

  // Handlers ask this at the time of the event and not of the render. A gesture that the recorder
  // holds counts even if this hook hasn't noted it.
  const isInGesture = (key: string) => gestures.has(key) || automationRecorder.isGestureActive(key);
  const isWriteEnabled = (key: string) => writeEnabled.get(key) ?? false;

  function bindTarget(
    target: AutomationTarget,
    lane: AutomationLaneRecord | undefined,
    context: ParamSpecContext,
    toLaneValue: (position: number) => number,
  ): AutomationControlBinding {
    const key = automationTargetKey(target, context);
    return createAutomationControlBinding({
      trackId,
      target,
      lane,
      context,
      mode,
      isPlaying,
      toLaneValue,
      isWriteEnabled: isWriteEnabled(key),
      gestureActiveRef: {
        // Has the shape of a ref but stores nothing itself. Reading asks the set and the recorder,
        // while writing changes only the set, so after a write of false it can still read true as
        // long as the recorder has the gesture.
        get current() {
          return isInGesture(key);
        },
        set current(isActive) {
          if (isActive) gestures.add(key);
          else gestures.delete(key);
        },
      },
      // Kept as the control's position and not as a lane value, so the control can show it as it
      // is.
      liveApply: (position) => previews.set(key, position),
    });
  }

  /** A lane of an older project names the effect by its place, and is switched to writing by that name. */
  const effectTarget = (lane: AutomationLaneRecord | undefined, kind: TrackEffectKind, param: string) =>
    lane?.target ?? effectInstanceAutomationTarget(trackId, insertOrder, kind, param);

  function effectAutomation(kind: TrackEffectKind, param: string, staticValue: number): EffectAutomationState {
    const lane = findEffectAutomationLane(lanes, trackId, insertOrder, kind, param);
    const target = effectTarget(lane, kind, param);
    const key = target ? automationTargetKey(target) : "";
    // Without a target the key is empty, and the gesture is then ruled out rather than looked up.
    const { readback, allowWritePassRecording } = resolveAutomationGesturePolicy({
      mode,
      isPlaying,
      hasEnabledLane: lane !== undefined,
      isWriteEnabled: isWriteEnabled(key),
      gestureActive: key !== "" && isInGesture(key),
    });
    const displayValue =
      readback || allowWritePassRecording
        ? automationLaneValueOr(lane, playheadBeat, { effectKind: kind }, staticValue)
        : staticValue;
    return { lane, readback, displayValue };
  }

  return {
    effectAutomation,

    // Wraps a control so that each movement goes to the automation, to the plain edit, or nowhere,
    // as the binding allows. Without a target there is no binding, and the control keeps its own
    // value and its plain edits.
    bindAutomatableControl(kind, param, staticValue, control) {
      const { lane, readback } = effectAutomation(kind, param, staticValue);
      const target = effectTarget(lane, kind, param);
      const binding =
        target && bindTarget(target, lane, { effectKind: kind }, (position) => effectLaneValue(kind, param, position));
      const key = binding?.targetKey ?? "";
      const preview = previews.of(key, lane);

      // The preview isn't dropped here but through a callback, so the control keeps showing the
      // hand's position until the binding calls it.
      function end(position: number) {
        // What a pass has written goes on until the song stops.
        if (!binding || binding.allowWritePassRecording) return;
        // Also what was begun before the song stopped.
        binding.onGestureEnd(position, () => previews.drop(key));
      }
      return {
        ...control,
        value: preview ?? control.value,
        automationReadback: binding?.readback ?? readback,
        automationBlockManualMove: binding?.blockManualMove,
        // The edit is opened before the control's own handler runs, so that what this handler
        // changes belongs to the same step. It is opened in recording too, and the end or the
        // cancel closes it either way.
        onDragStart(position: number) {
          edit.begin();
          if (binding?.allowRecordingGesture) binding.onGestureStart(position);
          control.onDragStart?.(position);
        },
        // The reverse order of the start: the control's last change has to be made before the edit
        // is committed.
        onDragEnd(position: number) {
          end(position);
          control.onDragEnd?.(position);
          edit.commit();
        },
        // A cancel brings no position, so the recording ends at the last preview or, without one,
        // at the control's value.
        onDragCancel() {
          end(previews.get(key) ?? control.value);
          control.onDragCancel?.();
          edit.cancel();
        },
        // The order of the cases matters: a recorded gesture comes before a write pass, and both
        // before a blocked move. In these three the control's own onChange isn't called, so the
        // plain value stays as it is.
        onChange(position: number) {
          if (binding?.allowRecordingGesture) {
            // A change can arrive with no gesture noted, as when recording became possible during
            // a drag; it then starts the gesture itself.
            return isInGesture(key) ? binding.onGestureMove(position) : binding.onGestureStart(position);
          }
          if (binding?.allowWritePassRecording) return binding.onPassValue(position);
          if (binding?.blockManualMove) return undefined;
          // Doesn't return: the lane is punched out and the plain change is made as well.
          if (binding?.punchOutOnGesture) binding.onPunchOut(position);
          return control.onChange(position);
        },
      };
    },

    // Replaces the control's own drag handlers, whereas bindAutomatableControl calls them too.
    holdControl: (control) => ({
      ...control,
      onDragStart: () => void edit.begin(),
      onDragEnd: edit.commit,
      onDragCancel: edit.cancel,
    }),

    // Works like the effect's binding, but returns state and handlers instead of a wrapped
    // control. Its displayValue is in the lane's terms, while gesturePreviewUi and the handlers'
    // positions are in the control's.
    bindInstrumentAutomation(param, staticValue) {
      // Also narrows the device kind to the two that instrumentLaneValue accepts.
      if (deviceKind !== "synth" && deviceKind !== "sampler") return { ...NOT_AUTOMATED, displayValue: staticValue };
      const target = instrumentAutomationTarget(trackId, deviceKind, param);
      const toLaneValue = (position: number) => instrumentLaneValue(deviceKind, param, position);
      const lane = findInstrumentAutomationLane(lanes, trackId, param);
      const binding = target && bindTarget(target, lane, { deviceKind }, toLaneValue);
      const key = binding?.targetKey ?? "";
      const preview = previews.of(key, lane);
      const state = resolveInstrumentAutomationState({
        lanes,
        trackId,
        deviceKind,
        param,
        staticValue,
        isPlaying,
        playheadBeat,
        mode,
        isWriteEnabled: isWriteEnabled(key),
        gestureActive: key !== "" && isInGesture(key),
        handlers: binding ?? undefined,
      });
      // A preview wins over the lane: readback is off while it lasts, and the value shown is the
      // preview converted for the lane. For the synth's "oscA.level", which is passed through, a
      // preview of 0.4 shows as 0.4.
      return {
        ...state,
        readback: preview === undefined && (state.readback || state.allowWritePassRecording),
        displayValue: preview === undefined ? state.displayValue : toLaneValue(preview),
        gesturePreviewUi: preview,
        onGestureMove(position) {
          // The control may have been held already when the song began.
          if (isInGesture(key)) state.onGestureMove(position);
          else state.onGestureStart(position);
        },
        onGestureEnd(position) {
          state.onGestureEnd(position, () => previews.drop(key));
        },
      };
    },
  };
}

/** Where controls have got to whose movement is being recorded, by target key. */
function usePreviewValues(isPlaying: boolean, mode: AutomationRecordingMode) {
  const [values, setValues] = useState<ReadonlyMap<string, number>>(new Map());
  // The ref is what get and of read, so a handler sees a position set earlier in the same event.
  // The state is there to cause the render.
  const latest = useRef(values);
  // The maps are replaced and not changed in place, since React renders only for a new object.
  function replace(next: ReadonlyMap<string, number>) {
    latest.current = next;
    setValues(next);
  }
  // A start or stop of the song, or a change of mode, ends all previews. With none held, nothing
  // is set and a render is spared.
  useEffect(() => {
    if (latest.current.size === 0) return;
    latest.current = new Map();
    setValues(latest.current);
  }, [isPlaying, mode]);
  return {
    get: (key: string) => latest.current.get(key),
    /** None once the lane is off: from then on, the sound itself says where the hand has put it. */
    of(key: string, lane: AutomationLaneRecord | undefined) {
      // Called while rendering, so it changes only the ref; setting state here would ask for yet
      // another render.
      if (!lane && latest.current.has(key)) {
        latest.current = new Map([...latest.current].filter(([each]) => each !== key));
      }
      return latest.current.get(key);
    },
    set: (key: string, position: number) => replace(new Map(latest.current).set(key, position)),
    drop(key: string) {
      // The test spares a render when the key has no preview.
      if (latest.current.has(key)) replace(new Map([...latest.current].filter(([each]) => each !== key)));
    },
  };
}

/** The track's gesture, which can only end what it began. */
function useRackEditGesture(trackId: string) {
  const gesture = useParameterEditGesture("effect", trackId, "mixer");
  const isOpen = useRef(false);
  // An edit still open when the rack goes away, or when the gesture is replaced, is cancelled on
  // the gesture that began it.
  useEffect(
    () => () => {
      if (isOpen.current) gesture.cancel();
      isOpen.current = false;
    },
    [gesture],
  );
  // The flag is cleared by either ending, so if a cancel follows a commit, only the commit reaches
  // the gesture.
  const end = (how: "commit" | "cancel") => () => {
    if (isOpen.current) gesture[how]();
    isOpen.current = false;
  };
  return {
    begin() {
      isOpen.current = true;
      gesture.begin();
    },
    commit: end("commit"),
    cancel: end("cancel"),
  };
}
