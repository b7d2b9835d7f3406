/*
 * Checks which clip, track or notes are chosen, and where the cursor stands, once an undo has been
 * applied. The tests share one page and its stores, so each opens its own project and chooses a
 * clip before it edits. It then makes a change, in some cases moves the selection elsewhere,
 * undoes, and reads the stores. The editing slice is bound and the history listener installed
 * before the first test.
 */
import { chosenClipIdOf, getAppView, selectionStore, shellStore } from "@corvane/page/appState";
import {
  openProject,
  openStudioPage,
  type StudioPage,
  testClip,
  testId,
  testProject,
  testTrack,
} from "@corvane/page/project/core/testing";
import { applyClipUpdate, deleteTrack, duplicateClip, placeCursorAt, undoLastChange } from "@corvane/page/project/edit";
import { clickSelectTrack, getSelectedTrackIds, selectTrack } from "@corvane/page/project/read";
import { composeStoreSlices } from "@corvane/page/store";
import { beforeAll, expect, test } from "vitest";
import { createProjectedRavoscript } from "../model/edit/projectedRavoscript.ts";
import { editingSlice, editingStore } from "../model/selection/editingSlice.ts";
import { selectNoteIds } from "../model/selection/noteSelectionState.ts";
import { installNoteEditHistoryRefocus } from "./refocusAfterHistory.ts";

let page: StudioPage;
beforeAll(async () => {
  page = await openStudioPage();
  composeStoreSlices(editingSlice).bind();
  const uninstall = installNoteEditHistoryRefocus();
  // Vitest runs the returned function after the last test and waits for the promise of close.
  return () => {
    uninstall();
    return page.close();
  };
});

test("an undo shows the clip whose notes it changes, with nothing selected", async () => {
  const clips = [testClip(11, 1), testClip(12, 2, { ravoscript: "N: C4 @1:1 → 1" })];
  await openProject(testProject(testId(920_001), [testTrack(1), testTrack(2)], clips));
  selectionStore.getState().switchClip(testId(11));
  // The call names no clip: the note goes into clip 11 because switchClip has just made that the
  // active one.
  await createProjectedRavoscript(() => {}).createNote({ pitch: 50 });

  selectTrack(testId(2));
  selectNoteIds([`note:${testId(12)}:line_0`]);
  // Shows that a note is selected before the undo. Without this, the empty selection at the end
  // would prove nothing.
  expect(editingStore.getState().noteSelection.addresses).toHaveLength(1);
  await undoLastChange();
  expect([getSelectedTrackIds(), selectionStore.getState().activeClipId]).toEqual([[testId(1)], testId(11)]);
  expect(editingStore.getState().noteSelection.addresses).toHaveLength(0);
});

test("an undo of a copy leaves chosen what was copied, not what the copy had taken the place of", async () => {
  const clips = [testClip(11, 1), testClip(12, 1, { startBeat: 4 })];
  await openProject(testProject(testId(920_002), [testTrack(1), testTrack(2)], clips));
  selectionStore.getState().switchClip(testId(11));
  await duplicateClip(testId(11));
  await undoLastChange();
  expect(getAppView().entities.clips.size).toBe(2);
  expect(chosenClipIdOf(selectionStore.getState())).toBe(testId(11));

  // Also when a track was chosen meanwhile: the next Ctrl+D would copy the whole track of the clip.
  await duplicateClip(testId(11));
  clickSelectTrack(testId(2));
  await undoLastChange();
  expect(getAppView().entities.clips.size).toBe(2);
  expect(chosenClipIdOf(selectionStore.getState())).toBe(testId(11));
  expect(shellStore.getState().areTracksMeant).toBe(false);

  // The opposite case: when the undo brings back a whole track, that track is what the keys mean,
  // and no clip is chosen.
  await deleteTrack(testId(1));
  shellStore.getState().setSelectedContextArea("arrangement");
  await undoLastChange();
  expect(getSelectedTrackIds()).toEqual([testId(1)]);
  expect(shellStore.getState().areTracksMeant).toBe(true);
  expect(chosenClipIdOf(selectionStore.getState())).toBeNull();
});

test("an undo of a move leaves the moved clip chosen, not what it had taken the place of", async () => {
  const clips = [testClip(11, 1), testClip(12, 2)];
  await openProject(testProject(testId(920_003), [testTrack(1), testTrack(2)], clips));
  selectionStore.getState().switchClip(testId(11));
  await applyClipUpdate(testId(11), { trackId: testId(2) }, { overwrite: true });
  // The move has overwritten clip 12, so the two clips counted after the undo mean that it is
  // back.
  expect([...getAppView().entities.clips.keys()]).toEqual([testId(11)]);
  await undoLastChange();
  expect(getAppView().entities.clips.size).toBe(2);
  expect(chosenClipIdOf(selectionStore.getState())).toBe(testId(11));
  expect(getSelectedTrackIds()).toEqual([testId(1)]);
});

test("an undo of a short move takes the cursor back to the start of the clip, unless the user has pointed into it", async () => {
  const clip = testClip(11, 1);
  await openProject(testProject(testId(920_004), [testTrack(1)], [clip]));
  selectionStore.getState().switchClip(clip.id);
  // Moves the clip from beat 0 to 2, lets point set the cursor, undoes the move and answers the
  // cursor's beat. The undo puts the clip back at 0, so the second call starts from the same place
  // as the first.
  const undoMove = async (point: () => void) => {
    await applyClipUpdate(clip.id, { startBeat: 2 }, { overwrite: true });
    point();
    await undoLastChange();
    return selectionStore.getState().arrangementCursor?.beat;
  };
  // Both calls leave the cursor at beat 2, so the beat alone can't tell them apart. Placed by way
  // of the clip, it follows the clip back to 0; set directly, it stays at 2.
  expect(await undoMove(() => placeCursorAt({ id: clip.id, trackId: clip.trackId, startBeat: 2 }))).toBe(0);
  const pointed = { trackId: clip.trackId, beat: 2 };
  expect(await undoMove(() => selectionStore.getState().setArrangementCursor(pointed))).toBe(2);
});
