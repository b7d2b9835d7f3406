/*
 * Checks when the projection store builds a new snapshot and when it hands out the one it has,
 * then how edits of an entity are numbered. The first test makes one change after another and
 * compares snapshots by identity, so each step builds on the state left by the last.
 */
import { testClip, testTrack } from "@corvane/project-ops/testing/project.ts";
import { expect, it } from "vitest";
import { compositionStore } from "../../appState/compositionSlice.ts";
import { selectionStore } from "../../appState/selectionSlice.ts";
import { showProject, startStudioState } from "../../appState/testing/studioState.ts";
import { composeStoreSlices } from "../../store/composeStoreSlices.ts";
import { entityIntentSlice, entityIntentStore } from "./entityIntentSlice.ts";
import { projectionSlice, projectionStore } from "./projectionSlice.ts";

it("gives the same notes for as long as the clip, its text and the meter are the same", () => {
  startStudioState();
  composeStoreSlices(projectionSlice).bind();
  const { getProjectionSnapshot, refreshProjection, captureEditorSessionTarget } = projectionStore.getState();
  expect(getProjectionSnapshot()).toMatchObject({ activeScript: "", revision: { entityId: "" } });
  expect(captureEditorSessionTarget()).toBeNull();

  // Both clips have the same text, so going from one to the other changes only the entity id, and
  // that alone must give a new snapshot.
  const [one, two] = [testClip(1, { ravoscript: "N: C4 @2:1 → 1" }), testClip(2, { ravoscript: "N: C4 @2:1 → 1" })];
  showProject("song", [testTrack(1)], [one, two]);
  let snapshot = getProjectionSnapshot();
  for (const change of [
    () => selectionStore.getState().switchClip(one.id),
    () => selectionStore.getState().switchClip(two.id),
    () => showProject("song", [testTrack(1)], [one, { ...two, ravoscript: "N: D4 @2:1 → 1" }]),
    () => compositionStore.getState().setCompositionSettings({ timeSignature: "3/4" }),
    refreshProjection,
  ]) {
    change();
    expect(getProjectionSnapshot()).not.toBe(snapshot);
    snapshot = getProjectionSnapshot();
    compositionStore.getState().setCompositionSettings({ scrollX: Math.random() });
    expect(getProjectionSnapshot()).toBe(snapshot);
  }
  // In 3/4, bar 2 begins after (2 - 1) * 3 = 3 beats; in 4/4 the same text would give 4.
  expect(snapshot.notes).toMatchObject([{ id: `note:${two.id}:line_0`, pitch: 62, startBeats: 3 }]);
  expect(snapshot.revision.occurrences).toEqual([snapshot.notes[0]?.occurrence]);
  // Only refreshProjection raises the version. It also drops the kept snapshot, which is why the
  // last step gets a new object from unchanged input.
  expect(projectionStore.getState().projectionVersion).toBe(1);
  const [first, second] = [captureEditorSessionTarget(), captureEditorSessionTarget()];
  expect(first).toMatchObject({ kind: "clip", clipId: two.id });
  expect(first?.sessionId).not.toBe(second?.sessionId);
});

it("tells an edit of a track from one that has been overtaken", () => {
  composeStoreSlices(entityIntentSlice).bind();
  const { beginEntityIntent, isEntityIntentCurrent } = entityIntentStore.getState();
  // Numbers run separately for each kind and id: the clip starts at 1 although the track of the
  // same id is at 2.
  expect([beginEntityIntent("track", "a"), beginEntityIntent("track", "a"), beginEntityIntent("clip", "a")]).toEqual([
    1, 2, 1,
  ]);
  expect([1, 2].map((generation) => isEntityIntentCurrent("track", "a", generation))).toEqual([false, true]);
});
