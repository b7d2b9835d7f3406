/*
 * Checks the collecting of notes and the loop's window on small projects whose beats can be worked
 * out by hand. A snapshot is built once, then read with and without a muted track, so the lists
 * differ by nothing but the mute.
 */
import { testClip, testTrack, uuid } from "@corvane/project-ops/testing/project.ts";
import { expect, it } from "vitest";
import { buildPlaybackProjectSnapshot } from "../project/buildPlaybackProjectSnapshot.ts";
import { ownedState, projectState } from "../testing/projectState.ts";
import { collectNotesByTrack } from "./collectNotesByTrack.ts";
import { clipLoopWindowBeats } from "./loopReplace.ts";

/**
 * The project has two tracks. The third id stands in the fallback alone, and its notes are still
 * expected.
 */
const [FIRST, SECOND, GONE] = [uuid("a", 1), uuid("a", 2), uuid("a", 3)];
const note = (startBeats: number) => ({ id: `${startBeats}`, pitch: 60, startBeats, durationBeats: 1, velocity: 100 });

it("collects what tracks play, without what a take replaces", () => {
  // The clip hides the first of its five notes, and stands at beat 8.
  const ravoscript = ["1:1", "2:1", "2:3", "3:1", "4:1"].map((place) => `N: C4 @${place} → 1`).join("\n");
  // Four beats are hidden, so a note at beat 6 of the clip sounds at 8 + 6 − 4 = 10.
  const clip = testClip(1, { ravoscript, startBeat: 8, lengthBeats: 12, contentOffsetBeats: 4 });
  const state = projectState([testTrack(1), testTrack(2)], [clip]);
  const snapshot = buildPlaybackProjectSnapshot(state, ownedState());
  const fallback = { [FIRST]: [note(0)], [SECOND]: [note(8), note(12)], [GONE]: [note(3)] };
  const startsWith = (mutedTrackId?: string) => {
    const mute = mutedTrackId ? { trackId: mutedTrackId, loopStart: 8, loopEnd: 12 } : null;
    const notes = collectNotesByTrack(snapshot, fallback, mute);
    return Object.values(notes).map((list) => list.map(({ startBeats }) => startBeats));
  };
  // The first track's fallback note at 0 is missing, since its clip has notes of its own.
  expect(startsWith()).toEqual([[8, 10, 12, 16], [8, 12], [3]]);
  expect(startsWith(FIRST)).toEqual([[12, 16], [8, 12], [3]]);
  // A mute holds for fallback notes too. The note at 12 stays, as the loop's end is exclusive.
  expect(startsWith(SECOND)).toEqual([[8, 10, 12, 16], [12], [3]]);
  // Compares identity: unchanged clips give the same array again.
  expect(collectNotesByTrack(snapshot)[FIRST]).toBe(collectNotesByTrack(snapshot)[FIRST]);
});

it("finds the part of a clip that lies in a loop", () => {
  const clip = testClip(1, { startBeat: 4, lengthBeats: 8, contentOffsetBeats: 2 });
  // Beat 0 would be −2 in the clip, which is raised to the offset, 2. Beat 8 becomes 8 − 4 + 2 =
  // 6.
  expect(clipLoopWindowBeats(clip, 0, 8)).toEqual({ startBeats: 2, endBeats: 6 });
  expect(clipLoopWindowBeats(clip, 6, 7)).toEqual({ startBeats: 4, endBeats: 5 });
  expect(clipLoopWindowBeats(clip, 6, 6)).toBeNull();
});
