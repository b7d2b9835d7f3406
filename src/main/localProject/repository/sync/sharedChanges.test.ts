/*
 * Two devices share a project here, and what one takes back is looked up in the log of the other.
 * The second case needs no stores: it counts reads of a cut's id, since repeated searches would
 * grow with changes times parts.
 */
import type { ProjectOperation } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { openTestStore } from "../../testing/openTestStore.ts";
import { testClip, testId, testSnapshot } from "../../testing/projects.ts";
import { bringInStep, connectDevices, type SyncedDevice } from "../../testing/syncedDevice.ts";
import { areOfOneClip, type CutPiece } from "./cutPieces.ts";
import { changesTakenBackSince } from "./sharedChanges.ts";

// Thousands of clips can be moved at once, and thousands of their parts come back.

it("tells of a part only what was taken back of its own clip", () => {
  const clips = [0, 8, 16].map((startBeat, index) => testClip({ id: testId(index + 11), startBeat }));
  const stores = [openTestStore(), openTestStore()] as const;
  const devices = connectDevices(stores, testSnapshot({ clips })).devices as [SyncedDevice, SyncedDevice];
  const [here, there] = devices;
  const moves = clips.map(({ id, startBeat }): ProjectOperation => {
    return { type: "clip.move", clipId: id, startBeat: startBeat + 100 };
  });
  here.edit(moves, "latest");
  bringInStep(devices);
  // The revision is read after the moves have arrived and before the undo, so the undo's entry
  // counts as later and the moves as known.
  const { confirmedRevision } = there.state;
  here.takeBack("undo");
  bringInStep(devices);
  const takenBack = changesTakenBackSince(stores[1], there.state.workingSnapshot, confirmedRevision);
  const idsFor = (partId: string) => takenBack(partId).map((changes) => changes.map(([{ id }]) => id));
  expect(clips.map(({ id }) => idsFor(id))).toEqual(clips.map(({ id }) => [[id]]));
});

it("looks for the clip that a part was cut off only once for each part", () => {
  let looks = 0;
  const ids = Array.from({ length: 20 }, (_, index) => testId(index + 11));
  const cut: CutPiece = { id: testId(1), sourceId: testId(2), cutBeat: 4 };
  // A getter counts the reads; ++looks is never 0, so the id follows. For 20 ids, 400 pairs are
  // asked, but 20 reads are expected.
  const cuts = [Object.defineProperty({ ...cut }, "id", { get: () => ++looks && cut.id })];
  for (const one of ids) for (const other of ids) areOfOneClip(one, other, cuts);
  expect(looks).toBe(ids.length);
});
