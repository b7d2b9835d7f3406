import { selectionStore } from "@corvane/page/appState";
import {
  openProject,
  openStudioPage,
  testClip,
  testId,
  testProject,
  testTrack,
} from "@corvane/page/project/core/testing";
import { undoLastChange } from "@corvane/page/project/edit";
import { getSelectedTrackIds, selectTrack } from "@corvane/page/project/read";
import { composeStoreSlices } from "@corvane/page/store";
import { expect, test } from "vitest";
import { createProjectedRavoscript } from "../model/edit/projectedRavoscript.ts";
import { editingSlice, editingStore } from "../model/selection/editingSlice.ts";
import { selectNoteIds } from "../model/selection/noteSelectionState.ts";
import { installNoteEditHistoryRefocus } from "./refocusAfterHistory.ts";

test("an undo shows the clip whose notes it changes, with nothing selected", async () => {
  const page = await openStudioPage();
  composeStoreSlices(editingSlice).bind();
  const uninstall = installNoteEditHistoryRefocus();
  const clips = [testClip(11, 1), testClip(12, 2, { ravoscript: "N: C4 @1:1 → 1" })];
  await openProject(testProject(testId(920_001), [testTrack(1), testTrack(2)], clips));
  selectionStore.getState().switchClip(testId(11));
  await createProjectedRavoscript(() => {}).createNote({ pitch: 50 });

  selectTrack(testId(2));
  selectNoteIds([`note:${testId(12)}:line_0`]);
  expect(editingStore.getState().noteSelection.addresses).toHaveLength(1);
  await undoLastChange();
  expect([getSelectedTrackIds(), selectionStore.getState().activeClipId]).toEqual([[testId(1)], testId(11)]);
  expect(editingStore.getState().noteSelection.addresses).toHaveLength(0);
  uninstall();
  await page.close();
});
