// Lets what is being recorded be heard at once, and lanes as they were switched off or on: the plan that plays has them as
// they were before.
import type { AudioEngineCommand, HeldAutomation } from "@corvane/agent";
import { getAppView } from "@corvane/page/appState";
import { getPlaybackBridge } from "@corvane/playback/player";
import type { AutomationLaneRecord } from "@corvane/project-ops";
import type { AutomationTarget } from "@corvane/sound-catalog";
import { sampleAutomationValue } from "../sampleAutomationValue.ts";
import { automationTargetKey } from "../targets/automationTargetKey.ts";
import { isLaneEnabled, isLaneHeard } from "../targets/findLanes.ts";
import { automationRecorder } from "./AutomationRecorder.ts";
import { readRecordingBeat } from "./recordingBeat.ts";
import { laneContext } from "./writePasses.ts";

interface HeldValue {
  readonly target: AutomationTarget;
  /** Null gives it back to the lane. */
  readonly value: HeldAutomation | null;
}

/** By target, what the engine holds in place of its lane. */
let held: ReadonlyMap<string, HeldValue> = new Map();

/** As they were at the last look. */
let lanesBefore: ReadonlyMap<string, AutomationLaneRecord> = new Map();
/** The lanes that were switched off or on since the song began to play, and what is heard of them until a plan has that. */
const switched = new Map<string, HeldAutomation>();

/** For the start of the song: the engine has let go of everything when the last one stopped. */
export function forgetHeldValues(): void {
  held = new Map();
  lanesBefore = getAppView().entities.automationLanes;
  switched.clear();
}

/** To be called with every move that is recorded, and as the song goes on: in a loop, the last round is heard, too. */
export function hearRecording(): void {
  const { automationLanes } = getAppView().entities;
  const isIdle = !automationRecorder.hasSessions() && held.size === 0 && switched.size === 0;
  if (isIdle && automationLanes === lanesBefore) return;
  const beat = readRecordingBeat();
  const next = new Map<string, HeldValue>();
  const hold = ({ target }: AutomationLaneRecord, value: HeldAutomation) =>
    next.set(automationTargetKey(target), { target, value });
  if (automationLanes !== lanesBefore) noteSwitchedOn(automationLanes, beat);
  for (const [laneId, value] of switched) {
    const lane = automationLanes.get(laneId);
    if (lane && (value === "own" ? !isLaneEnabled(lane) : isLaneHeard(lane))) hold(lane, value);
    else switched.delete(laneId);
  }
  // Let go of at the next look: a hand that switches a lane off by moving a fader has yet to tell the engine where that is.
  for (const [laneId, lane] of lanesBefore === automationLanes ? [] : lanesBefore) {
    const now = automationLanes.get(laneId);
    if (now && isLaneEnabled(lane) && !isLaneEnabled(now)) switched.set(laneId, "own");
  }
  lanesBefore = automationLanes;
  for (const laneId of automationRecorder.laneIds) {
    const lane = automationLanes.get(laneId);
    const value = lane && isLaneEnabled(lane) ? automationRecorder.recordedValueAt(lane, beat) : undefined;
    if (lane && value !== undefined) hold(lane, value);
  }
  const released = [...held].filter(([key]) => !next.has(key)).map(([, { target }]) => ({ target, value: null }));
  const moved = [...next].filter(([key, { value }]) => held.get(key)?.value !== value).map(([, each]) => each);
  held = next;
  const commands = [...released, ...moved].flatMap(holdCommand);
  if (commands.length > 0) getPlaybackBridge()?.sendCommands(commands);
}

/** An undo of a fader's move also takes its level back at once, which is another one than the lane's. */
function noteSwitchedOn(lanes: ReadonlyMap<string, AutomationLaneRecord>, beat: number): void {
  const { tracks } = getAppView().entities;
  for (const [laneId, lane] of lanes) {
    const before = lanesBefore.get(laneId);
    if (lane === before || !isLaneHeard(lane) || (before && isLaneHeard(before))) continue;
    const context = laneContext(lane, tracks.get(lane.trackId ?? ""));
    switched.set(laneId, { untilPlanned: sampleAutomationValue(lane, beat, context) });
  }
}

function holdCommand({ target, value }: HeldValue): AudioEngineCommand[] {
  const routing = target.kind === "master" ? undefined : getPlaybackBridge()?.getRoutingForTrack(target.trackId);
  return routing ? [{ type: "hold_automation", trackId: routing.engineTrackId, target, value }] : [];
}
