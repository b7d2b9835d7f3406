/*
 * Plays through the sidecar bridge over a native host transport and judges the result by the
 * engine's own diagnostics: position, loudness and routing. Each test opens a studio of two
 * tracks, prepares a session for a new player, and ends by resetting the engine, so that the next
 * test begins without one.
 */
import { type AppState, type AppView, appStorePort, getAppView, setProjectReplica } from "@corvane/page/appState";
import { parameterInteractionSlice } from "@corvane/page/project/read";
import { sessionSlice } from "@corvane/page/session";
import { composeStoreSlices, type RootStore } from "@corvane/page/store";
import type { TrackRecord } from "@corvane/project-ops";
import { testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { expect, it, onTestFinished, vi } from "vitest";
import { MultiTrackPlayer } from "../bridge/index.ts";
import { SidecarPlaybackBridge } from "../bridge/sidecarPlaybackBridge.ts";
import { transportSlice } from "../host/index.ts";
import { NativeHostTransport } from "../host/testing/nativeHostTransport.ts";
import { projectState } from "../plans/testing/projectState.ts";
import { bindAdoptWhilePlayingRefresher, requestPlaybackAudioRefresh } from "../sampler/index.ts";
import {
  ensureMonitorTrackReady,
  getPlaybackBridge,
  hardResetPlaybackEngine,
  playbackBridgeFactory,
  preparePlaybackSession,
  stopPlaybackSession,
  waitForPlaybackStopCleanup,
} from "./index.ts";

/**
 * Gives the page a time that moves on by itself: 1500 ms of the performance clock are 1.5 seconds
 * here.
 */
class PageClock {
  readonly state = "running";
  get currentTime() {
    return performance.now() / 1000;
  }
}

const [SONG, HAND] = [uuid("a", 1), uuid("a", 2)];
/**
 * At 60 beats, the one note still sounds at each place that the first test goes to: 5, 20, and the
 * loop from 2 to 3.
 */
const NOTES = { [SONG]: [{ id: "one", pitch: 60, velocity: 100, startBeats: 0, durationBeats: 60 }] };
/** In beats: far more than the page is off, and far less than a jump. */
const TOLERANCE = 0.3;

/**
 * Opens a project where the first track has the solo and the second is armed; a test may change
 * the second through its argument. What is bound here is let go when the test finishes.
 */
function openStudio(hand: Partial<TrackRecord> = {}) {
  vi.stubGlobal("AudioContext", PageClock);
  const getAudioIoPreferences = async () => ({ ok: false });
  vi.stubGlobal("corvaneDesktop", { audioSidecar: { onEvent: () => () => {}, getAudioIoPreferences } });
  onTestFinished(composeStoreSlices(transportSlice, parameterInteractionSlice, sessionSlice).bind());
  const tracks = [
    testTrack(1, { presetId: "Saw Wave", solo: true }),
    testTrack(2, { presetId: "Sine Wave", recordArmed: true, ...hand }),
  ];
  let state: AppView;
  // Page and replica have to change together. The bound store looks the state up at each call, so
  // a track deleted later is gone for the next reader too.
  const show = (shown: readonly TrackRecord[]) => {
    state = { ...projectState(shown), trackId: "" };
    setProjectReplica({ entities: state.entities, lists: state.lists });
  };
  show(tracks);
  onTestFinished(appStorePort.bind({ getState: () => state as AppState } as RootStore<AppState>));
  const transport = new NativeHostTransport();
  onTestFinished(playbackBridgeFactory.bind((options) => new SidecarPlaybackBridge({ ...options, transport })));
  return { deleteSong: () => show(tracks.slice(1)) };
}

it("plays a song and what a hand plays, and shows where the engine is", async () => {
  const { deleteSong } = openStudio();
  const player = new MultiTrackPlayer();
  const { transport, monitorNotes } = player;
  expect(await preparePlaybackSession({ player, store: getAppView(), notesByTrack: NOTES })).toBe(true);
  // Asks anew each time, since the figures are those of one moment.
  const engine = () => getPlaybackBridge()!.getDiagnostics()!;
  /** Never shows anything outside the range, and ends where the engine is. Without an end, it is as far as time goes. */
  const watch = async (from: number, loopEnd?: number) => {
    const start = performance.now();
    while (performance.now() < start + 900) {
      const beats = transport.getCurrentTimeBeats();
      expect(beats).toBeGreaterThanOrEqual(from);
      // At 120 beats per minute, 2 beats pass in a second, with 2 more as leeway. After 900 ms
      // from beat 5, the limit is 5 + 2 + 1.8 = 8.8.
      expect(beats).toBeLessThan(loopEnd ?? from + 2 + (2 * (performance.now() - start)) / 1000);
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
    // On a busy machine, the engine's word may come late.
    await vi.waitFor(() => {
      const distance = Math.abs(transport.getCurrentTimeBeats() - engine().transportBeats!);
      // Near the seam, the two may be on different sides of it. With the page at 2.95 and the
      // engine at 2.05 in a loop from 2 to 3, the distance is 0.9, but around the loop only 0.1.
      const aroundLoop = loopEnd ? Math.abs(distance - (loopEnd - from)) : distance;
      expect(Math.min(distance, aroundLoop)).toBeLessThan(TOLERANCE);
      expect(engine().rmsOutput).toBeGreaterThan(0.01);
    });
  };
  await transport.play({ notesByTrack: NOTES, tempo: 120, startPosition: 5 });
  await watch(5);
  // The range begins at the target, so a single look at the old position after the jump would
  // fail.
  transport.seekWhilePlaying(20);
  await watch(20);
  transport.setLoop({ startBeats: 2, endBeats: 3, isEnabled: true });
  await watch(2, 3);

  transport.stop();
  stopPlaybackSession();
  await waitForPlaybackStopCleanup();
  // Silence here means a peak within 0.0005 of zero.
  await vi.waitFor(() => expect(engine()).toMatchObject({ playing: false, peakOutput: expect.closeTo(0, 3) }));
  // It has the solo, and must not take it along.
  deleteSong();
  await requestPlaybackAudioRefresh({ reason: "adoption", instrumentTrackIds: [], geometry: true });
  // The stop has faded the master out. Getting the track ready opens it again, without which the
  // note below would stay silent.
  expect(await ensureMonitorTrackReady({ player, trackId: HAND, store: getAppView() })).toBe(true);
  await monitorNotes.noteOn(HAND, 60);
  await vi.waitFor(() => expect(engine().rmsOutput).toBeGreaterThan(0.01));
  monitorNotes.noteOff(HAND, 60);
  await hardResetPlaybackEngine();
  expect(getPlaybackBridge()).toBeNull();
});

it("plays notes by themselves, whatever has become of their track and whoever has the solo", async () => {
  openStudio({ solo: true });
  const player = new MultiTrackPlayer();
  // No track in the project has this id, and both tracks that exist have the solo.
  const notesByTrack = { [uuid("a", 9)]: NOTES[SONG]! };
  const playbackPlanNotesMode = "trusted-isolated-notes";
  expect(await preparePlaybackSession({ player, store: getAppView(), notesByTrack, playbackPlanNotesMode })).toBe(true);
  await player.transport.play({ notesByTrack, tempo: 120 });
  await vi.waitFor(() => expect(getPlaybackBridge()!.getDiagnostics()!.rmsOutput).toBeGreaterThan(0.01));
  await hardResetPlaybackEngine();
});

it("tells the engine of a track that has the solo and no music: the others are silent then", async () => {
  // Neither armed nor with notes, the second track has only its solo left as a reason to be
  // routed.
  openStudio({ solo: true, recordArmed: false });
  expect(
    await preparePlaybackSession({ player: new MultiTrackPlayer(), store: getAppView(), notesByTrack: NOTES }),
  ).toBe(true);
  expect(getPlaybackBridge()!.getRoutingForTrack(HAND)).toMatchObject({ solo: true });
  await hardResetPlaybackEngine();
});

it("takes an empty track into the song that plays when it gets the solo", async () => {
  openStudio({ recordArmed: false });
  // Stands in for the refresh of a playing song, so the test sees just that it's asked for, once.
  const adopt = vi.fn(async () => ({ ok: true }));
  onTestFinished(bindAdoptWhilePlayingRefresher(adopt));
  const player = new MultiTrackPlayer();
  expect(await preparePlaybackSession({ player, store: getAppView(), notesByTrack: NOTES })).toBe(true);
  await player.transport.play({ notesByTrack: NOTES, tempo: 120 });
  player.applyMixerRuntime(HAND, { volume: 0.85, pan: 0, muted: false, solo: true });
  expect(adopt).toHaveBeenCalledOnce();
  await hardResetPlaybackEngine();
});
