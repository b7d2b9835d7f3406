// Over the real store; only the sound and the file are played.
import { setTimeout as sleep } from "node:timers/promises";
import { getAppView } from "@corvane/page/appState";
import { onHistoryNotice } from "@corvane/page/project/core";
import {
  openProject,
  openStudioPage,
  testClip,
  testId,
  testProject,
  testTrack,
} from "@corvane/page/project/core/testing";
import { applyClipUpdate } from "@corvane/page/project/edit";
import { parameterInteractionSlice } from "@corvane/page/project/read";
import { composeStoreSlices } from "@corvane/page/store";
import { transportSlice, transportStore } from "@corvane/playback/host";
import { instrumentInstallService } from "@corvane/playback/library";
import { setSharedMultiTrackPlayer } from "@corvane/playback/plans";
import { expect, onTestFinished, test, vi } from "vitest";
import { AudioClipEditQueue } from "../../arrangement/clips/AudioClipEditQueue.ts";
import { recordingCommands } from "../../recording/recordingCommands.ts";
import { recordingSlice, recordingStore } from "../../recording/recordingSlice.ts";
import { ensureProjectSamplerInstrumentsOnce, listAwaitedInstruments } from "../../transport/index.ts";
import { assessAudioExportReadiness, explainUnusableSounds } from "./assessAudioExportReadiness.ts";
import { exportAndTell } from "./exportAndTell.ts";
import { runMixExport, runTrackBounceExport } from "./exportAudio.ts";
import { settleChanges } from "./settleProject.ts";

/**
 * Only the first test reads this list, and it needs to find it empty. It has to stay ahead of the
 * other tests that export, whose releases add to the list too.
 */
const steps: string[] = [];
// Vitest moves this call above the imports, where steps doesn't exist yet. So the factory must not
// touch the list itself; only the innermost function does, which runs much later. All else in the
// module stays real.
vi.mock("@corvane/page/project/sync", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  holdOthersChanges: () => () => steps.push("others go on"),
}));

/** Answers the export as the main process would. */
async function openSong(
  projectId: string,
  runWithChooser: () => Promise<object>,
  presetIds: readonly string[] = [],
  readiness: "idle" | "warming" | "ready" = "ready",
) {
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  // Cleanups run in reverse order, so the slices are unbound before the page closes.
  onTestFinished(composeStoreSlices(transportSlice, recordingSlice, parameterInteractionSlice).bind());
  // Track 1 has the only clip. Presets begin at track 2: two of them give the tracks 2 and 3, both
  // without content.
  const tracks = [testTrack(1), ...presetIds.map((presetId, at) => testTrack(2 + at, { presetId }))];
  await openProject(testProject(projectId, tracks, [testClip(11, 1, { ravoscript: "N: C4 @1:1 → 1" })]));
  // Each attempt stops the song, which lets the engine get ready anew.
  const { setPlaybackReadiness } = transportStore.getState();
  // Whenever the store changes while the engine is idle, this moves it on to the wanted state.
  // That is a change as well, but then the state is no longer idle, so it ends there. For "idle"
  // itself nothing subscribes, and the test has to move the engine on.
  const getReady = () => transportStore.getState().playbackReadiness === "idle" && setPlaybackReadiness(readiness);
  if (readiness !== "idle") onTestFinished(transportStore.subscribe(getReady));
  setSharedMultiTrackPlayer({ prepareTrack: async () => {}, getTrackState: () => undefined } as never);
  onTestFinished(() => setSharedMultiTrackPlayer(null));
  Object.assign(globalThis.corvaneDesktop!, { mediaExport: { onProgress: () => () => {}, runWithChooser } });
}

test("an export that begins again after an edit lets others' changes wait all the time", async () => {
  await openSong(testId(760_002), async () => {
    steps.push("try");
    // The first call makes the length 1 and fails as if the project had been edited meanwhile. The
    // second makes it 2 and is cancelled, which ends the run.
    if (steps.length > 1) return { status: "cancelled" };
    return { status: "failure", code: "readiness_failed", message: "Project revision changed" };
  });
  expect(await runMixExport()).toMatchObject({ status: "cancelled" });
  // Had the hold been let go between the tries, "others go on" would stand second.
  expect(steps.slice(0, 3)).toEqual(["try", "try", "others go on"]);
});

test("an export doesn't wait until a song that has just been opened can be played", async () => {
  await openSong(testId(760_006), async () => ({ status: "cancelled" }), [], "warming");
  // Nothing here ever sets "ready". An export that waited for it wouldn't settle, and the test
  // would run into its time limit.
  expect(await runMixExport()).toMatchObject({ status: "cancelled" });
});

test("an export waits until the recordings of the former song are let go, also for minutes", async () => {
  await openSong(testId(760_007), async () => ({ status: "cancelled" }), [], "idle");
  // Only timeouts are faked, so that two minutes pass at once.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const exported = runMixExport();
  // The clock may move only when the export has set a timer. Earlier, the two minutes would go by
  // before it waits at all.
  await vi.waitUntil(() => vi.getTimerCount() > 0);
  await vi.advanceTimersByTimeAsync(120_000);
  // Out of idle is enough: as in the test above, the engine needn't be ready.
  transportStore.getState().setPlaybackReadiness("warming");
  expect(await exported).toMatchObject({ status: "cancelled" });
});

test("an export waits for all instruments whose download was asked for, also those that have yet to begin", async () => {
  // Hides the outer list, so that releases of the hold don't get in between the steps counted
  // here.
  const steps: string[] = [];
  const cancelled = async () => {
    steps.push("export");
    return { status: "cancelled" };
  };
  await openSong(testId(760_005), cancelled, ["FeltPiano:default", "Trumpet:default"]);
  // An instrument counts as installed once its id is among the steps, where the mocked install
  // puts it as its last act.
  const isHere = (id: string) => steps.includes(id);
  vi.spyOn(instrumentInstallService, "isInstalled").mockImplementation(isHere);
  vi.spyOn(instrumentInstallService, "verifyDownloadedInstalls").mockResolvedValue();
  const first = Promise.withResolvers<void>();
  // Both installs wait for the same promise, so none can end before the test allows it. One that
  // begins after that goes straight through.
  vi.spyOn(instrumentInstallService, "install").mockImplementation(async (id) => {
    await first.promise;
    steps.push(id);
  });
  const downloads = ensureProjectSamplerInstrumentsOnce();
  const exported = runMixExport();
  // Nothing has been awaited since the downloads were asked for, and still both must be listed.
  // The id is the part of the preset before the colon.
  expect(listAwaitedInstruments().map(({ instrumentId }) => instrumentId)).toEqual(["FeltPiano", "Trumpet"]);
  // By then it would have gone ahead.
  await Promise.race([exported, sleep(1000)]);
  first.resolve();
  await Promise.all([downloads, exported]);
  // An export that waited only for the first download would stand before "Trumpet".
  expect(steps).toEqual(["FeltPiano", "Trumpet", "export"]);
});

test("a take that is begun while an export waits for its instruments goes on, and the export with it", async () => {
  const projectId = testId(760_008);
  await openSong(projectId, async () => ({ status: "cancelled" }));
  // A promise keeps its first result. If the take were stopped before any notice came, the outcome
  // would be the text about the cut, and the check below would fail.
  const { promise: outcome, resolve } = Promise.withResolvers<string>();
  onTestFinished(onHistoryNotice(({ message }) => resolve(message)));
  const setStatus = recordingStore.getState().setRecordingStatus;
  const stopRecording = () => {
    resolve("The take was cut off");
    setStatus("idle");
  };
  onTestFinished(recordingCommands.bind({ startRecording() {}, toggleRecording() {}, stopRecording }));
  // The take begins within the step that settleChanges runs, so it wasn't there when settling
  // began.
  const settled = settleChanges(projectId, async () => setStatus("recording"));
  expect(await outcome).toContain("begins as soon as this recording has ended");
  // The notice has to come while the take still runs, so it ends only here. Awaiting settled any
  // earlier would block the test, as the export goes on only after the take.
  setStatus("idle");
  await settled;
});

test("who can't export for a sound whose file is gone is told how to save the rest", async () => {
  // No clip or track of this song uses asset 77, so the test looks at the advice alone and not at
  // a name.
  const gone = { status: "failure", code: "asset_failed", message: "Gone", missingAssetIds: [testId(77)] };
  await openSong(testId(760_004), async () => gone);
  expect(await runMixExport()).toMatchObject({ message: expect.stringContaining("The rest can be exported: delete") });
});

test("all sounds that keep a song from being exported are named at once", async () => {
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  const assetIds = [testId(81), testId(82), testId(83)];
  // Three sounds with two names: the two called “take 9” must be told as one. By plain text order
  // “take 10” would come first; the numeric order puts 9 before 10.
  const clips = ["take 10", "take 9", "take 9"].map((name, index) => {
    const asset = { assetId: assetIds[index]!, contentHash: "0".repeat(64), byteLength: 9 };
    return testClip(11 + index, 1, { name, startBeat: 8 * index, asset });
  });
  await openProject(testProject(testId(760_010), [testTrack(1, { trackKind: "audio" })], clips));
  expect(await explainUnusableSounds(getAppView(), assetIds)).toMatch(
    /^Some sounds aren't on this computer yet\. They come .*\. These are the sound of “take 9” and the sound of “take 10”\.$/,
  );
});

test("a muted track's lost sound stops its bounce, and no mix", async () => {
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  onTestFinished(composeStoreSlices(transportSlice).bind());
  const [projectId, track] = [testId(760_009), testTrack(1, { trackKind: "audio", muted: true })];
  const asset = { assetId: testId(78), contentHash: "0".repeat(64), byteLength: 9 };
  await openProject(testProject(projectId, [track], [testClip(11, 1, { asset })]));
  transportStore.getState().setPlaybackReadiness("ready");
  // Without track ids the track stays muted, and its lost sound doesn't matter. With its id it is
  // assessed as if unmuted, so the same sound is missing.
  expect((await assessAudioExportReadiness("mix")).missingAssetIds).toEqual([]);
  expect((await assessAudioExportReadiness("mix", [track.id])).missingAssetIds).toEqual([asset.assetId]);
});

test("who exports a mix with solo on hears that it holds nothing else", async () => {
  const destination = { kind: "file", displayName: "Song.wav" };
  const files = [{ fileName: "Song.wav", byteLength: 9 }];
  // The destination has no folder name, so the notice ends with the name of the file.
  await openSong(testId(760_012), async () => ({ status: "success", export: { kind: "mix", destination, files } }));
  const notices: string[] = [];
  // The answer is fixed above, so empty settings will do. Each notice is kept as its level and
  // text.
  const exportMix = () => exportAndTell("mix", {} as never, (type, text) => notices.push(`${type}: ${text}`));
  await exportMix();
  const track = testTrack(1, { solo: true });
  const clip = testClip(11, 1, { ravoscript: "N: C4 @1:1 → 1" });
  // Track 2 is soloed as well, but muted, so the remark must leave it out.
  await openProject(testProject(testId(760_013), [track, testTrack(2, { solo: true, muted: true })], [clip]));
  await exportMix();
  const text = "Mix exported to Song.wav";
  expect(notices).toEqual([`info: ${text}`, `warn: ${text}. Solo is on, so it holds only “${track.name}”.`]);
});

test("the bounce of an empty track calls that track empty, and not the song", async () => {
  // The empty preset adds track 2 without a clip, while track 1 has one, so the song as a whole
  // isn't empty.
  await openSong(testId(760_011), async () => ({ status: "cancelled" }), [""]);
  const message = `Track "${testTrack(2).name}" has no content to export`;
  // The answer above would have been "cancelled". A failure therefore shows that the bounce ended
  // before the main process was asked.
  expect(await runTrackBounceExport(testTrack(2).id)).toEqual({ status: "failure", message });
});

test("a project that is copied or exported has all edits of a sound, also those that wait for an earlier one", async () => {
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  onTestFinished(composeStoreSlices(transportSlice, recordingSlice).bind());
  const projectId = testId(760_003);
  const clipId = testId(11);
  await openProject(testProject(projectId, [testTrack(1)], [testClip(11, 1)]));
  const readClips = () => getAppView().entities.clips;
  const queue = new AudioClipEditQueue({ readClips, updateClip: applyClipUpdate });
  // Five edits of one clip are queued at once, the last of which sets the length to 1. If settling
  // waited only for the edit under way, a longer length would still be in the store.
  const edits = [6, 5, 3, 2, 1].map((lengthBeats) =>
    queue.enqueue(clipId, () => [{ type: "clip.update", clipId, patch: { lengthBeats } }]),
  );
  await settleChanges(projectId);
  expect(readClips().get(clipId)?.lengthBeats).toBe(1);
  // The check comes before this, so it is settleChanges alone that has waited for the edits.
  await Promise.all(edits);
});
