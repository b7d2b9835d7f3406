/*
 * Runs the transport of a real `MultiTrackPlayer` against a fake bridge, with a page clock that
 * moves only when a test moves it. Tests put the engine's next report into `host`; the bridge
 * hands it out, and the transport reads it at each tick and whenever it is asked for a position.
 * Page time and engine reports change separately, so a test can let the engine lag, lead or stay
 * silent. Clock and report are shared by the whole module and set anew before each test.
 */
import type { SidecarDiagnostics } from "@corvane/agent";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { diagnosticsWith } from "../../host/testing/diagnostics.ts";
import { MultiTrackPlayer } from "./multiTrackPlayer.ts";
import { getDebugTraceSnapshot } from "./playerDiagnostics.ts";
import type { RunOptions } from "./playerTransport.ts";
import { fakeAudioClock, fakeBridge } from "./testing/fakeBridge.ts";

const clock = fakeAudioClock();
let host: SidecarDiagnostics;
let player: MultiTrackPlayer;
let engine: ReturnType<typeof fakeBridge>;

// The clock object is made once and only set back to 100, while the bridge's answer is a closure
// that reads `host` at each call. Assigning a new report is therefore enough for the transport to
// see it.
beforeEach(() => {
  vi.useFakeTimers();
  clock.currentTime = 100;
  host = diagnosticsWith();
  engine = fakeBridge({ getDiagnostics: () => host });
  player = new MultiTrackPlayer();
  player.attachBridge(engine.bridge);
});
afterEach(() => {
  player.dispose();
  vi.useRealTimers();
});

/** At 120 beats a minute, so a beat takes half a second. */
const play = (options: Partial<RunOptions> = {}) =>
  player.transport.play({ notesByTrack: { keys: [note(0, 10)] }, tempo: 120, ...options });
const note = (startBeats: number, durationBeats: number) => ({
  id: "one",
  pitch: 60,
  velocity: 100,
  startBeats,
  durationBeats,
});
/**
 * The raised `processCount` marks a new report. With the same count and beats, the playhead would
 * keep its earlier sample and go on counting from that one's time.
 */
function hostIsAt(transportBeats: number, scheduleClockSeconds = host.scheduleClockSeconds) {
  const processCount = host.processCount + 1;
  host = diagnosticsWith({ playing: true, transportBeats, processCount, scheduleClockSeconds });
}
/**
 * The clock moves before the timers do, so every tick in one step sees the step's final time.
 * `pass(1)` runs 30 ticks of 33 ms, all of them a full second later.
 */
function pass(seconds: number) {
  clock.currentTime += seconds;
  vi.advanceTimersByTime(seconds * 1000);
}
const beats = () => player.transport.getCurrentTimeBeats();

it("starts no sooner than the engine can, and says why it can't", async () => {
  for (const [anchor, start] of [
    [100.05, 100.18],
    [102, 102],
    [undefined, undefined],
  ] as const) {
    // The clock stands at 100 and the engine needs 0.18 s. An anchor at 100.05 is too early and
    // becomes 100.18, 102 is kept, and without an anchor the engine gets no time and the playhead
    // runs from 100.
    await play({ startPosition: 4, scheduleAnchorSeconds: anchor });
    expect(engine.calls.at(-1)).toEqual(["onPlaybackStart", 4, start]);
    expect(player.transport.getPlaybackAudioAnchor()).toEqual({ audioTimeSeconds: start ?? 100, positionBeats: 4 });
  }
  const refusing = fakeBridge({ onPlaybackStart: async () => false });
  player.attachBridge(refusing.bridge);
  await expect(play()).rejects.toThrow("Native audio transport failed to start.");
  player.attachBridge(null);
  await expect(play()).rejects.toThrow("Native audio bridge is not attached to the current player.");
  expect(player.isPlaying).toBe(false);
});

it("stays stopped when it is stopped while it starts", async () => {
  const start = Promise.withResolvers<boolean>();
  player.attachBridge(fakeBridge({ onPlaybackStart: () => start.promise }).bridge);
  const onTimeUpdate = vi.fn();
  const playing = play({ onTimeUpdate });
  // `play` first awaits the audio clock and the instruments. The run exists just before the bridge
  // is asked to start, so this is the moment at which a stop falls into the pending start.
  await vi.waitFor(() => expect(player.isPlaying).toBe(true));
  player.transport.stop();
  start.resolve(true);
  await expect(playing).rejects.toThrow("stopped");
  // The engine did answer true, but the stop had raised the count of orders. `play` throws before
  // it sets its interval, so no tick can report a time.
  pass(1);
  expect(player.isPlaying).toBe(false);
  expect(onTimeUpdate).not.toHaveBeenCalled();
});

it("waits at the start for the engine, then follows it", async () => {
  const onTimeUpdate = vi.fn();
  await play({ startPosition: 4, onTimeUpdate });
  pass(1);
  expect(onTimeUpdate).toHaveBeenLastCalledWith(4);
  // The page's own clock is at 6 by now. A little later than that counts as the same; much later doesn't.
  hostIsAt(5.5);
  // The tick in this step confirms the start. The page is at 4 + 1.04 s × 2 = 6.08, which leads
  // the engine's 5.5 by 0.58 beats, within the bounds of 0.02 and 1.
  pass(0.04);
  expect(beats()).toBeCloseTo(6.08);
  // What is recorded lies where it was heard all the same.
  expect(player.transport.getEngineTimeBeats()).toBe(5.5);
  // Now the lead is 6.08 − 4.5 = 1.58 beats, so the engine counts from here on, even where that
  // moves the playhead back.
  hostIsAt(4.5);
  expect(beats()).toBe(4.5);
  pass(0.1);
  expect(beats()).toBeCloseTo(4.7);
  hostIsAt(4.6);
  expect(beats()).toBe(4.6);
});

it("believes the engine's first word after a pause in which its clock was held up", async () => {
  await play();
  pass(0.5);
  hostIsAt(0.9, 50);
  expect(player.transport.getEngineTimeBeats()).toBeCloseTo(0.9);
  player.transport.stop();
  pass(10);
  await play();
  pass(0.5);
  // The page's clock has gone on by 10.5 s since the first report, the engine's by only 10.2.
  // Measured by the old offset, this report would seem 0.3 s old and be moved on by 0.6 beats to
  // 1.5.
  hostIsAt(0.9, 60.2);
  expect(player.transport.getEngineTimeBeats()).toBeCloseTo(0.9);
});

it("tells when the engine has given the start up", async () => {
  const onStartFailed = vi.fn();
  // Two drops from earlier starts are the baseline that `play` takes. Only a rise above it ends
  // the run, which then stands at 3, where it waited.
  host = diagnosticsWith({ playIntentsDropped: 2 });
  await play({ startPosition: 3, onStartFailed });
  pass(0.1);
  expect(onStartFailed).not.toHaveBeenCalled();
  host = diagnosticsWith({ playIntentsDropped: 3 });
  pass(0.1);
  expect(onStartFailed).toHaveBeenCalledExactlyOnceWith(expect.stringContaining("Press Play to try again."));
  expect([player.isPlaying, beats()]).toEqual([false, 3]);
});

it("ends with the notes only where it is asked to", async () => {
  const onComplete = vi.fn();
  await play({ onComplete, stopAtEnd: true });
  // The note ends at beat 10, which is 5 s at this tempo: 9.8 beats have passed here, and 10.2
  // after the next step. The playhead is then put at 10 exactly.
  pass(4.9);
  expect(onComplete).not.toHaveBeenCalled();
  pass(0.2);
  expect(onComplete).toHaveBeenCalledOnce();
  expect([player.isPlaying, beats()]).toEqual([false, 10]);
  await play({ onComplete });
  // An open run lasts at least 2048 beats, or 1024 s. This step reaches beat 2000, and the next
  // one goes past the end.
  pass(1000);
  expect(player.isPlaying).toBe(true);
  pass(30);
  expect([player.isPlaying, beats()]).toEqual([false, 2048]);
});

it("goes back to the loop's start from its end on, and into a loop that is set behind it", async () => {
  player.transport.setLoop({ startBeats: 4, endBeats: 8, isEnabled: true });
  await play();
  pass(0.5);
  const seeks = () => engine.callsOf("sendCommands").map(([, commands]) => (commands as object[]).at(-1));
  // The clock stands still after the second report, so no time is added to its beats, and 40 ms
  // are enough for a tick that confirms the start.
  const shownAt = (transportBeats: number) => {
    hostIsAt(transportBeats);
    pass(0.001);
    hostIsAt(transportBeats);
    vi.advanceTimersByTime(40);
    return beats();
  };
  // Beat 9.5 is folded into the loop from 4 to 8: 4 + (5.5 % 4) = 5.5.
  expect([shownAt(1), shownAt(9.5)]).toEqual([1, 5.5]);
  expect(shownAt(6)).toBe(6);
  player.transport.setLoop({ startBeats: 2, endBeats: 7 });
  expect(seeks()).toEqual([]);
  player.transport.setLoop({ startBeats: 0, endBeats: 4 });
  expect(seeks()).toMatchObject([{ type: "set_transport", playing: true, positionBeats: 0 }]);
  // The engine still tells of where it was.
  pass(0.1);
  // The seek is timed 0.18 s ahead, and reports count only from 0.15 s after that. The old 6.2 is
  // passed over, and the playhead waits at 0.
  hostIsAt(6.2);
  expect(beats()).toBe(0);
  player.transport.setLoop({ startBeats: 6, endBeats: 6.5, isEnabled: false });
  expect(player.transport.loop).toEqual({ startBeats: 6, endBeats: 7, isEnabled: false });
});

it("keeps the tempo when the song can't follow it", async () => {
  // Zero, the present tempo and NaN return before the bridge is asked for anything.
  for (const tempo of [0, 120, Number.NaN]) await player.transport.setTempo(tempo);
  expect(engine.calls).toEqual([]);
  await play();
  hostIsAt(0);
  pass(1);
  const requestPlaybackAudio = vi.fn(async () => ({ ok: false, reason: "Too fast." }));
  player.attachBridge(fakeBridge({ requestPlaybackAudio }).bridge);
  await expect(player.transport.setTempo(200)).rejects.toThrow("Too fast.");
  expect(player.transport.tempo).toBe(120);
  player.attachBridge(engine.bridge);
  const before = beats();
  await player.transport.setTempo(60);
  expect(beats()).toBeCloseTo(before);
  // At 60 beats a minute, 0.1 s is 0.1 beats; the old tempo would have made it 0.2.
  pass(0.1);
  expect(beats()).toBeCloseTo(before + 0.1);
});

it("knows where it began, also when another tempo is set before the engine has said that it plays", async () => {
  await play({ startPosition: 4, scheduleAnchorSeconds: 100.2 });
  pass(0.3);
  // The run is 0.1 s past its anchor, so it goes on from 4.2 and not from the 4 that is shown.
  // Only `runFrom` moves the anchor, and a tempo change doesn't call it.
  await player.transport.setTempo(60);
  expect(player.transport.getPlaybackAudioAnchor()).toEqual({ audioTimeSeconds: 100.2, positionBeats: 4 });
  expect(player.transport.getSchedulingTimeBeats()).toBeCloseTo(4.2);
});

it("lets the engine have a new tempo also while it plays no notes", async () => {
  await play({ notesByTrack: {} });
  await player.transport.setTempo(90);
  expect(engine.callsOf("requestPlaybackAudio")).toMatchObject([["requestPlaybackAudio", { tempoOverrideBpm: 90 }]]);
});

it("knows how old the engine's word is that a busy page sees late", async () => {
  await play();
  pass(0.5);
  const hostSays = (transportBeats: number, scheduleClockSeconds: number) => {
    host = diagnosticsWith({
      playing: true,
      transportBeats,
      scheduleClockSeconds,
      processCount: host.processCount + 1,
    });
  };
  hostSays(8, 50);
  vi.advanceTimersByTime(40);
  expect(beats()).toBe(8);
  // The page's clock goes on by 0.2 s without a tick, the engine's by 0.1. The report is thus 0.1
  // s old, and 8.2 becomes 8.4.
  clock.currentTime += 0.2;
  hostSays(8.2, 50.1);
  expect(beats()).toBeCloseTo(8.4);
});

it("says how it is, for whoever looks for a fault", async () => {
  // An output of 1e-7 would be −140 dB; the snapshot gives −120 as its lowest level.
  host = diagnosticsWith({ rmsOutput: 1e-7, droppedCommandTotal: 5, activeSamplerVoiceCount: 3 });
  player.setTrackEffects("keys", { insertOrder: ["eq"], eq: { enabled: true } });
  await play({ startPosition: 4 });
  const { diagnostics, trackState, audioEngine } = getDebugTraceSnapshot(player);
  const counts = { is_playing: true, current_beats: 4, active_track_count: 1, track_effects_enabled_count: 1 };
  expect(diagnostics).toMatchObject({ ...counts, master_output_level_db: -120 });
  expect(trackState).toMatchObject([{ trackId: "keys", nodeType: "synthetic", monitoredPitches: [] }]);
  expect(audioEngine).toMatchObject({ activeSamplerVoiceCount: 3, activeSynthVoiceCount: 0, droppedCommandCount: 5 });
  expect(audioEngine).toMatchObject({ inputActive: false, sharedTimeEffectCount: 0, tracks: [] });
});
