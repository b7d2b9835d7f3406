/*
 * Checks that a stored receipt is converted as a whole: its changes, its entity snapshots and the
 * operations that take the mutation back. The project passed as fallback is empty and has another
 * tempo than the receipt, so a value taken from the wrong one shows.
 */
import { expect, it } from "vitest";
import { LOCAL_MUTATION_RECEIPT_METADATA_KEY } from "../mutationReceipt.ts";
import { TRACK_ID, testAsset, testClip, testId, testSnapshot, testTrack } from "../testing/projects.ts";
import { migrateLocalMutationReceiptMetadata } from "./legacyReceiptAudio.ts";

const asset = testAsset(90, { durationSeconds: 10 });
const clip = testClip({ asset });
const track = testTrack({ trackKind: "audio" });
const project = testSnapshot({ tracks: [], clips: [] }, { tempo: 60 });

/**
 * Tells by identity whether the metadata came back untouched.
 */
const migrate = (receipt: object) => {
  const metadata = { tool: "mixer", [LOCAL_MUTATION_RECEIPT_METADATA_KEY]: receipt };
  const migrated = migrateLocalMutationReceiptMetadata(metadata, project, new Map());
  return migrated === metadata ? "unchanged" : migrated[LOCAL_MUTATION_RECEIPT_METADATA_KEY];
};

// A duration of 2 seconds is 4 beats at the receipt's 120; at the fallback's 60 it would be 4
// seconds. The change of a single field has a longer path and stays, as does the null before the
// clip was made.
it("says in seconds what a mutation did to audio clips, at the tempo of that time", () => {
  const entities = { tracks: { [TRACK_ID]: track }, clips: { [clip.id]: clip }, project: { tempo: 120 } };
  const inSeconds = { contentOffsetBeats: 0, audioState: expect.objectContaining({ sourceDurationSeconds: 2 }) };
  const change = { path: `clips.${clip.id}`, before: null, after: clip };
  const fieldChange = { path: `clips.${clip.id}.name`, before: "Take", after: "Clip" };
  const inverseOps = [
    { type: "clip.resize", clipId: clip.id, lengthBeats: 2 },
    { type: "clip.resize", clipId: testId(70), lengthBeats: 2 },
    { type: "track.delete", trackId: TRACK_ID },
    { type: "clip.delete", clipId: clip.id },
    { type: "clip.delete", clipId: testId(71) },
  ];
  expect(
    migrate({ version: 2, changes: [change, fieldChange], revert: { afterSnapshots: entities, inverseOps } }),
  ).toEqual({
    version: 2,
    changes: [{ ...change, after: expect.objectContaining(inSeconds) }, fieldChange],
    revert: {
      beforeSnapshots: {},
      afterSnapshots: { ...entities, clips: { [clip.id]: expect.objectContaining(inSeconds) } },
      // The track takes its clip along; what can't be applied here stays.
      inverseOps: [
        { type: "clip.update", clipId: clip.id, patch: expect.objectContaining({ lengthBeats: 2 }) },
        ...inverseOps.slice(1, 3),
        inverseOps[4],
      ],
    },
  });
});

// In turn: no version, an unknown version, nothing to revert, and a first version that lacks its
// second snapshot.
it("leaves other receipts as they are", () => {
  for (const receipt of [[], { version: 3 }, { version: 2, revert: null }, { version: 1, beforeSnapshot: project }]) {
    expect(migrate(receipt)).toBe("unchanged");
  }
});
