import { testClip, testTrack } from "@corvane/project-ops/testing/project.ts";
import { expect, it, vi } from "vitest";
import { compositionStore } from "../../appState/compositionSlice.ts";
import { selectionStore } from "../../appState/selectionSlice.ts";
import { showProject, startStudioState } from "../../appState/testing/studioState.ts";
import { composeStoreSlices } from "../../store/composeStoreSlices.ts";
import { entityIntentSlice, entityIntentStore } from "./entityIntentSlice.ts";
import { noteProjectionPort } from "./noteProjectionPort.ts";
import { projectionSlice, projectionStore } from "./projectionSlice.ts";

it("gives the same notes for as long as the clip, its text and the meter are the same", () => {
  startStudioState();
  composeStoreSlices(projectionSlice).bind();
  const projectRavoScriptToNotesWithId = vi.fn(() => []);
  noteProjectionPort.bind({
    resolveEditorTarget: (view, preferred) => preferred ?? view.editorTarget,
    readTargetScript: () => "none",
    projectRavoScriptToNotesWithId,
    buildScriptRevision: (entityId, source) => ({ entityId, source, occurrences: [] }),
    trackProjectedNotes: () => [],
    commitActiveScript: () => {},
  });
  const { getProjectionSnapshot, refreshProjection, captureEditorSessionTarget } = projectionStore.getState();
  expect(getProjectionSnapshot()).toMatchObject({ activeScript: "none", revision: { entityId: "" } });
  expect(captureEditorSessionTarget()).toBeNull();

  const [one, two] = [testClip(1, { ravoscript: "same" }), testClip(2, { ravoscript: "same" })];
  showProject("song", [testTrack(1)], [one, two]);
  let snapshot = getProjectionSnapshot();
  for (const change of [
    () => selectionStore.getState().switchClip(one.id),
    () => selectionStore.getState().switchClip(two.id),
    () => showProject("song", [testTrack(1)], [one, { ...two, ravoscript: "other" }]),
    () => compositionStore.getState().setCompositionSettings({ timeSignature: "3/4" }),
    refreshProjection,
  ]) {
    change();
    expect(getProjectionSnapshot()).not.toBe(snapshot);
    snapshot = getProjectionSnapshot();
    compositionStore.getState().setCompositionSettings({ scrollX: Math.random() });
    expect(getProjectionSnapshot()).toBe(snapshot);
  }
  expect(projectRavoScriptToNotesWithId).toHaveBeenLastCalledWith("other", two.id, "3/4");
  expect(projectionStore.getState().projectionVersion).toBe(1);
  const [first, second] = [captureEditorSessionTarget(), captureEditorSessionTarget()];
  expect(first).toMatchObject({ kind: "clip", clipId: two.id });
  expect(first?.sessionId).not.toBe(second?.sessionId);
});

it("tells an edit of a track from one that has been overtaken", () => {
  composeStoreSlices(entityIntentSlice).bind();
  const { beginEntityIntent, isEntityIntentCurrent } = entityIntentStore.getState();
  expect([beginEntityIntent("track", "a"), beginEntityIntent("track", "a"), beginEntityIntent("clip", "a")]).toEqual([
    1, 2, 1,
  ]);
  expect([1, 2].map((generation) => isEntityIntentCurrent("track", "a", generation))).toEqual([false, true]);
});
