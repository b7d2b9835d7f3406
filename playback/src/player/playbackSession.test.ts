/*
 * Checks which steps a session asks of the engine, using a fake bridge that logs its calls. A test
 * binds an engine through the factory, opens a project in the page's store, and then prepares,
 * plays by hand, switches or preloads. What it expects is the calls logged, the transport's
 * readiness and health, or the player's tracks. The session outlives a single test, so the engine
 * is reset after each one, and the bindings are undone after that.
 */
import { type AppState, type AppView, appStorePort, getAppView, setProjectReplica } from "@corvane/page/appState";
import { parameterInteractionSlice } from "@corvane/page/project/read";
import { composeStoreSlices, type RootStore } from "@corvane/page/store";
import type { TrackRecord } from "@corvane/project-ops";
import { testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { MultiTrackPlayer, type PlaybackBridge } from "../bridge/index.ts";
import { fakeAudioClock, fakeBridge } from "../bridge/player/testing/fakeBridge.ts";
import { transportSlice, transportStore } from "../host/index.ts";
import { type InstallStatus, type InstrumentInstallRecord, instrumentInstallService } from "../library/index.ts";
import type { EngineTrackRouting } from "../plans/index.ts";
import { projectState } from "../plans/testing/projectState.ts";
import { requestPlaybackAudioRefresh } from "../sampler/index.ts";
import {
  beginProjectSwitchReset,
  ensureMonitorTrackReady,
  ensurePlaybackEngine,
  followInstrumentInstalls,
  getPlaybackBridge,
  hardResetPlaybackEngine,
  isMonitorTrackReady,
  playbackBridgeFactory,
  preparePlaybackSession,
  prewarmNativeMonitorTrack,
  productPlaybackIdlePreload,
  requestForcedWire,
  scheduleUtilityTone,
  serializePlaybackWork,
  stopPlaybackSession,
  takeIdlePreloadInFlight,
} from "./index.ts";

const [KEYS, BASS] = [uuid("a", 1), uuid("a", 2)];
/**
 * Only the first track has music. The second is there to be armed, played by hand or left out.
 */
const NOTES = { [KEYS]: [{ id: "one", pitch: 60, velocity: 100, startBeats: 0, durationBeats: 1 }] };

// The clock stands at 100 seconds, which the test of the clicks relies on.
fakeAudioClock();
let player: MultiTrackPlayer;
let cleanUps: (() => void)[];

beforeEach(() => {
  const slices = composeStoreSlices(transportSlice, parameterInteractionSlice);
  cleanUps = [slices.bind()];
  vi.stubGlobal("corvaneDesktop", { audioSidecar: { onEvent: () => () => {} } });
  player = new MultiTrackPlayer();
  openProject();
});
afterEach(async () => {
  // Comes first, while the store and the factory are still bound, as the reset works on the engine
  // that the test has used.
  await hardResetPlaybackEngine();
  for (const cleanUp of cleanUps) cleanUp();
  vi.restoreAllMocks();
});

/**
 * May be called again within a test, to show a changed project or another one. The newest state is
 * the one that getAppView then gives, so whoever took a view before keeps the old one.
 */
function openProject(tracks: readonly TrackRecord[] = [testTrack(1), testTrack(2)], fields: Partial<AppView> = {}) {
  const state = { ...projectState(tracks), trackId: "", ...fields };
  const projectId = fields.projectId ?? "song";
  const lists = { ...state.lists, tracksByProject: new Map([[projectId, tracks.map(({ id }) => id)]]) };
  cleanUps.push(appStorePort.bind({ getState: () => state as AppState } as RootStore<AppState>));
  setProjectReplica({ entities: state.entities, lists });
}

/** It knows the tracks that it was last asked to route. */
function startEngine(answers: Partial<PlaybackBridge> = {}) {
  let routings: readonly EngineTrackRouting[] = [];
  const engine = fakeBridge({
    buildRoutings({ trackIds, tracksById, instrumentsByTrack }) {
      // Engine ids count from 1 in the order asked for: the first track gets 1, the second 2.
      const routingOf = (trackId: string, index: number): EngineTrackRouting => ({
        trackId,
        engineTrackId: index + 1,
        presetId: instrumentsByTrack[trackId]!,
        isSynthetic: true,
        gain: 1,
        pan: 0,
        mute: false,
        solo: false,
        effects: tracksById[trackId]!.effects,
      });
      routings = trackIds.map(routingOf);
      return routings;
    },
    getRoutingForTrack: (id) => routings.find(({ trackId }) => trackId === id),
    ...answers,
  });
  // Binding replaces no engine that is running. It decides what the next start gets, which is why
  // a test can bind a second one before it resets the first.
  cleanUps.push(playbackBridgeFactory.bind(() => engine.bridge));
  return engine;
}

/**
 * Reads the project at the time of the call, so a project opened in between is taken in.
 */
const prepare = () => preparePlaybackSession({ player, store: getAppView(), notesByTrack: NOTES });
/**
 * From the most work to the least: clear the graph, wire all, wire what has changed, notes alone,
 * the plan. The tests refer to them by their place here.
 */
const WIRING = [
  "prepareForStructuralGraphReset",
  "wireTracksForPlayback",
  "wireChangedTracksForPlayback",
  "refreshNoteBuffersForPlayback",
  "refreshPlaybackPlanFromProject",
] as const;

it("does no more than what has changed takes, but looks for the sound card each time", async () => {
  const engine = startEngine();
  const stepsOf = async () => {
    // Only what this one preparation does is to be counted.
    engine.calls.length = 0;
    expect(await prepare()).toBe(true);
    // The step for changed tracks is shown by its arguments, as it matters which tracks it takes;
    // the others are shown by name.
    return engine.callsOf(...WIRING).map(([name, ...values]) => (name === WIRING[2] ? values : name));
  };
  expect(await stepsOf()).toEqual([WIRING[0], WIRING[1], WIRING[4]]);
  expect(await stepsOf()).toEqual([]);
  // The log was emptied before the second preparation, so this one call belongs to it: with
  // nothing to wire, it still waited for the processor.
  expect(engine.callsOf("waitForProcessorRunning")).toHaveLength(1);

  openProject([testTrack(1, { presetId: "Saw Wave" }), testTrack(2)]);
  expect(await stepsOf()).toEqual([[expect.objectContaining({ trackIds: [KEYS] })], WIRING[4]]);
  // The project stays the same here. The request alone makes the track count as not ready, and the
  // next preparation wires it again, without clearing the graph.
  await requestPlaybackAudioRefresh({ reason: "preset-preview", instrumentTrackIds: [KEYS] });
  expect(isMonitorTrackReady(player, KEYS)).toBe(false);
  expect(await stepsOf()).toEqual([[expect.objectContaining({ trackIds: [KEYS] })], WIRING[4]]);
  expect(isMonitorTrackReady(player, KEYS)).toBe(true);
  // Good for one preparation from nothing. The one after it finds no work again.
  requestForcedWire();
  expect(await stepsOf()).toEqual([WIRING[0], WIRING[1], WIRING[4]]);
  expect(await stepsOf()).toEqual([]);
});

it("keeps the tracks that a hand plays or is about to play", async () => {
  const engine = startEngine();
  // Each track has its own reason to be kept: the first has notes, the second is armed, and the
  // third is held by a hand.
  openProject([testTrack(1), testTrack(2, { recordArmed: true }), testTrack(3)]);
  await player.monitorNotes.noteOn(uuid("a", 3), 60);
  await prepare();
  const [, { routings }] = engine.callsOf("syncProjectTracks")[0] as [string, { routings: EngineTrackRouting[] }];
  expect(routings.map(({ trackId }) => trackId)).toEqual([KEYS, BASS, uuid("a", 3)]);
});

it("lets a song that plays go on when a change can't be taken over, and begins anew with the next start", async () => {
  let refuse = false;
  const refreshPlaybackPlanFromProject = async () => (refuse ? { ok: false, reason: "A clip is lost." } : { ok: true });
  const engine = startEngine({ refreshPlaybackPlanFromProject, hasCurrentPlaybackPlan: () => !refuse });
  await prepare();
  transportStore.setState({ playbackReadiness: "ready" });
  // Nothing really plays here; the session is only told so.
  const isPlaying = vi.spyOn(player, "isPlaying", "get").mockReturnValue(true);
  refuse = true;
  engine.calls.length = 0;
  expect(await prepare()).toBe(false);
  // Clearing the graph would cut off the song that is heard.
  expect(engine.callsOf(WIRING[0], "waitForProcessorRunning")).toEqual([]);
  const { playbackReadiness, audioEngineHealth } = transportStore.getState();
  expect([playbackReadiness, audioEngineHealth]).toMatchObject(["ready", { tone: "warn", detail: /A clip is lost/ }]);

  isPlaying.mockReturnValue(false);
  // Forgets the refusal, so the next preparation may try again.
  stopPlaybackSession();
  refuse = false;
  expect(await prepare()).toBe(true);
  // The log was last emptied before the refused attempt, which cleared nothing, so this one is the
  // new start's.
  expect(engine.callsOf(WIRING[0])).toHaveLength(1);
});

it("tries a plan that fails once more from nothing, then says why", async () => {
  const plan = vi.fn(async () => ({ ok: true }) as { ok: boolean; reason?: string });
  const engine = startEngine({ refreshPlaybackPlanFromProject: plan });
  plan.mockResolvedValueOnce({ ok: false });
  expect(await prepare()).toBe(true);
  // One for the attempt that failed and one for the second, which succeeded.
  expect(engine.callsOf(WIRING[0])).toHaveLength(2);
  // Without this, an unchanged project would need no wiring, and the plan wouldn't be asked for at
  // all.
  requestForcedWire();
  plan.mockResolvedValue({ ok: false, reason: "Too many notes." });
  expect(await prepare()).toBe(false);
  expect(transportStore.getState()).toMatchObject({
    playbackReadiness: "error",
    audioEngineHealth: { tone: "error", title: "Playback could not start", detail: "Too many notes." },
  });
  requestForcedWire();
  plan.mockResolvedValue({ ok: false, reason: "ENOSPC: no space left on device, write" });
  // The system's own wording is turned into advice for the user, unlike the reason above, which is
  // shown as it is.
  expect(await prepare()).toBe(false);
  expect(transportStore.getState().audioEngineHealth?.detail).toMatch(/^Your disk is full\. Make room/);
});

it("starts one engine for all who need it, and says when there is none", async () => {
  // Without the desktop's interface there is no engine to start. Those who ask get false or an
  // error with a reason, while warming up and preloading end quietly.
  vi.stubGlobal("corvaneDesktop", undefined);
  startEngine();
  expect(await ensurePlaybackEngine(player)).toBe(false);
  await expect(prepare()).rejects.toMatchObject({ reason: "unsupported" });
  await prewarmNativeMonitorTrack({ player, trackId: KEYS, store: getAppView() });
  await productPlaybackIdlePreload({ player, projectId: "song" });
  expect(transportStore.getState().playbackReadiness).toBe("error");

  vi.stubGlobal("corvaneDesktop", { audioSidecar: { onEvent: () => () => {} } });
  // Takes 5 ms, so that all three requests below arrive while the engine is still starting. The
  // last argument is what the promise resolves with.
  const engine = startEngine({ initialize: () => new Promise((resolve) => setTimeout(resolve, 5, true)) });
  expect(await Promise.all([ensurePlaybackEngine(player), prepare(), ensurePlaybackEngine(player)])).not.toContain(
    false,
  );
  expect(engine.callsOf("initialize")).toHaveLength(1);
});

it("replaces an engine that hangs, also under work that is queued for it", async () => {
  const hanging = Promise.withResolvers<boolean>();
  const old = startEngine({
    syncProjectTracks: () => hanging.promise,
    // Only disposal ends the hanging call, as when an engine is taken down under work that waits
    // for it.
    disposeAsync: async () => hanging.resolve(false),
  });
  const [running, queued] = [prepare(), prepare()];
  await vi.waitFor(() => expect(old.callsOf("syncProjectTracks")).toHaveLength(1));
  // Bound before the reset, so that the queued preparation finds this engine when its turn comes.
  const next = startEngine();
  transportStore.setState({ playbackReadiness: "warming" });
  await hardResetPlaybackEngine();
  expect([await running, await queued]).toEqual([false, true]);
  expect(getPlaybackBridge()).toBe(next.bridge);
  // Replacing the engine leaves the readiness to whoever is warming up.
  expect(transportStore.getState().playbackReadiness).toBe("warming");
});

it("lets go of whoever prepares a project that has been left, and then clears the engine for the next", async () => {
  const engine = startEngine();
  await prepare();
  // Beginning a switch holds back preparations until the function that it returns is called.
  const openSecond = beginProjectSwitchReset();
  const left = prepare();
  openProject([testTrack(1)], { projectId: "third" });
  const openThird = beginProjectSwitchReset();
  // The second switch overtakes the first, and the preparation that waited for it ends with false
  // instead of waiting on.
  expect(await left).toBe(false);
  const wanted = prepare();
  const order: string[] = [];
  void wanted.then(() => order.push("prepared"));
  // The last switch is opened twice, and the one overtaken is opened late. These three calls clear
  // the engine only twice.
  await Promise.all([openThird(), openThird(), openSecond()]);
  order.push("cleared");
  expect(await wanted).toBe(true);
  expect(order).toEqual(["cleared", "prepared"]);
  expect(engine.callsOf("resetForProjectSwitch")).toHaveLength(2);
  // One for the first preparation and one for the wanted one. The one that was let go has wired
  // nothing.
  expect(engine.callsOf(WIRING[0])).toHaveLength(2);
});

it("prepares a track for hands once, and gives up when its instrument changes meanwhile", async () => {
  // Runs in the middle of the wiring, where a test can change something at just that moment.
  let meanwhile = async () => {};
  const engine = startEngine({
    async prepareMonitorSamplerTrack() {
      await meanwhile();
      return { ok: true };
    },
  });
  await ensureMonitorTrackReady({ player, trackId: BASS, store: getAppView() });
  expect(engine.callsOf("prepareMonitorSamplerTrack")).toHaveLength(1);
  // What was wired for hands alone isn't enough for the song.
  await prepare();
  expect(engine.callsOf(WIRING[0])).toHaveLength(1);
  engine.calls.length = 0;
  openProject([testTrack(1, { presetId: "Saw Wave", volume: 0.4 }), testTrack(2)], { trackId: KEYS });
  await requestPlaybackAudioRefresh({ reason: "preset-preview", instrumentTrackIds: [KEYS] });
  const track = { player, trackId: KEYS, store: getAppView() };
  // The first call prepares the track. The other two wait for it, find the track ready, and end
  // with true without wiring.
  expect(await Promise.all([1, 2, 3].map(() => ensureMonitorTrackReady(track)))).toEqual([true, true, true]);
  expect(engine.callsOf("prepareMonitorSamplerTrack")).toHaveLength(1);
  expect(player.getTrackState(KEYS)).toMatchObject({ presetId: "Saw Wave", volume: 0.4 });
  // The song needn't wire it again.
  engine.calls.length = 0;
  await prepare();
  expect(engine.callsOf(...WIRING)).toEqual([]);

  const reassign = async () => {
    await requestPlaybackAudioRefresh({ reason: "preset-preview", instrumentTrackIds: [KEYS] });
  };
  // Once beforehand, or the track would count as ready and nothing would be wired. Then once more
  // during the wiring, which makes its result outdated.
  await reassign();
  meanwhile = reassign;
  expect(await ensureMonitorTrackReady(track)).toBe(false);
});

it("keeps what a hand has turned while it waited for another track to be ready", async () => {
  const busy = Promise.withResolvers<{ ok: boolean }>();
  const engine = startEngine({ prepareMonitorSamplerTrack: () => busy.promise });
  const preparations = [BASS, KEYS].map((trackId) => ensureMonitorTrackReady({ player, trackId, store: getAppView() }));
  // From here on, the first preparation is held in its wiring, and the second waits behind it with
  // the view that it was given at the start.
  await vi.waitFor(() => expect(engine.callsOf("prepareMonitorSamplerTrack")).toHaveLength(1));
  const instrumentSource = { levelDb: -11 };
  openProject([testTrack(1, { volume: 0.4, instrumentSource }), testTrack(2)]);
  player.setTrackInstrumentSource(KEYS, instrumentSource);
  transportStore.setState({ masterVolumeDb: -20 });
  // Gains set before the master was turned down don't count.
  engine.calls.length = 0;
  busy.resolve({ ok: true });
  await Promise.all(preparations);
  expect(player.getTrackState(KEYS)).toMatchObject({ volume: 0.4, instrumentSource });
  // -20 dB is a gain of 10^(-20/20) = 0.1. A single other value would show that an old volume had
  // been restored.
  expect(new Set(engine.callsOf("setMasterGain").map(([, gain]) => gain))).toEqual(new Set([0.1]));
});

it("preloads the project that was opened last, and says how that went", async () => {
  const engine = startEngine();
  const readiness: string[] = [];
  cleanUps.push(transportStore.subscribe(({ playbackReadiness }) => readiness.push(playbackReadiness)));
  // The second request overtakes the first, which gives up before it touches the readiness. So
  // there is one warming and one wiring.
  await Promise.all([1, 2].map(() => productPlaybackIdlePreload({ player, projectId: "song" })));
  expect(readiness).toEqual(["warming", "ready"]);
  expect(engine.callsOf(WIRING[0])).toHaveLength(1);

  const blocked = Promise.withResolvers<void>();
  void serializePlaybackWork(() => blocked.promise);
  const taken = productPlaybackIdlePreload({ player, projectId: "song" });
  // Comes before the preload has got past its first wait, so it gives up without preparing
  // anything or reporting.
  takeIdlePreloadInFlight();
  blocked.resolve();
  await taken;
  expect(readiness).toEqual(["warming", "ready"]);
});

it("brings clicks within what can be heard", async () => {
  const engine = startEngine({ scheduleUtilitySyntheticTone: async () => true });
  // Loud enough, but there is no engine yet.
  expect(await scheduleUtilityTone({ gain: 1 })).toBe(false);
  await ensurePlaybackEngine(player);
  expect(await scheduleUtilityTone({ gain: 0 })).toBe(false);
  expect(await scheduleUtilityTone({ frequencyHz: 5, gain: 2, durationSeconds: 0.001 })).toBe(true);
  // 5 Hz is raised to 20, a gain of 2 lowered to 1, and 0.001 seconds lengthened to 0.005. With no
  // start time given, the click starts at the clock's present time.
  const tone = { frequencyHz: 20, gain: 1, durationSeconds: 0.005, startTimeSeconds: 100 };
  expect(engine.callsOf("scheduleUtilitySyntheticTone")[0]![1]).toMatchObject(tone);
});

it("lets no instrument be heard that is removed, and one that was chosen too soon as soon as it is there", async () => {
  const engine = startEngine();
  await ensurePlaybackEngine(player);
  openProject([testTrack(1, { presetId: "Piano" }), testTrack(2)]);
  let status: InstallStatus | null = null;
  const records = () => (status ? [{ instrumentId: "Piano", status }] : []) as InstrumentInstallRecord[];
  vi.spyOn(instrumentInstallService, "getAllInstallRecords").mockImplementation(records);
  vi.spyOn(instrumentInstallService, "isInstalled").mockImplementation(() => status === "installed");
  const hydrate = vi.spyOn(instrumentInstallService, "hydrate").mockImplementation(async () => {
    status = "installed";
  });
  const subscribe = vi.spyOn(instrumentInstallService, "subscribe").mockReturnValue(() => {});
  const prepareTrack = vi.spyOn(player, "prepareTrack").mockResolvedValue();
  const dropInstrument = vi.spyOn(player, "dropInstrument");
  followInstrumentInstalls(player);
  // Removal only means something once the instrument is known to be installed, so the first look
  // has to end before.
  await hydrate.mock.results[0]!.value;
  const become = (next: InstallStatus | null) => {
    status = next;
    // Calls the listener that was handed over on subscribing, after the status has changed, since
    // the listener reads it back from the service.
    subscribe.mock.lastCall![0]();
  };
  const request = ["requestPlaybackAudio", { reason: "instrument-assign", instrumentTrackIds: [KEYS] }];
  become(null);
  await vi.waitFor(() => expect(engine.callsOf("requestPlaybackAudio")).toEqual([request]));
  // A removed instrument is dropped from the player, and the engine is asked to take in the
  // change.
  expect(dropInstrument.mock.calls).toEqual([[KEYS]]);

  prepareTrack.mockClear();
  // Only the step from installing to installed counts. Hearing installed a second time must not
  // prepare the track again.
  for (const next of ["installing", "installed", "installed"] as const) become(next);
  await vi.waitFor(() => expect(engine.callsOf("requestPlaybackAudio")).toEqual([request, request]));
  expect(prepareTrack.mock.calls).toEqual([[KEYS, "Piano:default"]]);
  expect(dropInstrument).toHaveBeenCalledOnce();
});
