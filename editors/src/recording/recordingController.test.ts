// Takes from the key to the clip: over the real store, with the real transport on the host in the page.
import type { TakeDestination } from "@corvane/agent";
import { chosenClipIdOf, getAppView, selectionStore, shellStore } from "@corvane/page/appState";
import {
  beginHistoryGesture,
  closeProjectProjection,
  stageProjectSettingDraft,
  submitProjectOps,
} from "@corvane/page/project/core";
import {
  openProject,
  type StudioPage,
  testClip,
  testId,
  testProject,
  testTrack,
} from "@corvane/page/project/core/testing";
import {
  deleteTrack,
  onClipMade,
  redoLastChange,
  toggleTrackRecordArm,
  undoLastChange,
  updateTrack,
  writeClipScript,
} from "@corvane/page/project/edit";
import { clipSourceNotes, trackProjectedNotes } from "@corvane/page/project/read";
import { sessionStore } from "@corvane/page/session";
import { getSharedMultiTrackPlayer } from "@corvane/playback/bridge";
import { audioClockNow, getPlaybackControls, readPlayheadBeats, transportStore } from "@corvane/playback/host";
import { getLoopReplaceMute } from "@corvane/playback/plans";
import { afterAll, beforeAll, beforeEach, describe, expect, it, type Mock, onTestFinished, vi } from "vitest";
import { createAutomationLane } from "../automation/laneOperations.ts";
import { automationRecorder } from "../automation/recording/AutomationRecorder.ts";
import { followTransportForRecording } from "../automation/recording/transportRecorder.ts";
import { sampleAutomationValue } from "../automation/sampleAutomationValue.ts";
import { getTransportCommandSnapshot, isTransportStarting } from "../transport/commands/sharedTransport.ts";
import { runTransportCommand } from "../transport/index.ts";
import { holdStart, WatchedHost } from "../transport/testing/openSong.ts";
import { createAudioTakes } from "./audio/audioTakes.ts";
import { commitAudioTake } from "./audio/commitAudioTake.ts";
import { keepTakeLine } from "./audio/keptTakeLine.ts";
import { finishRecordingBeforeLeaving } from "./finishRecording.ts";
import { agentTakeTrack } from "./live/liveNotes.ts";
import { audioRecordingHandlers, recordingCommands } from "./recordingCommands.ts";
import { recordingStore } from "./recordingSlice.ts";
import { recoverTakes } from "./recoverTakes.ts";
import { keepMidiTake, listKeptMidiTakes } from "./takes/keptMidiTakes.ts";
import { createMidiTake } from "./takes/midiTake.ts";
import {
  knownSound,
  openRecording,
  openRecordingPage,
  standInCapture,
  tellOfHost,
  trouble,
  until,
} from "./testing/openRecording.ts";

/**
 * Ids of the projects that are held at the moment. It is hoisted because the factory of vi.mock
 * runs before the module's own constants are set.
 */
const held = vi.hoisted(() => new Set<string>());
vi.mock("@corvane/page/project/sync", async (original) => {
  // Stands in for the real function: it notes the project and returns what releases it, so tests
  // can see from when to when a take holds its project.
  const holdOthersChanges = (projectId: string) => {
    held.add(projectId);
    return () => held.delete(projectId);
  };
  // A module's namespace can't be written to, so its exports are copied into a new object and one
  // of them is replaced. The rest stays real.
  return Object.assign({}, await original(), { holdOthersChanges });
});

/**
 * One page serves all tests here, so what a test changes in it or in the stores lasts until
 * something sets it back.
 */
let page: StudioPage;
beforeAll(async () => {
  page = await openRecordingPage();
});
afterAll(() => page.close());
// The stores outlive a test. The usual state is no loop, a count-in, a playhead at 0 that returns
// on stop, and passes that are merged; tests that need something else say so themselves.
beforeEach(() => {
  transportStore.setState({ isLooping: false, countInEnabled: true, playbackStartPosition: null, playheadPosition: 0 });
  transportStore.setState({ returnPlayheadOnStop: true });
  recordingStore.setState({ loopRecordMode: "merge", quantizeRecording: false });
});

/**
 * Turns beats into time on the page's clock, so it must fit the tempo of the opened projects:
 * 60,000 / 250 is 240 beats a minute, and a bar of four beats lasts one second.
 */
const BEAT_MS = 250;
/**
 * Many callers pass a time minus performance.now(). When that time has passed, the delay is
 * negative and the timer fires as soon as it can.
 */
const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
/**
 * Gives pitch, start and length for each note, with the beats rounded to a tenth: a start of 2.96
 * becomes 3.
 */
const playedNotes = (trackId = testId(1)) =>
  trackProjectedNotes(getAppView(), trackId).map(({ pitch, startBeats, durationBeats }) => [
    pitch,
    ...[startBeats, durationBeats].map((beats) => Math.round(beats * 10) / 10),
  ]);

/** When the song begins, or began, on the page's clock. */
async function songStart(): Promise<number> {
  const anchor = () => getSharedMultiTrackPlayer()?.transport.getPlaybackAudioAnchor();
  await until(() => Boolean(anchor()));
  // The anchor is in seconds on the audio clock, so its distance from now is carried over to the
  // page's clock. An anchor of 12.5 s read at 12 s means 500 ms from now; one of 11.5 s means 500
  // ms ago.
  return performance.now() + (anchor()!.audioTimeSeconds - audioClockNow()) * 1000;
}

/** Begins a take in which each pass over the loop replaces the one before. Answers when the song began. */
async function startReplacing(start: () => Promise<void>, endBeats: number): Promise<number> {
  // Without a count-in and from a playhead at 0, the time of a beat is the song's start plus beat
  // * BEAT_MS. Beats are counted on over the loop's end: in a loop of 4, beat 5 is beat 1 of the
  // second pass.
  transportStore.setState({ countInEnabled: false });
  recordingStore.setState({ loopRecordMode: "replace" });
  await runTransportCommand({ action: "loop", startBeats: 0, endBeats, enabled: true });
  await start();
  return songStart();
}

// Looks at both ends of a take: a key that is pressed just before the first beat, and one that is
// still down at the stop.
it("a counted-in take has its first and its last note, where they were played", async () => {
  const { controller, clips, start } = await openRecording([testClip(11, 1, { lengthBeats: 4 })]);
  // A busy page hears of a key late, but always when it was pressed.
  const press = async (pitch: number, fromMs: number, toMs: number) => {
    await sleep(fromMs - performance.now());
    // 0x90 is a note-on and 0x80 below a note-off, both on the first channel, followed by pitch
    // and velocity.
    controller.handleMidiInputMessage({ data: Uint8Array.of(0x90, pitch, 100), timeStamp: fromMs });
    await sleep(toMs - performance.now());
    controller.handleMidiInputMessage({ data: Uint8Array.of(0x80, pitch, 0), timeStamp: toMs });
  };
  // Not awaited yet, because the keys around the first beat have to be pressed while the start is
  // still pending.
  const started = start();
  expect(recordingStore.getState().recordingStatus).toBe("count-in");
  const beginMs = await songStart();
  // A touch early; and just after the first beat, before anybody knows that the song plays.
  const early = press(60, beginMs - 20, beginMs + BEAT_MS);
  const short = press(62, beginMs + 5, beginMs + 0.2 * BEAT_MS);
  await started;
  await Promise.all([early, short]);
  // Would be let go at beat 60, long after the stop, so the take itself has to end this note.
  const held = press(64, beginMs + 6 * BEAT_MS, beginMs + 60 * BEAT_MS);
  await sleep(beginMs + 7 * BEAT_MS - performance.now());
  // 62 was let go after 50 ms and 60 after 250 ms, and they are listed in that order. 64 is still
  // down and comes last.
  expect(recordingStore.getState().recordingPreviewNotes.map(({ pitch }) => pitch)).toEqual([62, 60, 64]);
  // Read just before the stop, as the held note should last from beat 6 to here: about one beat.
  const stopBeat = (performance.now() - beginMs) / BEAT_MS;
  controller.stopRecording();
  await finishRecordingBeforeLeaving(getAppView().projectId);
  const expected = [
    [60, 0, 1],
    [62, 0, 0.2],
    [64, 6, stopBeat - 6],
  ];
  for (const [index, note] of playedNotes().entries()) {
    // Starts and lengths may be off by a quarter of a beat, 62.5 ms. Pitches go through the same
    // comparison, and as whole numbers they pass only when they are equal.
    for (const [part, value] of note.entries()) expect(Math.abs(value! - expected[index]![part]!)).toBeLessThan(0.25);
  }
  // The loop above compares nothing when there are no notes, so their number is checked as well.
  expect(playedNotes()).toHaveLength(3);
  // The clip had 4 beats. A note that ends near beat 7 needs more, and the clip has grown to two
  // whole bars.
  expect(clips()).toMatchObject([{ startBeat: 0, lengthBeats: 8 }]);
  // The take has started the song, so its end stops it. A take that joins a song which already
  // plays leaves it playing, as another test shows.
  expect(transportStore.getState().isPlaying).toBe(false);
  // The release at beat 60 is still waiting when the test ends. Nothing awaits it, and should it
  // fail, that must not count as an unhandled rejection.
  void held.catch(() => {});
});

it("notes lie on the beats with which they were heard", async () => {
  // Two beats are 500 ms. What is heard 5 beats after the start is beat 3 of the song, and a key
  // that is pressed then belongs there.
  trouble.estimatedOutputLatencyMs = 2 * BEAT_MS;
  // These settings are shared with the other tests, so this one has to be taken back.
  onTestFinished(() => void delete trouble.estimatedOutputLatencyMs);
  const { controller, start } = await openRecording([testClip(11, 1, { lengthBeats: 8 })]);
  const started = start();
  const beginMs = await songStart();
  await started;
  await sleep(beginMs + 7 * BEAT_MS - performance.now());
  // Both events arrive around beat 7 but carry the times of beats 5 and 6, so their places must
  // come from the time stamps.
  controller.handleLiveNoteOn(60, 90, beginMs + 5 * BEAT_MS);
  controller.handleLiveNoteOff(60, beginMs + 6 * BEAT_MS);
  // A busy machine has to render further ahead.
  trouble.estimatedOutputLatencyMs = 4 * BEAT_MS;
  const diagnostics = () => getSharedMultiTrackPlayer()?.getAudioEngineBridge()?.getDiagnostics();
  // The next key should be played under the new latency, so the test waits until the engine
  // reports it.
  await until(() => diagnostics()?.estimatedOutputLatencyMs === 4 * BEAT_MS);
  controller.handleLiveNoteOn(62, 90, beginMs + 6.5 * BEAT_MS);
  controller.stopRecording();
  await finishRecordingBeforeLeaving(getAppView().projectId);
  const [[, startBeats, durationBeats] = [], [, laterBeats] = []] = playedNotes();
  // With four beats taken off, a key at 6.5 would land at 2.5, before the first note at 3. It was
  // played later, so it has to lie later.
  expect(laterBeats).toBeGreaterThan(startBeats!);
  expect([Math.abs(startBeats! - 3) < 0.5, Math.abs(durationBeats! - 1) < 0.5]).toEqual([true, true]);
});

it.each([0.6, 2.5])(
  "notes keep their order, and lie where they were heard, when the song begins %s beats late",
  async (late) => {
    // 0.6 beats are 0.15 s and 2.5 beats are 0.625 s: once the song is late by less than a beat,
    // once by more.
    trouble.lateSeconds = (late * BEAT_MS) / 1000;
    onTestFinished(() => void delete trouble.lateSeconds);
    transportStore.setState({ countInEnabled: false });
    const { controller, start } = await openRecording([testClip(11, 1, { lengthBeats: 8 })]);
    const started = start();
    const beginMs = await songStart();
    // Counted from the announced start. With 0.6 beats of delay, only the first key comes before
    // the song; with 2.5, the first three do. The last one is well behind either start.
    for (const [index, beat] of [0.2, 1, 1.8, 2.6, 3.4, 7].entries()) {
      const timeMs = beginMs + beat * BEAT_MS;
      await sleep(timeMs - performance.now());
      controller.handleLiveNoteOn(60 + index, 90, timeMs);
    }
    await started;
    controller.stopRecording();
    await finishRecordingBeforeLeaving(getAppView().projectId);
    const notes = playedNotes();
    // Correcting the early keys differently from the later ones could make them change places, so
    // the order is checked by pitch.
    expect(notes.map(([pitch]) => pitch)).toEqual([60, 61, 62, 63, 64, 65]);
    // A delay of 0.6 beats puts the key of beat 7 at 6.4, a delay of 2.5 beats at 4.5.
    expect(Math.abs(notes.at(-1)![1]! - (7 - late))).toBeLessThan(0.3);
  },
);

it("a take stays on its track, whatever is chosen meanwhile, and is one step to undo", {
  timeout: 30_000,
}, async () => {
  const tracks = [testTrack(1, { presetId: "Saw Wave" }), testTrack(2, { presetId: "Saw Wave" })];
  // Track 1 has clips at beats 0 and 8 with a gap between them. The clip on track 2 is there to be
  // chosen during the take.
  const clips = [testClip(11, 1, { lengthBeats: 4 }), testClip(12, 1, { startBeat: 8 }), testClip(21, 2)];
  const { controller, start } = await openRecording(clips, tracks);
  await runTransportCommand({ action: "seek", positionBeats: 6 });
  await runTransportCommand({ action: "play" });
  await start();
  controller.handleLiveNoteOn(60, 90, performance.now());
  // The key is still down here. Neither its note nor the rest of the take may follow the choice to
  // the other track.
  selectionStore.getState().switchClip(testId(21));
  await sleep(BEAT_MS);
  controller.handleLiveNoteOff(60, performance.now());
  await sleep(2 * BEAT_MS);
  controller.handleLiveNoteOn(67, 90, performance.now());
  // 67 is still held, so the stop has to end its note.
  controller.stopRecording();
  // The song was playing before the take began, so it goes on after it.
  expect(transportStore.getState().isPlaying).toBe(true);
  await finishRecordingBeforeLeaving(getAppView().projectId);
  expect(playedNotes(testId(2))).toEqual([]);
  expect(playedNotes().map(([pitch]) => pitch)).toEqual([60, 67]);
  // The song was set to beat 6 and three beats lie between the two keys, so 67 comes at beat 9 or
  // later: in the clip that begins at 8, which had no note before.
  expect(clipSourceNotes(getAppView(), testId(12))).toHaveLength(1);
  expect(getAppView()).toMatchObject({ activeClipId: testId(21) });
  await undoLastChange();
  // One undo takes back both notes, although they went to different places, and leaves as many
  // clips as there were before the take.
  expect([playedNotes(), getAppView().entities.clips.size]).toEqual([[], 3]);
});

it("the first take of an empty track is one step to undo, together with its clip", { timeout: 30_000 }, async () => {
  const { controller, start, clips } = await openRecording([]);
  transportStore.setState({ countInEnabled: false });
  // Makes one whole take of a single note. It waits until the take is saved, so that the next one
  // finds a finished step in the history.
  const record = async (pitch: number) => {
    await start();
    controller.handleLiveNoteOn(pitch, 90, performance.now());
    await sleep(BEAT_MS);
    controller.stopRecording();
    await finishRecordingBeforeLeaving(getAppView().projectId);
    expect(playedNotes().map(([pitch]) => pitch)).toContain(pitch);
  };
  await record(60);
  const shown: string[] = [];
  onTestFinished(onClipMade((clipId) => shown.push(clipId)));
  await record(64);
  // The listener was added after the first take, so this is about the second alone: it is told
  // exactly once, of the clip that is active.
  expect(shown).toEqual([getAppView().activeClipId]);
  // Takes back the second take and leaves the note of the first. The next undo removes that note
  // together with the clip, so no empty clip stays behind, and one redo brings both back.
  await undoLastChange();
  expect(playedNotes()).toHaveLength(1);
  await undoLastChange();
  expect(clips()).toEqual([]);
  await redoLastChange();
  expect(playedNotes()).toHaveLength(1);
});

it("a take goes on where the song would have ended, and may begin there", { timeout: 30_000 }, async () => {
  const { controller, start } = await openRecording([testClip(11, 1, { lengthBeats: 4 })]);
  transportStore.setState({ countInEnabled: false });
  // From 2047 the take runs over the place where the song would have ended; 2100 lies behind it
  // from the beginning.
  for (const startBeat of [2047, 2100]) {
    await runTransportCommand({ action: "seek", positionBeats: startBeat });
    await start();
    await sleep(6 * BEAT_MS);
    expect(transportStore.getState().isPlaying).toBe(true);
    // Six beats have passed since the start. Asking for more than three leaves room for a slow
    // machine, yet a playhead that stands still fails.
    expect(readPlayheadBeats()).toBeGreaterThan(startBeat + 3);
    controller.stopRecording();
    await until(() => !transportStore.getState().isPlaying);
  }
});

it("a take isn't made to notes that are only listened to, but to the song", { timeout: 30_000 }, async () => {
  // Bar 5, beat 1 is beat 16 when counted from 0. Both ways of listening below begin there, far
  // from where the take should.
  const { controller, start } = await openRecording([
    testClip(11, 1, { lengthBeats: 32, ravoscript: "N: C3 @5:1 → 4" }),
  ]);
  const notesByTrack = { [testId(1)]: clipSourceNotes(getAppView(), testId(11)) };
  const part = { startPositionBeats: 16, lengthBeats: 20, stopAtEnd: true } as const;
  // Otherwise the playhead goes back to its marker with every stop.
  transportStore.setState({ returnPlayheadOnStop: false });
  // An audition, and a playback of given notes. In either case the transport plays, but not the
  // song as a take needs it.
  for (const listen of [
    { action: "audition", startBeats: 16, endBeats: 20 },
    { action: "play", notesByTrack, playbackPlanNotesMode: "trusted-isolated-notes", ...part },
  ] as const) {
    await runTransportCommand({ action: "seek", positionBeats: 4 });
    // Makes sure that something is being listened to when the take is started; otherwise the case
    // would prove nothing.
    expect(await runTransportCommand(listen)).toMatchObject({ isPlaying: true });
    const started = start();
    expect(recordingStore.getState().recordingStatus).toBe("count-in");
    await started;
    await sleep(5 * BEAT_MS);
    expect(transportStore.getState().isPlaying).toBe(true);
    // The song was set to beat 4, so after five beats the take should be near 9. If it had gone on
    // with what was listened to, it would be at 16 or beyond.
    expect(readPlayheadBeats()).toBeGreaterThan(8);
    expect(readPlayheadBeats()).toBeLessThan(16);
    controller.stopRecording();
    await until(() => !transportStore.getState().isPlaying);
  }
});

it("a pass over a loop takes the place of the one before", async () => {
  // These are beats 0, 2 and 4. The loop covers beats 0 to 4 without its end, so the last note
  // lies just outside it.
  const ravoscript = "N: C3 @1:1 → 0.5\nN: D3 @1:3 → 0.5\nN: E3 @2:1 → 0.5";
  const { controller, start } = await openRecording([testClip(11, 1, { lengthBeats: 8, ravoscript })]);
  const beginMs = await startReplacing(start, 4);
  // Counted from the start of the take: 1 and 3 belong to the first pass, and 5 is beat 1 of the
  // second.
  for (const [beat, pitch] of [
    [1, 60],
    [3, 62],
    [5, 64],
  ] as const) {
    await sleep(beginMs + beat * BEAT_MS - performance.now());
    controller.handleLiveNoteOn(pitch, 90, performance.now());
    await sleep(0.5 * BEAT_MS);
    controller.handleLiveNoteOff(pitch, performance.now());
  }
  await sleep(beginMs + 6 * BEAT_MS - performance.now());
  // The second pass is only half through, but the first has gone over the whole loop, so the
  // preview marks all of it as replaced.
  expect(recordingStore.getState().recordingReplaced).toEqual([{ startBeats: 0, endBeats: 4 }]);
  controller.stopRecording();
  await finishRecordingBeforeLeaving(getAppView().projectId);
  // Stopped at beat 2 of the second pass. 64 has taken the place of 60 at beat 1, while 62 at beat
  // 3 hasn't been reached again and stays. Of the clip's own notes, 48 and 50 are gone, and 52
  // lies outside the loop.
  expect(playedNotes().map(([pitch, beat]) => [pitch, Math.round(beat!)])).toEqual([
    [64, 1],
    [62, 3],
    [52, 4],
  ]);
});

it("an empty take that has cleared a loop says how to get its notes back", async () => {
  const ravoscript = "N: C3 @1:1 → 0.5";
  const { controller, start, notify } = await openRecording([testClip(11, 1, { lengthBeats: 4, ravoscript })]);
  const beginMs = await startReplacing(start, 4);
  // Beat 5 is in the second pass, so a whole pass without a note has gone over the loop.
  await sleep(beginMs + 5 * BEAT_MS - performance.now());
  controller.stopRecording();
  await finishRecordingBeforeLeaving(getAppView().projectId);
  expect(playedNotes()).toEqual([]);
  // The take has written no note but has removed some. A notice that nothing came in would hide
  // that, so this one has to name the undo.
  expect(notify).toHaveBeenCalledWith("info", expect.stringContaining("undo"));
});

it("a take is saved when its page goes, and what could not be saved comes back", async () => {
  const { controller, start, unmount, notify, projectId } = await openRecording([]);
  transportStore.setState({ countInEnabled: false });
  await runTransportCommand({ action: "seek", positionBeats: 6 });
  await start();
  controller.handleLiveNoteOn(60, 90, performance.now());
  // The track was empty, so the clip for this take was made as it started. An undo in the middle
  // of the take must not cost the note, which then gets a clip of its own, as the notice below
  // says.
  await undoLastChange();
  await sleep(BEAT_MS);
  unmount();
  // Nobody waits for the take once its page is gone. The kept copy disappears when the notes are
  // in the project, so an empty list means that the save is through.
  await until(() => listKeptMidiTakes(projectId).length === 0);
  // Rounded down, because the key is pressed a little after the take has begun at beat 6.
  expect(playedNotes().map(([pitch, beat]) => [pitch, Math.floor(beat!)])).toEqual([[60, 6]]);
  expect(notify).toHaveBeenCalledWith("info", expect.stringContaining("a clip of its own"));

  const [written] = trackProjectedNotes(getAppView(), testId(1));
  const place = { version: 1, id: "left", projectId, trackId: testId(1), clipId: null, startBeat: 0 } as const;
  // One note is in the project already, the other isn't. Only the second may be added, so that a
  // take which was saved, but whose kept copy stayed, doesn't come back twice.
  keepMidiTake({ ...place, notes: [written!, { pitch: 72, startBeats: 20, durationBeats: 1, velocity: 80 }] });
  notify.mockClear();
  await recoverTakes(projectId, notify);
  expect(notify.mock.calls).toEqual([["info", expect.stringContaining('"Track 1"')]]);
  expect(playedNotes().map(([pitch]) => pitch)).toEqual([60, 72]);

  // Pitch 11 is one below C0, which is 12. The note comes back an octave higher, as 23, and the
  // notice says so.
  keepMidiTake({ ...place, notes: [{ pitch: 11, startBeats: 24, durationBeats: 1, velocity: 80 }] });
  await recoverTakes(projectId, notify);
  expect(notify).toHaveBeenCalledWith("info", expect.stringContaining("below C0"));
  expect(playedNotes().map(([pitch]) => pitch)).toEqual([60, 72, 23]);
});

it("says that a held note stops where the next clip begins", async () => {
  // The clips lie at beats 0 to 4 and 4 to 8, without a gap. Their ids are 11 and 15.
  const clips = [0, 4].map((startBeat) => testClip(11 + startBeat, 1, { startBeat, lengthBeats: 4 }));
  const { notify, projectId } = await openRecording(clips);
  const told = async (startBeats: number, durationBeats: number) => {
    notify.mockClear();
    const notes = [{ pitch: 60, startBeats, durationBeats, velocity: 80 }];
    keepMidiTake({ version: 1, id: "held", projectId, trackId: testId(1), clipId: null, startBeat: 0, notes });
    await recoverTakes(projectId, notify);
    // Joined into one text, so that both the search for words and the check for their absence also
    // work when there was no notice at all.
    return notify.mock.calls.map(([, text]) => text).join();
  };
  // The note would end at beat 5, a whole beat behind its clip.
  expect(await told(2, 3)).toContain("past the end of a clip");
  // Ends at 4.2. So small a piece is cut off without a word.
  expect(await told(3, 1.2)).not.toContain("past the end");
  // The last clip grows.
  expect(await told(6, 4)).not.toContain("past the end");
});

it("notes that were played just before the page goes are kept", async () => {
  const { controller, start, projectId } = await openRecording([testClip(11, 1)]);
  transportStore.setState({ countInEnabled: false });
  await start();
  controller.handleLiveNoteOn(60, 90, performance.now());
  // dispatchEvent returns after its listeners have run, and the next line looks at once. The notes
  // must therefore be kept without waiting for anything.
  window.dispatchEvent(new Event("pagehide"));
  expect(listKeptMidiTakes(projectId)).toMatchObject([{ notes: [{ pitch: 60 }] }]);
  // The page is still there after all, so the take gets saved as usual and its kept copy is
  // removed.
  await until(() => listKeptMidiTakes(projectId).length === 0);
});

it("a start on an empty track leaves no clip there when the page goes", async () => {
  const { controller, clips } = await openRecording([]);
  controller.startRecording();
  // The clip is made before the song plays. This waits for the time between the two, when the
  // page's end finds a clip without a take.
  await until(isTransportStarting);
  expect(clips()).toHaveLength(1);
  window.dispatchEvent(new Event("pagehide"));
  // Nothing that the page waits for comes any more.
  expect(clips()).toEqual([]);
  await vi.waitFor(() => expect(recordingStore.getState().recordingStatus).toBe("idle"));
});

it("a take never gets into another project, and waits for its own", async () => {
  const { controller, start, notify, projectId } = await openRecording([testClip(11, 1)]);
  transportStore.setState({ countInEnabled: false });
  await start();
  controller.handleLiveNoteOn(60, 90, performance.now());
  await sleep(BEAT_MS);
  const other = testId(880_001);
  // Opening another project ends the running take, whose notes now have no open project to go to.
  await openProject(testProject(other, [testTrack(3)], [testClip(31, 3)]));
  onTestFinished(() => closeProjectProjection(other, { wasActive: true }));
  await until(() => recordingStore.getState().recordingStatus === "idle");
  await recoverTakes(other, notify);
  // For the other project there is nothing to recover: no notice, and no note on its track.
  expect([notify.mock.calls, playedNotes(testId(3))]).toEqual([[], []]);
  // The take still lies under its own project's id, where recoverTakes will find it when it is
  // called for that project.
  expect(listKeptMidiTakes(projectId)).toMatchObject([{ trackId: testId(1), notes: [{ pitch: 60 }] }]);
});

it("a take keeps the song as it is, whatever others change meanwhile, and a start that is given up doesn't", async () => {
  const { controller, start } = await openRecording([testClip(11, 1)]);
  await start();
  expect([...held]).toEqual([getAppView().projectId]);
  controller.stopRecording();
  expect([...held]).toEqual([]);
  controller.startRecording();
  expect([...held]).toEqual([getAppView().projectId]);
  // The second start is still counting in, so this gives it up. The hold has to end in the same
  // call and not when the transport has stopped.
  controller.toggleRecording();
  expect([...held]).toEqual([]);
});

it("a start that is given up leaves nothing behind", async () => {
  const { controller, clips } = await openRecording([testClip(11, 1)]);
  controller.startRecording();
  // The counted bar alone lasts a second, so after 300 ms the start is still on its way.
  await sleep(300);
  controller.toggleRecording();
  expect(recordingStore.getState().recordingStatus).toBe("idle");
  await vi.waitFor(() => expect(getSharedMultiTrackPlayer()?.isPlaying).toBe(false));
  // Longer than the counted bar. A start that was only hidden from view would by now have begun to
  // record or to play.
  await sleep(1200);
  expect([recordingStore.getState().recordingStatus, transportStore.getState().isPlaying]).toEqual(["idle", false]);
  expect(clips()).toMatchObject([{ notes: [""] }]);
});

it("a start on an empty track that is given up leaves no clip there, and the keys to the track", async () => {
  const { controller, clips } = await openRecording([]);
  // Before the start, the keys belong to the tracks. Starting hands them to the new clip, so
  // giving up has to hand them back besides removing the clip.
  shellStore.getState().setSelectedContextArea("tracks");
  controller.startRecording();
  await vi.waitFor(() => expect(clips()).toHaveLength(1));
  expect(shellStore.getState().areTracksMeant).toBe(false);
  controller.toggleRecording();
  await vi.waitFor(() => expect(clips()).toEqual([]));
  expect(shellStore.getState().areTracksMeant).toBe(true);
});

it("gives the keys to the clip that a take has gone into, also when only its track was chosen", async () => {
  const { controller, start } = await openRecording([testClip(11, 1)]);
  transportStore.setState({ countInEnabled: false });
  // Chooses the track and not its clip, and the next line gives the keys to the tracks. If clip 11
  // is chosen at the end, the take has done it.
  selectionStore.getState().switchTrack(testId(1));
  shellStore.getState().setSelectedContextArea("tracks");
  await start();
  controller.handleLiveNoteOn(60, 90, performance.now());
  await sleep(BEAT_MS);
  controller.toggleRecording();
  await vi.waitFor(() => expect(shellStore.getState().areTracksMeant).toBe(false));
  expect(chosenClipIdOf(getAppView())).toBe(testId(11));
});

it("a take without notes leaves no clip that is still being stored for the start before it, which was given up", async () => {
  const { controller, clips, start, projectId } = await openRecording([]);
  transportStore.setState({ countInEnabled: false });
  // Makes the first clip and gives the start up again before storing it can have ended, as nothing
  // is awaited in between.
  controller.startRecording();
  expect(clips()).toHaveLength(1);
  controller.toggleRecording();
  // This take may still find the clip of the start before it. As no note is played, neither that
  // clip nor one of its own may stay.
  await start();
  controller.toggleRecording();
  await finishRecordingBeforeLeaving(projectId);
  expect(clips()).toEqual([]);
});

it("a take that ends before its song was ready says that nothing was recorded", async () => {
  const { controller, notify } = await openRecording([testClip(11, 1)]);
  const { promise: isReady, resolve } = Promise.withResolvers<void>();
  const { send } = WatchedHost.prototype;
  // Holds back whatever is sent to the host until isReady resolves, so the song can't get ready
  // during the test.
  const held = vi.spyOn(WatchedHost.prototype, "send").mockImplementation(async function (this: WatchedHost, request) {
    await isReady;
    await send.call(this, request);
  });
  // The real method is put back first. Resolving then lets the requests through that were held, so
  // nothing hangs on after the test.
  onTestFinished(() => {
    held.mockRestore();
    resolve();
  });
  // Changes the song, so that there is something which the host must hear of before it can play.
  await writeClipScript(testId(11), "N: D4 @1:1 → 1");
  controller.startRecording();
  // Stopped in the same turn as the start, when the song can't have begun yet.
  recordingCommands.current()!.stopRecording({ stopTransport: true });
  expect(notify.mock.calls).toEqual([["info", expect.stringContaining("Nothing was recorded")]]);
});

it("a take says that nothing was recorded when its song is late after the count-in, but not when it ends in that", async () => {
  const { controller, notify } = await openRecording([testClip(11, 1)]);
  const countIn = async () => {
    controller.startRecording();
    await until(() => getTransportCommandSnapshot().countInActive);
  };
  await countIn();
  controller.stopRecording({ stopTransport: true });
  // Whoever stops during the count-in knows that nothing has been recorded, so no notice is due.
  expect(notify).not.toHaveBeenCalled();
  await countIn();
  // Sets the clock 9 s ahead, far beyond the bar that is counted, while the song hasn't begun. To
  // the user it looks as if the take were running. The argument still reads the real clock,
  // because the spy passes calls on until it is given a value.
  const clock = vi.spyOn(performance, "now").mockReturnValue(performance.now() + 9000);
  controller.stopRecording({ stopTransport: true });
  // Put back before the checks, as code that still runs reads the same clock.
  clock.mockRestore();
  expect(notify.mock.calls).toEqual([["info", expect.stringContaining("Nothing was recorded")]]);
});

it("a take into which no notes came says so", async () => {
  const { start, notify, clips } = await openRecording([]);
  const trackName = () => getAppView().entities.tracks.get(testId(1))?.name;
  const before = trackName();
  // A step before the take, for the undo at the end to find.
  await updateTrack(testId(1), { name: "Solo" });
  transportStore.setState({ countInEnabled: false });
  await start();
  recordingCommands.current()!.stopRecording({ stopTransport: true });
  // Who has sung into a track for notes learns where sound goes.
  expect(notify.mock.calls).toEqual([["info", expect.stringMatching(/No notes came in.*add an audio track/)]]);
  // Of the clip that was made for it nothing stays, nor has an undo to take it back.
  await vi.waitFor(() => expect(clips()).toEqual([]));
  // Takes back the renaming, which came before the take. So neither the take nor its removed clip
  // has left a step in the history.
  await undoLastChange();
  expect([trackName(), clips()]).toEqual([before, []]);
});

// The advice depends on the track for notes: while that one is armed, it gets the take whatever is
// selected, so the audio track has to be armed too. Otherwise selecting it is enough.
it.each([
  ["select", false],
  ["arm", true],
])("a take into which no notes came says to %s the track for sound that there is", async (verb, recordArmed) => {
  const tracks = [testTrack(1, { recordArmed }), testTrack(2, { trackKind: "audio", name: "Voice" })];
  const { start, notify } = await openRecording([], tracks);
  transportStore.setState({ countInEnabled: false });
  await start();
  recordingCommands.current()!.stopRecording({ stopTransport: true });
  expect(notify.mock.calls).toEqual([["info", expect.stringContaining(`${verb} "Voice" before you press Record`)]]);
});

it("a take into which no notes came leaves those that others have written into its clip meanwhile", async () => {
  const { projectId, start, clips } = await openRecording([]);
  transportStore.setState({ countInEnabled: false });
  await start();
  const ravoscript = "N: D4 @1:1 → 1";
  // The track was empty, so the one clip there is must be the one that was made for this take.
  const [clipId] = [...getAppView().entities.clips.keys()];
  // Writes into the clip without going through the take. From here on, removing the clip would
  // destroy somebody's note, although the take itself has none.
  await submitProjectOps(projectId, [{ type: "clip.update", clipId: clipId!, patch: { ravoscript } }], undefined);
  recordingCommands.current()!.stopRecording({ stopTransport: true });
  await finishRecordingBeforeLeaving(projectId);
  expect(clips()).toMatchObject([{ notes: [ravoscript] }]);
});

it("a take without a track for it doesn't begin, and says so", async () => {
  const { controller, notify } = await openRecording([]);
  // No track is chosen and none is armed, which leaves the take without a place.
  selectionStore.getState().switchTrack(null);
  controller.startRecording();
  expect(recordingStore.getState().recordingStatus).toBe("idle");
  sessionStore.setState({ projectId: "" });
  controller.startRecording();
  const texts = ["no track to record on", "no project to record in"];
  // One notice for each of the two starts, and no other.
  expect(notify.mock.calls).toEqual(texts.map((text) => ["info", expect.stringContaining(text)]));
});

it("a take of notes that was asked for isn't made from the microphone", async () => {
  const tracks = [testTrack(1, { trackKind: "audio", recordArmed: true }), testTrack(2)];
  const { controller, notify } = await openRecording([], tracks);
  selectionStore.getState().switchTrack(testId(1));
  // The audio track is both selected and armed, while the one for notes is neither. The start is
  // refused with an explanation instead of taking the sound input or moving to a track that nobody
  // has chosen.
  controller.startRecording("midi");
  expect(recordingStore.getState().recordingStatus).toBe("idle");
  expect(notify.mock.calls).toEqual([["info", expect.stringContaining("is an audio track. Arm a MIDI track")]]);
});

// Three ways to fail one after the other: the host starts anew during the start, the start is
// given up, and the host can't be reached. Each has to end in idle with one notice.
it("a take whose song can't be played doesn't begin, and says why", async () => {
  const { controller, notify } = await openRecording([testClip(11, 1)]);
  const isIdle = () => recordingStore.getState().recordingStatus === "idle";
  controller.startRecording();
  await until(isTransportStarting);
  // Comes while the transport is still starting, so what had been prepared in the former host is
  // gone.
  tellOfHost("sidecar_restarted", { generation: 2, replayed: {} });
  await until(isIdle);
  expect(notify.mock.calls).toEqual([["warn", expect.stringContaining("Press Record again.")]]);
  notify.mockClear();
  // The next case must fail for its own reason, so the engine has to be ready again first.
  await until(() => transportStore.getState().playbackReadiness === "ready");

  // The status already says "recording" while the start is held, so here the take has to be taken
  // back and not merely prevented.
  const giveUp = holdStart();
  controller.startRecording();
  await until(() => recordingStore.getState().recordingStatus === "recording");
  giveUp();
  await until(isIdle);
  expect(notify.mock.calls).toEqual([["warn", expect.stringContaining("can't be played"), expect.any(Object)]]);
  notify.mockClear();

  // Now whatever is sent to the host fails, and the notice offers to reload the engine.
  const send = vi.spyOn(WatchedHost.prototype, "send").mockRejectedValue(new Error("The host is gone"));
  onTestFinished(() => send.mockRestore());
  controller.startRecording();
  await until(isIdle);
  expect(notify.mock.calls).toEqual([
    ["warn", expect.stringContaining("can't be played"), expect.objectContaining({ label: "Reload audio engine" })],
  ]);
});

it("a recorded sound lies on the armed track, without the bar that was counted", async () => {
  const tracks = [testTrack(1), testTrack(2, { trackKind: "audio", recordArmed: true })];
  // This clip ends at beat 8, exactly where the take begins, so it must stay as it is. The next
  // one begins at 40.5, for the second half of the test.
  const before = testClip(21, 2, { lengthBeats: 8, asset: knownSound });
  const next = testClip(22, 2, { startBeat: 40.5, asset: knownSound });
  const { controller, start, notify, projectId } = await openRecording([before, next], tracks);
  const host = standInCapture();
  // bind returns the function that takes the handlers away again, which is run when the test ends.
  onTestFinished(audioRecordingHandlers.bind(createAudioTakes(notify)));
  await runTransportCommand({ action: "seek", positionBeats: 8 });

  // The first start fails at the sound input. Its error is shown in the host's own words, and the
  // next start must work all the same.
  host.startCapture.mockResolvedValueOnce({ ok: false, error: "Audio input is in use." });
  controller.startRecording();
  await until(() => recordingStore.getState().recordingStatus === "idle");
  expect(notify).toHaveBeenLastCalledWith("error", "Audio input is in use.");

  await start();
  // A second start during a take neither ends it nor begins another.
  controller.startRecording();
  expect(notify).toHaveBeenLastCalledWith("info", expect.stringContaining("running already"));
  await sleep(4 * BEAT_MS);
  controller.stopRecording();
  // Unlike a take of notes, a sound takes time to be stored, which is a status of its own. The
  // toggle below must neither stop nor start anything during it.
  expect(recordingStore.getState().recordingStatus).toBe("committing");
  controller.toggleRecording();
  expect(notify).toHaveBeenLastCalledWith("info", expect.stringContaining("still being saved"));
  // The bar was counted at the former tempo.
  stageProjectSettingDraft(projectId, "tempo", { tempo: 120 });
  expect(await finishRecordingBeforeLeaving(projectId)).toBe(true);
  const take = getAppView().entities.clips.get(host.requestKey);
  expect(take).toMatchObject({ trackId: testId(2), startBeat: 8 });
  // What is skipped at the front of the sound is the counted bar, to within 0.05 s. Four beats
  // last 1 s at 250 ms each; at the new tempo they would be 2 s, and a second of the take would be
  // lost.
  expect(take!.audioState!.sourceStartSeconds).toBeCloseTo(host.countedInSeconds(), 1);
  // The song was recorded for four beats, 1 s. At least 0.875 s of that has to be heard after the
  // skipped part.
  expect(take!.audioState!.sourceDurationSeconds).toBeGreaterThan((3.5 * BEAT_MS) / 1000);
  expect(getAppView().entities.clips.get(before.id)).toMatchObject({ startBeat: 0, lengthBeats: 8 });
  // The take is in the project now, so the host is told to forget its own.
  expect(host.forgetTake).toHaveBeenCalledWith({ requestKey: host.requestKey });

  // A take over a loop that another page left behind.
  const committed = await host.commitClip();
  // So that its last pass has only just begun.
  const importResult = { ...committed.importResult, durationSeconds: 1.6 };
  const left = {
    ...committed,
    importResult,
    requestKey: testId(77),
    projectId,
    trackId: testId(2),
    startBeat: 40,
  };
  // Without timing, the place has to come from the line that is kept below. The missing frames are
  // there for the warning about gaps.
  const capture = { ...left.capture, timingAvailable: false, missingFrames: 128 };
  // The host names beat 90, but the kept loop begins at 40, and that is where the clip is
  // expected.
  host.recoverTakes.mockResolvedValueOnce({ ok: true, takes: [{ ...left, startBeat: 90, capture }] as never[] });
  const { clipName } = left.importResult;
  // At tempo 60, the half beat of this loop lasts 0.5 s. So 1.6 s are three whole passes and 0.1 s
  // of a fourth, and what is placed is one whole pass of 0.5 s.
  keepTakeLine({ ...left, clipName }, { loop: { startBeats: 40, endBeats: 40.5 }, endSeconds: null, tempo: 60 });
  // Has the same key but another clip name, so it must not be taken for the line of this sound. It
  // would give no loop and a tempo of 240.
  keepTakeLine({ ...left, clipName: "Recorded since" }, { loop: null, endSeconds: null, tempo: 240 });
  await recoverTakes(projectId, notify);
  // At the project's faster tempo, it reaches over what it was never played to. The one that is only dragged isn't written.
  const pass = { startBeat: 40, lengthBeats: 2, audioState: { sourceDurationSeconds: 0.5 } };
  expect(getAppView().entities.clips.get(testId(77))).toMatchObject(pass);
  // At 240 beats a minute, 0.5 s are two beats, so the pass covers 40 to 42. The clip that begins
  // within it still keeps its start.
  expect(getAppView().entities.clips.get(next.id)?.startBeat).toBe(40.5);
  expect(notify).toHaveBeenCalledWith("warn", expect.stringContaining("short gaps"));
  expect(notify).toHaveBeenLastCalledWith("info", expect.stringContaining('"Track 2"'));
});

/** A long sound takes seconds to be saved. This one waits until what this gives is called. */
function holdSaving({ commitClip }: ReturnType<typeof standInCapture>) {
  const commit = commitClip.getMockImplementation()!;
  const { promise: isSaved, resolve: save } = Promise.withResolvers<void>();
  // Applies to the next take alone; later ones are saved without waiting.
  commitClip.mockImplementationOnce(async () => {
    const answer = await commit();
    await isSaved;
    return answer;
  });
  return save;
}

it("leaves the user where he has gone while a sound was being saved", async () => {
  const known = testClip(11, 1, { startBeat: 64, asset: knownSound });
  const tracks = [testTrack(1, { trackKind: "audio" }), testTrack(2)];
  const { controller, start, notify, projectId } = await openRecording([known, testClip(21, 2)], tracks);
  onTestFinished(audioRecordingHandlers.bind(createAudioTakes(notify)));
  transportStore.setState({ countInEnabled: false });
  // Makes a whole take and runs the given step between its stop and its saving. Answers "the take"
  // when the new clip is the active one, and otherwise the id of the clip that is.
  const openAfterTake = async (meanwhile: () => void) => {
    const host = standInCapture();
    const save = holdSaving(host);
    await start();
    await sleep(2 * BEAT_MS);
    controller.stopRecording();
    meanwhile();
    save();
    await finishRecordingBeforeLeaving(projectId);
    expect(getAppView().entities.clips.has(host.requestKey)).toBe(true);
    return getAppView().activeClipId === host.requestKey ? "the take" : getAppView().activeClipId;
  };
  expect(await openAfterTake(() => {})).toBe("the take");
  // Opening the take would take the start back to it, and the next take would replace this one.
  const seek = () => void runTransportCommand({ action: "seek", positionBeats: 40 });
  expect(await openAfterTake(seek)).not.toBe("the take");
  // A clip that the user has opened in the meantime stays open.
  expect(await openAfterTake(() => selectionStore.getState().switchClip(testId(21)))).toBe(testId(21));
});

/** Ends when the store has been asked. It answers once what this gives is called. */
async function beginUndo(): Promise<() => Promise<void>> {
  const asked = Promise.withResolvers<void>();
  const answer = Promise.withResolvers<void>();
  // Holds the request with which an undo reaches the store and lets all others pass.
  page.intercept(async (channel, _, send) => {
    if (!channel.includes("apply-resolved-command")) return send();
    asked.resolve();
    await answer.promise;
    return send();
  });
  // Not awaited, as it can't end before the held request is answered.
  const isUndone = undoLastChange();
  await asked.promise;
  return async () => {
    // The interceptor goes first, so later requests aren't held. Then the waiting one is sent on,
    // and the caller gets control back when the undo is complete.
    page.intercept(null);
    answer.resolve();
    await isUndone;
  };
}

// The two values in left are what remains: whether the take's clip is there, and how many notes
// the edited clip has. In the first row the edit came before the take, so the undo removes the
// sound and leaves the note: [false, 1].
it.each([
  { what: "the take", edited: "before the take", left: [false, 1] },
  { what: "what was edited since", edited: "before the undo", left: [true, 0] },
  { what: "nothing when something was edited after it", edited: "after the undo", left: [true, 1] },
  { what: "nothing when that fails", edited: "before the take", fails: "saving", left: [false, 1] },
  { what: "nothing when its clip is refused", edited: "before the take", fails: "placing", left: [false, 1] },
  { what: "first what was edited since, then the take", edited: "before the undo", isTwice: true, left: [false, 0] },
  { what: "the take with the track that it needed", edited: "before the take", isTrackGone: true, left: [false, 1] },
  { what: "the take when an undo before it ends late", edited: "before the take", isUndoing: true, left: [false, 1] },
])(
  "an undo while a sound is being saved takes back $what",
  async ({ edited, fails, isUndoing, isTwice, isTrackGone, left }) => {
    const tracks = [testTrack(1, { trackKind: "audio" }), testTrack(2)];
    const known = testClip(11, 1, { startBeat: 64, asset: knownSound });
    const { controller, start, notify, projectId } = await openRecording([known, testClip(21, 2)], tracks);
    const host = standInCapture();
    // Comes before holdSaving, which picks up whatever answer is set at that time and delays it.
    if (fails === "saving") host.commitClip.mockResolvedValue({ ok: false, error: "The disk is full" } as never);
    const save = holdSaving(host);
    onTestFinished(audioRecordingHandlers.bind(createAudioTakes(notify)));
    // Writes the script in a gesture of its own and seals it, so that each call is exactly one
    // step to undo.
    const edit = async (script = "N: D4 @1:1 → 1") => {
      const gesture = beginHistoryGesture("note-edit", { clipId: testId(21), trackId: testId(2) });
      await writeClipScript(testId(21), script, { gesture });
      gesture.seal();
    };
    transportStore.setState({ countInEnabled: false });
    if (edited === "before the take") await edit();
    // Gives the earlier undo a step of its own. It turns the E4 back into the D4 of the first
    // edit, so the clip keeps one note.
    if (isUndoing) await edit("N: E4 @1:1 → 1");
    await start();
    await sleep(BEAT_MS);
    // The take's track goes while the take is running. A new one has to be made for the sound, and
    // the undo must remove it together with the clip.
    if (isTrackGone) await deleteTrack(testId(1));
    const endEarlierUndo = isUndoing && (await beginUndo());
    controller.stopRecording();
    // The earlier undo was asked for during the take but ends after the stop. It must not count as
    // an undo of the take.
    if (endEarlierUndo) await endEarlierUndo();
    if (edited === "before the undo") await edit();
    // The two undos are called one right after the other, without waiting, as when the keys are
    // pressed twice. The first has to find the edit and the second the take.
    const isUndone = isTwice ? Promise.all([undoLastChange(), undoLastChange()]) : undoLastChange();
    if (edited === "after the undo") await edit();
    // The sound isn't stored yet. This gives an undo that doesn't wait for it the time to take
    // back the wrong thing.
    await sleep(BEAT_MS);
    // Set up only now, so that the edits above still got through and just the placing of the clip
    // is refused.
    if (fails === "placing") {
      const refusal = { ok: false, error: { code: "INVALID", message: "The disk is full" } };
      page.intercept(async (channel, _, send) => (channel.includes("apply-local-mutation") ? refusal : send()));
      onTestFinished(() => page.intercept(null));
    }
    save();
    // Awaited after the sound was let through: an undo that waits for the take couldn't end
    // before.
    await isUndone;
    await finishRecordingBeforeLeaving(projectId);
    expect([getAppView().entities.clips.has(host.requestKey), playedNotes(testId(2)).length]).toEqual(left);
    // A failure is told once, and an undo during the saving isn't reported as one.
    expect(notify.mock.calls.filter(([type]) => type === "error")).toHaveLength(fails ? 1 : 0);
    // With its track deleted, one is left: the track that was made for the sound has gone with the
    // undo.
    expect(getAppView().entities.tracks.size).toBe(isTrackGone ? 1 : 2);
  },
);

it("no sound is thrown away, whatever is known of its place, and gaps before its start aren't told", async () => {
  // Lies far behind the takes at 8 and 500, so that those meet a free place. The stray sound
  // further down is aimed right at it.
  const known = testClip(11, 1, { startBeat: 2000, asset: knownSound });
  const { notify, projectId } = await openRecording([known], [testTrack(1, { trackKind: "audio" })]);
  const host = standInCapture();
  const answer = await host.commitClip();
  const bringBack = async (startBeat: number, capture: object = {}, sound: object = {}) => {
    const requestKey = crypto.randomUUID();
    const importResult = { ...answer.importResult, ...knownSound, ...sound };
    // The sound's first moment belongs to beat 0, and its last gap is 1 s in. Each case changes
    // only what it is about.
    const place = { placementBeat: 0, timingAvailable: true, missingFrames: 128, lastGapSeconds: 1 };
    const take = { ...answer, requestKey, importResult, capture: { ...answer.capture, ...place, ...capture } };
    // Lets the host offer this one sound as left behind, so that it takes the same way as after a
    // crash.
    host.recoverTakes.mockResolvedValueOnce({
      ok: true,
      takes: [{ ...take, projectId, trackId: testId(1), startBeat }] as never[],
    });
    notify.mockClear();
    await recoverTakes(projectId, notify);
    return { clip: getAppView().entities.clips.get(requestKey), told: notify.mock.calls.map(([, text]) => text) };
  };
  const isBack = expect.stringContaining("is back on the track");
  // A beat takes a quarter of a second.
  const counted = await bringBack(8);
  // From beat 0 to beat 8 are 2 s, so the first 2 s of the sound are skipped. The gap at 1 s lies
  // within them and isn't mentioned.
  expect(counted).toMatchObject({ clip: { startBeat: 8, audioState: { sourceStartSeconds: 2 } }, told: [isBack] });
  // The gap at 3 s is in the part that is heard, so it is told. The place at beat 8 now belongs to
  // the take before, so this one goes to another track.
  const again = await bringBack(8, { lastGapSeconds: 3 });
  // Another one may have been recorded there since.
  const hasOwnTrack = expect.stringContaining("Something else lies in your take's place.");
  expect(again.told).toEqual([hasOwnTrack, expect.stringContaining("short gaps"), isBack]);
  expect(again.clip).toMatchObject({ startBeat: 8, trackId: expect.not.stringContaining(testId(1)) });
  expect(getAppView().entities.clips.get(counted.clip!.id)).toEqual(counted.clip);
  // Beat 500 would be 125 s into the sound, behind its end. There is nothing to skip to, so the
  // whole sound is laid there from its beginning.
  const early = await bringBack(500);
  expect(early.clip).toMatchObject({ startBeat: 500, audioState: { sourceStartSeconds: 0 } });
  expect(early.told[0]).toContain("ended as it began");
  // Stopped as the song began: what lies there stays, and the sound gets the next free place.
  const stray = await bringBack(2002, { placementBeat: 2002 - 4 * (knownSound.durationSeconds - 0.05) });
  expect(stray.clip).toMatchObject({ startBeat: 2004, audioState: { sourceStartSeconds: 0 } });
  // Beat 2002 lies inside this clip. The sound went behind it, to 2004, and took nothing from it.
  expect(getAppView().entities.clips.get(known.id)).toMatchObject({ startBeat: 2000, lengthBeats: known.lengthBeats });

  // Forgets the calls for the sounds that were placed, so that the last check speaks of the
  // refused one alone.
  host.forgetTake.mockClear();
  // Its content hash isn't that of the known sound, and the project refuses the clip. The host
  // must then not forget the sound, as it has the only copy.
  const refused = await bringBack(8, {}, { contentHash: "b".repeat(64) });
  expect(refused).toEqual({ clip: undefined, told: [expect.stringContaining("It is kept: open another project")] });
  expect(host.forgetTake).not.toHaveBeenCalled();
});

it("names what a sound has taken the place of, also where that is only a part", async () => {
  // Begins two beats before the take and is as long as the whole sound at 240 beats a minute.
  const known = testClip(11, 1, { startBeat: 6, lengthBeats: 4 * knownSound.durationSeconds, asset: knownSound });
  const { notify, projectId } = await openRecording([known], [testTrack(1, { trackKind: "audio" })]);
  const host = standInCapture();
  const answer = await host.commitClip();
  const importResult = { ...answer.importResult, ...knownSound };
  const placement = { placementBeat: 8, timingAvailable: true };
  const capture = { ...answer.capture, ...placement, frameCount: 1, outputFilePath: "take.wav" };
  const place = { projectId, trackId: testId(1), startBeat: 8, loop: null, endSeconds: null, tempo: 240 };
  const record = async () => {
    notify.mockClear();
    // A new key makes each call a take of its own and not a repetition of the one before.
    await commitAudioTake({ ...answer, ...place, importResult, capture, requestKey: crypto.randomUUID() }, notify);
    return notify.mock.calls.map(([, text]) => text);
  };
  // The clip begins at 6 and the take at 8, so two beats of the clip are left in front of it.
  expect(await record()).toEqual([expect.stringContaining("has replaced a part of “Clip 11”.")]);
  // Lies exactly over the take before, of which nothing is left.
  expect(await record()).toEqual([expect.stringContaining("has replaced “Take”.")]);
  // Undone before there was time to say so, it has replaced nothing.
  host.forgetTake.mockImplementationOnce(async () => {
    await undoLastChange();
    return { ok: true };
  });
  expect(await record()).toEqual([]);
});

// The loop below has 16 beats, 4 s at a tempo of 240. 6.5 s end 2.5 s into the second pass, 10.5 s
// equally far into the third. 11.9 s are 0.1 s short of three passes, which counts as stopped with
// the third.
it.each([
  ["in the second pass over a loop", 6.5, "To get what you played after it, pull the clip's end."],
  [
    "in the third",
    10.5,
    "pull the clip's end. For the pass before, open the Inspector in its editor, and take 4 s off",
  ],
  ["with the third", 11.9, "the last pass over the loop. For the pass before"],
])("says where the rest is of a sound that was stopped %s", async (_, durationSeconds, text) => {
  const known = testClip(11, 1, { startBeat: 2000, asset: knownSound });
  const { notify, projectId } = await openRecording([known], [testTrack(1, { trackKind: "audio" })]);
  const answer = await standInCapture().commitClip();
  const importResult = { ...answer.importResult, ...knownSound, durationSeconds };
  const capture = { ...answer.capture, placementBeat: 8, timingAvailable: true, frameCount: 1, outputFilePath: "" };
  const loop = { startBeats: 8, endBeats: 24 };
  const place = { projectId, trackId: testId(1), startBeat: 8, loop, endSeconds: null, tempo: 240 };
  // Goes straight to the placing, with a made-up length, so that no real passes have to be
  // recorded.
  await commitAudioTake({ ...answer, ...place, importResult, capture, requestKey: crypto.randomUUID() }, notify);
  // There must be exactly one notice, which holds all that the user has to know about the rest.
  expect(notify.mock.calls).toEqual([["info", expect.stringContaining(text)]]);
});

it("replaces nothing as its project is left, after which nothing can be undone", async () => {
  const known = testClip(11, 1, { lengthBeats: 4 * knownSound.durationSeconds, asset: knownSound });
  const { start, notify, projectId } = await openRecording([known], [testTrack(1, { trackKind: "audio" })]);
  const host = standInCapture();
  onTestFinished(audioRecordingHandlers.bind(createAudioTakes(notify)));
  const [trackId, laneId] = [testId(1), "volume"];
  const target = { kind: "track", trackId, param: "volume" } as const;
  // The lane has the value 0 everywhere, so what the take writes can be told from what was there.
  await createAutomationLane({ projectId, laneId, target, staticValue: 0, playheadBeat: 1000 });
  transportStore.setState({ countInEnabled: false });
  await start();
  const lane = getAppView().entities.automationLanes.get(laneId)!;
  automationRecorder.ensureSession({ targetKey: laneId, laneId, trackId, projectId, mode: "write" }, lane);
  // A point at beat 1 with a value of -20, as if a control had been moved during the take.
  automationRecorder.recordWritePoint(laneId, 1, -20);
  onTestFinished(followTransportForRecording());
  await sleep(2 * BEAT_MS);
  // The take is still running: this call has to end it as one that is being left, for which no
  // undo will follow.
  await finishRecordingBeforeLeaving(projectId);
  const { clips, automationLanes } = getAppView().entities;
  const written = automationLanes.get(laneId)!;
  // The automation that was recorded is kept at beat 1, and far behind the take the lane still has
  // its former value.
  expect([1, 1000].map((beat) => sampleAutomationValue(written, beat))).toEqual([-20, 0]);
  expect(clips.get(known.id)).toMatchObject({ startBeat: known.startBeat, lengthBeats: known.lengthBeats });
  // The known clip lies where the take was made. Instead of replacing it, the sound goes to
  // another track.
  expect(clips.get(host.requestKey)).toMatchObject({ trackId: expect.not.stringContaining(testId(1)) });
  expect(notify).toHaveBeenCalledWith("info", expect.stringContaining("Something else lies in your take's place."));
});

it("begins the next try where the undone take began, also when an earlier clip is chosen again", async () => {
  const clips = [11, 12].map((number) => testClip(number, 1, { startBeat: number * 1000, asset: knownSound }));
  const { notify, projectId } = await openRecording(clips, [testTrack(1, { trackKind: "audio" })]);
  // The chosen clip begins at beat 11,000, far from the place at 20 where the take is made.
  selectionStore.getState().switchClip(testId(11));
  transportStore.getState().setPlaybackStartPosition(20);
  const answer = await standInCapture().commitClip();
  const importResult = { ...answer.importResult, ...knownSound };
  const capture = { ...answer.capture, placementBeat: 20, timingAvailable: true, frameCount: 1, outputFilePath: "" };
  const place = { projectId, trackId: testId(1), startBeat: 20, loop: null, endSeconds: null, tempo: 240 };
  await commitAudioTake({ ...answer, ...place, importResult, capture, requestKey: crypto.randomUUID() }, notify);
  await undoLastChange();
  // The undo chooses the earlier clip again. That choice must not take the start to beat 11,000,
  // as the next try belongs at 20.
  expect([chosenClipIdOf(getAppView()), transportStore.getState().playbackStartPosition]).toEqual([testId(11), 20]);
});

it("says so when nothing came in", async () => {
  const { notify, projectId } = await openRecording(
    [testClip(11, 1, { startBeat: 2000, asset: knownSound })],
    [testTrack(1, { trackKind: "audio" })],
  );
  const host = standInCapture();
  const answer = await host.commitClip();
  const { contentHash, durationSeconds } = knownSound;
  // What the sound's stored picture of its levels looks like, with the hash and the length of the
  // known sound. The lowest and highest values are added for each case.
  const picture = {
    version: 3,
    contentHash,
    durationSeconds,
    channels: 1,
    sampleRate: 48_000,
    frameCount: 1,
    createdAt: 0,
  };
  const readPeakCache = vi.fn();
  // The page has no such bridge by itself, so it is put there for this test and set to undefined
  // afterwards.
  Object.assign(globalThis.corvaneDesktop!, { audioImport: { readPeakCache } });
  onTestFinished(() => void Object.assign(globalThis.corvaneDesktop!, { audioImport: undefined }));
  const warnings = async (peak: number) => {
    // The lowest value is -peak and the highest is 0, so the peak has to be found on the negative
    // side as well.
    readPeakCache.mockResolvedValue({ ok: true, entry: { ...picture, min: [0, -peak], max: [0, 0] } });
    const importResult = { ...answer.importResult, ...knownSound };
    const take = {
      ...answer,
      requestKey: crypto.randomUUID(),
      importResult,
      projectId,
      trackId: testId(1),
      startBeat: 8,
    };
    host.recoverTakes.mockResolvedValueOnce({ ok: true, takes: [take] as never[] });
    notify.mockClear();
    await recoverTakes(projectId, notify);
    // Leaves out the notice that the take is back, which comes in both cases and is of another
    // kind.
    return notify.mock.calls.filter(([type]) => type === "warn").map(([, text]) => text);
  };
  // A peak of 0.0005 is about -66 dB of full scale, which is as good as silence. 0.5 is a clear
  // signal.
  expect(await warnings(0.0005)).toEqual([expect.stringMatching(/no sound came in.*only the first two/)]);
  expect(await warnings(0.5)).toEqual([]);
});

it("a sound that was left behind before the song began replaces nothing", async () => {
  const known = testClip(11, 1, { asset: knownSound });
  const { controller, notify, projectId } = await openRecording([known], [testTrack(1, { trackKind: "audio" })]);
  const host = standInCapture();
  onTestFinished(audioRecordingHandlers.bind(createAudioTakes(notify)));
  const startCapture = host.startCapture as unknown as Mock<(take: TakeDestination) => Promise<object>>;
  controller.startRecording();
  // The input has been asked for, and with the count-in on, the song hasn't begun.
  await until(() => startCapture.mock.calls.length > 0);
  const [destination] = startCapture.mock.calls[0]!;
  const answer = await host.commitClip();
  // The sound gets the name that the running start has given to its take, so that the two are
  // matched.
  const importResult = { ...answer.importResult, ...knownSound, clipName: destination.clipName };
  // Neither a timing nor a beat is known, as for a sound that ended before the first beat.
  const capture = { ...answer.capture, timingAvailable: false, placementBeat: null };
  const left = { ...answer, ...destination, importResult, capture };
  // Recovered while the start is still under way, so whatever it has noted about the take is there
  // to be found.
  host.recoverTakes.mockResolvedValueOnce({ ok: true, takes: [left] as never[] });
  await recoverTakes(projectId, notify);
  controller.stopRecording();
  const { clips } = getAppView().entities;
  expect(clips.get(known.id)).toMatchObject({ startBeat: 0, lengthBeats: known.lengthBeats });
  // It lies right behind the known clip, where nothing had to make room.
  expect(clips.get(host.requestKey)).toMatchObject({ startBeat: known.lengthBeats });
});

it("a sound is kept when the song goes back while its input opens", async () => {
  const tracks = [testTrack(1, { trackKind: "audio" })];
  const { controller, start, notify, projectId } = await openRecording(
    [testClip(11, 1, { asset: knownSound })],
    tracks,
  );
  const host = standInCapture();
  onTestFinished(audioRecordingHandlers.bind(createAudioTakes(notify)));
  const open = host.startCapture.getMockImplementation()!;
  // Moves the song from 40 to 8 after the take was asked for and before its sound comes in.
  host.startCapture.mockImplementationOnce(async () => {
    await runTransportCommand({ action: "seek", positionBeats: 8 });
    return await open();
  });
  await runTransportCommand({ action: "seek", positionBeats: 40 });
  await runTransportCommand({ action: "play" });
  await start();
  await sleep(4 * BEAT_MS);
  controller.stopRecording();
  await finishRecordingBeforeLeaving(projectId);
  const take = getAppView().entities.clips.get(host.requestKey);
  // The place must be where the song was when the sound arrived, and not the beat 40 at which
  // Record was pressed.
  expect(Math.abs(take!.startBeat - 8)).toBeLessThan(0.5);
  expect(take!.lengthBeats).toBeGreaterThan(3);
});

it("a sound never gets into another project that is opened while it is looked at", async () => {
  const { start, controller, notify } = await openRecording([], [testTrack(1, { trackKind: "audio" })]);
  const host = standInCapture();
  onTestFinished(audioRecordingHandlers.bind(createAudioTakes(notify)));
  const other = testId(880_002);
  // This is called when the finished sound is looked at. The other project is opened in the middle
  // of that, which is the last chance for the take to go astray.
  const readPeakCache = vi.fn(async () => {
    await openProject(testProject(other, [testTrack(3)], [testClip(31, 3, { asset: knownSound })]));
    return { ok: false };
  });
  Object.assign(globalThis.corvaneDesktop!, { audioImport: { readPeakCache } });
  onTestFinished(() => void Object.assign(globalThis.corvaneDesktop!, { audioImport: undefined }));
  onTestFinished(() => closeProjectProjection(other, { wasActive: true }));
  transportStore.setState({ countInEnabled: false });
  await start();
  await sleep(BEAT_MS);
  controller.stopRecording();
  await until(() => recordingStore.getState().recordingStatus === "idle");
  expect(readPeakCache).toHaveBeenCalled();
  // The other project is open and has nothing but its own clip.
  expect([getAppView().projectId, ...getAppView().entities.clips.keys()]).toEqual([other, testId(31)]);
  // The sound was placed nowhere, so the host has to keep it for its own project.
  expect(host.forgetTake).not.toHaveBeenCalled();
});

it("says how to record a voice whose track was armed, but not selected", async () => {
  // Both tracks are armed, and the one for notes gets the take. The advice is therefore to select
  // this one, and not to arm it.
  const voice = testTrack(2, { name: "Voice", trackKind: "audio", recordArmed: true });
  const { start, notify } = await openRecording([], [testTrack(1, { recordArmed: true }), voice]);
  transportStore.setState({ countInEnabled: false });
  await start();
  recordingCommands.current()!.stopRecording({ stopTransport: true });
  expect(notify).toHaveBeenLastCalledWith("info", expect.stringMatching(/No notes came in.*select "Voice" before/));
});

it("says which one of several armed tracks is recorded, and again only when it is another", async () => {
  const tracks = [1, 2].map((id) => testTrack(id, { presetId: "Saw Wave", recordArmed: true }));
  const { controller, start, notify } = await openRecording([testClip(11, 1), testClip(21, 2)], tracks);
  transportStore.setState({ countInEnabled: false });
  // Two takes on the same track: the notice must come with the first and not again with the
  // second.
  for (const pitch of [60, 62]) {
    await start();
    controller.handleLiveNoteOn(pitch, 90, performance.now());
    controller.stopRecording();
    await finishRecordingBeforeLeaving(getAppView().projectId);
  }
  // Both notes went to the selected track, and the other armed one stayed empty.
  expect([playedNotes().length, playedNotes(testId(2))]).toEqual([2, []]);
  expect(notify.mock.calls).toEqual([["info", expect.stringContaining('"Track 1"')]]);
  // Now another of the armed tracks gets the take, so the notice is due once more.
  selectionStore.getState().switchTrack(testId(2));
  await start();
  controller.stopRecording();
  expect(notify).toHaveBeenCalledWith("info", expect.stringContaining('"Track 2"'));
});

it("goes to the track that was armed here, else to one that another device has armed, and says so when another is selected", async () => {
  // The drums are armed in the project as it is opened, which stands for an arm from another
  // device. Arming through toggleTrackRecordArm counts as done here.
  const [drums, guitar, keys] = [{ recordArmed: true }, {}, {}].map((fields, index) =>
    testTrack(index + 1, { presetId: "Saw Wave", ...fields }),
  );
  const { controller, start, notify } = await openRecording([], [drums!, guitar!, keys!]);
  selectionStore.getState().switchTrack(keys!.id);
  transportStore.setState({ countInEnabled: false });
  const record = async () => {
    await start();
    controller.handleLiveNoteOn(60, 90, performance.now());
    controller.stopRecording();
    await finishRecordingBeforeLeaving(getAppView().projectId);
    // A take chooses the clip it went into, so the keys track is selected again for the next one.
    selectionStore.getState().switchTrack(keys!.id);
    return [drums, guitar, keys].map((track) => playedNotes(track!.id).length);
  };
  // Although the keys are selected, the armed drums get the take, and the notice tells how to
  // change that.
  expect(await record()).toEqual([1, 0, 0]);
  expect(notify.mock.calls).toEqual([["info", expect.stringContaining('To record on "Track 3", arm')]]);
  await toggleTrackRecordArm(guitar!.id);
  // The drums are still armed, but the guitar was armed here and goes first.
  expect(await record()).toEqual([1, 1, 0]);
  // Disarms the drums, so that the guitar is the only armed track left.
  await toggleTrackRecordArm(drums!.id);
  await record();
  expect(notify).toHaveBeenLastCalledWith(
    "info",
    expect.stringContaining('"Track 2" is armed, so this take goes there.'),
  );
});

it("says once why keys are silent while an audio track is armed, but for a take that the agent has asked for", async () => {
  const tracks = [testTrack(1, { name: "Bass" }), testTrack(2, { trackKind: "audio", recordArmed: true })];
  const { controller, notify } = await openRecording([], tracks);
  // While this is bound, the keys belong to the first track for the agent's take, and there is
  // nothing to explain.
  const endTake = agentTakeTrack.bind(testId(1));
  controller.handleLiveNoteOn(60, 100, performance.now());
  expect(notify).not.toHaveBeenCalled();
  endTake();
  // Two keys but one notice, or every touch of a silent keyboard would bring another.
  for (const pitch of [60, 62]) controller.handleLiveNoteOn(pitch, 100, performance.now());
  expect(notify.mock.calls).toEqual([["info", expect.stringContaining('Disarm it to hear "Bass"')]]);
});

it("plays the sample that somebody has put on the sampler while it is recorded, not the instrument below", async () => {
  const { assetId, contentHash, byteLength } = knownSound;
  const tracks = [testTrack(1, { presetId: "Saw Wave" }), testTrack(2, { trackKind: "audio" })];
  const { controller } = await openRecording([testClip(21, 2, { asset: knownSound })], tracks);
  const samplerSample = { asset: { assetId, contentHash, byteLength }, label: "Voice", rootMidiNote: 60 };
  await updateTrack(testId(1), { presetId: "GrandPiano:default", deviceKind: "sampler" });
  // The piano preset is still set on the track, so the sample has to win over it.
  await updateTrack(testId(1), { instrumentSource: { samplerSample } });
  const prepare = vi.spyOn(getPlaybackControls()!, "prepareTrack");
  controller.startRecording();
  // Exactly one sound is prepared, and it is the sample. Preparing the piano as well would fail
  // here.
  await vi.waitFor(() => expect(prepare.mock.calls).toEqual([[testId(1), `UserSample-${assetId}:default`]]));
  controller.stopRecording();
});

it("leaves no track out of tune whose pitch wheel is let go when another one is chosen", async () => {
  const { controller } = await openRecording([], [testTrack(1), testTrack(2)]);
  const bend = vi.spyOn(getPlaybackControls()!, "setSynthPitchBend");
  // 0xe0 is the pitch wheel, with the low and then the high seven bits of its place. With the low
  // ones at 0, the bend is (place - 64) / 64: 96 gives 0.5, 80 gives 0.25 and 64 gives 0.
  const turnWheel = (place: number) =>
    controller.handleMidiInputMessage({ data: Uint8Array.of(0xe0, 0, place), timeStamp: performance.now() });
  turnWheel(96);
  selectionStore.getState().switchTrack(testId(2));
  turnWheel(80);
  turnWheel(64);
  // Track 1 goes back to 0 before track 2 is bent. Otherwise the wheel, which now turns track 2,
  // would leave it half way up.
  expect(bend.mock.calls).toEqual([
    [testId(1), 0.5],
    [testId(1), 0],
    [testId(2), 0.25],
    [testId(2), 0],
  ]);
});

it("a sound whose input is gone ends, and is kept", async () => {
  const tracks = [testTrack(1, { trackKind: "audio" })];
  const { start, notify } = await openRecording([testClip(11, 1, { startBeat: 64, asset: knownSound })], tracks);
  const host = standInCapture();
  onTestFinished(audioRecordingHandlers.bind(createAudioTakes(notify)));
  onTestFinished(() => void Object.assign(trouble, { lastError: null }));
  transportStore.setState({ countInEnabled: false });
  await start();
  await sleep(2 * BEAT_MS);
  // The input disappears in the middle of the take, as the engine would report it. Nobody presses
  // stop: the take has to end by itself.
  trouble.lastError = { code: "device_lost", message: "The microphone is gone.", recoverable: true };
  await until(() => recordingStore.getState().recordingStatus === "idle");
  // Notices of the kind "info" are left out, so this checks that the loss is told once and nothing
  // else goes wrong.
  expect(notify.mock.calls.filter(([type]) => type !== "info")).toEqual([["error", "The microphone is gone."]]);
  expect(getAppView().entities.clips.get(host.requestKey)).toMatchObject({ trackId: testId(1) });
});

const endHost = () => tellOfHost("sidecar_exited", { generation: 1, recoverable: true, attempt: 1, maxAttempts: 3 });

// The end of the host is told either by its exit or by the start of the next one, generation 2.
// Both must end the take.
it.each([
  ["during the take", endHost],
  ["before it, and a new one starts", () => tellOfHost("sidecar_restarted", { generation: 2, replayed: {} })],
])("notes whose host has ended end, and are kept: %s", async (_, tell) => {
  const { controller, start, notify } = await openRecording([testClip(11, 1)]);
  transportStore.setState({ countInEnabled: false });
  await start();
  controller.handleLiveNoteOn(60, 90, performance.now());
  await sleep(BEAT_MS);
  tell();
  // Looked at in the same turn as the event, so the status must not wait for the notes to be
  // saved.
  expect(recordingStore.getState().recordingStatus).toBe("idle");
  expect(notify.mock.calls).toEqual([["warn", expect.stringContaining("What was recorded is kept")]]);
  await until(() => playedNotes().length === 1);
});

// In the last case the sound is no longer being recorded but still being stored when the reload
// begins.
it.each([
  ["midi", false],
  ["audio", false],
  ["audio", true],
] as const)(
  "a take ends before its engine is reloaded, and is kept: %s, stopped before: %s",
  async (trackKind, isStopped) => {
    const known = testClip(11, 1, { startBeat: 64, ...(trackKind === "audio" && { asset: knownSound }) });
    const { controller, start } = await openRecording([known], [testTrack(1, { trackKind })]);
    const host = standInCapture();
    onTestFinished(audioRecordingHandlers.bind(createAudioTakes(vi.fn())));
    transportStore.setState({ countInEnabled: false });
    await start();
    controller.handleLiveNoteOn(60, 90, performance.now());
    await sleep(BEAT_MS);
    if (isStopped) {
      const commit = host.commitClip.getMockImplementation()!;
      // Answers a beat late, so that the reload meets the take while it is being saved.
      host.commitClip.mockImplementationOnce(async () => {
        await sleep(BEAT_MS);
        return commit();
      });
      controller.stopRecording();
    }
    // Not awaited yet, because the checks are about the moment at which the engine stops being
    // ready.
    const isReloaded = getPlaybackControls()!.debug.recoverAudioEngine();
    await until(() => transportStore.getState().playbackReadiness !== "ready");
    // The take must have ended before the engine goes, and not as a consequence of its going.
    expect(recordingStore.getState().recordingStatus).toBe("idle");
    // Notes may still be on their way into the project. A sound has to be there already, as the
    // host that holds it goes next.
    if (trackKind === "midi") await until(() => playedNotes().length === 1);
    else expect(getAppView().entities.clips.get(host.requestKey)).toMatchObject({ trackId: testId(1) });
    await isReloaded;
  },
);

it("a sound whose host has ended ends, and is kept; before it has begun, it doesn't begin", async () => {
  const tracks = [testTrack(1, { trackKind: "audio" })];
  const { start, notify, controller } = await openRecording(
    [testClip(11, 1, { startBeat: 64, asset: knownSound })],
    tracks,
  );
  const host = standInCapture();
  onTestFinished(audioRecordingHandlers.bind(createAudioTakes(notify)));
  const status = () => recordingStore.getState().recordingStatus;
  controller.startRecording();
  // The input has been asked for, but the song is still being counted in: there is nothing to keep
  // yet.
  await until(() => host.startCapture.mock.calls.length === 1);
  endHost();
  await until(() => status() === "idle");
  // An error with the advice to try again, as this take never began.
  expect(notify.mock.calls).toEqual([["error", expect.stringContaining("Press Record again.")]]);

  transportStore.setState({ countInEnabled: false });
  await start();
  await sleep(BEAT_MS);
  endHost();
  await until(() => status() === "idle");
  // This time the sound had begun, so what came in before the host ended lies on the track.
  expect(getAppView().entities.clips.get(host.requestKey)).toMatchObject({ trackId: testId(1) });
});

describe("a take is judged by the loop under which it was played, when", () => {
  /**
   * Strikes a note at each of these beats, counted from the start, and does something else at another. A busy machine hears of a
   * key late, but always when it was pressed.
   */
  async function play(
    from: number,
    strikes: readonly number[],
    [changeAt, change]: readonly [beat: number, change: () => unknown],
    { controller }: Awaited<ReturnType<typeof openRecording>>,
    stopAt: number,
  ) {
    // Finds the time at which the song was at the given beat. With the playhead at 16.4 and a
    // start at 16, that was 0.4 beats or 100 ms ago.
    const beginMs = performance.now() - (readPlayheadBeats() - from) * BEAT_MS;
    const at = async (beat: number, act: (timeMs: number) => unknown) => {
      const timeMs = beginMs + beat * BEAT_MS;
      await sleep(timeMs - performance.now());
      act(timeMs);
    };
    // A velocity of 0 stands for letting the key go.
    const strike = (pitch: number, velocity: number) => (timeMs: number) =>
      velocity ? controller.handleLiveNoteOn(pitch, velocity, timeMs) : controller.handleLiveNoteOff(pitch, timeMs);
    // All steps are timed from the same start and run side by side, so a late one doesn't push the
    // others back. Each key is held for 0.4 beats.
    await Promise.all([
      ...strikes.flatMap((beat, index) => [at(beat, strike(60 + index, 90)), at(beat + 0.4, strike(60 + index, 0))]),
      at(changeAt, change),
      at(stopAt, () => controller.stopRecording()),
    ]);
    await finishRecordingBeforeLeaving(getAppView().projectId);
  }
  const loop = (startBeats: number, endBeats: number, enabled = true) =>
    runTransportCommand({ action: "loop", startBeats, endBeats, enabled });
  // Rounded to half beats, as the strikes below are at whole and half ones.
  const starts = () => playedNotes().map(([pitch, beat]) => [pitch, Math.round(beat! * 2) / 2]);

  // The song is already playing when this returns. The take joins it, so a loop can be set or
  // changed around a running song.
  async function playFrom(positionBeats: number, ravoscript = "") {
    const recording = await openRecording([testClip(11, 1, { lengthBeats: 32, ravoscript })]);
    transportStore.setState({ countInEnabled: false });
    await runTransportCommand({ action: "seek", positionBeats });
    await runTransportCommand({ action: "play" });
    return recording;
  }

  it("a loop is switched on behind it", async () => {
    const recording = await playFrom(16);
    await recording.start();
    // The loop comes at 3.7, after the last key. The notes were played at 16.5 to 19.5 without a
    // loop and must stay there. Folded into the loop, the first would land at 0.5.
    await play(16, [0.5, 1.5, 3.5], [3.7, () => loop(0, 4)], recording, 4.2);
    expect(starts()).toEqual([
      [60, 16.5],
      [61, 17.5],
      [62, 19.5],
    ]);
  });

  it("its loop is shortened", async () => {
    const recording = await playFrom(0);
    await loop(0, 8);
    await recording.start();
    // The last two keys fall between 4 and 8, inside the loop as it was. Judged by the shorter
    // one, they would move to 0.5 and 1.5.
    await play(0, [2, 4.5, 5.5], [6.5, () => loop(0, 4)], recording, 7);
    expect(starts()).toEqual([
      [60, 2],
      [61, 4.5],
      [62, 5.5],
    ]);
  });

  it("it replaces a loop that is switched on behind it", async () => {
    // These are beats 0, 2 and 17. The last lies where the take begins, the others in the loop
    // that is switched on later.
    const recording = await playFrom(16, "N: C3 @1:1 → 0.5\nN: D3 @1:3 → 0.5\nN: E3 @5:2 → 0.5");
    recordingStore.setState({ loopRecordMode: "replace" });
    await recording.start();
    // The take ends 1.5 beats after the loop was switched on. By then it has gone over beat 0,
    // whose note is replaced, but not over beat 2. Beat 17 was passed without a loop, so nothing
    // is replaced there.
    await play(16, [], [2, () => loop(0, 4)], recording, 3.5);
    expect(starts()).toEqual([
      [50, 2],
      [52, 17],
    ]);
  });

  it("its loop is switched off just before its end", async () => {
    const recording = await playFrom(0, "N: C3 @1:2 → 0.5\nN: E3 @2:2 → 0.5");
    await loop(0, 4);
    recordingStore.setState({ loopRecordMode: "replace" });
    await recording.start();
    // The third pass runs from 8 to 12, and the loop is switched off at 11.5. The key at 10 is
    // beat 2 of that pass, which has replaced the earlier ones at 1.5 and 5 as well as the clip's
    // note at beat 1. The note at beat 5 lies outside the loop.
    await play(0, [1.5, 5, 10], [11.5, () => loop(0, 4, false)], recording, 11.75);
    expect(starts()).toEqual([
      [62, 2],
      [52, 5],
    ]);
  });

  it.each([
    ["a loop is switched on behind the sound", () => loop(0, 4)],
    ["the sound's playhead is set elsewhere", () => runTransportCommand({ action: "seek", positionBeats: 40 })],
  ])("%s", async (_, change) => {
    // Lies at beats 8 to 12, in the way of a sound that would run on from 0 to 10.
    const sung = testClip(12, 1, { startBeat: 8, lengthBeats: 4, asset: knownSound });
    const recording = await openRecording([sung], [testTrack(1, { trackKind: "audio" })]);
    const host = standInCapture();
    onTestFinished(audioRecordingHandlers.bind(createAudioTakes(recording.notify)));
    transportStore.setState({ countInEnabled: false });
    await runTransportCommand({ action: "seek", positionBeats: 0 });
    await recording.start();
    // The change at 5 takes the song elsewhere, while the input is still recording until 10. What
    // comes after the change doesn't belong on the beats behind 5.
    await play(0, [], [5, change], recording, 10);
    const [kept, take] = [sung.id, host.requestKey].map((id) => getAppView().entities.clips.get(id)!);
    expect(kept).toMatchObject({ startBeat: 8, lengthBeats: 4 });
    // It ends there, and not at the tenth beat. On a busy machine the playhead is set late.
    expect(take!.lengthBeats).toBeGreaterThan(4.5);
    expect(take!.lengthBeats).toBeLessThan(9);
  });
});

describe("a pass that replaces the one before leaves", () => {
  // Waits until a beat that is counted on from the song's start, over the ends of the passes.
  const at = (beginMs: number, beat: number) => sleep(beginMs + beat * BEAT_MS - performance.now());
  const pitches = () => playedNotes().map(([pitch]) => pitch);

  it("nothing of notes that it has gone over, and says so", async () => {
    const { controller, start, notify } = await openRecording([testClip(11, 1, { lengthBeats: 4 })]);
    const beginMs = await startReplacing(start, 4);
    await at(beginMs, 1);
    controller.handleLiveNoteOn(60, 90, performance.now());
    controller.handleLiveNoteOff(60, performance.now());
    // Beat 3 of the second pass, which has thus gone over the note at beat 1 without a new one.
    await at(beginMs, 7);
    recordingCommands.current()!.stopRecording();
    // Keys did come in, so a notice that no notes came would be wrong. This one says what has
    // become of them.
    expect(notify.mock.calls).toEqual([["info", expect.stringContaining("has replaced them")]]);
  });

  it("the notes in the loop when nothing was played and the studio ends, after which nothing can be undone", async () => {
    const clip = testClip(11, 1, { lengthBeats: 4, ravoscript: "N: C3 @1:2 → 0.5" });
    const { start } = await openRecording([clip]);
    // Beat 1 of the second pass: a whole silent pass has gone over the note, which would otherwise
    // be cleared.
    await at(await startReplacing(start, 4), 5);
    window.dispatchEvent(new Event("pagehide"));
    await finishRecordingBeforeLeaving(getAppView().projectId);
    // The clip's own C3 is still there. Clearing it is only done while an undo can bring it back.
    expect(pitches()).toEqual([48]);
  });

  it("the notes of the clips behind its own", async () => {
    const first = testClip(11, 1, { lengthBeats: 4, ravoscript: "N: C3 @1:2 → 0.5" });
    const second = testClip(12, 1, { startBeat: 4, lengthBeats: 4, ravoscript: "N: D3 @1:2 → 0.5" });
    const { controller, start } = await openRecording([first, second]);
    const beginMs = await startReplacing(start, 8);
    // The loop reaches to 8, but the muting ends at 4 with the take's own clip. The second clip is
    // still heard, as its notes will stay.
    expect(getLoopReplaceMute()).toEqual({ trackId: testId(1), loopStart: 0, loopEnd: 4 });
    await at(beginMs, 2.5);
    controller.handleLiveNoteOn(60, 90, performance.now());
    await at(beginMs, 3);
    controller.handleLiveNoteOff(60, performance.now());
    // The next pass has begun, and is far from the note also on a busy machine.
    await at(beginMs, 8.5);
    controller.stopRecording();
    await finishRecordingBeforeLeaving(getAppView().projectId);
    // The second pass ended at about 0.5, before it came to the 60 at beat 2.5, so that note
    // stays. The C3 of the first clip is replaced, and the D3 of the second isn't touched.
    expect(pitches()).toEqual([60, 50]);
  });

  it("the clip in which it began before the loop", async () => {
    // Its note is at beat 3, before the loop, and that of the second clip at beat 5, inside it.
    const first = testClip(11, 1, { lengthBeats: 4, ravoscript: "N: C3 @1:4 → 0.5" });
    const second = testClip(12, 1, { startBeat: 4, lengthBeats: 4, ravoscript: "N: D3 @1:2 → 0.5" });
    const { controller, start } = await openRecording([first, second]);
    recordingStore.setState({ loopRecordMode: "replace" });
    await runTransportCommand({ action: "play" });
    await runTransportCommand({ action: "loop", startBeats: 4, endBeats: 8, enabled: true });
    await start();
    // Going past 6 and then being before it again means one return to the loop's start at 4. Two
    // of them take the song through the rest of the first pass and through a whole one.
    for (const _ of ["what is left of the first pass", "a whole one"]) {
      await until(() => readPlayheadBeats() > 6);
      await until(() => readPlayheadBeats() < 6);
    }
    controller.handleLiveNoteOn(60, 90, performance.now());
    controller.stopRecording();
    await finishRecordingBeforeLeaving(getAppView().projectId);
    // The C3 before the loop was never gone over by a second pass. Inside the loop, the new note
    // has taken the place of the D3.
    expect(pitches()).toEqual([48, 60]);
  });

  it("all notes when it is stopped as it begins", async () => {
    const { projectId } = await openRecording([testClip(11, 1, { lengthBeats: 4 })]);
    recordingStore.setState({ loopRecordMode: "replace" });
    await runTransportCommand({ action: "loop", startBeats: 0, endBeats: 4, enabled: true });
    await runTransportCommand({ action: "play" });
    await until(() => readPlayheadBeats() > 1);
    const place = { projectId, trackId: testId(1), clipId: testId(11), replacedClipId: testId(11), opening: null };
    // Makes a take that began the given time ago and stops it now, so no time has to pass. Answers
    // how many stretches it would replace.
    const replacedIn = (ms: number) => {
      const timeMs = performance.now();
      return createMidiTake(place, { startMs: timeMs - ms, startBeat: 0.5 }).stop(timeMs).assembly.replaced.length;
    };
    // 60 ms are about a quarter of a beat, which is taken for a stop at the very beginning. 400 ms
    // are 1.6 beats and do replace something.
    expect([replacedIn(60), replacedIn(400)]).toEqual([0, 1]);
  });

  it("none of its last notes when they are heard late", async () => {
    // A beat and a half is 375 ms: the song is already in its next pass when the end of the last
    // one is heard.
    trouble.estimatedOutputLatencyMs = 1.5 * BEAT_MS;
    onTestFinished(() => void delete trouble.estimatedOutputLatencyMs);
    const { controller, start } = await openRecording([testClip(11, 1, { lengthBeats: 4 })]);
    const beginMs = await startReplacing(start, 4);
    // Behind the loop's end, and far enough from where that is heard for a busy machine.
    for (const [beat, pitch] of [
      [1, 60],
      [2.7, 62],
      [5, 64],
      [6.7, 65],
    ] as const) {
      // By the time at which they were pressed: on a busy machine, a later one would fall into the next pass.
      await at(beginMs, beat + 1.5);
      controller.handleLiveNoteOn(pitch, 90, beginMs + (beat + 1.5) * BEAT_MS);
      await at(beginMs, beat + 1.8);
      controller.handleLiveNoteOff(pitch, beginMs + (beat + 1.8) * BEAT_MS);
    }
    await at(beginMs, 9.6);
    controller.stopRecording();
    await finishRecordingBeforeLeaving(getAppView().projectId);
    // 62 was pressed at 4.2, when the song had passed the loop's end at 4, but it was heard at 2.7
    // and belongs to the first pass, so the second replaces it along with 60. At the stop, 9.6
    // means 8.1 as heard, just into the third pass, which has replaced neither 64 nor 65.
    expect(pitches()).toEqual([64, 65]);
  });
});
