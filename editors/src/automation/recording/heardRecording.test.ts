/*
 * Sends a song through chosen beats and checks the exact list of hold_automation commands that
 * reach the engine while two lanes are recorded. Positions go into transportStore, control
 * bindings hand the moves to the recorder, and hearRecording turns what is recorded or switched
 * into commands. The beats have to come in the song's order, since a jump back from 7.9 to 0.1 is
 * what makes the loop's next round. The recorder is shared by the whole module, so it is reset
 * when the test ends.
 */
import { getAppView, setProjectReplica } from "@corvane/page/appState";
import { memoryStorage } from "@corvane/page/appState/testing";
import { composeStoreSlices } from "@corvane/page/store";
import { transportStore } from "@corvane/playback/host";
import type { AutomationLaneRecord } from "@corvane/project-ops";
import { testLane } from "@corvane/project-ops/testing/lane.ts";
import { testTrack } from "@corvane/project-ops/testing/project.ts";
import { expect, it, onTestFinished, vi } from "vitest";
import { runTransportCommand } from "../../transport/index.ts";
import { openTransport } from "../../transport/testing/openSong.ts";
import { automationRecorder } from "./AutomationRecorder.ts";
import { automationRecordingSlice } from "./automationRecordingSlice.ts";
import { createAutomationControlBinding } from "./controlBinding.ts";
import { followTransportForRecording } from "./transportRecorder.ts";

const { id: trackId } = testTrack(1);
const lane = (param: "volume" | "pan") => testLane(param, { kind: "track", trackId, param }, 0);

it("lets the engine play what a hand records, again in a loop's next round, and elsewhere the lane", async () => {
  vi.stubGlobal("localStorage", memoryStorage());
  const { host } = openTransport();
  onTestFinished(composeStoreSlices(automationRecordingSlice).bind());
  // From then on, the engine knows the track.
  await runTransportCommand({ action: "play" });
  // holdCommand sends nothing for a track without a routing, and the list below would then stay
  // empty.
  await runTransportCommand({ action: "stop" });
  const [volume, pan] = [lane("volume"), lane("pan")];
  const { entities, lists } = getAppView();
  const automationLanes = new Map([volume, pan].map((each) => [each.id, each]));
  setProjectReplica({ entities: { ...entities, automationLanes }, lists });

  const { setTransportState, applyTransportLoop } = transportStore.getState();
  applyTransportLoop({ start: 0, end: 8, enabled: true });
  onTestFinished(followTransportForRecording());
  onTestFinished(() => automationRecorder.reset());
  // Awaited: what a hand begins and ends at once is taken for a key, which it holds for a while.
  const at = async (beat: number) => setTransportState({ isPlaying: true, currentTime: beat });
  const handOn = (moved: typeof volume, mode: "touch" | "latch") =>
    createAutomationControlBinding({
      trackId,
      target: moved.target,
      lane: moved,
      mode,
      isPlaying: true,
      isWriteEnabled: true,
      gestureActiveRef: { current: false },
      liveApply: () => {},
    });
  const changeLane = (lane: AutomationLaneRecord) => {
    // A new map, because hearRecording compares the map itself with the one of its last look.
    // Changed in place, the switch would go unnoticed.
    const changed = new Map(getAppView().entities.automationLanes).set(lane.id, lane);
    setProjectReplica({ entities: { ...getAppView().entities, automationLanes: changed }, lists });
  };
  // A null value means the lane has its target back. A target that isn't a track's shows as false
  // in place of its parameter.
  const told = () =>
    host()
      .all("hold_automation")
      .map(({ target, value }) => [target.kind === "track" && target.param, value]);

  await at(0);
  const [fader, knob] = [handOn(volume, "touch"), handOn(pan, "latch")];
  await at(2);
  fader.onGestureStart(-6);
  await at(3);
  fader.onGestureMove(-2);
  await at(4);
  fader.onGestureEnd(-2);
  await at(5);
  knob.onGestureStart(0.5);
  await at(6);
  knob.onGestureEnd(0.5);
  await at(7.9);
  await at(0.1);
  await at(2);
  await at(3);
  await at(4.5);
  const [up, on] = [
    ["volume", -6],
    ["volume", -2],
  ];
  const down = ["volume", null];
  // Volume is told -6 at beat 2, -2 at 3 and null at 4, where the touch ends, and the same again
  // in the second round. Pan is there once: the latch keeps 0.5 after the hand has gone, and an
  // unchanged value isn't sent again.
  const recorded = [up, on, down, ["pan", 0.5], up, on, down];
  await vi.waitFor(() => expect(told()).toEqual(recorded));

  changeLane({ ...volume, enabled: false });
  // A lane that is switched off is noted at one look and held as "own" at the next, so one
  // position wouldn't do. The further one must not repeat the command.
  for (const beat of [5, 5.1, 5.2]) await at(beat);
  changeLane({ ...volume, enabled: true });
  await at(5.3);
  // The lane's own value, sampled at the beat where it is found to be on again.
  const back = ["volume", { untilPlanned: 0 }];
  await vi.waitFor(() => expect(told()).toEqual([...recorded, ["volume", "own"], back]));

  // As an undo may do. What the lane moved before is let go.
  const target = { kind: "midi", trackId, controller: 1 } as const;
  changeLane({ ...pan, target });
  await at(5.4);
  // Releases are sent before new holds, so a value held for the new target would stand last here,
  // as false and that value.
  await vi.waitFor(() => expect(told().at(-1)).toEqual(["pan", null]));
});
