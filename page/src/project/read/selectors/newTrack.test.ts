/*
 * Tests two things that take effect before they are final: the selection around the creation of a
 * track, and the loop while it is dragged. Both run on one studio page, with a project opened
 * afresh for each test. The checks come in pairs, the state right after the call and the state
 * after it is confirmed, refused or cancelled.
 */
import { entityVersion, type ProjectOperation } from "@corvane/project-ops";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from "vitest";
import { getAppView } from "../../../appState/appView.ts";
import { transportPort } from "../../../appState/ports.ts";
import { closeProjectProjection } from "../../core/adoption/publishProjection.ts";
import { openProject, openStudioPage, type StudioPage } from "../../core/testing/openStudioPage.ts";
import { testClip, testId, testProject, testTrack } from "../../core/testing/projects.ts";
import { midiClipWindow } from "../notes/clipWindow.ts";
import { loopRegionHandlers } from "../settings/projectSettingHooks.ts";
import { commitNewTrack } from "./newTrack.ts";
import { selectTrack, trackSelectionSnapshot } from "./trackListSelection.ts";

let page: StudioPage;
let projectId: string;
let projectNumber = 600_000;

beforeAll(async () => {
  page = await openStudioPage();
});
afterAll(() => page.close());
beforeEach(async () => {
  // Raised before each test, so that tests on the shared page never open the same project id.
  projectNumber += 1;
  projectId = testId(projectNumber);
  await openProject(testProject(projectId, [testTrack(1), testTrack(2)], [testClip(11, 1)]));
});
afterEach(() => closeProjectProjection(projectId, { wasActive: true }));

const selection = () => {
  const { activeClipId, projectLoading } = getAppView();
  const { selectedTrackIds, focusedTrackId } = trackSelectionSnapshot();
  return { selectedTrackIds, focusedTrackId, activeClipId, projectLoading };
};

it("selects a new track at once, and gives the selection back when there will be none", async () => {
  selectTrack(testId(1));
  const before = selection();
  // `id` goes only into the operation; the track in the intent is always made from `number`.
  // Giving them different ids is how the refusal below is provoked.
  const create = (number: number, id = testId(number)) => {
    const track = testTrack(number, { presetId: "Strings", version: entityVersion(1) });
    const ops: ProjectOperation[] = [
      { type: "track.create", track: { id, name: track.name, initialClipId: testId(number + 10), orderIndex: 2 } },
    ];
    return commitNewTrack({ ops, intent: { tracks: { [track.id]: track } }, track, initialClipId: null });
  };
  const creation = create(3);
  const only = { selectedTrackIds: [testId(3)], focusedTrackId: testId(3) };
  // Checked before the await: the track is selected already, but its clip isn't there yet.
  expect(selection()).toEqual({ ...only, activeClipId: null, projectLoading: true });
  expect(await creation).toMatchObject({ id: testId(3), projectId });
  // Clip 13 is the `initialClipId` from the operation, 3 + 10.
  expect(selection()).toEqual({ ...only, activeClipId: testId(13), projectLoading: false });

  selectTrack(testId(1));
  expect(selection()).toEqual(before);
  // The store has a track of this id already.
  const refused = create(4, testId(2));
  // Track 4 is focused although the operation asks for id 2; after the rejection, the selection
  // must be the earlier one again.
  expect(selection().focusedTrackId).toBe(testId(4));
  await expect(refused).rejects.toThrow();
  expect(selection()).toEqual(before);
});

it("drags the loop in a clip's beats, never shorter than one", async () => {
  const { onLoopChange, onLoopChangeEnd, onLoopChangeCancel } = loopRegionHandlers(
    projectId,
    midiClipWindow({ startBeat: 8, lengthBeats: 4, contentOffsetBeats: 2 }),
  );
  const loop = () => {
    const { loopStart, loopEnd } = transportPort.read().read();
    return [loopStart, loopEnd];
  };
  const before = loop();
  onLoopChange(3, 5);
  // The clip starts at beat 8 and shows its content from beat 2, so beat 3 lies at 8 + 3 - 2 = 9
  // and beat 5 at 11.
  expect(loop()).toEqual([9, 11]);
  onLoopChangeCancel();
  expect(loop()).toEqual(before);
  onLoopChange(3, 3);
  onLoopChangeEnd();
  // Both ends at 3 would give 9 to 9; the end is moved to 10 to keep one beat.
  expect(loop()).toEqual([9, 10]);
});
