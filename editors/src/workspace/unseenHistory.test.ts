/*
 * Makes five changes to one track, steps back and forth through them, and compares the notices
 * that were posted. The visibility check is replaced by a list of places, so no layout is needed
 * to decide what the user sees.
 */
import { onHistoryNotice, submitProjectOps } from "@corvane/page/project/core";
import { openProject, openStudioPage, testId, testProject, testTrack } from "@corvane/page/project/core/testing";
import { redoLastChange, undoLastChange } from "@corvane/page/project/edit";
import { expect, test } from "vitest";
import { tellOfUnseenHistory } from "./unseenHistory.ts";

test("an undo and a redo say what they have changed where nobody sees it", async () => {
  const page = await openStudioPage();
  const said: string[] = [];
  // Looked up at each history step, so a place added later counts from then on.
  const seen: string[] = [];
  const stops = [
    onHistoryNotice(({ message }) => said.push(message)),
    tellOfUnseenHistory(({ seenIn }) => seen.includes(seenIn)),
  ];
  const [projectId, trackId] = [testId(960_000), testId(1)];
  await openProject(testProject(projectId, [testTrack(1, { name: "Bass" }), testTrack(2)], []));
  const set = (updates: object) =>
    submitProjectOps(projectId, [{ type: "track.update", trackId, updates }], {}, { history: { label: "mixer" } });
  await set({ volume: 0.4 });
  await set({ effects: { insertOrder: ["reverb"], reverb: { enabled: true } } });
  await set({ name: "Low end" });
  await set({ instrumentId: "FeltPiano", presetId: "FeltPiano:default", deviceKind: "sampler" });
  await set({ presetId: "FeltPiano:soft" });

  // The text has the track's name after the step: the third undo brings back “Bass” and already
  // says so.
  await undoLastChange();
  await undoLastChange();
  await undoLastChange();
  await undoLastChange();
  await redoLastChange();
  await undoLastChange();
  // The last undo gives back the volume, which is seen in the header: seven steps, six messages.
  seen.push("header");
  await undoLastChange();
  expect(said).toEqual([
    "Undone: a change to the instrument of “Low end”.",
    "Undone: a change to the instrument of “Low end”.",
    "Undone: a change to the name of “Bass”.",
    "Undone: a change to the effects of “Bass”.",
    "Redone: a change to the effects of “Bass”.",
    "Undone: a change to the effects of “Bass”.",
  ]);
  for (const stop of stops) stop();
  await page.close();
});
