/*
 * Runs the clip commands against an opened studio page and checks what they do to the clips, the
 * selection, the cursor, the history and the notices. Every test begins with a fresh project of
 * three tracks, two for notes and one for sound, and drives the commands through shared stores,
 * which outlive the test and are put back after it. Some calls are left pending, so that a click,
 * a refusal or a new tempo falls between a command's start and the store's answer.
 */
import { entityVersion } from "@corvane/project-ops";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { getAppView } from "../../../appState/appView.ts";
import { compositionStore } from "../../../appState/compositionSlice.ts";
import { chosenClipIdOf, selectionStore } from "../../../appState/selectionSlice.ts";
import { shellStore } from "../../../appState/shellSlice.ts";
import { closeProjectProjection } from "../../core/adoption/publishProjection.ts";
import { queueProjectMetadataUpdate } from "../../core/commands/queueProjectMetadataUpdate.ts";
import { beginHistoryGesture } from "../../core/history/historyGesture.ts";
import { onHistoryNotice } from "../../core/history/historyNotice.ts";
import { currentHistory } from "../../core/history/undoHistory.ts";
import { openProject, openStudioPage, type StudioPage } from "../../core/testing/openStudioPage.ts";
import { testClip, testId, testProject, testTrack } from "../../core/testing/projects.ts";
import { projectionStore } from "../../read/projectionSlice.ts";
import { scriptCommitPort } from "../../read/scriptCommitPort.ts";
import { getSelectedTrackIds, selectTrack } from "../../read/selectors/trackListSelection.ts";
import { redoLastChange, undoLastChange } from "../undoRedo.ts";
import { applyClipUpdate } from "./applyClipUpdate.ts";
import { commitActiveScript, commitClipScript, writeClipScript } from "./commitClipScript.ts";
import { cutClip, duplicateClip, pasteClip } from "./copyClip.ts";
import { createMidiClip } from "./createMidiClip.ts";
import { deleteClip } from "./deleteClip.ts";
import { ensureEditableClip } from "./ensureEditableClip.ts";
import { splitClip } from "./splitClip.ts";

/**
 * The constants name ids, while the clips of the standard project are called “Verse 2” (VERSE) and
 * “Verse 3” (CHORUS). Tests that open clips of their own use the same numbers again: TAKE is a
 * sound on VOICE in the audio tests and a half-beat clip on BASS in another.
 */
const [BASS, KEYS, VOICE] = [1, 2, 3].map(testId);
const [VERSE, CHORUS, TAKE] = [11, 12, 13].map(testId);
const asset = {
  assetId: "voice",
  contentHash: "a".repeat(64),
  byteLength: 1000,
  mediaType: "audio/wav",
  durationSeconds: 4,
  channels: 1,
  sampleRate: 48_000,
};
const audioState = {
  version: 1,
  sourceStartSeconds: 0,
  sourceDurationSeconds: 4,
  gainDb: 0,
  reversed: false,
  fadeInSeconds: 0,
  fadeOutSeconds: 1,
} as const;
/**
 * The length in beats and the seconds in the state are given apart and must agree: in these
 * projects a second lasts two beats, so 4 beats go with 2 seconds.
 */
const pieceOfSound = (number: number, startBeat: number, lengthBeats: number, state: object) =>
  testClip(number, 3, {
    startBeat,
    lengthBeats,
    asset: { ...asset, assetId: testId(50) },
    audioState: { ...audioState, ...state },
  });

let page: StudioPage;
let projectId: string;
let projectNumber = 710_000;

beforeAll(async () => {
  page = await openStudioPage();
  scriptCommitPort.bind({ commitActiveScript });
});
afterAll(() => page.close());

async function open(
  clips = [testClip(11, 1, { name: "Verse 2" }), testClip(12, 1, { name: "Verse 3", startBeat: 4 })],
) {
  projectNumber += 1;
  projectId = testId(projectNumber);
  const tracks = [testTrack(1), testTrack(2), testTrack(3, { trackKind: "audio" })];
  await openProject(testProject(projectId, tracks, clips));
  // Drops whatever opening the project has sent, so that an empty list later means that the
  // command under test sent nothing.
  page.calls.length = 0;
}
beforeEach(() => open());
// A refusal, a meter or a clipboard left behind would change what the next test does.
afterEach(() => {
  page.intercept(null);
  compositionStore.getState().setCompositionSettings({ timeSignature: "4/4", defaultEmptyClipBars: 4 });
  closeProjectProjection(projectId, { wasActive: true });
  selectionStore.setState({ arrangementClipboard: null, arrangementCursor: null, activeClipId: null, trackId: "" });
});

const clip = (id: string) => getAppView().entities.clips.get(id);
const onTrack = (trackId: string) =>
  getAppView()
    .lists.clipsByTrack.get(trackId)!
    .map((id) => [clip(id)!.name, clip(id)!.startBeat, clip(id)!.lengthBeats]);
const switchClip = (id: string | null) => selectionStore.getState().switchClip(id);
const setCursor = (trackId: string, beat: number) => selectionStore.getState().setArrangementCursor({ trackId, beat });
const cursor = () => {
  const { trackId, beat } = getAppView().arrangementCursor!;
  return { trackId, beat };
};
/**
 * Answers each request with a refusal instead of rejecting, until the intercept is taken off after
 * the test. The commands turn that answer into an error with its message, “No”.
 */
const refuse = () =>
  page.intercept(async () => ({ ok: false, error: { code: "INVALID_REQUEST", message: "No", issues: [] } }));

describe("a new clip", () => {
  it("is as long as the user has chosen, or as its notes need", async () => {
    compositionStore.getState().setCompositionSettings({ timeSignature: "3/4" });
    expect((await createMidiClip(KEYS, { startBeat: -3 })).lengthBeats).toBe(12);
    compositionStore.getState().setCompositionSettings({ timeSignature: "4/4", defaultEmptyClipBars: 2 });
    // The note starts on bar 3, beat 4, which is 11 beats in, and ends at 13. The chosen two bars
    // hold only 8, so the clip reaches to the next full bar, 16.
    const long = await createMidiClip(KEYS, { ravoscript: "N: C4 @3:4 → 2", startBeat: 12 });
    expect([long.name, long.lengthBeats]).toEqual(["Clip 2", 16]);
    expect([cursor(), getAppView().activeClipId]).toEqual([{ trackId: KEYS, beat: 12 }, long.id]);
    await undoLastChange();
    expect(onTrack(KEYS)).toEqual([["Clip", 0, 12]]);
  });

  it("lets go of the place that it isn't given", async () => {
    // Beat 2 lies inside the clip from 0 to 4, so each attempt fails. What was chosen before must
    // be chosen afterwards, be it a clip, only a track or nothing.
    const isRefused = () =>
      expect(createMidiClip(BASS, { startBeat: 2 })).rejects.toThrow("Clip overlaps an existing clip");
    switchClip(CHORUS);
    await isRefused();
    expect(chosenClipIdOf(getAppView())).toBe(CHORUS);
    selectionStore.getState().switchTrack(BASS);
    await isRefused();
    expect(chosenClipIdOf(getAppView())).toBeNull();
    switchClip(null);
    await isRefused();
    expect(getAppView().activeClipId).toBeNull();
  });

  it("of a take leaves open what is open, and is undone with the rest of the take", async () => {
    switchClip(VERSE);
    setCursor(BASS, 1);
    // Both writes carry one gesture, so a single undo takes back the text and the new clip
    // together. Because of inBackground, the open clip and the cursor at beat 1 stay as they were.
    const gesture = beginHistoryGesture("note-edit", { trackId: BASS, clipId: CHORUS });
    await writeClipScript(CHORUS, "N: C4 @1:1 → 1", { gesture });
    await createMidiClip(BASS, { ravoscript: "N: D4 @1:1 → 1", startBeat: 8 }, { gesture, inBackground: true });
    gesture.seal();
    expect([getAppView().activeClipId, cursor().beat, onTrack(BASS).length]).toEqual([VERSE, 1, 3]);
    await undoLastChange();
    expect([clip(CHORUS)?.ravoscript, onTrack(BASS).length]).toEqual(["", 2]);
  });

  it("is made only for a track that has none to edit", async () => {
    // With two clips on the track and none open, there is no telling which is meant, so it throws.
    // Naming CHORUS also makes it the choice of the next call. The empty track gets a clip of 4
    // bars, and as the only one there it is found again after it was closed.
    await expect(ensureEditableClip(BASS, { reason: "manual" })).rejects.toThrow("Select a clip before editing");
    expect(await ensureEditableClip(BASS, { reason: "manual", preferredClipId: CHORUS })).toMatchObject({ id: CHORUS });
    expect(await ensureEditableClip(BASS, { reason: "manual" })).toMatchObject({ id: CHORUS });
    const made = await ensureEditableClip(KEYS, { reason: "generation", initialStartBeat: 4 });
    expect(made).toMatchObject({ name: "Track 2 Clip", startBeat: 4, lengthBeats: 16 });
    switchClip(null);
    expect(await ensureEditableClip(KEYS, { reason: "manual" })).toMatchObject({ id: made.id });
  });
});

describe("a copy", () => {
  it("lies right behind its source, and takes the place of what was there", async () => {
    // VERSE ends at 4, so the copy covers “Verse 3” from 4 to 8 completely and that clip goes. The
    // copy is still called “Verse 4”, and one undo removes it and brings the other back.
    const copy = await duplicateClip(VERSE);
    expect(copy.name).toBe("Verse 4");
    expect(onTrack(BASS)).toEqual([
      ["Verse 2", 0, 4],
      ["Verse 4", 4, 4],
    ]);
    await undoLastChange();
    expect(onTrack(BASS)[1]).toEqual(["Verse 3", 4, 4]);

    switchClip(VERSE);
    await duplicateClip(VERSE);
    await undoLastChange();
    expect(chosenClipIdOf(getAppView())).toBe(VERSE);
    await redoLastChange();
    switchClip(null);
    await undoLastChange();
    expect(chosenClipIdOf(getAppView())).toBe(VERSE);
  });

  it("never takes the place of what it was copied from", async () => {
    expect(await pasteClip()).toBeNull();
    switchClip(CHORUS);
    // Beat 5 lies in the copied clip itself, from 4 to 8, so the first copy goes behind it to 8
    // and the second to 12. On free ground the exact beat counts, 20.5 unrounded, and a beat below
    // 0 becomes 0.
    setCursor(BASS, 5);
    selectionStore.getState().copyClipToArrangementClipboard(CHORUS);
    await pasteClip();
    await pasteClip();
    expect(onTrack(BASS).map(([, start]) => start)).toEqual([0, 4, 8, 12]);
    setCursor(BASS, 20.5);
    expect((await pasteClip())?.startBeat).toBe(20.5);
    expect((await pasteClip({ trackId: KEYS, beat: -1 }))?.startBeat).toBe(0);
  });

  it("goes where the user has pointed into another clip", async () => {
    selectionStore.getState().copyClipToArrangementClipboard(CHORUS);
    await createMidiClip(KEYS, { startBeat: 0, lengthBeats: 16 });
    setCursor(KEYS, 8);
    await pasteClip();
    expect(onTrack(KEYS).map(([, ...place]) => place)).toEqual([
      [0, 8],
      [8, 4],
      [12, 4],
    ]);
  });

  it("takes no clip's place where the user hasn't pointed, and the place that he has pointed at, also at a clip's start", async () => {
    const { copyClipToArrangementClipboard } = selectionStore.getState();
    const starts = (trackId: string) => onTrack(trackId).map(([, start]) => start);
    switchClip(VERSE);
    setCursor(BASS, 0);
    copyClipToArrangementClipboard(VERSE);
    // The next clip begins where this one ends.
    expect(await pasteClip()).toMatchObject({ startBeat: 8 });
    expect(starts(BASS)).toEqual([0, 4, 8]);
    // Creating the clip puts the cursor at its start, beat 2, without the user's pointing. The
    // paste therefore spares it and goes to its end, 2 + 5 = 7. With the cursor on BASS and KEYS
    // merely selected, the next one goes behind that, to 11.
    await createMidiClip(KEYS, { startBeat: 2, lengthBeats: 5, ravoscript: "N: C4 @1:1 → 1" });
    expect(await pasteClip()).toMatchObject({ startBeat: 7 });
    setCursor(BASS, 0);
    selectTrack(KEYS);
    expect(await pasteClip()).toMatchObject({ startBeat: 11 });
    // Now the same beat was pointed at, so the copy takes 2 to 6 and the clip that ended at 7
    // keeps its last beat.
    setCursor(KEYS, 2);
    expect(await pasteClip()).toMatchObject({ startBeat: 2 });
    expect(onTrack(KEYS).map(([, ...place]) => place)).toEqual([
      [2, 4],
      [6, 1],
      [7, 4],
      [11, 4],
    ]);
  });

  it("of one slice of a sound takes the place of another that the user has pointed at, though both are as long", async () => {
    // A slice lies at twice its source second, so the two fill beats 0 to 4 and 4 to 8. They play
    // different seconds of one sound, and that difference lets the paste replace the clip at 4.
    const slice = (number: number, sourceStartSeconds: number) =>
      pieceOfSound(number, 2 * sourceStartSeconds, 4, { sourceStartSeconds, sourceDurationSeconds: 2 });
    await open([slice(13, 0), slice(14, 2)]);
    selectionStore.getState().copyClipToArrangementClipboard(TAKE);
    switchClip(testId(14));
    setCursor(VOICE, 4);
    expect(await pasteClip()).toMatchObject({ startBeat: 4, audioState: { sourceStartSeconds: 0 } });
    // Where it is the same already, it goes behind.
    setCursor(VOICE, 5);
    expect(await pasteClip()).toMatchObject({ startBeat: 8 });
  });

  it("of a take that began with an early first hit is in time behind it, and cuts nothing off one that ends anywhere", async () => {
    // The take starts 0.05 beats before beat 4. When it ends on 8, its copy starts at 7.95 to keep
    // that lead, so the take gives up its last 0.05 beats, 0.025 seconds, and keeps its fade-out
    // of 1 second. With an end at 7.7 the copy starts just there.
    const takeUntil = (endBeat: number) => {
      const lengthBeats = endBeat - 3.95;
      return pieceOfSound(13, 3.95, lengthBeats, { sourceStartSeconds: 0, sourceDurationSeconds: lengthBeats / 2 });
    };
    await open([takeUntil(8)]);
    expect((await duplicateClip(TAKE)).startBeat).toBeCloseTo(7.95);
    expect(clip(TAKE)!.audioState!.fadeOutSeconds).toBe(1);
    await open([takeUntil(7.7)]);
    expect((await duplicateClip(TAKE)).startBeat).toBeCloseTo(7.7);
    await open([takeUntil(7.7)]);
    selectionStore.getState().copyClipToArrangementClipboard(TAKE);
    expect((await pasteClip())?.startBeat).toBeCloseTo(7.7);
  });

  it.each([
    ["on the beat", 4, 16],
    ["just before it", 3.95, 15.95],
  ])("of a copy that went right behind a take begins %s, as that does", async (_, startBeat, pastedAt) => {
    // The copy starts at 7.9 or 7.85, but that distance to the beat is not its lead. Pasted at 16
    // it gets the lead of the take before it: none in the first row and 0.05 beats in the second,
    // hence 15.95 and not 15.85.
    await open([pieceOfSound(13, startBeat, 3.9, { sourceStartSeconds: 1.1, sourceDurationSeconds: 1.95 })]);
    const copy = await duplicateClip(TAKE);
    expect(copy.startBeat).toBeCloseTo(startBeat + 3.9);
    selectionStore.getState().copyClipToArrangementClipboard(copy.id);
    setCursor(VOICE, 16);
    expect((await pasteClip())?.startBeat).toBeCloseTo(pastedAt);
  });

  it("of a take that begins with a part's notes between the beats begins on the beat, as theirs does", async () => {
    // The part on BASS starts at 3.95 and the take only 0.0004 beats later, which counts as the
    // same start. In the case above, a copy of a take that began at 3.95 with no such part went to
    // 15.95.
    const part = testClip(11, 1, { startBeat: 3.95, lengthBeats: 4 });
    await open([part, pieceOfSound(13, 3.9504, 4, { sourceStartSeconds: 1.1, sourceDurationSeconds: 2 })]);
    selectionStore.getState().copyClipToArrangementClipboard(TAKE);
    setCursor(VOICE, 16);
    expect((await pasteClip())?.startBeat).toBeCloseTo(16);
  });

  it("of a sound that was dropped behind another begins on the beat", async () => {
    // It starts 0.1 beats before the beat, but plays from second 0 and has no fade-out, and its
    // distance to the beat isn't carried over: 16, not 15.9.
    await open([pieceOfSound(13, 3.9, 1, { sourceStartSeconds: 0, sourceDurationSeconds: 0.5, fadeOutSeconds: 0 })]);
    selectionStore.getState().copyClipToArrangementClipboard(TAKE);
    setCursor(VOICE, 16);
    expect((await pasteClip())?.startBeat).toBe(16);
  });

  it("of a copy of such a sound begins on the beat, too", async () => {
    await open([pieceOfSound(13, 3.9, 1.3, { sourceStartSeconds: 0, sourceDurationSeconds: 0.65, fadeOutSeconds: 0 })]);
    selectionStore.getState().copyClipToArrangementClipboard((await duplicateClip(TAKE)).id);
    setCursor(VOICE, 16);
    expect((await pasteClip())?.startBeat).toBe(16);
  });

  it("of a hit that was cut out of a loop of another tempo begins on the beat", async () => {
    // At two beats a second, the hit from second 0.45 lies 0.9 beats behind the one at 3, which
    // gives 3.9. Its place comes from the loop that both belong to and isn't a lead, so at 16 it
    // starts on the beat.
    const hit = (number: number, startBeat: number, sourceStartSeconds: number) =>
      pieceOfSound(number, startBeat, 0.7, { sourceStartSeconds, sourceDurationSeconds: 0.35, fadeOutSeconds: 0 });
    await open([hit(13, 3.9, 0.45), hit(14, 3, 0)]);
    selectionStore.getState().copyClipToArrangementClipboard(TAKE);
    setCursor(VOICE, 16);
    expect((await pasteClip())?.startBeat).toBe(16);
    setCursor(VOICE, 4.1);
    expect((await pasteClip())?.startBeat).toBeCloseTo(4.6);

    // Where it was cut, it comes back as it was, and takes nothing from the next one.
    const next = hit(15, 4.6, 0.8);
    await open([hit(13, 3.9, 0.45), hit(14, 3, 0), next]);
    setCursor(VOICE, 4.2);
    // Started at the cursor, 4.2, the hit would reach 4.9 and cut into the next one at 4.6. At its
    // old place, 3.9, it ends just where that begins.
    await cutClip(TAKE);
    expect((await pasteClip())?.startBeat).toBeCloseTo(3.9);
    expect(getAppView().entities.clips.get(next.id)).toMatchObject({ startBeat: 4.6, lengthBeats: 0.7 });

    const layer = testTrack(4, { trackKind: "audio" });
    // open() has a fixed set of tracks, so this project is opened by hand. Its id is still kept in
    // projectId, by which afterEach closes it.
    projectNumber += 1;
    projectId = testId(projectNumber);
    await openProject(
      testProject(projectId, [testTrack(3, { trackKind: "audio" }), layer], [hit(13, 3.9, 0.45), hit(14, 3, 0)]),
    );
    setCursor(VOICE, 4.1);
    selectionStore.getState().copyClipToArrangementClipboard(TAKE);
    selectTrack(layer.id);
    expect((await pasteClip())?.startBeat).toBeCloseTo(3.9);
  });

  it("leaves the cursor where the user has pointed while it was being stored, and so does a clip that is split", async () => {
    const copied = duplicateClip(CHORUS);
    setCursor(BASS, 40);
    await copied;
    expect(cursor()).toEqual({ trackId: BASS, beat: 40 });
    const split = splitClip(CHORUS, 6);
    setCursor(BASS, 20);
    await split;
    expect(cursor()).toEqual({ trackId: BASS, beat: 20 });
  });

  it("of a sound has its place behind or on others, and so has a sound that is moved, also while a faster tempo is being stored", async () => {
    const sound = (number: number, startBeat: number) =>
      testClip(number, 3, {
        name: "Song",
        startBeat,
        lengthBeats: 8,
        asset: { ...asset, assetId: testId(50) },
        audioState,
      });
    const places = () => onTrack(VOICE).map(([, start, length]) => [start, length]);
    await open([sound(13, 0), sound(14, 40)]);
    // The new tempo is queued but not awaited, so the copy is placed while it is under way. At 240
    // beats a minute the 4 seconds last 16 beats instead of 8, and a copy at 8 would lie on its
    // source.
    let stored = queueProjectMetadataUpdate(projectId, { tempo: 240 });
    await duplicateClip(TAKE);
    await stored;
    expect(places()).toEqual([
      [0, 16],
      [16, 16],
      [40, 16],
    ]);

    // One that will lie on the next as soon as the tempo is there.
    await open([sound(13, 0), sound(14, 8)]);
    stored = queueProjectMetadataUpdate(projectId, { tempo: 240 });
    // At the old tempo the other sound ends at 16, and a move to 20 would touch nothing. At the
    // new one it reaches from 8 to 24, so it has to be cut to 12 beats.
    await applyClipUpdate(TAKE, { startBeat: 20 }, { overwrite: true });
    await stored;
    expect(places()).toEqual([
      [8, 12],
      [20, 16],
    ]);

    await open([sound(13, 0), sound(14, 40)]);
    selectionStore.getState().copyClipToArrangementClipboard(TAKE);
    stored = queueProjectMetadataUpdate(projectId, { tempo: 240 });
    await pasteClip({ trackId: VOICE, beat: 50 });
    await stored;
    expect(places()).toEqual([
      [0, 16],
      [40, 10],
      [50, 16],
    ]);
  });

  it("goes to the track that was chosen since, in time with what the cursor only came into by a click", async () => {
    selectionStore.getState().switchClip(CHORUS);
    // The cursor at 5 came from a click into the open clip, so on another track the copy takes
    // that clip's start, 4. A cursor on free ground, such as 20 below, is taken as it is, even
    // when another track has been selected since.
    setCursor(BASS, 5);
    selectionStore.getState().copyClipToArrangementClipboard(CHORUS);
    selectTrack(KEYS);
    expect(await pasteClip()).toMatchObject({ trackId: KEYS, startBeat: 4 });
    selectTrack(VOICE);
    await expect(pasteClip()).rejects.toThrow("Notes can't be pasted on an audio track");
    setCursor(KEYS, 20);
    selectTrack(BASS);
    expect(await pasteClip()).toMatchObject({ trackId: BASS, startBeat: 20 });
    // With the clip closed again, the cursor still lies in it.
    setCursor(BASS, 5);
    switchClip(null);
    expect(await pasteClip()).toMatchObject({ trackId: BASS, startBeat: 8 });
    switchClip(CHORUS);
    setCursor(BASS, 6);
    await cutClip(CHORUS);
    expect(await pasteClip()).toMatchObject({ trackId: BASS, startBeat: 4 });
  });

  it("of what was undone since goes to another track in the same time, and not to where the cursor had been before", async () => {
    setCursor(KEYS, 40);
    const { id } = await createMidiClip(KEYS, { startBeat: 12 });
    selectionStore.getState().copyClipToArrangementClipboard(id);
    // The undo removes the copied clip from the project, so its start, 12, has to come from the
    // clipboard. The earlier cursor at 40 must not win.
    await undoLastChange();
    selectTrack(BASS);
    expect(await pasteClip()).toMatchObject({ trackId: BASS, startBeat: 12 });
  });

  it("has its track selected alone, however it came there", async () => {
    selectTrack(KEYS);
    await duplicateClip(VERSE);
    expect(getSelectedTrackIds()).toEqual([BASS]);
    const copyId = getAppView().activeClipId!;
    // The move to an audio track is bound to fail, and the user goes to VOICE and back to the copy
    // before it does. The late refusal must leave the copy's track selected alone and the cursor
    // at the copy's start.
    const refused = applyClipUpdate(copyId, { trackId: VOICE, startBeat: 8 });
    selectTrack(VOICE);
    selectionStore.getState().switchClip(copyId);
    await expect(refused).rejects.toThrow("Cannot transfer clips across track kinds");
    expect([getSelectedTrackIds(), cursor()]).toEqual([[BASS], { trackId: BASS, beat: 4 }]);
  });

  it("is what the next keys mean, also on a track that was chosen in the list of tracks", async () => {
    selectionStore.getState().copyClipToArrangementClipboard(CHORUS);
    selectTrack(KEYS);
    shellStore.getState().setSelectedContextArea("tracks");
    await pasteClip();
    expect(shellStore.getState().selectedContextArea).toBe("arrangement");
  });

  it("is what the next keys mean, also on a track that was chosen in the mixer", async () => {
    selectionStore.getState().copyClipToArrangementClipboard(CHORUS);
    selectTrack(KEYS);
    const keysAfterPasteBeside = async (view: "clip" | "mix") => {
      shellStore.getState().setDetailPanelViewMode(view);
      shellStore.getState().setWorkspaceFocusTarget("piano-roll");
      await pasteClip();
      return shellStore.getState().workspaceFocusTarget;
    };
    expect([await keysAfterPasteBeside("mix"), await keysAfterPasteBeside("clip")]).toEqual([
      "arrangement",
      "piano-roll",
    ]);
  });

  it("has its notes where they were, also in another meter and another project", async () => {
    // Bar 2, beat 1 in 4/4 is 4 beats in. In 3/4 a bar ends after 3, so the same moment reads bar
    // 2, beat 2. That is why the clipboard has to carry the meter as well.
    await writeClipScript(VERSE, "N: C4 @2:1 → 1");
    selectionStore.getState().copyClipToArrangementClipboard(VERSE);
    const { clip: copied } = selectionStore.getState().arrangementClipboard!;
    selectionStore.setState({ arrangementClipboard: { clip: copied, projectId, timeSignature: "4/4" } as never });
    setCursor(testId(99), 3);
    closeProjectProjection(projectId, { wasActive: true });
    await open([]);
    compositionStore.getState().setCompositionSettings({ timeSignature: "3/4" });
    await expect(pasteClip()).rejects.toThrow("Select a track before pasting a clip.");
    selectTrack(KEYS);
    expect(await pasteClip()).toMatchObject({ trackId: KEYS, startBeat: 0, ravoscript: "N: C4 @2:2 → 1" });

    const recording = { ...copied, asset, audioState };
    selectionStore.setState({ arrangementClipboard: { clip: recording, projectId: testId(1) } as never });
    await expect(pasteClip({ trackId: VOICE })).rejects.toThrow("If you have cut it, paste it back there first");
  });
});

describe("a clip that is moved", () => {
  it("writes what differs, and nothing when nothing does", async () => {
    expect(await applyClipUpdate(VERSE, { startBeat: 0, name: "Verse 2" })).toBe(clip(VERSE));
    expect(page.calls).toEqual([]);
    await expect(applyClipUpdate(VERSE, { startBeat: 2 })).rejects.toThrow("Clip overlaps an existing clip");
    // VERSE now reaches from 2 to 6, so “Verse 3” loses the first 2 of its 4 beats. Without
    // overwrite the same move was refused.
    await applyClipUpdate(VERSE, { startBeat: 2, version: entityVersion(1) }, { overwrite: true });
    expect(onTrack(BASS)).toEqual([
      ["Verse 2", 2, 4],
      ["Verse 3", 6, 2],
    ]);
    expect(cursor()).toEqual({ trackId: BASS, beat: 2 });
    await undoLastChange();
    expect(onTrack(BASS)[1]).toEqual(["Verse 3", 4, 4]);
  });

  it("names the one that it was put over, which may lie out of sight", async () => {
    const told: string[] = [];
    const stop = onHistoryNotice(({ message }) => told.push(message));
    await applyClipUpdate(VERSE, { startBeat: 4 }, { overwrite: true });
    stop();
    expect(told).toEqual(["“Verse 3” is gone, since a clip was put over it. Undo brings it back."]);
  });

  it("goes to a track that has one of its name", async () => {
    await createMidiClip(KEYS, { name: "Verse 2" });
    await applyClipUpdate(VERSE, { trackId: KEYS, startBeat: 16 });
    expect(onTrack(KEYS)).toEqual([
      ["Verse 2", 0, 16],
      ["Verse 3", 16, 4],
    ]);
  });

  it("grows with its notes, but not one that was cropped or cut short", async () => {
    closeProjectProjection(projectId, { wasActive: true });
    // The second clip's note starts at beat 4, where the clip already ends, so it counts as
    // cropped and stays at 4 beats. The first one grows: its new note ends at 10, and the next
    // full bar at 12. The last two clips touch at 20.5, so the half-beat clip couldn't be
    // lengthened without overlapping.
    await open([
      testClip(11, 1, { ravoscript: "N: C4 @1:1 → 1" }),
      testClip(12, 2, { ravoscript: "N: C4 @2:1 → 1" }),
      testClip(13, 1, { startBeat: 20, lengthBeats: 0.5 }),
      testClip(14, 1, { startBeat: 20.5 }),
    ]);
    const notes = { ravoscript: "N: C4 @1:1 → 1\nN: D4 @3:2 → 1" };
    expect((await applyClipUpdate(VERSE, notes)).lengthBeats).toBe(12);
    expect((await applyClipUpdate(CHORUS, notes)).lengthBeats).toBe(4);
    expect((await applyClipUpdate(TAKE, { name: "Short" })).lengthBeats).toBe(0.5);
  });
});

describe("a clip that goes", () => {
  it("leaves its track in focus, and is opened again when it stays", async () => {
    switchClip(VERSE);
    await cutClip(VERSE);
    const { trackId, activeClipId, arrangementClipboard } = getAppView();
    expect([trackId, activeClipId, arrangementClipboard?.clip.name]).toEqual([BASS, null, "Verse 2"]);
    await deleteClip(VERSE);

    switchClip(CHORUS);
    refuse();
    const deletion = deleteClip(CHORUS);
    expect(getAppView().activeClipId).toBeNull();
    await expect(deletion).rejects.toThrow("No");
    expect(getAppView().activeClipId).toBe(CHORUS);
    // The array runs both calls before anything is awaited, so the refusal arrives after the user
    // has moved to KEYS. CHORUS must then stay closed.
    const [late] = [deleteClip(CHORUS), selectTrack(KEYS)];
    await expect(late).rejects.toThrow("No");
    expect(getAppView()).toMatchObject({ trackId: KEYS, activeClipId: null });
  });

  it("becomes two where it is split", async () => {
    await expect(splitClip(VERSE, 0.5)).rejects.toThrow("Split point must leave at least one beat on both sides");
    // A split at 3 leaves 3 beats and 1, just enough for the right half. That half starts 3 beats
    // into the content, which contentOffsetBeats holds.
    const { leftClip, rightClip } = await splitClip(VERSE, 3);
    expect([leftClip.lengthBeats, rightClip.name, rightClip.contentOffsetBeats]).toEqual([3, "Verse 2 2", 3]);
    expect(getAppView().activeClipId).toBe(rightClip.id);
    await undoLastChange();
    expect(onTrack(BASS)[0]).toEqual(["Verse 2", 0, 4]);
    refuse();
    await expect(splitClip(VERSE, 2)).rejects.toThrow("No");
    expect(getAppView().activeClipId).toBe(VERSE);
  });

  it("says so when a crossfade ends with the split, or a fade is cut or covered", async () => {
    const piece = (number: number, startBeat: number, state: object) =>
      pieceOfSound(number, startBeat, 4, { sourceDurationSeconds: 2, fadeOutSeconds: 0, ...state });
    const short = { sourceDurationSeconds: 0.25, fadeOutSeconds: 0 };
    const crossfadeToNext = { nextClipId: testId(14), durationSeconds: 1 };
    const told: string[] = [];
    const stop = onHistoryNotice(({ message }) => told.push(message));
    // The crossfade lasts 1 second, 2 beats, around the join at beat 4. A split at 1 lies clear of
    // it and must pass it on to the right piece, since the split at 4.5 still finds it and ends
    // it.
    await open([piece(13, 0, { crossfadeToNext }), piece(14, 4, { sourceStartSeconds: 2 })]);
    await splitClip(TAKE, 1);
    expect(told).toEqual([]);
    await splitClip(testId(14), 4.5);
    expect(told).toEqual(["A crossfade has ended, since the clip was split inside it. Undo brings it back."]);

    closeProjectProjection(projectId, { wasActive: true });
    // The fade-in covers beats 0 to 1, the fade-out 2 to 4. The split at 1.5 hits neither, the one
    // at 0.5 shortens the first and the one at 3 the second. The splice takes both notices out, so
    // that one remains for the next count.
    await open([piece(13, 0, { fadeInSeconds: 0.5, fadeOutSeconds: 1 })]);
    const { rightClip } = await splitClip(TAKE, 1.5);
    expect(told).toHaveLength(1);
    await splitClip(TAKE, 0.5);
    await splitClip(rightClip.id, 3);
    expect(told.splice(1)).toEqual(Array(2).fill(expect.stringContaining("A fade is shorter now")));

    // A clip on the middle leaves both fades, one on the end takes that with it.
    closeProjectProjection(projectId, { wasActive: true });
    await open([piece(13, 0, { fadeInSeconds: 0.5, fadeOutSeconds: 0.5 }), pieceOfSound(14, 8, 0.5, short)]);
    // The cover is half a beat long, and the fades are the first and the last beat. From 1.5 to 2
    // it lies between them; put at 3.5 and pasted at 0 it lies on one of them each time.
    await applyClipUpdate(testId(14), { startBeat: 1.5 }, { overwrite: true });
    expect(told).toHaveLength(1);
    await applyClipUpdate(testId(14), { startBeat: 3.5 }, { overwrite: true });
    selectionStore.getState().copyClipToArrangementClipboard(testId(14));
    await pasteClip({ trackId: VOICE, beat: 0 });
    expect(told.slice(1)).toEqual(Array(2).fill(expect.stringContaining("since a clip covers part of it")));
    stop();
  });
});

describe("sounds that a faster tempo has laid over one another", () => {
  const sound = (number: number, startBeat: number, lengthBeats: number) =>
    testClip(number, 3, {
      startBeat,
      lengthBeats,
      asset: { ...asset, assetId: testId(50), durationSeconds: 10 },
      audioState: { ...audioState, sourceDurationSeconds: lengthBeats / 2, fadeOutSeconds: 0 },
    });
  // Each sound overlaps the next by one beat: 0 to 5, 4 to 9 and 8 to 13. The source has 10
  // seconds, which leaves room to make them longer.
  const loops = [sound(13, 0, 5), sound(14, 4, 5), sound(15, 8, 5)];
  const [, MIDDLE] = loops.map(({ id }) => id);
  const places = () => onTrack(VOICE).map(([, start, length]) => [start, length]);
  const lasting = (id: string, lengthBeats: number) => ({
    lengthBeats,
    audioState: { ...clip(id)!.audioState!, sourceDurationSeconds: lengthBeats / 2 },
  });

  it("stay whole when one of them is made shorter or goes a little aside", async () => {
    await open(loops);
    await applyClipUpdate(MIDDLE!, { name: "Loop", audioState: { ...clip(MIDDLE!)!.audioState!, gainDb: -3 } });
    // From 4 to 8.5 the middle one lies on its neighbours by no more than before, so nothing is
    // cut even with overwrite. The move to 4.25 needs no overwrite for the same reason: the
    // overlaps are then 0.75 and 0.5 beats.
    await applyClipUpdate(MIDDLE!, lasting(MIDDLE!, 4.5), { overwrite: true });
    expect(places()).toEqual([
      [0, 5],
      [4, 4.5],
      [8, 5],
    ]);
    await applyClipUpdate(MIDDLE!, { startBeat: 4.25, ...lasting(MIDDLE!, 4.25) });
    expect(places()).toEqual([
      [0, 5],
      [4.25, 4.25],
      [8, 5],
    ]);
    await undoLastChange();
    await undoLastChange();
    expect(places()).toEqual(loops.map(({ startBeat, lengthBeats }) => [startBeat, lengthBeats]));
    expect(currentHistory()!.undo).toHaveLength(1);
  });

  it("give way only to what is laid over more of them", async () => {
    await open(loops);
    await expect(applyClipUpdate(MIDDLE!, lasting(MIDDLE!, 6))).rejects.toThrow("Clip overlaps an existing clip");
    // The end moves from 9 to 10, which lays it over 2 beats of the last sound instead of 1. That
    // one is cut to start at 10, while the old overlap with the first stays.
    await applyClipUpdate(MIDDLE!, lasting(MIDDLE!, 6), { overwrite: true });
    expect(places()).toEqual([
      [0, 5],
      [4, 6],
      [10, 3],
    ]);
  });

  it("leave a short one that one of them lies over", async () => {
    await open([sound(13, 0, 8), sound(14, 4, 1)]);
    // The sound from 4 to 5 lies wholly under the long one before and after both changes. It is
    // neither deleted at 9 beats nor a reason to refuse 7.
    await applyClipUpdate(TAKE, lasting(TAKE, 9), { overwrite: true });
    await applyClipUpdate(TAKE, lasting(TAKE, 7));
    expect(places()).toEqual([
      [0, 7],
      [4, 1],
    ]);
  });

  it("can be moved onto one another", async () => {
    await open(loops);
    await applyClipUpdate(TAKE, { startBeat: 6 }, { overwrite: true });
    expect(places()).toEqual([
      [4, 2],
      [6, 5],
      [11, 2],
    ]);
  });

  it("keep their ends when another one is put on one of them", async () => {
    await open([...loops, sound(16, 20, 1)]);
    selectionStore.getState().copyClipToArrangementClipboard(testId(16));
    // The pasted beat splits the last sound into 8 to 10 and 11 to 13. The move to 11 then takes a
    // beat from the second piece and leaves 12 to 13, while the first two sounds keep their
    // overlap.
    await pasteClip({ trackId: VOICE, beat: 10 });
    await applyClipUpdate(testId(16), { startBeat: 11 }, { overwrite: true });
    expect(places()).toEqual([
      [0, 5],
      [4, 5],
      [8, 2],
      [10, 1],
      [11, 1],
      [12, 1],
    ]);
  });
});

describe("notes", () => {
  it("go to the clip that is open, and can be undone there", async () => {
    const warn = vi.spyOn(console, "warn").mockReturnValue();
    selectTrack(BASS);
    projectionStore.getState().commitActiveScript("N: C4 @1:1 → 1");
    expect(warn.mock.calls.join()).toContain("[projectionSlice] commitActiveScript requires a clip target");
    expect(page.calls).toEqual([]);

    switchClip(VERSE);
    // The text can be a function of the present one, and the last argument is the new length. The
    // change shows at once, without awaiting the store.
    projectionStore.getState().commitActiveScript((text) => `${text}N: C4 @1:1 → 1`, undefined, 6);
    expect(clip(VERSE)).toMatchObject({ ravoscript: "N: C4 @1:1 → 1", lengthBeats: 6 });
    await undoLastChange({ trackId: BASS, clipId: VERSE });
    expect(clip(VERSE)).toMatchObject({ ravoscript: "", lengthBeats: 4 });
    await writeClipScript(CHORUS, "N: C4 @1:1 → 1");
    expect(currentHistory()?.undo).toEqual([]);
  });

  it("that the store refuses don't disappear without a word", async () => {
    const told = vi.fn();
    const stop = onHistoryNotice(told);
    const message = "Your disk is full, so this couldn’t be saved.";
    page.intercept(() => Promise.resolve({ ok: false, error: { code: "INVALID_REQUEST", message, issues: [] } }));
    // The promise resolves although the store refused, so a caller learns nothing from it. The
    // notice carries the store's message, and the text goes back to empty.
    await commitClipScript(VERSE, "N: C4 @1:1 → 1");
    stop();
    expect(clip(VERSE)).toMatchObject({ ravoscript: "" });
    expect(told.mock.calls).toEqual([[{ type: "warn", message }]]);
  });

  it("are reported when they can't be sent", async () => {
    const error = vi.spyOn(console, "error").mockReturnValue();
    // Without an id the command fails before it is sent. Nobody awaits its promise here, so
    // waitFor watches the console instead.
    const broken = vi.spyOn(crypto, "randomUUID").mockImplementation(() => {
      throw new Error("No keys");
    });
    void commitClipScript(VERSE, "N: C4 @1:1 → 1");
    await vi.waitFor(() => expect(error.mock.calls.join()).toContain("[clips] Note edit commit failed:"));
    broken.mockRestore();
    expect(page.diagnostics.at(-1)).toMatchObject({ error: { code: "NOTE_EDIT_COMMIT_FAILED" } });
  });
});
