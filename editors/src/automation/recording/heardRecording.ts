// Lets what is being recorded be heard at once: the plan that plays has the lanes as they were before.
import type { AudioEngineCommand } from "@corvane/agent";
import { getAppView } from "@corvane/page/appState";
import { getPlaybackBridge } from "@corvane/playback/player";
import type { AutomationTarget } from "@corvane/sound-catalog";
import { isLaneEnabled } from "../targets/findLanes.ts";
import { automationRecorder } from "./AutomationRecorder.ts";
import { readRecordingBeat } from "./recordingBeat.ts";

interface HeldValue {
  readonly target: AutomationTarget;
  /** Null gives it back to the lane. */
  readonly value: number | null;
}

/** By lane, what the engine holds in place of it. */
let held: ReadonlyMap<string, HeldValue> = new Map();

/** For the start of the song: the engine has let go of everything when the last one stopped. */
export function forgetHeldValues(): void {
  held = new Map();
}

/** To be called with every move that is recorded, and as the song goes on: in a loop, the last round is heard, too. */
export function hearRecording(): void {
  if (!automationRecorder.hasSessions() && held.size === 0) return;
  const beat = readRecordingBeat();
  const { automationLanes } = getAppView().entities;
  const next = new Map<string, HeldValue>();
  for (const laneId of automationRecorder.laneIds) {
    const lane = automationLanes.get(laneId);
    const value = automationRecorder.recordedValueAt(laneId, beat);
    if (lane && isLaneEnabled(lane) && value !== undefined) next.set(laneId, { target: lane.target, value });
  }
  const released = [...held].filter(([laneId]) => !next.has(laneId)).map(([, { target }]) => ({ target, value: null }));
  const moved = [...next].filter(([laneId, { value }]) => held.get(laneId)?.value !== value).map(([, each]) => each);
  held = next;
  const commands = [...released, ...moved].flatMap(holdCommand);
  if (commands.length > 0) getPlaybackBridge()?.sendCommands(commands);
}

function holdCommand({ target, value }: HeldValue): AudioEngineCommand[] {
  const routing = target.kind === "master" ? undefined : getPlaybackBridge()?.getRoutingForTrack(target.trackId);
  return routing ? [{ type: "hold_automation", trackId: routing.engineTrackId, target, value }] : [];
}
