/*
 * Checks what readPointedAt says of tracks, clips, the clicked beat and the playhead while the
 * stores change under it. Each test opens a studio page, binds the editing and transport slices,
 * and then alternates between changing a store and reading again. The reads aren't independent:
 * selection, cursor and transport state carry over from step to step, and a read also uses up the
 * beat that noteWriting has kept.
 */
import { editingSlice } from "@corvane/editors/pianoRoll";
import { selectionStore, shellStore } from "@corvane/page/appState";
import {
  openProject,
  openStudioPage,
  testClip,
  testId,
  testProject,
  testTrack,
} from "@corvane/page/project/core/testing";
import { clickSelectTrack } from "@corvane/page/project/read";
import { composeStoreSlices } from "@corvane/page/store";
import { transportSlice, transportStore } from "@corvane/playback/host";
import { expect, it, onTestFinished } from "vitest";
import { noteWriting, readPointedAt } from "./readPointedAt.ts";

it("names all tracks that are selected together, unless a clip is meant, and tells a chosen clip from one that opened with its track", async () => {
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  onTestFinished(composeStoreSlices(editingSlice, transportSlice).bind());
  const tracks = [testTrack(1), testTrack(2), testTrack(3)];
  await openProject(testProject(testId(950_001), tracks, [testClip(11, 1)]));
  clickSelectTrack(testId(1));
  expect(readPointedAt("Softer")).not.toHaveProperty("otherTracks");
  expect(readPointedAt("Softer").clips).toMatchObject([{ clipId: testId(11), isOnlyShown: true }]);
  // The track clicked last becomes the main one, so track 1, selected before it, moves to
  // otherTracks.
  clickSelectTrack(testId(2), { toggleKey: true });
  const [{ id, name }] = tracks as [(typeof tracks)[0]];
  expect(readPointedAt("Softer")).toMatchObject({
    trackId: testId(2),
    otherTracks: [{ trackId: id, trackName: name }],
  });
  // From here a clip is meant: both tracks drop out of otherTracks, and the clip loses
  // isOnlyShown, as the last two expectations check.
  selectionStore.getState().switchClip(testId(11));
  shellStore.getState().setSelectedContextArea("arrangement");
  const cursor = { trackId: testId(1), beat: 52 };
  selectionStore.getState().setArrangementCursor(cursor);
  // With returnPlayheadOnStop off, a playhead at 80 counts as paused. That alone doesn't discard
  // the click at 52; the cursor must also be marked isBeforePlay.
  transportStore.setState({ returnPlayheadOnStop: false, playheadPosition: 80 });
  expect(readPointedAt("An answer here, and not where I paused before")).toMatchObject({ clickedBeat: 52 });
  selectionStore.getState().leaveArrangementCursor("isBeforePlay");
  expect(readPointedAt("Here, where I paused")).not.toHaveProperty("clickedBeat");
  // The cursor still has its isBeforePlay mark, but nothing counts as paused now, so beat 52 is
  // meant again.
  transportStore.setState({ returnPlayheadOnStop: true, playheadPosition: 0 });
  expect(readPointedAt("Here, after listening from the start")).toMatchObject({ clickedBeat: 52 });
  transportStore.setState({ isPlaying: true });
  expect(readPointedAt("That chord there")).not.toHaveProperty("clickedBeat");
  // Setting the cursor anew drops the mark, so a click made during playback counts although the
  // song still plays.
  selectionStore.getState().setArrangementCursor(cursor);
  expect(readPointedAt("A clap here, where I click as the loop plays")).toMatchObject({ clickedBeat: 52 });
  transportStore.setState({ isPlaying: false });
  // Unlike isBeforePlay, isLeft rules the click out whatever the transport does.
  selectionStore.getState().leaveArrangementCursor("isLeft");
  expect(readPointedAt("From here on")).not.toHaveProperty("clickedBeat");
  expect(readPointedAt("Softer")).not.toHaveProperty("otherTracks");
  expect(readPointedAt("Softer").clips).not.toMatchObject([{ isOnlyShown: true }]);
});

it("says where a playing song was as the message was begun, and not where it has come to since", async () => {
  const page = await openStudioPage();
  onTestFinished(() => page.close());
  onTestFinished(composeStoreSlices(editingSlice, transportSlice).bind());
  transportStore.setState({ isPlaying: true, playheadPosition: 20 });
  noteWriting("");
  transportStore.setState({ playheadPosition: 35 });
  // The field held text already, so the beat kept at 20 isn't replaced by 35.
  noteWriting("That chord");
  expect(readPointedAt("That chord there")).toMatchObject({ playheadBeat: 20, isPlaying: true });
  // The read before has cleared the kept beat, so this one falls back to the live playhead.
  expect(readPointedAt("A suggestion that was clicked")).toMatchObject({ playheadBeat: 35 });
  // Keeps 35, which the next read must ignore because the song has stopped by then.
  noteWriting("");
  transportStore.setState({ isPlaying: false, playheadPosition: 8 });
  // Equality, not a partial match: isPlaying, loop, tracks, clips and clickedBeat must be left
  // out.
  expect(readPointedAt("Here")).toEqual({ said: "Here", playheadBeat: 8 });
  transportStore.setState({ isLooping: true, loopStart: 8, loopEnd: 24 });
  expect(readPointedAt("These bars")).toMatchObject({ loop: { startBeat: 8, endBeat: 24 } });
});
