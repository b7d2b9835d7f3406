/*
 * Tests the playback engine as a whole: commands and store changes go in, and the tests read the
 * transport store, the player, the notices and the last messages that the host received. Most
 * tests begin with openStudio, which opens a song, starts the engine and waits until it is ready.
 * Host exits and restarts are played through tellOfHost. Because much of the work goes on after a
 * call returns, results are mostly awaited with vi.waitFor, while fixed pauses give something
 * unwanted the time to happen.
 */
import {
  arrangementLayoutPort,
  batchAppViewUpdates,
  getAppView,
  selectionStore,
  setProjectReplica,
} from "@corvane/page/appState";
import { getSharedMultiTrackPlayer, SidecarPlaybackBridge } from "@corvane/playback/bridge";
import { getPlaybackControls, transportStore } from "@corvane/playback/host";
import { productPlaybackIdlePreload } from "@corvane/playback/player";
import { testClip, testTrack } from "@corvane/project-ops/testing/project.ts";
import { SYNTH_FACTORY_PRESET_CATALOG } from "@corvane/sound-catalog";
import { expect, it, onTestFinished, vi } from "vitest";
import { recordingCommands } from "../../recording/recordingCommands.ts";
import { recordingStore } from "../../recording/recordingSlice.ts";
import { stopTransportPlayback } from "../commands/sharedTransport.ts";
import { PLAYBACK_SCENARIOS } from "../controls/playbackScenarios.ts";
import { getTransportCommandSnapshot, initPlaybackEngine, runTransportCommand } from "../index.ts";
import { holdStart, openSong } from "../testing/openSong.ts";
import { engineLife } from "./followValues.ts";

const state = () => transportStore.getState();

/**
 * The cleanup that initPlaybackEngine returns is registered before the wait, so the engine is
 * taken down even if it never gets ready. The shared player is read only after that wait.
 */
async function openStudio(...content: Parameters<typeof openSong>) {
  const song = openSong(...content);
  const notify = vi.fn();
  const isRecording = vi.fn(() => false);
  onTestFinished(initPlaybackEngine({ notify, isRecording }));
  await vi.waitFor(() => expect(state().playbackReadiness).toBe("ready"));
  return { ...song, notify, isRecording, player: getSharedMultiTrackPlayer()! };
}

/**
 * Resolves once the engine has finished switching from one project to another.
 */
const isSettled = () => vi.waitFor(() => expect(engineLife.getState().isSwitching).toBe(false));

it("lets nothing of a project be heard in the next one, and no two wait for each other", async () => {
  const { host, showProject, player } = await openStudio();
  await getPlaybackControls()!.togglePlay();
  expect(player.isPlaying).toBe(true);
  await getPlaybackControls()!.togglePlay();
  // Two toggles at once must act one after the other: the first starts, the second stops. Had both
  // read the same stopped state, the song would be playing now.
  await Promise.all([getPlaybackControls()!.togglePlay(), getPlaybackControls()!.togglePlay()]);
  expect([player.isPlaying, state().isPlaying]).toEqual([false, false]);
  await getPlaybackControls()!.togglePlay();
  showProject("second");
  // Checked with no wait in between: the switch itself has to silence the old project, in the
  // player and in the store.
  expect([player.isPlaying, state().isPlaying]).toEqual([false, false]);
  // While the engine still lets go of the first.
  const play = runTransportCommand({ action: "play" });
  showProject("third");
  // The play was meant for the second project, so the switch to the third ends it as cancelled
  // instead of letting it start there.
  expect((await play).error?.code).toBe("CANCELLED");
  await isSettled();
  expect(host().last("set_transport")?.playing).toBe(false);
  await vi.waitFor(() => expect(state().playbackReadiness).toBe("ready"));
  expect(await runTransportCommand({ action: "play" })).toMatchObject({ isPlaying: true, error: null });
});

it("plays on where the host broke off, unless the user wants something else", async () => {
  const { host, tellOfHost, player, notify } = await openStudio();
  const exit = { generation: 1, recoverable: true, attempt: 1, maxAttempts: 3 };
  const restart = async () => {
    // Each restart brings another host object. The old one is kept for comparison, since host()
    // answers with whichever is current.
    const before = host();
    tellOfHost("sidecar_exited", exit);
    expect(state().audioEngineHealth?.title).toBe("Audio engine restarting");
    tellOfHost("sidecar_restarted", { generation: 2, replayed: {} });
    await vi.waitFor(() => expect(host()).not.toBe(before));
  };
  await runTransportCommand({ action: "loop", startBeats: 8, endBeats: 16, enabled: true });
  await runTransportCommand({ action: "play" });
  await runTransportCommand({ action: "seek", positionBeats: 12 });
  await restart();
  await vi.waitFor(() => expect(state().isPlaying).toBe(true));
  const { positionBeats } = host().last("set_transport")!;
  // Playback was sought to 12 inside a loop from 8 to 16. Less than 12 would mean that it fell
  // back to an earlier start, and 16 or more that the loop was lost in the restart.
  expect(positionBeats).toBeGreaterThanOrEqual(12);
  expect(positionBeats).toBeLessThan(16);

  // Play that is pressed while there is no host waits for the next one.
  await runTransportCommand({ action: "stop" });
  const before = host();
  tellOfHost("sidecar_exited", exit);
  void getPlaybackControls()!.togglePlay();
  tellOfHost("sidecar_restarted", { generation: 2, replayed: {} });
  await vi.waitFor(() => expect(host()).not.toBe(before));
  await vi.waitFor(() => expect([player.isPlaying, state().isPlaying]).toEqual([true, true]));

  const restarted = restart();
  // Stop comes while the restart is still under way, and has to win over the wish to resume.
  await runTransportCommand({ action: "stop" });
  await restarted;
  await vi.waitFor(() => expect(state().playbackReadiness).toBe("ready"));
  // A wrong resume would come late, after the engine is ready, so the check waits 100 ms before it
  // trusts the silence.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect([player.isPlaying, state().isPlaying]).toEqual([false, false]);

  // Only a song that won't go on by itself is told of.
  const lastExit = { generation: 2, recoverable: false, attempt: 3, maxAttempts: 3 };
  // The same final exit is sent twice: with the song stopped it must stay silent, and after Play
  // it must bring one notice. Matching the whole list of calls also checks that there is no second
  // one.
  tellOfHost("sidecar_exited", lastExit);
  expect(notify).not.toHaveBeenCalled();
  await runTransportCommand({ action: "play" });
  tellOfHost("sidecar_exited", lastExit);
  const told = ["warn", expect.stringContaining("has stopped working"), { label: "Reload audio engine" }];
  expect(notify.mock.calls).toMatchObject([told]);
});

// Each row names a moment of the recovery and the store state by which it is recognised. The host
// ends a second time exactly then, and playback still has to come back after the next restart.
it.each([
  ["is made ready", () => state().playbackReadiness === "warming"],
  ["starts", () => state().playbackStartWait === "starting"],
])("plays on also when the host ends again while the song %s", async (_, isDue) => {
  const { host, tellOfHost, notify } = await openStudio();
  const exit = () => tellOfHost("sidecar_exited", { generation: 1, recoverable: true, attempt: 1, maxAttempts: 3 });
  const restart = () => tellOfHost("sidecar_restarted", { generation: 2, replayed: {} });
  await runTransportCommand({ action: "play" });
  const { promise: hasEndedAgain, resolve } = Promise.withResolvers<void>();
  exit();
  const unsubscribe = transportStore.subscribe(() => {
    if (!isDue()) return;
    // Unsubscribed first, because exit() changes the store itself and would call this listener
    // again from within.
    unsubscribe();
    exit();
    resolve();
  });
  restart();
  await hasEndedAgain;
  await new Promise((done) => setTimeout(done, 100));
  // Read only now, after the first restart has run into the second exit, so that the comparison
  // below proves a host that came with the second restart.
  const before = host();
  restart();
  await vi.waitFor(() => expect(host()).not.toBe(before));
  await vi.waitFor(() => expect(host().last("set_transport")?.playing).toBe(true));
  expect(notify).not.toHaveBeenCalled();
});

it("plays on also when a take was being saved as the host ended", async () => {
  const { host, tellOfHost } = await openStudio();
  // Stopping a recording is bound to stopping the transport, so a stop that goes by way of the
  // recorder reaches playback too.
  const stopRecording = () => void stopTransportPlayback();
  onTestFinished(recordingCommands.bind({ startRecording() {}, stopRecording, toggleRecording() {} }));
  await runTransportCommand({ action: "play" });
  const before = host();
  // The host ends and returns while the take is still being committed. Only 50 ms later does the
  // status go back to idle, and the song must then play on a new host.
  recordingStore.setState({ recordingStatus: "committing" });
  tellOfHost("sidecar_exited", { generation: 1, recoverable: true, attempt: 1, maxAttempts: 3 });
  tellOfHost("sidecar_restarted", { generation: 2, replayed: {} });
  await new Promise((resolve) => setTimeout(resolve, 50));
  recordingStore.setState({ recordingStatus: "idle" });
  await vi.waitFor(() => expect(host()).not.toBe(before));
  await vi.waitFor(() => expect(host().last("set_transport")?.playing).toBe(true));
});

it("takes no start for a failure that another one has overtaken", async () => {
  const { player } = await openStudio();
  // Collects every tone that the store passes through, so an error that shows only for a moment is
  // caught as well, not just the final state.
  const tones = new Set<string | undefined>();
  let isOvertaken = false;
  const unsubscribe = transportStore.subscribe(({ playbackReadiness, audioEngineHealth }) => {
    tones.add(audioEngineHealth?.tone);
    // The flag lets this happen once. The second preload may set the readiness to warming again,
    // and would otherwise start a third.
    if (isOvertaken || playbackReadiness !== "warming") return;
    isOvertaken = true;
    const { projectId } = getAppView();
    // Put off to a microtask, so the competing preload begins after the store has finished telling
    // its listeners.
    queueMicrotask(() => void productPlaybackIdlePreload({ player, projectId }));
  });
  onTestFinished(unsubscribe);
  expect(await getPlaybackControls()!.debug.recoverAudioEngine()).toBe(true);
  expect([isOvertaken, tones.has("error"), state().playbackReadiness]).toEqual([true, false, "ready"]);
});

it("makes up for a tempo that a playing song couldn't take over", async () => {
  const { store, player } = await openStudio();
  await runTransportCommand({ action: "play" });
  // Only the first call fails. Later ones reach the real method, which is what lets the tempo be
  // made up for after the stop.
  const setTempo = vi.spyOn(player.transport, "setTempo").mockRejectedValueOnce(new Error("No plan."));
  const { activeCompositionSettings } = store.getState();
  store.setState({ activeCompositionSettings: { ...activeCompositionSettings, tempo: 140 } });
  await vi.waitFor(() => expect(getTransportCommandSnapshot().error?.code).toBe("TEMPO_UPDATE_FAILED"));
  // The store keeps 120, the tempo that is really heard, and the single call shows that nothing is
  // retried while the song plays.
  expect([state().tempo, setTempo.mock.calls.length]).toEqual([120, 1]);
  await runTransportCommand({ action: "stop" });
  await vi.waitFor(() => expect([state().tempo, player.transport.tempo]).toEqual([140, 140]));
});

it("clicks in the meter that is set while a bar is counted", async () => {
  const { store, host } = await openStudio();
  // At 240 beats a minute a beat takes 250 ms, so a counted bar of four lasts one second: short
  // for a test, yet long enough to change the meter within it.
  await runTransportCommand({ action: "tempo", tempo: 240 });
  await runTransportCommand({ action: "metronome", enabled: true });
  const play = runTransportCommand({ action: "play", runCountIn: true });
  await vi.waitFor(() => expect(host().last("set_metronome")?.clicks?.feltBeatsPerBar).toBe(4));
  // During the count the store doesn't say playing yet, which proves that the change below falls
  // inside the counted bar.
  expect(state().isPlaying).toBe(false);
  const { activeCompositionSettings } = store.getState();
  store.setState({ activeCompositionSettings: { ...activeCompositionSettings, timeSignature: "3/4" } });
  expect(await play).toMatchObject({ isPlaying: true });
  expect(host().last("set_metronome")?.clicks?.feltBeatsPerBar).toBe(3);
});

it("begins at the tempo that is set while a bar is counted", async () => {
  const { store, player } = await openStudio();
  await runTransportCommand({ action: "tempo", tempo: 240 });
  const play = runTransportCommand({ action: "play", runCountIn: true });
  // The player already runs during the count, while the store's isPlaying stays false until the
  // song itself begins.
  await vi.waitFor(() => expect(player.isPlaying).toBe(true));
  const { activeCompositionSettings } = store.getState();
  store.setState({ activeCompositionSettings: { ...activeCompositionSettings, tempo: 200 } });
  // The limit of 500 ms is half of the one-second bar at 240, so the new tempo has to be taken
  // over during the count and not at the song's beginning. The next line makes sure that the count
  // is still on.
  await vi.waitFor(() => expect([state().tempo, player.transport.tempo]).toEqual([200, 200]), 500);
  expect(state().isPlaying).toBe(false);
  expect(await play).toMatchObject({ isPlaying: true, tempo: 200 });
});

it("tells whoever presses Play why nothing plays, and how to go on", async () => {
  const { host, notify } = await openStudio();
  const send = vi.spyOn(host(), "send").mockRejectedValue(new Error("The host is gone"));
  await getPlaybackControls()!.togglePlay();
  expect(notify).toHaveBeenCalledExactlyOnceWith("warn", expect.stringContaining("can't be played"), {
    label: "Reload audio engine",
    run: expect.any(Function),
  });
  // The host has to answer again before the button's action runs, or the reload would fail like
  // the play before it.
  send.mockRestore();
  notify.mock.lastCall![2].run();
  await vi.waitFor(() => expect(notify).toHaveBeenLastCalledWith("info", "The audio engine works again."));

  // The engine may take the order, and give it up later.
  notify.mockClear();
  // Holds the start back until giveUp is called. Until then Play counts as successful and nothing
  // is told; afterwards the store must fall back to stopped, with one notice.
  const giveUp = holdStart();
  await getPlaybackControls()!.togglePlay();
  expect([state().isPlaying, notify.mock.calls]).toEqual([true, []]);
  giveUp();
  await vi.waitFor(() => expect(notify).toHaveBeenCalledOnce());
  expect([state().isPlaying, notify.mock.lastCall]).toEqual([false, ["warn", expect.any(String), expect.any(Object)]]);
});

it("says once what isn't heard", async () => {
  const { notify, player } = await openStudio();
  const failure = { trackId: "a", presetId: "Piano:default", instrumentId: "Piano", attemptCount: 1, error: null };
  // The second failure of track a has the same project, track and preset as the first and comes
  // within the throttle time, so three failures give two warnings.
  for (const trackId of ["a", "a", "b"]) player.instrumentLoadFailureHandler!({ ...failure, trackId });
  expect(notify.mock.calls.map(([level]) => level)).toEqual(["warn", "warn"]);
  const error = new Error("ENOSPC: no space left on device, write");
  player.instrumentLoadFailureHandler!({ ...failure, trackId: "c", error });
  expect(notify).toHaveBeenLastCalledWith("warn", expect.stringContaining("your disk is full"));
});

it("tells the engine only of controls that have moved, and plays no note whose key is up again", async () => {
  const { player } = await openStudio();
  const trackId = [...player.states.keys()][0]!;
  const controls = getPlaybackControls()!;
  const sync = vi.spyOn(player.getAudioEngineBridge()!, "syncTrackMixerFromPlayer");
  for (const volume of [1.4, 1]) controls.setTrackVolume(trackId, volume);
  controls.setTrackPan(trackId, Number.NaN);
  // A volume of 1.4 is held to 1, so the following 1 changes nothing, and a pan that isn't a
  // number ends as 0. Three calls, but one message to the engine.
  expect([player.getTrackState(trackId), sync.mock.calls.length]).toMatchObject([{ volume: 1, pan: 0 }, 1]);
  const noteOn = vi.spyOn(player.getAudioEngineBridge()!, "noteOn");
  controls.noteOn(trackId, 60);
  controls.noteOff(trackId, 60);
  // This note is still held and also marks the end of the wait: once it has reached the engine, a
  // wrongly kept 60, asked for earlier, would show in the calls too.
  controls.noteOn(trackId, 62);
  await vi.waitFor(() => expect(noteOn).toHaveBeenCalled());
  expect(noteOn.mock.calls.map(([, pitch]) => pitch)).toEqual([62]);
});

it("starts where the chosen clip lies, also once that was moved, until the user marks another beat", async () => {
  await openStudio();
  const { entities, lists } = getAppView();
  const [clip] = [...entities.clips.values()];
  const startAfterMove = (startBeat: number) => {
    // Replaces the project's clips with a moved copy under the same id, as an edit would, and
    // returns the start position that follows from it.
    setProjectReplica({ entities: { ...entities, clips: new Map([[clip!.id, { ...clip!, startBeat }]]) }, lists });
    return state().playbackStartPosition;
  };
  selectionStore.getState().switchClip(clip!.id);
  expect([startAfterMove(8), startAfterMove(0)]).toEqual([8, 0]);
  state().setPlaybackStartPosition(4);
  // The clip moves to 16, but the user's own mark at 4 has ended the tie to the clip.
  expect(startAfterMove(16)).toBe(4);
});

it("stays where the user has pointed when a track is selected, also if that opens its only clip", async () => {
  const [voice, drums] = [testTrack(1), testTrack(2)];
  await openStudio({ tracks: [voice, drums], clips: [testClip(1), testClip(2, { trackId: drums.id, startBeat: 24 })] });
  onTestFinished(arrangementLayoutPort.bind({ rememberSelectedTrack() {}, pruneTracks() {} }));
  const [clip] = [...getAppView().entities.clips.values()];
  const { switchClip, switchTrack } = selectionStore.getState();
  switchTrack(null);
  state().setPlaybackStartPosition(44);
  switchTrack(clip!.trackId);
  // Selecting the track has opened its only clip, yet the start stays at 44. Choosing the same
  // clip directly, just below, does move it.
  expect([getAppView().activeClipId, state().playbackStartPosition]).toEqual([clip!.id, 44]);
  switchClip(clip!.id);
  expect(state().playbackStartPosition).toBe(clip!.startBeat);
  switchTrack(clip!.trackId);
  expect(state().playbackStartPosition).toBe(clip!.startBeat);
  // Somebody looks for the place by another track's clip, and comes back to record there.
  switchClip(testClip(2).id);
  for (const { id } of [voice, drums, voice]) {
    switchTrack(id);
    expect(state().playbackStartPosition).toBe(24);
  }
  // A take is chosen, and gone with its undo.
  switchClip(clip!.id);
  switchClip(null);
  // Choosing the clip had moved the start to its own beat; letting go of it brings back the 24
  // from before.
  expect(state().playbackStartPosition).toBe(24);
  // The copy of a track opens with a clip that nobody has chosen.
  switchTrack(drums.id);
  // Both changes are seen as one. Between them the clip would look as if the user had chosen it,
  // and the start would jump to it.
  batchAppViewUpdates(() => {
    switchClip(clip!.id);
    selectionStore.setState({ clipOpenWithTrack: clip!.id });
  });
  expect([getAppView().activeClipId, state().playbackStartPosition]).toEqual([clip!.id, 24]);
});

it("leaves the player stopped after every scenario", async () => {
  const { player } = await openStudio();
  const { runScenario } = getPlaybackControls()!.debug;
  for (const name of Object.keys(PLAYBACK_SCENARIOS)) {
    expect(await runScenario(name)).toMatchObject({ active_track_count: expect.any(Number) });
    // Some scenarios end while playing, and one sets a loop, so this checks the cleanup of the
    // runner rather than that of each scenario.
    expect([player.isPlaying, player.transport.loop.isEnabled]).toEqual([false, false]);
  }
  await expect(runScenario("toString")).rejects.toThrow("Unknown playback scenario: toString");
});

it("lets a preset be heard that was chosen while the engine starts", async () => {
  openSong();
  onTestFinished(initPlaybackEngine({ notify: vi.fn(), isRecording: () => false }));
  // Called without waiting for readiness. The audition itself has to wait for the engine, and then
  // sounds on a track of its own instead of one of the song's.
  await getPlaybackControls()!.auditionPreset(SYNTH_FACTORY_PRESET_CATALOG[0]!.id, { pitch: 40 });
  expect(getSharedMultiTrackPlayer()!.monitorNotes.trackIds).toEqual(["__instrument_audition__"]);
});

it("takes an engine that comes late", async () => {
  openSong();
  // Mocked on the prototype, because the engine makes its bridge by itself and a test can't reach
  // the instance beforehand.
  const initialize = vi.spyOn(SidecarPlaybackBridge.prototype, "initialize").mockResolvedValue(false);
  onTestFinished(initPlaybackEngine({ notify: vi.fn(), isRecording: () => false }));
  await vi.waitFor(() => expect(state().playbackReadiness).toBe("error"));
  initialize.mockRestore();
  // No command is given after the error: the engine has to try again by itself and get from error
  // to ready.
  await vi.waitFor(() => expect(state().playbackReadiness).toBe("ready"));
});
