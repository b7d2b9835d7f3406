/*
 * Runs the arrangement's edit and arrow-key commands against a real studio page and checks what is
 * left in the project and the stores. A test opens a project, chooses clips through the selection
 * store and the clip group, calls a command by its id and reads the clips back from the project
 * view. The stores, the clip group, the project counter and two variables that stand in for lane
 * state are shared by the tests, so the setup before each one puts the selection back. Commands
 * answer in three ways: "pass" when the key isn't theirs, an error thrown at once, or a promise
 * for an edit that has to be stored. Several tests leave that promise open on purpose, to see what
 * the next key does meanwhile.
 */
import type { CommandContext } from "@corvane/agent";
import {
  type ArrangementCursor,
  compositionStore,
  getAppView,
  selectionStore,
  shellStore,
} from "@corvane/page/appState";
import { projectSlice, projectStore } from "@corvane/page/project/catalog";
import {
  openProject,
  openStudioPage,
  type StudioPage,
  testClip,
  testId,
  testProject,
  testTrack,
} from "@corvane/page/project/core/testing";
import { applyClipUpdate, redoLastChange, undoLastChange } from "@corvane/page/project/edit";
import { getProjectView, listTrackClips, selectTrack } from "@corvane/page/project/read";
import { composeStoreSlices } from "@corvane/page/store";
import { renamePromptHost } from "@corvane/page/ui";
import { testAsset, testAudioState } from "@corvane/project-ops/testing/audioClips.ts";
import { beforeAll, beforeEach, expect, test } from "vitest";
import { installNoteEditHistoryRefocus } from "../../pianoRoll/commands/refocusAfterHistory.ts";
import { readProjectionSnapshot } from "../../pianoRoll/model/selection/currentNotes.ts";
import { editingSlice } from "../../pianoRoll/model/selection/editingSlice.ts";
import { selectNoteIds } from "../../pianoRoll/model/selection/noteSelectionState.ts";
import { AudioClipEditQueue } from "../clips/AudioClipEditQueue.ts";
import { readChosenClipId } from "../clips/chosenClip.ts";
import { clipContextMenuSections } from "../clips/clipContextMenu.ts";
import { clearClipGroup, toggleInClipGroup } from "../clips/clipGroup.ts";
import { computeClipDragPreview } from "../clips/drag/clipDrag.ts";
import type { ClipDragPreview } from "../clips/drag/clipDragState.ts";
import { commitClipDrag } from "../clips/drag/commitClipDrag.ts";
import { takeKeys } from "../takeKeys.ts";
import { arrangementEditCommands } from "./useArrangementEditCommands.ts";

/**
 * The same numbers go to testTrack and, as second argument, to testClip, so testClip(12, 2) lies
 * on KEYS. In the project that the setup opens, BASS is the upper track.
 */
const [BASS, KEYS] = [1, 2].map(testId) as [string, string];

/** Its first hit came so much before the beat. */
const early = 0.04;
/**
 * With 0.04 beats of lead the take runs from 15.96 to 24, and its 8.04 beats are 4.02 seconds of
 * the file, so two beats go to a second. It ends on a beat but doesn't begin on one, which is what
 * the tests of copying and dragging it depend on.
 */
const earlyTake = {
  startBeat: 16 - early,
  lengthBeats: 8 + early,
  asset: testAsset,
  audioState: testAudioState({ sourceStartSeconds: 2, sourceDurationSeconds: (8 + early) / 2, fadeOutSeconds: 1 }),
};
let page: StudioPage;
/**
 * Stands for a drag in the lanes. A test sets it, and the first cancel clears it again.
 */
let isDragging = false;
let tabbedTrackId: string | null = null;
/**
 * Goes up for each project that is opened, so that none is opened under the id of an earlier one.
 * A test that opens its own project has to raise it first, since the setup has used the current
 * number.
 */
let projectNumber = 830_000;
beforeAll(async () => {
  page = await openStudioPage();
  composeStoreSlices(editingSlice).bind();
  const uninstall = installNoteEditHistoryRefocus();
  // Vitest runs a function returned from beforeAll once the tests are done. The refocus is taken
  // off before the page is closed, and the promise is returned so that the closing is waited for.
  return () => {
    uninstall();
    return page.close();
  };
});
beforeEach(async () => {
  projectNumber += 1;
  await openProject(testProject(testId(projectNumber), [testTrack(1), testTrack(2)], [testClip(11, 1)]));
  // The stores outlive a project, so a clip, cursor or clipboard from the last test would
  // otherwise still be there. A track stays selected, because paste needs one, but no clip is
  // chosen.
  selectionStore.setState({
    trackId: BASS,
    selectedTrackIds: [BASS],
    activeClipId: null,
    arrangementCursor: null,
    arrangementClipboard: null,
  });
  // The area decides whether Duplicate, Copy and Delete mean clips or tracks. The tests start in
  // the lanes, and those about tracks switch over themselves.
  shellStore.getState().setSelectedContextArea("arrangement");
  clearClipGroup();
});

/**
 * Isn't emptied between tests, so only its last entry says something about the paste that was just
 * made.
 */
const revealed: ArrangementCursor[] = [];
const commands = arrangementEditCommands({
  // Tells whether there was a drag to cancel and ends it in the same call. Escape relies on this
  // answer: true uses the key up, false lets it go on to the clip.
  cancelClipDrag() {
    const was = isDragging;
    isDragging = false;
    return was;
  },
  // A grid of 4 beats makes one press of an arrow key go from 0 to 4 to 8.
  readGridBeats: () => 4,
  // A function and not the value, so that a test can change the variable after the commands were
  // made.
  readTabbedTrackId: () => tabbedTrackId,
  reveal: (place) => revealed.push(place),
  revealClips: () => {},
  goTo: () => {},
});
/**
 * Hands the command's result on untouched. A command that refuses at once therefore has to be
 * wrapped in a function for toThrow, while one that returns a promise is checked with rejects. The
 * context is empty because these commands are tested without one.
 */
const run = (id: keyof typeof commands) => commands[id]({} as CommandContext);
const activeClipId = () => selectionStore.getState().activeClipId;
/**
 * Gives the number of tracks and then of clips, so [2, 1] is the project that the setup opens. A
 * track without clips may have no entry in the map and counts as none.
 */
const counts = () => {
  const { trackOrder, clipsByTrack } = getProjectView();
  return [trackOrder.length, trackOrder.flatMap((id) => clipsByTrack.get(id) ?? []).length];
};

test("a clip that the link to an unpublished sound chooses is alone", async () => {
  projectNumber += 1;
  const projectId = testId(projectNumber);
  await openProject(testProject(projectId, [testTrack(1), testTrack(2)], [testClip(11, 1), testClip(12, 2)]));
  selectionStore.getState().switchClip(testId(11));
  // Now 11 and 12 are picked together, and Delete would take both. Following the link has to break
  // this up, or clip 11 would go as well.
  toggleInClipGroup(testId(12));
  // The keys mean tracks here and another view is shown. The link has to undo both, since
  // otherwise Delete would have no clip to work on.
  shellStore.getState().setSelectedContextArea("tracks");
  shellStore.getState().setViewMode("falling-notes");
  const target = { kind: "clip", assetId: "a", clipId: testId(12), trackId: KEYS, startBeat: 0 } as const;
  // The slice that follows links is bound for this one step only and is let go before the keys are
  // tried. The project id in the pending link is the one of the open project.
  const unbind = composeStoreSlices(projectSlice).bind();
  projectStore.setState({ pendingPublicationBlockedFix: { projectId, target } });
  projectStore.getState().consumePendingPublicationBlockedFix(projectId);
  unbind();
  expect(shellStore.getState().viewMode).toBe("workspace");
  await run("edit.delete");
  expect([11, 12].map((id) => getProjectView().clips.has(testId(id)))).toEqual([true, false]);
});

test("Delete leaves the clip that was taken out of several, also where that was the chosen one", async () => {
  projectNumber += 1;
  const clips = [testClip(11, 1), testClip(12, 2), testClip(13, 2, { startBeat: 64 })];
  await openProject(testProject(testId(projectNumber), [testTrack(1), testTrack(2)], clips));
  selectionStore.getState().switchClip(testId(11));
  // The first two calls add 12 and 13 to the chosen 11, and the third takes 11 out again. The
  // group is then 12 and 13, although 11 was the clip it had started from.
  for (const number of [12, 13, 11]) toggleInClipGroup(testId(number));
  await run("edit.delete");
  expect([11, 12, 13].map((id) => getProjectView().clips.has(testId(id)))).toEqual([true, false, false]);
});

test("Escape ends a drag first, and only then closes the clip", () => {
  selectionStore.getState().switchClip(testId(11));
  // The first Escape finds the drag and clears the flag, so clip 11 stays open. The second finds
  // no drag and closes it.
  isDragging = true;
  run("edit.deselect");
  expect(activeClipId()).toBe(testId(11));
  run("edit.deselect");
  expect(activeClipId()).toBeNull();
});

test("Copy and Cut say so when no clip is chosen, and the next paste isn't of something older", async () => {
  // Puts an older copy on the clipboard, without which there would be nothing wrong for the next
  // paste to bring back.
  selectionStore.getState().copyClipToArrangementClipboard(testId(11));
  for (const id of ["edit.copy", "edit.cut"] as const) expect(() => run(id)).toThrow("Nothing was copied");
  // Delete without a clip passes and doesn't use up the warning that the failed Copy and Cut have
  // left for Paste.
  expect(run("edit.delete")).toBe("pass");
  // The warning comes once. This paste is refused and leaves the one clip alone; the next is taken
  // as meant and brings the older copy, which makes two clips.
  expect(() => run("edit.paste")).toThrow("Nothing was copied last");
  expect(counts()).toEqual([2, 1]);
  await run("edit.paste");
  expect(counts()).toEqual([2, 2]);
});

test("Duplicate means the track in the track list, and the clip in the lanes", async () => {
  selectionStore.getState().switchClip(testId(11));
  await run("edit.duplicate");
  expect(counts()).toEqual([2, 2]);
  selectionStore.getState().switchClip(testId(11));
  // The same key now copies the whole track: BASS holds two clips by now, so three tracks and four
  // clips result.
  shellStore.getState().setSelectedContextArea("tracks");
  await run("edit.duplicate");
  expect(counts()).toEqual([3, 4]);
  // With both tracks selected each gets a copy. BASS brings two more clips and KEYS, which is
  // empty, brings none: 3 + 2 tracks and 4 + 2 clips.
  selectionStore.setState({ selectedTrackIds: [BASS, KEYS], trackId: KEYS });
  await run("edit.duplicate");
  expect(counts()).toEqual([5, 6]);
});

test("Insert makes a clip of at most 16 bars at the cursor, or as long as there is room, and opens it", async () => {
  // Without a cursor there is no place to insert at, so the key is passed on.
  expect(run("edit.insert")).toBe("pass");
  // 20 bars would be 80 beats. The command stops at 16 bars, which are the 64 beats expected
  // below.
  compositionStore.getState().setCompositionSettings({ defaultEmptyClipBars: 20 });
  selectionStore.getState().setArrangementCursor({ trackId: BASS, beat: 8 });
  // The cursor was set on BASS, but the track selected afterwards wins: the clip comes on KEYS,
  // and only beat 8 is kept from the cursor.
  selectTrack(KEYS);
  await run("edit.insert");
  expect(getAppView().entities.clips.get(activeClipId()!)).toMatchObject({
    trackId: KEYS,
    startBeat: 8,
    lengthBeats: 64,
  });
  // KEYS is free from beat 2 up to the clip at 8, so the new clip gets 6 beats instead of 64.
  selectionStore.getState().setArrangementCursor({ trackId: KEYS, beat: 2 });
  await run("edit.insert");
  expect(getAppView().entities.clips.get(activeClipId()!)).toMatchObject({ startBeat: 2, lengthBeats: 6 });
  // Beat 3 lies inside the clip that was just made from 2 to 8. Nothing is shortened or replaced
  // for an insert; it is refused.
  selectionStore.getState().setArrangementCursor({ trackId: KEYS, beat: 3 });
  await expect(run("edit.insert")).rejects.toThrow("is here already. Double-click where the track is free");

  const sound = testTrack(3, { trackKind: "audio" });
  projectNumber += 1;
  await openProject(testProject(testId(projectNumber), [testTrack(1), sound], []));
  const setCursor = (trackId: string) => selectionStore.getState().setArrangementCursor({ trackId, beat: 8 });
  selectTrack(sound.id);
  // No track of this project has that id, so the cursor points nowhere and the key passes. On the
  // audio track there is a place, but of the wrong kind, and the person is told so.
  setCursor(testId(9));
  expect(run("edit.insert")).toBe("pass");
  setCursor(sound.id);
  await expect(run("edit.insert")).rejects.toThrow("This track is for audio.");
});

test("clips that are picked together are edited together, each time as one step to undo", async () => {
  projectNumber += 1;
  const clips = [testClip(11, 1), testClip(12, 2, { startBeat: 16 }), testClip(13, 2, { startBeat: 64 })];
  await openProject(testProject(testId(projectNumber), [testTrack(1), testTrack(2)], clips));
  const places = () =>
    [BASS, KEYS].map((track) => {
      // The clips come out of a map, so they are sorted by number here. Sorting as text would put
      // 16 before 4.
      const onTrack = [...getProjectView().clips.values()].filter(({ trackId }) => trackId === track);
      return onTrack.map(({ startBeat }) => startBeat).sort((one, other) => one - other);
    });
  const before = [[0], [16, 64]];
  selectionStore.getState().switchClip(testId(11));
  toggleInClipGroup(testId(12));

  // Together the two clips reach from 0 to 20, so each copy goes 20 beats on: 0 becomes 20 and 16
  // becomes 36. They move as one block, and the 16 beats between them stay.
  await run("edit.duplicate");
  expect(places()).toEqual([
    [0, 20],
    [16, 36, 64],
  ]);
  // The copies are picked now, and the next ones come behind them, also when a track was muted meanwhile.
  run("edit.copy");
  // Paste works from the track list too, and afterwards the keys belong to the lanes again. The
  // copies from 20 to 40 are followed by ones at 40 and 56, and the last of these ends at 60,
  // before the clip at 64.
  shellStore.getState().setSelectedContextArea("tracks");
  await run("edit.paste");
  expect(shellStore.getState().areTracksMeant).toBe(false);
  expect(places()).toEqual([
    [0, 20, 40],
    [16, 36, 56, 64],
  ]);
  // With the copies undone, the keys go on with what was copied.
  await undoLastChange();
  // One undo takes back the paste and one the duplicate, whatever the number of clips in each.
  await undoLastChange();
  expect(places()).toEqual(before);
  // Undoing has picked the first two clips again, so their copies land on 20 and 36 as they did
  // before.
  await run("edit.duplicate");
  expect(places()).toEqual([
    [0, 20],
    [16, 36, 64],
  ]);
  // While they are there, each of the first ones is alone again.
  selectionStore.getState().switchClip(testId(11));
  // Only clip 11 goes. Choosing it by itself must not bring back the group that it was in before
  // the duplicate.
  await run("edit.delete");
  expect(places()).toEqual([[20], [16, 36, 64]]);
  // Takes back the deletion and then the duplicate. The redo makes the copies again and picks them
  // too, which is why the Delete after it removes both copies and leaves the three first clips.
  await undoLastChange();
  await undoLastChange();
  await redoLastChange();
  await run("edit.delete");
  expect(places()).toEqual(before);
  // Back past the deletion and the duplicate, to where the first two are picked. The cut below
  // needs this, as it has to take 11 and 12 and leave 64.
  for (let step = 0; step < 2; step++) await undoLastChange();

  await run("edit.cut");
  expect(places()).toEqual([[], [64]]);
  // Pointing at KEYS would put the upper clip there and the lower one on a track that doesn't
  // exist.
  selectTrack(KEYS);
  selectionStore.getState().setArrangementCursor({ trackId: KEYS, beat: 4 });
  await run("edit.paste");
  // There is no track below: they go up together.
  expect(places()).toEqual([[4], [20, 64]]);
  await run("edit.delete");
  expect(places()).toEqual([[], [64]]);
  // Deletion, paste and cut are one step each, so three undos lead back to the start.
  for (let step = 0; step < 3; step++) await undoLastChange();
  expect(places()).toEqual(before);
});

test("copies of several clips go by their topmost track, and where nobody has pointed, to where there is room for all", async () => {
  projectNumber += 1;
  const clips = [testClip(11, 1), testClip(12, 2), testClip(13, 3, { startBeat: 6 })];
  await openProject(
    testProject(
      testId(projectNumber),
      [1, 2, 3, 4].map((number) => testTrack(number)),
      clips,
    ),
  );
  const starts = () =>
    getProjectView().trackOrder.map((id) => listTrackClips(getAppView(), id).map((clip) => clip.startBeat));
  selectionStore.getState().switchClip(testId(12));
  // The cursor lies inside the chosen clip on KEYS, as after a click on it. Clip 11 is added last
  // but lies higher, and the pair has to be placed by 11's track. Placed by KEYS, the cut clips
  // would come back one track too low.
  selectionStore.getState().setArrangementCursor({ trackId: KEYS, beat: 1 });
  toggleInClipGroup(testId(11));
  await run("edit.cut");
  await run("edit.paste");
  expect(starts()).toEqual([[0], [0], [6], []]);
  // Nobody has pointed anywhere since, so the pair goes right behind itself at beat 4, where both
  // BASS and KEYS are free.
  run("edit.copy");
  await run("edit.paste");
  expect(starts()).toEqual([[0, 4], [0, 4], [6], []]);
  selectTrack(testId(3));
  // The upper clip goes to the track that was pointed at and the other to the one below it, both
  // at 20.
  selectionStore.getState().setArrangementCursor({ trackId: testId(3), beat: 20 });
  await run("edit.paste");
  expect(starts()).toEqual([[0, 4], [0, 4], [6, 20], [20]]);
  expect(revealed.at(-1)).toMatchObject({ beat: 20 });
  // In time with the chosen clip, there is no room on that track.
  selectionStore.getState().switchClip(testId(12));
  selectionStore.getState().setArrangementCursor({ trackId: KEYS, beat: 5 });
  // Going on from the chosen clip, the pair would start near beat 4 and run into the clip from 6
  // to 10 on the third track. It moves to 10 on both tracks, where the four beats fit before 20.
  selectTrack(testId(3));
  await run("edit.paste");
  expect(starts()).toEqual([
    [0, 4],
    [0, 4],
    [6, 10, 20],
    [10, 20],
  ]);
});

test("a section takes the place of the one that was clicked, also where both have the same drum loop", async () => {
  projectNumber += 1;
  // Clips 11 and 13 have the same notes, while those of 12 and 14 differ. Looking at BASS alone,
  // the paste would seem to change nothing, so the whole section has to be compared.
  const answer = { startBeat: 8, ravoscript: "N: G3 @1:1 → 1" };
  const clips = [testClip(11, 1), testClip(12, 2), testClip(13, 1, { startBeat: 8 }), testClip(14, 2, answer)];
  await openProject(testProject(testId(projectNumber), [testTrack(1), testTrack(2)], clips));
  const keys = () => listTrackClips(getAppView(), KEYS).map(({ startBeat, ravoscript }) => [startBeat, ravoscript]);
  selectionStore.getState().switchClip(testId(11));
  toggleInClipGroup(testId(12));
  run("edit.copy");
  // Read before pasting, as the first clip on KEYS is what the copies there are compared with.
  const verse = keys()[0]![1];
  for (const expected of [
    [0, 8],
    [0, 8, 12],
  ]) {
    // The copies are picked after a paste, so the group is let go and the clip at 8 is chosen
    // anew. It is looked up by its place, because the paste may have put a new clip there.
    clearClipGroup();
    selectionStore.getState().switchClip(listTrackClips(getAppView(), BASS)[1]!.id);
    selectionStore.getState().setArrangementCursor({ trackId: BASS, beat: 8 });
    // The first paste replaces the section at 8, so KEYS has the verse at 0 and 8. The second
    // finds it there already and goes behind it, to 12.
    await run("edit.paste");
    // The second time it would change nothing there.
    expect(keys()).toEqual(expected.map((beat) => [beat, verse]));
  }
});

test("clips that were cut come back where they were, also when the lower one was chosen and begins later", async () => {
  projectNumber += 1;
  const clips = [
    testClip(11, 1),
    testClip(12, 2, { startBeat: 4 }),
    testClip(13, 2),
    testClip(14, 3, { startBeat: 4 }),
  ];
  await openProject(testProject(testId(projectNumber), [testTrack(1), testTrack(2), testTrack(3)], clips));
  const places = () =>
    getProjectView().trackOrder.map((id) =>
      listTrackClips(getAppView(), id).map((clip) => [clip.name, clip.startBeat]),
    );
  const before = places();
  selectionStore.getState().switchClip(testId(12));
  // The chosen clip begins at 4 on KEYS, but the block begins at 0 on BASS. Putting the block's
  // corner at the chosen clip or at the cursor would shift it; instead the cut has to remember
  // where the block was.
  selectionStore.getState().setArrangementCursor({ trackId: KEYS, beat: 5 });
  toggleInClipGroup(testId(11));
  await run("edit.cut");
  await run("edit.paste");
  expect(places()).toEqual(before);

  // The paste has picked both clips again, so this cuts the same two.
  await run("edit.cut");
  // What was copied from a menu since has another place of its own.
  selectionStore.getState().copyClipToArrangementClipboard(testId(14));
  // The place kept from the cut belongs to those clips only. The copy of clip 14 goes to KEYS
  // beside clip 13, and BASS stays empty.
  await run("edit.paste");
  expect(places().map((clips) => clips.length)).toEqual([0, 2, 1]);
});

test("a section with a take that began with an early first hit is copied in time, and leaves what begins behind it", async () => {
  projectNumber += 1;
  const notes = { startBeat: 16, lengthBeats: 8 };
  const clips = [
    testClip(11, 1, notes),
    testClip(12, 2, earlyTake),
    testClip(13, 1, { startBeat: 40, lengthBeats: 8 }),
  ];
  const tracks = [testTrack(1), testTrack(2, { trackKind: "audio" })];
  await openProject(testProject(testId(projectNumber), tracks, clips));
  // Rounded to six places, because adding and taking away 0.04 leaves tiny remainders.
  const starts = (trackId: string) =>
    listTrackClips(getAppView(), trackId).map((clip) => Number(clip.startBeat.toFixed(6)));
  const pasteAt = (beat: number) => {
    selectTrack(BASS);
    selectionStore.getState().setArrangementCursor({ trackId: BASS, beat });
    return run("edit.paste");
  };
  selectionStore.getState().switchClip(testId(11));
  toggleInClipGroup(testId(12));
  run("edit.copy");
  // The section counts from beat 16 and not from the take's 15.96. Counted from the take, the
  // notes would land on 32.04, reach to 40.04 and cut into the clip at 40.
  await pasteAt(32);
  expect([starts(BASS), starts(KEYS)]).toEqual([
    [16, 32, 40],
    [15.96, 31.96],
  ]);
  // Right behind them, and where the song begins.
  await run("edit.duplicate");
  // The next copy of the take begins at 39.96, a touch before the one at 31.96 ends at 40. Giving
  // up that bit must not cost the earlier take its fade of one second.
  expect(listTrackClips(getAppView(), KEYS).map(({ audioState }) => audioState!.fadeOutSeconds)).toEqual([1, 1, 1]);
  // There is nothing before beat 0, so the take can't keep its lead here. It begins at 0 with the
  // notes and loses the first 0.04 beats.
  await pasteAt(0);
  expect([starts(BASS), starts(KEYS)]).toEqual([
    [0, 16, 32, 40],
    [0, 15.96, 31.96, 39.96],
  ]);
  const [first] = listTrackClips(getAppView(), KEYS);
  // The 0.04 beats that were cut off are 0.02 seconds, so the file is read from 2.02. Leaving this
  // at 2 would make the hit come late.
  expect(first!.audioState!.sourceStartSeconds).toBeCloseTo(2 + early / 2);
});

test("a section stays in time that begins with what was recorded into it between the beats", async () => {
  projectNumber += 1;
  const audioState = testAudioState({ sourceDurationSeconds: 2 });
  // Unlike the early hit, these starts are too far from 16 to count as that beat. In both cases
  // the section is taken to begin at 15, the whole beat before.
  for (const startBeat of [15.2, 15.45]) {
    const clips = [
      testClip(11, 1, { startBeat: 16, lengthBeats: 8 }),
      testClip(12, 2, { startBeat, lengthBeats: 4, asset: testAsset, audioState }),
    ];
    const tracks = [testTrack(1), testTrack(2, { trackKind: "audio" })];
    // The number is raised after its use here, so the second round opens a project of its own.
    await openProject(testProject(testId(projectNumber++), tracks, clips));
    const pointAt = (beat: number) => selectionStore.getState().setArrangementCursor({ trackId: BASS, beat });
    selectionStore.getState().switchClip(testId(11));
    pointAt(17);
    toggleInClipGroup(testId(12));
    await run("edit.cut");
    await run("edit.paste");
    // From 15 to 24 are 9 beats, so the notes go from 16 to 25 and the take moves by 9 as well,
    // keeping its distance from them.
    await run("edit.duplicate");
    selectTrack(BASS);
    // Beat 15 of the section goes to 40, a move by 25. The notes therefore begin at 41, one beat
    // behind the cursor.
    pointAt(40);
    await run("edit.paste");
    const starts = [BASS, KEYS].map((id) => listTrackClips(getAppView(), id).map((clip) => clip.startBeat));
    expect(starts[0]).toEqual([16, 25, 41]);
    expect(starts[1]!.map((start) => start - startBeat)).toEqual([0, 9, 25].map((way) => expect.closeTo(way)));
  }
});

test.each([
  ["edit.duplicate", 9],
  // Behind the other take, too.
  ["edit.paste", 14],
] as const)(
  "%s cuts nothing off a take that ends beside the beat, with notes, and keeps them in time",
  async (id, startBeat) => {
    projectNumber += 1;
    // The take reaches from 3.95 to 8.3, past the end of the notes at 8. A copy 4 beats on would
    // begin at 7.95 and cut off its end. At 9, the next whole beat, it begins at 8.95 and leaves
    // it whole.
    const take = {
      startBeat: 3.95,
      lengthBeats: 4.35,
      asset: testAsset,
      audioState: testAudioState({ sourceStartSeconds: 2, sourceDurationSeconds: 4.35 / 2 }),
    };
    const tracks = [testTrack(1), testTrack(2, { trackKind: "audio" })];
    const clips = [
      testClip(11, 1, { startBeat: 4, lengthBeats: 4 }),
      testClip(12, 2, take),
      testClip(13, 2, { ...take, startBeat: 9.5 }),
    ];
    await openProject(testProject(testId(projectNumber), tracks, clips));
    selectionStore.getState().switchClip(testId(11));
    toggleInClipGroup(testId(12));
    run("edit.copy");
    await run(id);
    const [first, ...others] = listTrackClips(getAppView(), KEYS);
    // Still all 2.175 seconds, so nothing was cut off the first take.
    expect(first!.audioState!.sourceDurationSeconds).toBeCloseTo(4.35 / 2);
    // The lead of 0.05 beats stays between take and notes, so the copy is looked for just before
    // the beat.
    expect(others.map((clip) => clip.startBeat)).toContainEqual(expect.closeTo(startBeat - 0.05));
    expect(listTrackClips(getAppView(), BASS)[1]!.startBeat).toBeCloseTo(startBeat);
  },
);

test("loops of another tempo are repeated together without a gap", async () => {
  projectNumber += 1;
  // 3.69 seconds at two beats a second are 7.38 beats. Both loops end together there, so the
  // copies follow at 7.38; going on to beat 8 would leave a gap of 0.62.
  const loop = { lengthBeats: 7.38, asset: testAsset, audioState: testAudioState({ sourceDurationSeconds: 3.69 }) };
  const tracks = [1, 2].map((id) => testTrack(id, { trackKind: "audio" }));
  await openProject(testProject(testId(projectNumber), tracks, [testClip(11, 1, loop), testClip(12, 2, loop)]));
  selectionStore.getState().switchClip(testId(11));
  toggleInClipGroup(testId(12));
  await run("edit.duplicate");
  const starts = [BASS, KEYS].map((id) => listTrackClips(getAppView(), id)[1]!.startBeat);
  expect(starts).toEqual([expect.closeTo(7.38), expect.closeTo(7.38)]);
});

test.each([
  ["a loop whose file is a touch too long, with notes", { loop: [24, 4.00002], notes: [24, 4] }],
  ["an MP3 file that ends with some silence, with notes", { loop: [24, 4.15], notes: [24, 4] }],
  ["the copy of one that is a touch too short, with notes", { loop: [3.99998, 3.99998], notes: [4, 4] }],
  ["a loop, notes, and a voice that came in early", { loop: [8, 4.00002], notes: [8, 4], voice: [7.9, 2] }],
  ["a voice that ends between the beats, with a shorter loop", { loop: [8, 2], voice: [7.9, 3.7] }],
  ["a loop and another file that rings on", { loop: [8, 3.1], guitar: [8, 3.7] }],
  ["an MP3 file that ends with some silence, with a voice", { loop: [8, 4.15], voice: [7.9, 2] }],
  ["a loop that is a touch too long, with a fill behind it", { loop: [8, 2.00002], fill: [10.00002, 1.6] }],
  ["hits on the beats, of which the last ends between them", { kick: [0, 0.9], snare: [1, 0.5], kick2: [3, 0.4] }],
])("%s, are doubled in time", async (_, places) => {
  projectNumber += 1;
  // The key is more than a label: "notes" makes a clip without sound on the first track, "voice"
  // and "guitar" go to the third, and the rest share the second. A voice starts one second into
  // its file, so there is sound before its beginning.
  const clips = Object.entries(places).map(([name, [startBeat, lengthBeats]], index) => {
    const isVoice = name === "voice";
    const range = { sourceStartSeconds: isVoice ? 1 : 0, sourceDurationSeconds: lengthBeats! / 2 };
    const sound = name === "notes" ? {} : { asset: testAsset, audioState: testAudioState(range) };
    const track = name === "notes" ? 1 : isVoice || name === "guitar" ? 3 : 2;
    return testClip(11 + index, track, { startBeat: startBeat!, lengthBeats: lengthBeats!, ...sound });
  });
  // Uses the same sound far behind the others. The copies end soon after beat 32 at the latest and
  // don't reach it.
  const original = testClip(20, 2, { startBeat: 40, asset: testAsset, audioState: testAudioState() });
  const tracks = [testTrack(1), ...[2, 3].map((id) => testTrack(id, { trackKind: "audio" }))];
  await openProject(testProject(testId(projectNumber), tracks, [...clips, original]));
  selectionStore.getState().switchClip(testId(11));
  // The first entry is the chosen clip and the others join it in the order in which they are
  // written.
  for (const { id } of clips.slice(1)) toggleInClipGroup(id);
  await run("edit.duplicate");
  const starts = [...getProjectView().clips.values()].map((clip) => clip.startBeat);
  // Three digits allow differences below 0.0005, so the 0.00002 of the slightly long and short
  // loops doesn't matter but a gap that can be heard does. The starts of the whole project are
  // searched, as the copies have ids of their own.
  for (const { startBeat } of clips) expect(starts).toContainEqual(expect.closeTo(startBeat + 4, 3));
});

test("copies that go up for want of tracks below take no place of clips there", async () => {
  projectNumber += 1;
  const clips = [testClip(11, 1), testClip(12, 2), testClip(13, 1, { startBeat: 20 })];
  await openProject(testProject(testId(projectNumber), [testTrack(1), testTrack(2)], clips));
  selectionStore.getState().switchClip(testId(12));
  toggleInClipGroup(testId(11));
  run("edit.copy");
  const pasteAt = (beat: number) => {
    selectTrack(KEYS);
    selectionStore.getState().setArrangementCursor({ trackId: KEYS, beat });
    return run("edit.paste");
  };
  // KEYS is the last track, so the pair has to go up to BASS. From 18 to 22 it would run into the
  // clip at 20, and instead of replacing something on a track that nobody pointed at, the paste is
  // refused as a whole.
  await expect(pasteAt(18)).rejects.toThrow("These clips need 2 tracks from here on.");
  expect(getProjectView().clips.get(testId(13))).toMatchObject({ startBeat: 20, lengthBeats: 4 });
  expect(counts()).toEqual([2, 3]);
  // From 10 to 14 both tracks are free, so the same pair is pasted and makes five clips.
  await pasteAt(10);
  expect(counts()).toEqual([2, 5]);
});

test("of copies that would lie on a track of the other kind, it says which track that is, and where to go", async () => {
  projectNumber += 1;
  const tracks = [testTrack(1), testTrack(2), testTrack(3, { trackKind: "audio", name: "Voice" })];
  await openProject(testProject(testId(projectNumber), tracks, [testClip(11, 1), testClip(12, 2)]));
  selectionStore.getState().switchClip(testId(11));
  toggleInClipGroup(testId(12));
  run("edit.copy");
  selectTrack(KEYS);
  // Here there is a track below, so the pair doesn't go up. The second clip has notes and would
  // come on an audio track, and the first isn't pasted alone either: there are still two clips.
  selectionStore.getState().setArrangementCursor({ trackId: KEYS, beat: 20 });
  await expect(run("edit.paste")).rejects.toThrow("on “Voice”, an audio track. Paste these clips further up or down.");
  expect(counts()).toEqual([3, 2]);
});

/**
 * Presses an entry of the clip's menu by its label, as a person would. Only the first section is
 * searched, and the label has to match exactly; without a match nothing is called. It doesn't wait
 * for what the entry starts, so a caller has to wait for the effect itself.
 */
function chooseFromMenu(clipId: string, wanted: string) {
  const [menu] = clipContextMenuSections({
    payload: { clipId },
    cursor: null,
    selectedTrackId: null,
    clips: getProjectView().clips,
    hasClipboard: false,
    reveal: () => {},
    // A warning from the menu ends the test at once instead of being shown.
    warn: (error) => expect.fail(String(error)),
    createClipAt: () => {},
    goOnInNotes: () => {},
  });
  menu?.items.find(({ label }) => label === wanted)?.onSelect?.();
}

test("a clip that was renamed from its menu is the one that the next keys mean", async () => {
  projectNumber += 1;
  const clips = [testClip(11, 1), testClip(12, 2)];
  await openProject(testProject(testId(projectNumber), [testTrack(1), testTrack(2)], clips));
  selectionStore.getState().switchClip(testId(11));
  // Answers the prompt for the name in place of a person. It has to be bound until the new name
  // has arrived, which is what the poll waits for.
  const unbind = renamePromptHost.bind({ request: async () => "Hook" });
  chooseFromMenu(testId(12), "Rename clip");
  await expect.poll(() => getProjectView().clips.get(testId(12))?.name).toBe("Hook");
  unbind();
  // Clip 11 was the chosen one before the menu was used, yet 12 is deleted: renaming has moved the
  // choice.
  await run("edit.delete");
  expect([11, 12].map((id) => getProjectView().clips.has(testId(id)))).toEqual([true, false]);
});

test("a clip that is opened from its menu after the copies of several were deleted is alone", async () => {
  projectNumber += 1;
  const clips = [testClip(11, 1), testClip(12, 2)];
  await openProject(testProject(testId(projectNumber), [testTrack(1), testTrack(2)], clips));
  selectionStore.getState().switchClip(testId(11));
  toggleInClipGroup(testId(12));
  const openFromMenu = (clipId: string) => {
    chooseFromMenu(clipId, "Open clip view");
    // Gives the keys back to the lanes, whatever area the menu entry has left, so that the next
    // command means clips.
    shellStore.getState().setSelectedContextArea("arrangement");
  };
  // One that is picked already stays so, with the others.
  openFromMenu(testId(12));
  // Clip 12 was picked with 11 and opening it has kept them together, so both are copied and there
  // are four clips.
  await run("edit.duplicate");
  expect(counts()).toEqual([2, 4]);
  await run("edit.delete");
  // The deleted copies were the group, and clip 11 wasn't in it. Opening it must not bring back
  // the first pair, or the next Delete would take 12 too.
  openFromMenu(testId(11));
  await run("edit.delete");
  expect([11, 12].map((id) => getProjectView().clips.has(testId(id)))).toEqual([false, true]);
});

test("a track that was selected gives the keys no clip, though its only one is open", async () => {
  selectionStore.getState().switchClip(testId(11));
  toggleInClipGroup(testId(11));
  selectTrack(BASS);
  // The clip is still open in its view, but that isn't the same as being chosen for the keys. The
  // four commands have to pass, or selecting a track and pressing Delete would remove its clip.
  expect(activeClipId()).toBe(testId(11));
  for (const id of ["edit.copy", "edit.cut", "edit.duplicate", "edit.delete"] as const) expect(run(id)).toBe("pass");
  // Nor has the clip that was chosen before somebody went to the track list.
  selectionStore.getState().switchClip(testId(11));
  shellStore.getState().setSelectedContextArea("tracks");
  for (const id of ["edit.copy", "edit.delete"] as const)
    expect(() => run(id)).toThrow("A track is chosen, and no clip");
  // The clip was only out of reach while the track list had the keys. Back in the lanes, Delete
  // takes it without a new choice.
  shellStore.getState().setSelectedContextArea("arrangement");
  await run("edit.delete");
  expect(counts()).toEqual([2, 0]);
});

test("a clip stays whose selected notes have given way to another view", async () => {
  const { setWorkspaceFocusTarget } = shellStore.getState();
  // Gives the clip a note, since the selection below needs one to hold.
  await applyClipUpdate(testId(11), { ravoscript: "N: C4 @1:1 → 1" });
  selectionStore.getState().switchClip(testId(11));
  selectNoteIds(readProjectionSnapshot().notes.map(({ id }) => id));
  setWorkspaceFocusTarget("piano-roll");
  // The notes are selected but out of sight. Falling back to the clip would remove far more than
  // the person had selected, so the commands throw before anything changes.
  for (const id of ["edit.copy", "edit.cut", "edit.duplicate", "edit.delete"] as const) {
    expect(() => run(id)).toThrow("The selected notes aren't shown");
  }
  // With a click on it.
  takeKeys("arrangement");
  await run("edit.delete");
  expect(counts()).toEqual([2, 0]);
});

test("the arrow keys take the cursor over the grid and the tracks, and choose the clip that lies there", async () => {
  projectNumber += 1;
  const clips = [testClip(11, 1, { startBeat: 6 }), testClip(12, 2, { startBeat: 8 })];
  await openProject(testProject(testId(projectNumber), [testTrack(1), testTrack(2)], clips));
  // Reads the chosen clip along with the cursor, as a move has to change both together.
  const place = () => {
    const { trackId, beat } = selectionStore.getState().arrangementCursor!;
    return [trackId, beat, readChosenClipId()];
  };
  const go = (...ways: ("left" | "right" | "up" | "down")[]) => {
    for (const way of ways) run(`notes.move-${way}`);
    return place();
  };
  selectTrack(BASS);
  // There was no cursor yet, so the first step counts from 0. At 8 the cursor is inside the clip
  // from 6 to 10, which is chosen although it doesn't begin there.
  expect(go("right")).toEqual([BASS, 4, null]);
  expect(go("right")).toEqual([BASS, 8, testId(11)]);
  expect(go("down")).toEqual([KEYS, 8, testId(12)]);
  // KEYS is the lowest track, so "down" changes nothing. The clip there ends at 12, and at 16 none
  // is chosen.
  expect(go("down", "right", "right")).toEqual([KEYS, 16, null]);
  // Five steps left from 16 would lead to -4, and two up would leave the tracks. The cursor stops
  // at beat 0 and at the first track.
  expect(go("left", "left", "left", "left", "left", "up", "up")).toEqual([BASS, 0, null]);
  selectionStore.getState().setArrangementCursor({ trackId: BASS, beat: 5.5 });
  // From between the lines it goes to the nearest line on the left, which is 4, and not 4 beats
  // back to 1.5.
  expect(go("left")).toEqual([BASS, 4, null]);
  selectTrack("");
  expect(run("notes.move-right")).toBe("pass");
});

test("after an undo the keys go on at the clip that it has left chosen", async () => {
  projectNumber += 1;
  const clips = [testClip(11, 1), testClip(12, 1, { startBeat: 8 }), testClip(13, 2, { startBeat: 12 })];
  await openProject(testProject(testId(projectNumber), [testTrack(1), testTrack(2)], clips));
  const places = () => [...getProjectView().clips.values()].map(({ trackId, startBeat }) => [trackId, startBeat]);
  const before = places();
  const cutAndPaste = async () => {
    await run("edit.cut");
    await run("edit.paste");
  };
  selectionStore.getState().switchClip(testId(11));
  await run("edit.duplicate");
  await undoLastChange();
  // The undo has removed the copy and left clip 11 chosen. The cut must take that one, and the
  // paste must return it to 0 and not to where the copy had been.
  await cutAndPaste();
  expect(places().sort()).toEqual(before.sort());

  // Read anew, as the clip that was pasted may have another id than 11.
  const moved = activeClipId()!;
  await applyClipUpdate(moved, { trackId: KEYS, startBeat: 4 });
  // The cursor follows the clip back to BASS at 0, and with the redo to KEYS at 4. Were it to stay
  // behind, the next paste would go to a place that the clip has left.
  await undoLastChange();
  expect(selectionStore.getState().arrangementCursor).toMatchObject({ trackId: BASS, beat: 0 });
  await redoLastChange();
  expect(selectionStore.getState().arrangementCursor).toMatchObject({ trackId: KEYS, beat: 4 });
});

test("a paste that was undone goes to the same place again", async () => {
  projectNumber += 1;
  const clips = [testClip(11, 1), testClip(12, 1, { startBeat: 8 })];
  await openProject(testProject(testId(projectNumber), [testTrack(1)], clips));
  const starts = () => [...getProjectView().clips.values()].map(({ startBeat }) => startBeat).sort();
  selectionStore.getState().switchClip(testId(11));
  await run("edit.copy");
  // With no clip chosen, the cursor alone says where to paste. Beat 7 is a place that going on
  // behind a clip wouldn't give, so a second paste at 7 shows that the undo has brought the cursor
  // back.
  selectionStore.getState().switchClip(null);
  selectionStore.getState().setArrangementCursor({ trackId: BASS, beat: 7 });
  await run("edit.paste");
  const pasted = starts();
  expect(pasted).toContain(7);
  await undoLastChange();
  await run("edit.paste");
  expect(starts()).toEqual(pasted);
});

test("keys that are pressed before the last edit is stored go on from it", async () => {
  projectNumber += 1;
  await openProject(
    testProject(testId(projectNumber), [testTrack(1), testTrack(2)], [testClip(11, 1), testClip(12, 2)]),
  );
  selectionStore.getState().switchClip(testId(11));
  toggleInClipGroup(testId(12));
  // The second key comes before the first copy is stored, and still has to count from it: 4 and
  // then 8 on each track. Counting from the stored project, both would aim at 4.
  await Promise.all([run("edit.duplicate"), run("edit.duplicate")]);
  const starts = (trackId: string) =>
    [...getProjectView().clips.values()]
      .filter((clip) => clip.trackId === trackId)
      .map(({ startBeat }) => startBeat)
      .sort((one, other) => one - other);
  expect([starts(BASS), starts(KEYS)]).toEqual([
    [0, 4, 8],
    [0, 4, 8],
  ]);
  // The paste is pressed while the cut is under way and has to wait for what that one takes. The
  // copies at 8 are cut and come back to 8.
  await Promise.all([run("edit.cut"), run("edit.paste")]);
  expect([starts(BASS), starts(KEYS)]).toEqual([
    [0, 4, 8],
    [0, 4, 8],
  ]);

  selectionStore.getState().setArrangementCursor({ trackId: BASS, beat: 12 });
  // Not awaited yet, so that the arrow keys come between the press and the stored clip.
  const insertion = run("edit.insert");
  run("notes.move-down");
  run("notes.move-left");
  const [chosen, cursor] = [readChosenClipId(), selectionStore.getState().arrangementCursor];
  await insertion;
  // The new clip would normally be opened. Since the person has moved on meanwhile, its arrival
  // may change neither the chosen clip nor the cursor.
  expect([readChosenClipId(), selectionStore.getState().arrangementCursor]).toEqual([chosen, cursor]);
});

test.each([
  ["with notes", [11, 12]],
  ["alone", [12]],
])("a take that began with an early first hit is in time where the song begins, dragged there %s", async (_, held) => {
  projectNumber += 1;
  const tracks = [testTrack(1), testTrack(2, { trackKind: "audio" })];
  const notes = testClip(11, 1, { startBeat: 16, lengthBeats: 8 });
  await openProject(testProject(testId(projectNumber), tracks, [notes, testClip(12, 2, earlyTake)]));
  const read = () => getProjectView().clips.get(testId(12))!;
  const before = read();
  const clips = held.map((clip) => getProjectView().clips.get(testId(clip))!);
  // The pointer holds the first clip right at its start, so the snapped pointer is where that clip
  // wants to begin.
  const record = { mode: "move", clips, offsetBeats: 0 } as const;
  const preview = computeClipDragPreview(record, {
    pointerBeat: -8,
    trackId: clips[0]!.trackId,
    tempo: 120,
    // Snaps to whole beats and doesn't go below 0, so the pointer at -8 asks for the beginning of
    // the song.
    snapBeat: (beat) => Math.max(0, Math.round(beat)),
    isFarOut: false,
    orderedTrackIds: [BASS, KEYS],
    tracks: getProjectView().tracks,
    clips: getProjectView().clips,
  });
  expect(preview.map(({ placement }) => placement.startBeat)).toEqual(held.map(() => 0));
  await commitClipDrag(record, preview, {} as never);
  // As with a paste at 0, the lead of 0.04 beats is cut off and not pushed behind the beat: 8.04
  // beats become 8, and the file is read from 2.02 seconds.
  expect(read()).toMatchObject({ startBeat: 0, lengthBeats: expect.closeTo(8) });
  expect(read().audioState!.sourceStartSeconds).toBeCloseTo(2 + early / 2);
  await undoLastChange();
  // One undo gives back the start, the length and the part of the file. The version is left out,
  // as it counts changes and the undo is one.
  expect(read()).toEqual({ ...before, version: read().version });
});

test("a key right after several clips were dragged goes on from where they are shown", async () => {
  projectNumber += 1;
  const clips = [testClip(11, 1), testClip(12, 2, { startBeat: 4 })];
  await openProject(testProject(testId(projectNumber), [testTrack(1), testTrack(2)], clips));
  selectionStore.getState().switchClip(testId(11));
  toggleInClipGroup(testId(12));
  const dragBy = (beats: number) => {
    const dragged = [11, 12].map((clip) => getProjectView().clips.get(testId(clip))!);
    // Made by hand instead of from a pointer, as only the commit matters here. The clips are read
    // anew for each drag, so the offset counts from where they are now.
    const preview = dragged.map((clip) => ({ clip, placement: { ...clip, startBeat: clip.startBeat + beats } }));
    const record = { mode: "move", clips: dragged, offsetBeats: 0 } as const;
    return commitClipDrag(record, preview as unknown as ClipDragPreview, {} as never);
  };
  const starts = () =>
    [BASS, KEYS].map((trackId) => listTrackClips(getAppView(), trackId).map(({ startBeat }) => startBeat));
  const drag = dragBy(16);
  // Checked before anything is awaited: the clips are shown at their new places while the drag is
  // still being stored.
  expect(starts()).toEqual([[16], [20]]);
  // From 16 to 24 the two cover 8 beats, so the copies go to 24 and 28. Counted from the old
  // places they would have landed on 8 and 12.
  await Promise.all([drag, run("edit.duplicate")]);
  expect(starts()).toEqual([
    [16, 24],
    [20, 28],
  ]);
  await undoLastChange();
  await undoLastChange();
  expect(starts()).toEqual([[0], [4]]);

  const refuse = async () => ({ ok: false, error: { code: "INVALID_REQUEST", message: "No", issues: [] } });
  // From here on the page answers each request with a refusal, so an edit that was already shown
  // has to be taken back.
  page.intercept(refuse);
  const refused = dragBy(16);
  // The person points at the clip where it is shown for the moment. When the drag is refused, the
  // clips go back to 0 and 4 and the cursor has to go along to 0.
  selectionStore.getState().setArrangementCursor({ trackId: BASS, beat: 16 });
  await expect(refused).rejects.toThrow("No");
  expect([starts(), selectionStore.getState().arrangementCursor]).toMatchObject([
    [[0], [4]],
    { trackId: BASS, beat: 0 },
  ]);
  const deletion = run("edit.delete");
  // The person leaves the track before the refusal arrives. The clips come back, but the choice
  // isn't put back over what was done since.
  selectTrack("");
  await expect(deletion).rejects.toThrow("No");
  // The page is shared by the tests, so the refusals have to stop here.
  page.intercept(null);
  expect([starts(), activeClipId()]).toEqual([[[0], [4]], null]);
});

test("Paste without a copy does nothing, and asks for a track when there is none", async () => {
  // With an empty clipboard, Copy and Cut without a clip just pass. They only speak up where an
  // older copy could be pasted by mistake.
  for (const id of ["edit.copy", "edit.cut", "edit.delete"] as const) expect(run(id)).toBe("pass");
  await expect(run("edit.paste")).resolves.toBeUndefined();
  selectionStore.getState().switchClip(testId(11));
  await run("edit.cut");
  expect(counts()).toEqual([2, 0]);
  // Now there is something to paste but no track for it. The refusal comes through the promise,
  // not as an error thrown at once.
  selectionStore.setState({ trackId: "" });
  await expect(run("edit.paste")).rejects.toThrow("Select a track before pasting a clip.");
});

test.each([
  { what: "clip", area: "arrangement" },
  { what: "track", area: "tracks" },
] as const)("a copy of a $what has all that was just done, also what still waits to be stored", async ({ area }) => {
  const clipId = testId(11);
  selectionStore.getState().switchClip(clipId);
  shellStore.getState().setSelectedContextArea(area);
  const readClips = () => getAppView().entities.clips;
  const queue = new AudioClipEditQueue({ readClips, updateClip: applyClipUpdate });
  // Three edits are put in the queue and not awaited, so they are still waiting when the key is
  // pressed. A copy made from the stored clip would be 4 beats long, or 3 or 2, and not 1.
  const edits = [3, 2, 1].map((lengthBeats) =>
    queue.enqueue(clipId, () => [{ type: "clip.update", clipId, patch: { lengthBeats } }]),
  );
  await run("edit.duplicate");
  await Promise.all(edits);
  const clips = getProjectView().trackOrder.flatMap((trackId) => listTrackClips(getAppView(), trackId));
  // The first clip and its copy both have the length of the last edit, whether the clip was copied
  // alone or with its track.
  expect(clips.map(({ lengthBeats }) => lengthBeats)).toEqual([1, 1]);
});

test("keys on a track that was reached with Tab are for that one, and not for the selected one", async () => {
  tabbedTrackId = KEYS;
  // BASS is selected, but the tabbed track gets the key: the cursor appears on KEYS and the
  // selection follows. The variable is shared, so it is cleared even if a check fails.
  try {
    run("notes.move-right");
    expect(selectionStore.getState()).toMatchObject({ trackId: KEYS, arrangementCursor: { trackId: KEYS, beat: 4 } });
    // Selects BASS again, so that the copy named "Track 2 2" can only come from the tabbed track.
    selectTrack(BASS);
    shellStore.getState().setSelectedContextArea("tracks");
    await run("edit.duplicate");
  } finally {
    tabbedTrackId = null;
  }
  const { tracks, trackOrder } = getProjectView();
  expect(trackOrder.map((id) => tracks.get(id)?.name)).toEqual(["Track 1", "Track 2", "Track 2 2"]);
});

test("an undo that is pressed while edits of a sound wait for each other takes back the last of them", async () => {
  const clipId = testId(11);
  const readClips = () => getAppView().entities.clips;
  const queue = new AudioClipEditQueue({ readClips, updateClip: applyClipUpdate });
  const shorten = (lengthBeats: number) =>
    queue.enqueue(clipId, () => [{ type: "clip.update", clipId, patch: { lengthBeats } }]);
  const edits = [3, 2, 1].map(shorten);
  // Both undos are pressed when all three edits are in the queue. They wait for these and take
  // back the lengths 1 and 2, which leaves 3.
  await Promise.all([undoLastChange(), undoLastChange(), ...edits]);
  expect(readClips().get(clipId)?.lengthBeats).toBe(3);

  // What is done after the press isn't meant by it.
  const earlier = [2.5, 2].map(shorten);
  // The order in the list is the order of the presses. The undo takes back only the 2 before it,
  // and the 1 comes after it and stays. An undo that waited for the whole queue would take back
  // the 1.
  await Promise.all([...earlier, undoLastChange(), shorten(1)]);
  expect(readClips().get(clipId)?.lengthBeats).toBe(1);
});

test("an undo of what was done after two trims of a sound leaves both, also while these are being stored", async () => {
  projectNumber += 1;
  const clips = [testClip(11, 1), testClip(12, 2)];
  await openProject(testProject(testId(projectNumber), [testTrack(1), testTrack(2)], clips));
  const readClips = () => getAppView().entities.clips;
  const queue = new AudioClipEditQueue({ readClips, updateClip: applyClipUpdate });
  const trims = [3, 2].map((lengthBeats) =>
    queue.enqueue(testId(11), () => [{ type: "clip.update", clipId: testId(11), patch: { lengthBeats } }]),
  );
  // Goes to the project directly and not through the queue, while the trims are still waiting
  // there. It was done last, so the undo below has to find it and not a trim that happens to be
  // stored later.
  const other = applyClipUpdate(testId(12), { startBeat: 8 });
  await Promise.all([undoLastChange(), ...trims, other]);
  const state = () => [readClips().get(testId(11))?.lengthBeats, readClips().get(testId(12))?.startBeat];
  expect(state()).toEqual([2, 0]);
  // The two trims have stayed separate steps: the length goes from 2 to 3 and then to the first 4.
  await undoLastChange();
  expect(state()).toEqual([3, 0]);
  await undoLastChange();
  expect(state()).toEqual([4, 0]);
  // Two redos bring back only the trims. The move of clip 12 was undone before them and would take
  // a third.
  await redoLastChange();
  await redoLastChange();
  expect(state()).toEqual([2, 0]);
});
