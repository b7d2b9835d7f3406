/*
 * Holds placeBeside to the result of a full replay. Two devices edit the same song: the edits of
 * one become pending entries, those of the other the new confirmed snapshot. Where placeBeside
 * answers, its snapshot must be equivalent to the entries replayed on the confirmed one; null
 * means that it leaves the case to the replay. Random edits look for differences, and two fixed
 * cases pin down one that it must answer and one that it must decline.
 */
import type { LocalProjectOperation } from "@corvane/agent";
import {
  confirmedRevision,
  type EngineProjectSnapshot,
  materializeGeneratedIds,
  type ProjectOperation,
  snapshotsEquivalent,
} from "@corvane/project-ops";
import * as fc from "fast-check";
import { expect, it } from "vitest";
import { testAudioClip } from "../testing/audioClips.ts";
import { type EditWish, editWishes, makeEdit } from "../testing/generatedEdits.ts";
import { PROJECT_ID, testClip, testId, testSnapshot, testTrack } from "../testing/projects.ts";
import { placeBeside } from "./besideReplay.ts";
import { applyOpsToSnapshot, pinSnapshotRevision } from "./replay.ts";

const numbers = [0, 1, 2, 3];
/** The last track has recordings, whose length follows the tempo. */
const song = testSnapshot({
  tracks: numbers.map((index) =>
    testTrack({
      id: testId(10 + index),
      name: `Part ${index}`,
      orderIndex: index,
      trackKind: index === 3 ? "audio" : "midi",
    }),
  ),
  clips: numbers.flatMap((index) =>
    [0, 1].map((place) => {
      // Tracks have the ids 10 to 13 and clips 20 to 27: the second clip of track 2 is 20 + 4 + 1
      // = 25. The clips of a track start at beats 20 and 60.
      const id = testId(20 + 2 * index + place);
      const fields = { id, trackId: testId(10 + index), name: `Clip ${place}`, startBeat: 20 + 40 * place };
      return index === 3 ? testAudioClip(9, fields) : testClip(fields);
    }),
  ),
  automationLanes: numbers.map((index) => ({
    id: `lane ${index}`,
    trackId: testId(10 + index),
    target: { kind: "track", trackId: testId(10 + index), param: "volume" },
    points: [],
  })),
});

/**
 * Counts on through all runs and for both devices, so that two things made apart never share an
 * id. It starts well above the fixed ids of the song.
 */
let ids = 1000;

/** Each wish made true on what the ones before it leave; those that can't be are passed over. */
function edit(start: EngineProjectSnapshot, wishes: readonly EditWish[]) {
  let snapshot = start;
  const made = wishes.flatMap((wish): ProjectOperation[] => {
    const wished = makeEdit(snapshot, wish, () => testId(++ids));
    try {
      // The ids are settled before the operations are applied and recorded, so that a later replay
      // of them makes things with the same ids.
      const ops = wished ? materializeGeneratedIds([wished]) : [];
      if (ops.length > 0) snapshot = applyOpsToSnapshot(snapshot, ops, ids).snapshot;
      return [...ops];
    } catch {
      // The snapshot is assigned only after applying has succeeded, so a failed wish leaves it as
      // it was for the next one.
      return [];
    }
  });
  return { snapshot, made };
}

const replay = (start: EngineProjectSnapshot, entries: readonly LocalProjectOperation[]) =>
  entries.reduce(
    (snapshot, { ops, operationTime }) => applyOpsToSnapshot(snapshot, ops, operationTime).snapshot,
    start,
  );

const entryOf = (ops: readonly ProjectOperation[], index: number): LocalProjectOperation => ({
  id: `${index}`,
  projectId: PROJECT_ID,
  localSequence: index,
  baseRevision: confirmedRevision(5),
  source: "local",
  status: "pending",
  ops,
  createdAt: index,
  operationTime: index,
});

it("gives what a replay gives, wherever it answers at all", async () => {
  // A run without an answer passes, so a placeBeside that always gave null would pass them all.
  // The count makes sure that over 100 runs really compared something.
  let answers = 0;
  const wishes = fc.array(editWishes, { minLength: 1, maxLength: 4 });
  const property = fc.property(wishes, wishes, (mine, theirs) => {
    const entries = edit(song, mine).made.map((op, index) => entryOf([op], index));
    // Revision 6 follows the 5 that the entries are based on. The expected replay is pinned to 6
    // as well, so that revisions don't make the two differ.
    const confirmed = pinSnapshotRevision(edit(song, theirs).snapshot, 6);
    const placed = placeBeside(song, confirmed, entries, pinSnapshotRevision(replay(song, entries), 5));
    if (!placed) return;
    answers += 1;
    expect(snapshotsEquivalent(placed, pinSnapshotRevision(replay(confirmed, entries), 6))).toBe(true);
  });
  // The examples are declared further down, which works because this callback runs only after the
  // whole module has been loaded.
  await fc.assert(property, { numRuns: 3000, examples });
  expect(answers).toBeGreaterThan(100);
});

it("needs no replay for a knob that was turned while others worked on another track", () => {
  // The knob belongs to track 10, the volume changed below to track 11, so neither edit touches
  // what the other one does.
  const entries = [
    entryOf([{ type: "device.setParam", trackId: testId(10), path: "instrument.synth.filter.q", value: 0.5 }], 1),
  ];
  const theirs: ProjectOperation = { type: "track.update", trackId: testId(11), updates: { volume: 0.5 } };
  const confirmed = pinSnapshotRevision(applyOpsToSnapshot(song, [theirs], 1).snapshot, 6);
  expect(placeBeside(song, confirmed, entries, pinSnapshotRevision(replay(song, entries), 5))).not.toBeNull();
});

it("leaves a clip that was deleted and is back to the replay, which puts it behind those of others", () => {
  const last = song.clips.filter(({ audioState }) => !audioState).at(-1)!;
  // At the end of the list, a clip that is deleted and created again returns to its old place, so
  // the working copy shows no change of order. On the confirmed snapshot, the replay may put it
  // elsewhere.
  const start = { ...song, clips: [...song.clips.filter(({ id }) => id !== last.id), last] };
  const { id, trackId, startBeat, lengthBeats } = last;
  const back: ProjectOperation = { type: "clip.create", clip: { id, trackId, startBeat, lengthBeats } };
  const entries = [entryOf([{ type: "clip.delete", clipId: id }, back], 1)];
  const confirmed = pinSnapshotRevision(edit(start, [[0, 0, 0]]).snapshot, 6);
  expect(placeBeside(start, confirmed, entries, pinSnapshotRevision(replay(start, entries), 5))).toBeNull();
});

/** Two names for one track, of which the other device has taken the first; and a tempo, which recordings elsewhere follow. */
const examples: [EditWish[], EditWish[]][] = [
  [
    [
      [6, 0, 0],
      [6, 0, 1],
    ],
    [[6, 1, 0]],
  ],
  [[[12, 0, 5]], [[6, 1, 0]]],
];
