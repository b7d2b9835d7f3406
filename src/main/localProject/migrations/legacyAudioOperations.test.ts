/*
 * Checks the step from beats to seconds at three levels: one clip record, one operation against a
 * snapshot, and a run of operations that build on each other. The first two work at 120 beats per
 * minute, where a beat lasts half a second, so expected numbers can be halved or doubled by hand.
 * The last starts from a migrated snapshot at 79 and feeds it to the pending operations, since
 * their conversion needs clips that already have an audio state.
 */
import { type ClipRecord, findClip, type ProjectOperation } from "@corvane/project-ops";
import { describe, expect, it } from "vitest";
import { testAudioClip } from "../testing/audioClips.ts";
import { TRACK_ID, testAsset, testClip, testId, testSnapshot, testTrack } from "../testing/projects.ts";
import type { AssetDurations } from "./assetDurations.ts";
import { migrateLegacyAudioSnapshot, migrateLegacyClipRecord } from "./legacyAudioClips.ts";
import { convertLegacyAudioOperation } from "./legacyAudioOperations.ts";
import { migratePendingAudioOperations } from "./pendingAudioOperations.ts";

const asset = testAsset(90, { durationSeconds: 10 });
const unknown: AssetDurations = new Map();
const tracks = [testTrack({ trackKind: "audio" })];
/**
 * Takes seconds and derives the beats from them, which holds only at 120: 1.5 seconds give 3
 * beats. The offset is 0 because the start now lies in the audio state.
 */
const audio = (sourceStartSeconds: number, sourceDurationSeconds: number) => ({
  contentOffsetBeats: 0,
  lengthBeats: sourceDurationSeconds * 2,
  audioState: expect.objectContaining({ sourceStartSeconds, sourceDurationSeconds, gainDb: 0, reversed: false }),
});

describe("a clip with its window in beats", () => {
  const legacy = testClip({ asset, contentOffsetBeats: 2, lengthBeats: 4 });

  // Offset 2 and length 4 mean a start at 1 second and 2 seconds of sound. A recording of 2.5
  // seconds leaves 1.5 after that start; a measured length of 2 overrides the asset's own 10 and
  // leaves 1.
  it.each<[string, Partial<ClipRecord>, AssetDurations, object]>([
    ["keeps what it plays", {}, unknown, audio(1, 2)],
    ["ends with the recording", { asset: testAsset(90, { durationSeconds: 2.5 }) }, unknown, audio(1, 1.5)],
    ["goes by the measured length", {}, new Map([[asset.assetId, 2]]), audio(1, 1)],
    ["is left alone without a recording", { asset: null }, unknown, { contentOffsetBeats: 2, lengthBeats: 4 }],
  ])("%s", (_, fields, durations, expected) => {
    expect(migrateLegacyClipRecord({ ...legacy, ...fields }, 120, durations)).toMatchObject(expected);
  });

  // Whether rounding makes a length grow depends on the tempo, so one tempo would prove little.
  // Collecting the tempos that fail shows them all at once.
  it("never grows into the next one", () => {
    const grown: number[] = [];
    for (let tempo = 40; tempo <= 240; tempo += 1) {
      const clips = [4, 7.3, 8].map((lengthBeats, index) => testClip({ id: testId(index), asset, lengthBeats }));
      const migrated = clips.map((clip) => migrateLegacyClipRecord(clip, tempo, unknown));
      if (migrated.some(({ lengthBeats }, index) => lengthBeats > clips[index]!.lengthBeats)) grown.push(tempo);
    }
    expect(grown).toEqual([]);
  });
});

describe("an operation", () => {
  const clipId = testId(3);
  const other = testAsset(91, { durationSeconds: 1 });
  const snapshot = testSnapshot({ tracks, clips: [testAudioClip(90)] });

  // A create without a length counts as 4 beats, hence 2 seconds. Moving the offset by 1 beat
  // starts the sound 0.5 seconds later and leaves 3.5. The other recording lasts 1 second and cuts
  // the clip to that.
  it.each<[string, ProjectOperation, object]>([
    [
      "makes a clip",
      { type: "clip.create", clip: { id: testId(4), trackId: TRACK_ID, asset } },
      { type: "clip.create", clip: audio(0, 2) },
    ],
    ["resizes", { type: "clip.resize", clipId, lengthBeats: 6, expectedVersion: 1 as never }, { patch: audio(0, 3) }],
    [
      "moves the window",
      { type: "clip.move", clipId, startBeat: 8, contentOffsetBeats: 1 },
      { patch: { startBeat: 8, ...audio(0.5, 3.5) } },
    ],
    [
      "moves the window to another track",
      { type: "clip.transfer", clipId, trackId: testId(5), contentOffsetBeats: 1 },
      { patch: { trackId: testId(5), ...audio(0.5, 3.5) } },
    ],
    ["changes the window", { type: "clip.update", clipId, patch: { lengthBeats: 2 } }, { patch: audio(0, 1) }],
    ["changes the recording", { type: "clip.update", clipId, patch: { asset: other } }, { patch: audio(0, 1) }],
  ])("that %s says so in seconds", (_, operation, expected) => {
    expect(convertLegacyAudioOperation(snapshot, operation, unknown)).toMatchObject({
      type: operation.type === "clip.create" ? "clip.create" : "clip.update",
      ...expected,
    });
  });

  // The check is for the same object, not an equal one: callers may tell by identity that nothing
  // was converted.
  it.each<ProjectOperation>([
    { type: "clip.move", clipId, startBeat: 8 },
    { type: "clip.update", clipId, patch: { name: "Chorus" } },
    { type: "clip.update", clipId, patch: { audioState: null } },
    { type: "clip.resize", clipId: testId(99), lengthBeats: 6 },
  ])("that says nothing in beats of a clip there is stays: %j", (operation) => {
    expect(convertLegacyAudioOperation(snapshot, operation, unknown)).toBe(operation);
  });
});

// The clips touch each other and are listed from last to first. At a doubled tempo the same
// seconds fill 8 beats instead of 4, so a clip would run into its neighbour unless its state
// changes too.
it("lets audio clips keep their beats through a change of tempo, wherever they stand in the list", () => {
  const clips = [8, 4, 0].map((startBeat) =>
    testClip({ id: testId(20 + startBeat), startBeat, name: `${startBeat}`, asset }),
  );
  const snapshot = migrateLegacyAudioSnapshot(testSnapshot({ tracks, clips }, { tempo: 79 }), unknown);
  const edits: ProjectOperation[] = [
    { type: "project.update", updates: { tempo: 158 } },
    {
      type: "clip.duplicate",
      sourceClipId: testId(20),
      newClipId: testId(40),
      startBeat: 12,
      expectedVersion: 1 as never,
    },
    { type: "project.update", updates: { tempo: 60 } },
  ];
  const migrated = migratePendingAudioOperations(snapshot, edits, 0, unknown);
  // The three given operations, an update for each of three clips at the first change of tempo,
  // and for each of four at the second, as the duplicate has joined them.
  expect(migrated.operations).toHaveLength(3 + 3 + 4);
  expect(migrated.snapshot.revision).toBe(snapshot.revision + 1);
  for (const { lengthBeats } of migrated.snapshot.clips) expect(lengthBeats).toBeCloseTo(4, 9);
  // At tempo 60 a beat lasts one second, so 4 beats are 4 seconds.
  expect(findClip(migrated.snapshot, testId(20))?.audioState?.sourceDurationSeconds).toBeCloseTo(4, 9);
});
