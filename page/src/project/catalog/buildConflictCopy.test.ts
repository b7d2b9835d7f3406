/*
 * Copies three tracks and their clips, applies the operations to an empty project and compares
 * what comes out with what went in. The clips are picked so that the first one of a track has to
 * be corrected in different ways.
 */
import { applyProjectOperations, type ClipRecord, type TrackRecord } from "@corvane/project-ops";
import { expect, it } from "vitest";
import { testClip, testProject, testTrack } from "../core/testing/projects.ts";
import { buildConflictCopy } from "./buildConflictCopy.ts";

/**
 * The extra id has no track, and must be passed over without an operation.
 */
const copy = (tracks: readonly TrackRecord[], clips: readonly ClipRecord[]) =>
  buildConflictCopy(
    [...tracks.map(({ id }) => id), "gone"],
    new Map(tracks.map((track) => [track.id, track])),
    Map.groupBy(clips, ({ trackId }) => trackId),
  ).ops;

it("makes the tracks and clips again, each where and as long as it was, under new ids", () => {
  const tracks = [testTrack(1), testTrack(2, { volume: 0.85, muted: true }), testTrack(3)];
  const clips = [
    testClip(11, 1, { startBeat: 10, lengthBeats: 4 }),
    testClip(12, 1, { startBeat: 0, lengthBeats: 10, name: "Verse" }),
    testClip(21, 2, { startBeat: 4, lengthBeats: 100, contentOffsetBeats: 2, name: "Track 2 Clip 1" }),
  ];
  const ops = copy(tracks, clips);
  // Track 1 starts with Verse: 10 beats round to 3 bars, or 12 beats, so it is resized and renamed
  // but already starts at 0. Track 2's clip already has the expected name, but needs its length
  // and place.
  expect(ops.map(({ type }) => type)).toEqual([
    ...["track.create", "clip.resize", "clip.update", "clip.create"],
    ...["track.create", "track.update", "clip.resize", "clip.move"],
    "track.create",
  ]);
  const { snapshot } = applyProjectOperations(testProject("copy", [], []), ops);
  const placed = (all: readonly ClipRecord[]) =>
    all
      .map(({ name, startBeat, lengthBeats, contentOffsetBeats }) => [name, startBeat, lengthBeats, contentOffsetBeats])
      .toSorted();
  expect(placed(snapshot.clips)).toEqual(placed(clips));
  expect(snapshot.tracks.map(({ volume, muted }) => [volume, muted])[1]).toEqual([0.85, true]);
  const ids = new Set([...tracks, ...clips].map(({ id }) => id));
  expect([...snapshot.tracks, ...snapshot.clips].some(({ id }) => ids.has(id))).toBe(false);
});
