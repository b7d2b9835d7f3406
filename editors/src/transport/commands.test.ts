/*
 * Drives the transport through runTransportCommand and checks what a command answers, what
 * transportStore and the player hold, and which commands the test host has recorded for the
 * engine. Each case opens its own song with openTransport. Several leave a play or a refresh
 * pending, so that a stop meets it halfway; outcomes that arrive later are polled with vi.waitFor.
 * Spies on shared prototypes and services are undone when their test has finished.
 */
import { selectionStore } from "@corvane/page/appState";
import { SidecarPlaybackBridge } from "@corvane/playback/bridge";
import { transportStore } from "@corvane/playback/host";
import { type InstrumentInstallRecord, instrumentInstallService, instrumentLibrary } from "@corvane/playback/library";
import { testClip, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { expect, it, onTestFinished, vi } from "vitest";
import { automationRecorder } from "../automation/recording/AutomationRecorder.ts";
import { readRecordingBeat } from "../automation/recording/recordingBeat.ts";
import { runTransportCommand, stopTransportPlayback } from "./index.ts";
import { openTransport } from "./testing/openSong.ts";

const state = () => transportStore.getState();
const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

const NOTES = { [uuid("a", 1)]: [{ id: "new", pitch: 62, velocity: 100, startBeats: 1, durationBeats: 2 }] };
/**
 * At 300 beats a minute, 2000 seconds are 10,000 beats, so the take of 52 beats below ends long
 * before its sound does.
 */
const SOUND = {
  assetId: uuid("e", 1),
  contentHash: "a".repeat(64),
  byteLength: 1000,
  mediaType: "audio/wav",
  durationSeconds: 2000,
  sampleRate: 48_000,
};

/** The main process finds each of the project's sounds. */
function takeRecordings(): void {
  const registerProjectSampleAsset = async () => ({ ok: true, data: {} });
  // Replaces this one method and leaves the rest of the sidecar as it is. The object has to exist
  // by then, or Object.assign throws; both callers run openTransport first.
  Object.assign(globalThis.corvaneDesktop!.audioSidecar!, { registerProjectSampleAsset });
}

it("is silent at once, whatever is being prepared", async () => {
  const { host, player, store } = openTransport();
  await runTransportCommand({ action: "play" });
  const { activeCompositionSettings } = store.getState();
  store.setState({ activeCompositionSettings: { ...activeCompositionSettings, tempo: 130 } });
  // Holds both plan commands until release() is called further down, so that the refresh can still
  // be under way when the stop arrives.
  const release = host().hold("install_playback_plan", "replace_playback_plan");
  const refresh = runTransportCommand({ action: "refresh", notesByTrack: NOTES });
  await sleep(50);
  const stopped = stopTransportPlayback();
  // Checked before the stop is awaited: the player and the store have to be silent once the call
  // returns, while the engine may hear of it a little later.
  expect([player.isPlaying, state().isPlaying]).toEqual([false, false]);
  await vi.waitFor(() => expect(host().last("set_transport")?.playing).toBe(false));
  expect(await stopped).toMatchObject({ error: null, isPlaying: false });
  expect(await refresh).toMatchObject({ error: { code: "CANCELLED" } });
  // Let go only when both results are in: neither the stop nor the cancelled refresh may depend on
  // the held command.
  release();
  expect(await runTransportCommand({ action: "play" })).toMatchObject({ isPlaying: true, error: null });
});

it("tells what was clicked before the song began to play from what is clicked meanwhile", async () => {
  openTransport();
  const { setArrangementCursor } = selectionStore.getState();
  const cursor = { trackId: uuid("b", 1), beat: 4 };
  setArrangementCursor(cursor);
  await runTransportCommand({ action: "play" });
  expect(selectionStore.getState().arrangementCursor).toEqual({ ...cursor, isBeforePlay: true });
  // The same place set again counts as a click during play. The mark is gone then, and the stop
  // leaves the cursor where it is.
  setArrangementCursor(cursor);
  await stopTransportPlayback();
  expect(selectionStore.getState().arrangementCursor).toEqual(cursor);
});

// In the first row the install is under way and the queue is empty; in the second nothing is
// installed yet, but the instrument stands in the starter pack's queue. Either has to make play
// wait.
it.each([
  ["are on their way", "installing", []],
  ["wait for their turn", "not_installed", ["Piano"]],
] as const)("waits for instruments that %s, and not for a stop's sake", async (_, status, queue) => {
  openTransport({ tracks: [testTrack(1, { presetId: "Piano:default", deviceKind: "sampler" })] });
  vi.spyOn(instrumentInstallService, "getStatus").mockReturnValue(status);
  vi.spyOn(instrumentInstallService, "getStarterPackQueue").mockReturnValue(queue);
  const record = { instrumentId: "Piano", displayName: "Grand Piano" } as InstrumentInstallRecord;
  // Of one that waits, only the library's list has the name.
  vi.spyOn(instrumentInstallService, "getInstallRecord").mockReturnValue(status === "installing" ? record : undefined);
  vi.spyOn(instrumentLibrary, "getInstrument").mockReturnValue({ displayName: "Grand Piano" } as never);
  onTestFinished(() => void vi.restoreAllMocks());
  const play = runTransportCommand({ action: "play" });
  // The stop goes out only once the store shows the wait, so that it meets the wait and not an
  // earlier step of the play. Both rows must show the same record, though in the second there is
  // no install record to take it from.
  await vi.waitFor(() => expect(state().playbackInstrumentDownloadWait).toEqual([record]));
  await runTransportCommand({ action: "stop" });
  expect((await play).error?.message).toBe("Transport command cancelled while waiting for instrument downloads.");
  expect(state().playbackInstrumentDownloadWait).toBeNull();
});

it("counts a bar, clicks the first beat of the song as well, and can be stopped meanwhile", async () => {
  const { host, player } = openTransport();
  // At 240 beats a minute a beat lasts 0.25 seconds, so the bar of four that is counted takes one
  // second.
  await runTransportCommand({ action: "tempo", tempo: 240 });
  await runTransportCommand({ action: "metronome", enabled: true });
  const play = runTransportCommand({ action: "play", runCountIn: true });
  const clicks = () =>
    host()
      .all("set_synthetic_source")
      .filter(({ enabled }) => enabled);
  expect(await play).toMatchObject({ isPlaying: true, error: null, countInActive: false });
  // 1046.5 Hz is the pitch of the accent in TransportClicks: only the first of the four clicks has
  // it, the others have the lower one of a plain beat.
  expect(clicks().map(({ frequencyHz }) => frequencyHz === 1046.5)).toEqual([true, false, false, false]);
  // The engine has to know of the metronome before it plays the first beat.
  const order = host().commands.map(({ type }) => type);
  // The last command of each type is compared, so a set_metronome that came after the start would
  // fail here.
  expect(order.lastIndexOf("set_metronome")).toBeLessThan(order.lastIndexOf("set_transport"));
  expect(host().last("set_metronome")?.clicks).toMatchObject({ feltBeatsPerBar: 4, absoluteUnitPerFeltBeat: 1 });
  await runTransportCommand({ action: "metronome", enabled: false });
  await vi.waitFor(() => expect(host().last("set_metronome")).toEqual({ type: "set_metronome", clicks: null }));

  const second = runTransportCommand({ action: "play", runCountIn: true });
  await vi.waitFor(() => expect(player.isPlaying).toBe(true));
  await stopTransportPlayback();
  // The engine gets its start while the bar is still being counted. A stop in that stretch has to
  // end the play as cancelled and also take the start back.
  expect((await second).error?.code).toBe("CANCELLED");
  expect([player.isPlaying, host().last("set_transport")?.playing]).toEqual([false, false]);
});

it("gives a busy engine the clicks of a count-in earlier: the first ones would come too late to be heard", async () => {
  openTransport();
  // Infinite until the engine has answered: a click that was scheduled before the answer could not
  // lie later than this, and the test would fail.
  let answeredAt = Number.POSITIVE_INFINITY;
  vi.spyOn(SidecarPlaybackBridge.prototype, "sendCommandsAndAwait").mockImplementation(async () => {
    await sleep(50);
    answeredAt = performance.now() / 1000;
    return true;
  });
  const schedule = vi.spyOn(SidecarPlaybackBridge.prototype, "scheduleUtilitySyntheticTone");
  onTestFinished(() => void vi.restoreAllMocks());
  const play = runTransportCommand({ action: "play", runCountIn: true });
  await vi.waitFor(() => expect(schedule).toHaveBeenCalled());
  // The command takes about 50 ms, so the first click is due some 0.18 + 4 × 0.05 = 0.38 seconds
  // after the answer. With the fixed lead of 0.18 alone, it would miss the 0.3 asked for here.
  expect(schedule.mock.calls[0]![0].startTimeSeconds).toBeGreaterThan(answeredAt + 0.3);
  await stopTransportPlayback();
  await play;
});

it("leaves the automation alone that it jumps over while a latch holds", async () => {
  openTransport();
  // The recorder is one object shared by the tests of this module, so a session left in it would
  // reach into the next one.
  onTestFinished(() => automationRecorder.reset());
  await runTransportCommand({ action: "play" });
  const target = { targetKey: "pan", laneId: "pan", trackId: uuid("a", 1), projectId: "song", mode: "latch" } as const;
  automationRecorder.ensureSession(target, { points: [{ timeBeats: 20, value: 1 }] });
  const beat = readRecordingBeat();
  // The gesture begins and ends on the same beat; what is written after that comes from the latch,
  // which holds the value on.
  automationRecorder.beginGesture("pan", beat, 0);
  automationRecorder.endGesture("pan", beat, 0, "latch");
  await runTransportCommand({ action: "seek", positionBeats: 40 });
  const [taken] = automationRecorder.collectFinalizedLanes(44);
  // The latch writes near beat 0 until the jump, and then from 40 to the 44 at which it is
  // collected. One span from 0 to 44 would take the point at beat 20 with it. The beats are
  // rounded because the song moves on a little between the steps.
  expect(taken!.spans.map(({ from, to }) => [Math.round(from), Math.round(to)])).toEqual([
    [0, 0],
    [40, 44],
  ]);
});

it("shows where the song will start from, with the loop and after it", async () => {
  openTransport();
  await runTransportCommand({ action: "seek", positionBeats: 20 });
  for (const [enabled, playheadPosition] of [
    [true, 0],
    [false, 20],
  ] as const) {
    // The start at 20 lies outside the loop from 0 to 16, so the playhead shows 0 while the loop
    // is on. The start itself stays at 20, which is what brings the playhead back there once the
    // loop is off.
    await runTransportCommand({ action: "loop", startBeats: 0, endBeats: 16, enabled });
    expect(state()).toMatchObject({ playheadPosition, playbackStartPosition: 20 });
  }
});

it("lets a part be heard, and is then as it was before", async () => {
  const clips = [testClip(1, { startBeat: 8, lengthBeats: 0.5, ravoscript: "N: C4 @1:1 → 1" })];
  const { host } = openTransport({ clips });
  const audition = (part: object) => runTransportCommand({ action: "audition", ...part });
  // With the return turned off, the playhead's 9 at the end has to come from the audition putting
  // things back.
  state().setReturnPlayheadOnStop(false);
  await runTransportCommand({ action: "loop", startBeats: 4, endBeats: 12, enabled: true });
  await runTransportCommand({ action: "seek", positionBeats: 9 });
  expect(await audition({ clipId: uuid("c", 1) })).toMatchObject({
    audition: { kind: "clip", startBeats: 8, endBeats: 8.5 },
    isLooping: false,
    isPlaying: true,
  });
  // In its place: elsewhere, it would sound with the automation of another part.
  expect(host().last("set_transport")).toMatchObject({ playing: true, positionBeats: 8 });
  // Nothing stops it from here: the part is half a beat long, and the audition ends by itself.
  await vi.waitFor(() => expect(state().isPlaying).toBe(false));
  expect(state()).toMatchObject({ isLooping: true, loopStart: 4, playheadPosition: 9 });

  // A range of 0.001 beats is stretched to MIN_PERFORMED_NOTE_BEATS, so it ends 1/64 after its
  // start.
  expect((await audition({ startBeats: 2, endBeats: 2.001 })).audition).toMatchObject({ endBeats: 2 + 1 / 64 });
  for (const part of [{ clipId: "gone" }, { startBeats: 2, endBeats: 2 }]) {
    expect((await audition(part)).error?.code).toBe("AUDITION_TARGET_INVALID");
  }
  // Refused auditions may not disturb this either: the loop and the playhead are still those from
  // before the first one.
  expect(state()).toMatchObject({ isLooping: true, playheadPosition: 9 });
});

it("begins no audition of tracks that are muted or turned down, but one of some that are heard, also outside the solo", async () => {
  const down = testTrack(4, { volume: 0 });
  const tracks = [testTrack(1), testTrack(2, { muted: true }), testTrack(3, { solo: true }), down];
  // Track 3 has the solo but no clip. The list has no gap for it, so clips[2] is the one on track
  // 4, whose fader is down.
  const clips = [1, 2, 4].map((index) => testClip(index, { trackId: uuid("a", index), ravoscript: "N: C4 @1:1 → 1" }));
  const { player } = openTransport({ tracks, clips });
  const notesByTrack = { [uuid("a", 2)]: [{ id: "n", pitch: 60, velocity: 100, startBeats: 0, durationBeats: 1 }] };
  // A play that brings its own isolated notes has to be refused just like an audition of the muted
  // track's clip.
  for (const listen of [
    { action: "audition", clipId: clips[1]!.id },
    { action: "play", notesByTrack, playbackPlanNotesMode: "trusted-isolated-notes" },
  ] as const) {
    const { error } = await runTransportCommand(listen);
    expect(error).toMatchObject({ code: "AUDITION_TARGET_INVALID", message: expect.stringContaining("muted") });
    expect(player.isPlaying).toBe(false);
  }
  const { error } = await runTransportCommand({ action: "audition", clipId: clips[2]!.id });
  expect(error?.message).toContain("the track's fader is all the way down");
  // A range can take in several tracks, and one that is heard among them is enough for findSilence
  // to let it pass.
  expect(await runTransportCommand({ action: "audition", startBeats: 0, endBeats: 1 })).toMatchObject({ error: null });
  expect(await runTransportCommand({ action: "audition", clipId: clips[0]!.id })).toMatchObject({ error: null });
});

it("says what recorded sound an audition leaves out, and begins none of nothing else", async () => {
  const tracks = [testTrack(1, { presetId: "Saw Wave" }), testTrack(2, { trackKind: "audio" })];
  const notes = testClip(1, { startBeat: 8, ravoscript: "N: C4 @1:1 → 1" });
  const take = testClip(2, { trackId: uuid("a", 2), startBeat: 8, ravoscript: "", asset: SOUND });
  const { player } = openTransport({ tracks, clips: [notes, take] });
  takeRecordings();
  // The first part is the take itself, the second a stretch of its track. Neither has notes, so
  // both are refused and nothing starts.
  for (const part of [{ clipId: take.id }, { trackId: take.trackId, startBeats: 9, endBeats: 10 }]) {
    const { error } = await runTransportCommand({ action: "audition", ...part });
    expect(error).toMatchObject({ code: "AUDITION_TARGET_INVALID", message: expect.stringContaining("Play the song") });
    expect(player.isPlaying).toBe(false);
  }
  const both = await runTransportCommand({ action: "audition", startBeats: 8, endBeats: 12 });
  expect(both).toMatchObject({ isPlaying: true, error: null, warnings: [{ code: "RECORDINGS_LEFT_OUT" }] });
  // The take lies at the same beat but on another track, and a clip's audition looks for
  // recordings on its own track only, hence no warning.
  expect(await runTransportCommand({ action: "audition", clipId: notes.id })).toMatchObject({ warnings: [] });
  // An empty stretch is no error: it plays, and a warning says why nothing is heard.
  const rest = await runTransportCommand({ action: "audition", startBeats: 40, endBeats: 44 });
  expect(rest).toMatchObject({ error: null, warnings: [{ code: "NOTHING_THERE" }] });
});

it("plays recordings to their end, however long they are", async () => {
  const take = testClip(1, { startBeat: 2000, lengthBeats: 52, ravoscript: "", asset: SOUND });
  openTransport({ tracks: [testTrack(1, { trackKind: "audio" })], clips: [take] });
  takeRecordings();
  await runTransportCommand({ action: "tempo", tempo: 300 });
  const endings: number[] = [];
  const onComplete = () => endings.push(state().playheadPosition);
  state().setReturnPlayheadOnStop(false);
  // The take ends at 2000 + 52 = 2052. From 2048 on, four beats are left, which last 0.8 seconds
  // at this tempo.
  await runTransportCommand({ action: "play", startPositionBeats: 2048, onComplete });
  await vi.waitFor(() => expect(endings).toHaveLength(1));
  expect(endings[0]).toBeGreaterThan(2051);
});

it("applies only the last of the tempos that come together, within what can be played", async () => {
  const { player } = openTransport();
  await runTransportCommand({ action: "play" });
  const setTempo = vi.spyOn(player.transport, "setTempo");
  const results = await Promise.all(
    [100, 101, 102, 103, 500].map((tempo) => runTransportCommand({ action: "tempo", tempo })),
  );
  // Two calls are allowed for: the first tempo may already be on its way when the others arrive,
  // and of those only the last may be applied.
  expect(setTempo.mock.calls.length).toBeLessThanOrEqual(2);
  // 500 is more than can be played and comes back as 300, without an error.
  expect(results.at(-1)).toMatchObject({ tempo: 300, error: null });
});
