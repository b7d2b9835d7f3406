/*
 * Merges a track's stored mix, a running gesture and the automation lanes into the numbers and
 * handlers that volume and pan controls need. Both parameters go through the same inner hook,
 * which finds the lane, binds the control to it and picks what to show: the hand's value first,
 * then the lane's at the playhead, then the stored one. Mute and solo don't take that path: they
 * are written as edits at once.
 */
import { toggleTrackRecordArm } from "@corvane/page/project/edit";
import {
  DEFAULT_TRACK_VOLUME,
  faderPositionToDb,
  parameterInteractionStore,
  resolveGestureTrackIds,
  trackMixOf,
  useAutomationLanes,
  useTrack,
} from "@corvane/page/project/read";
import { sessionStore } from "@corvane/page/session";
import { transportStore } from "@corvane/playback/host";
import { useEffect, useMemo, useState, useSyncExternalStore } from "react";
import {
  type AutomationPresence,
  isLaneEnabled,
  setAutomationLaneEnabled,
  useAutomationControlBinding,
  useUnsavedWarning,
} from "../../automation/index.ts";
import { editTrackMixes, laneValueAt, type MixerParam, movesTrackParam } from "./mixerEdits.ts";
import { useMixerGestureHandlers } from "./useMixerGestureHandlers.ts";

/** All that a strip or a track's header shows of the track's mix, and how a hand changes it. */
export function useTrackMixer(trackId: string) {
  const track = useTrack(trackId);
  // While an overlay is there, it stands in for the whole stored mix: mute and solo come from it
  // too, not only the fader that moves.
  const overlay = parameterInteractionStore((state) => state.parameterOverlayByTrackId.get(trackId)?.mixer?.value);
  const { volume, pan, muted, solo } = overlay ?? trackMixOf(track);
  const volumeControl = useMixerParam(trackId, "volume", volume);
  const panControl = useMixerParam(trackId, "pan", pan);

  const warnIfUnsaved = useUnsavedWarning();
  // The new state is worked out from this track and written alike to each track of the gesture. If
  // this one is muted and another isn't, a click leaves both unmuted.
  const toggle = (field: "muted" | "solo", isOn: boolean) =>
    warnIfUnsaved(editTrackMixes(resolveGestureTrackIds(trackId), () => ({ [field]: !isOn })));

  return {
    volume,
    pan,
    muted,
    solo,
    armed: track?.recordArmed === true,
    displayVolume: volumeControl.displayValue,
    displayPan: panControl.displayValue,
    volumePresence: volumeControl.presence,
    panPresence: panControl.presence,
    volumeBlocked: volumeControl.isBlocked,
    panBlocked: panControl.isBlocked,
    volumeGesture: volumeControl.gesture,
    panGesture: panControl.gesture,
    reenableVolumeAutomation: volumeControl.reenableAutomation,
    reenablePanAutomation: panControl.reenableAutomation,
    toggleMute: () => toggle("muted", muted),
    toggleSolo: () => toggle("solo", solo),
    toggleArm: () => void toggleTrackRecordArm(trackId),
  };
}

/** Lanes of volume hold decibels. */
const PARAMS = {
  volume: { resetValue: DEFAULT_TRACK_VOLUME, toLaneValue: faderPositionToDb },
  pan: { resetValue: 0, toLaneValue: undefined },
} as const;

const showNothing = () => {};
/**
 * Both stay outside the hook to keep their identity: React subscribes anew whenever it is given
 * another subscribe function.
 */
const followNothing = () => () => {};

function useMixerParam(trackId: string, param: MixerParam, storedValue: number) {
  const { resetValue, toLaneValue } = PARAMS[param];
  const isMoved = useMemo(() => movesTrackParam(trackId, param), [trackId, param]);
  const target = useMemo(() => ({ kind: "track", trackId, param }) as const, [trackId, param]);
  const lane = useAutomationLanes(trackId).find(isMoved);
  // A lane that is switched off is neither read nor bound, but it still counts below, where it
  // makes the presence "overridden" instead of "none".
  const followedLane = lane && isLaneEnabled(lane) ? lane : undefined;
  const automation = useAutomationControlBinding({
    trackId,
    target,
    toLaneValue,
    lane: followedLane,
    liveApply: showNothing,
  });

  // Null when no hand's value is held. Besides the gesture handlers, which get the setter, the two
  // effects below clear it.
  const [gestureValue, setGestureValue] = useState<number | null>(null);
  const isPlaying = transportStore.use.isPlaying();
  useEffect(() => {
    if (!isPlaying) setGestureValue(null);
  }, [isPlaying]);
  const isPassing = automation.allowWritePassRecording;
  // Only a cleanup is returned, so the value is dropped when a pass ends, not when it begins.
  useEffect(() => (isPassing ? () => setGestureValue(null) : undefined), [isPassing]);

  // A pass goes on from where its lane was: from the track's own level, the first move would be a jump.
  const readLane = automation.readback || isPassing ? followedLane : undefined;
  // A hundred strips follow the playhead only where that moves them.
  const laneValue = useSyncExternalStore(readLane ? transportStore.subscribe : followNothing, () =>
    readLane ? laneValueAt[param](readLane, transportStore.getState().playheadPosition, storedValue) : storedValue,
  );
  // With || instead of ??, a pan that the hand has put at 0, the centre, would be passed over for
  // the lane's value.
  const displayValue = gestureValue ?? laneValue;
  const presence: AutomationPresence = !lane ? "none" : followedLane ? "following" : "overridden";
  return {
    displayValue,
    presence,
    isBlocked: automation.blockManualMove,
    gesture: useMixerGestureHandlers({
      trackId,
      param,
      automation,
      displayValue,
      gestureValue,
      setGestureValue,
      resetValue,
    }),
    reenableAutomation() {
      const { projectId } = sessionStore.getState();
      // A lane that can't be switched on stays off, and its control shows that.
      if (projectId && lane) setAutomationLaneEnabled(projectId, lane.id, true).catch(() => {});
    },
  };
}
