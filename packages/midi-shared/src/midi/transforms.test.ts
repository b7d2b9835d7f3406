/*
 * Exercises applyNoteOperations, quantizeStart and the seeded generator behind humanizing. Most
 * cases are table rows run through a helper that flattens a result, or its issues, into strings.
 * The last test instead generates lines of touching notes and checks that humanizing keeps their
 * order and a least distance between starts.
 */
import * as fc from "fast-check";
import { expect, test } from "vitest";
import type { EngineNote, NoteOperation } from "./engineTypes.ts";
import { createSeededRandom } from "./humanize.ts";
import { applyNoteOperations, quantizeStart } from "./transforms.ts";

const note = (id: string, pitch: number, startBeats: number, durationBeats = 1): EngineNote => {
  return { id, pitch, startBeats, durationBeats, velocity: 100 };
};

/**
 * Deliberately out of note order, so the expected lists also show the sorting. Notes a and c share
 * a pitch, and c starts just before beat 4.
 */
const clip = [note("b", 64, 1), note("a", 60, 0), note("c", 60, 3.9, 2)];

/** The resulting notes as "id pitch start", or the issues. */
function apply(operations: NoteOperation[], notes: readonly EngineNote[] = clip): string[] {
  const result = applyNoteOperations(notes, operations);
  if (!result.ok) return result.errors.map(({ code, path, message }) => `${code} ${path}: ${message}`);
  // Length and velocity are left out, so the tables can't show a change in them.
  return result.notes.map(({ id, pitch, startBeats }) => `${id} ${pitch} ${startBeats}`);
}

test("applies each kind of operation", () => {
  // Every row starts from the unchanged clip. The copy of b would start at 1 - 3 = -2 and is held
  // at 0. Replacing [0, 4) removes all three notes, which frees the id "a" for the new note, and
  // that note may start at 9, outside the range. The range from 1 to 1 is empty and removes
  // nothing.
  const cases: [operation: NoteOperation, result: string[]][] = [
    [{ kind: "insert", notes: [note("d", 50, 1)] }, ["a 60 0", "d 50 1", "b 64 1", "c 60 3.9"]],
    [{ kind: "update", noteId: "a", patch: { startBeats: 2 } }, ["b 64 1", "a 60 2", "c 60 3.9"]],
    [{ kind: "update", noteId: "a", patch: {} }, ["a 60 0", "b 64 1", "c 60 3.9"]],
    [{ kind: "transpose", semitones: 12 }, ["a 72 0", "b 76 1", "c 72 3.9"]],
    [{ kind: "quantize", noteIds: ["c"], gridBeats: 0.25 }, ["a 60 0", "b 64 1", "c 60 4"]],
    [{ kind: "humanize", timingBeats: 0, velocityAmount: 0 }, ["a 60 0", "b 64 1", "c 60 3.9"]],
    [
      { kind: "duplicate", items: [{ sourceId: "b", newId: "d", offsetBeats: -3 }] },
      ["a 60 0", "d 64 0", "b 64 1", "c 60 3.9"],
    ],
    [{ kind: "delete" }, []],
    [{ kind: "replaceRange", startBeat: 0, endBeat: 4, notes: [note("a", 50, 9)] }, ["a 50 9"]],
    [{ kind: "replaceRange", startBeat: 1, endBeat: 1, notes: [] }, ["a 60 0", "b 64 1", "c 60 3.9"]],
  ];
  for (const [operation, result] of cases) expect(apply([operation]), operation.kind).toEqual(result);
});

test("refuses everything when one operation can't be done", () => {
  // Its id is taken by the clip's b, which starts at 1 and so stays when [0, 1) is replaced.
  const inserted = note("b", 50, 0);
  // The first delete of the second row succeeds, yet only the issues of the next operation come
  // back. In the last row 64 + 64 = 128 is caught in the sorted result, hence notes[1], although b
  // is first in the clip.
  const cases: [operations: unknown, issues: string[]][] = [
    ["all", ["invalid_operation operations: Operations must be an array"]],
    [
      [{ kind: "delete" }, { kind: "delete", noteIds: ["x", "y"] }],
      [
        'missing_note operations[1].noteIds[0]: No note with id "x"',
        'missing_note operations[1].noteIds[1]: No note with id "y"',
      ],
    ],
    [[{ kind: "update", noteId: "x", patch: {} }], ['missing_note operations[0].noteId: No note with id "x"']],
    [[{ kind: "insert", notes: [inserted] }], ['duplicate_id operations[0].notes[0].id: Note id "b" already exists']],
    [
      [{ kind: "duplicate", items: [{ sourceId: "x", newId: "b", offsetBeats: 1 }] }],
      [
        'duplicate_id operations[0].items[0].newId: Note id "b" already exists',
        'missing_note operations[0].items[0].sourceId: No note with id "x"',
      ],
    ],
    [
      [{ kind: "replaceRange", startBeat: 0, endBeat: 1, notes: [inserted] }],
      ['duplicate_id operations[0].notes[0].id: Note id "b" already exists outside the replaced range'],
    ],
    [
      [{ kind: "transpose", noteIds: ["b"], semitones: 64 }],
      ["invalid_pitch notes[1].pitch: Pitch must be an integer in 0..127"],
    ],
  ];
  for (const [operations, issues] of cases) expect(apply(operations as NoteOperation[])).toEqual(issues);
  // Bad input is refused even when there is nothing to apply.
  expect(apply([], [note("a", 200, 0)])).toEqual(["invalid_pitch input[0].pitch: Pitch must be an integer in 0..127"]);
});

test("quantizes toward the nearest line of the grid", () => {
  // 0.3 is 1.2 grid steps and goes to the first line, 0.25. At strength 0.5 it covers half of that
  // way, to 0.275. 0.375 lies exactly between two lines and goes up to 0.5.
  expect([quantizeStart(0.3, 0.25), quantizeStart(0.3, 0.25, 0.5), quantizeStart(0.375, 0.25)]).toEqual([
    0.25, 0.275, 0.5,
  ]);
});

test("humanizes by a seeded generator, in note order", () => {
  const random = createSeededRandom(42);
  expect([random(), random()]).toEqual([0.6011037519201636, 0.44829055899754167]);
  // Both seeds are the same 32 bits when read as unsigned.
  expect(createSeededRandom(-1)()).toBe(createSeededRandom(4294967295)());

  // No seed is given, but the result agrees with the draws of 42 above: (2 × 0.601104 - 1) × 0.1
  // is 0.020221, and (2 × 0.448291 - 1) × 10 is about -1.03, which takes velocity 100 to 99.
  const result = applyNoteOperations(clip, [{ kind: "humanize", timingBeats: 0.1, velocityAmount: 10 }]);
  const [first] = result.ok ? result.notes : [];
  // The first two draws belong to the earliest note, though it isn't the first of the list.
  expect(first).toMatchObject({ id: "a", startBeats: 0.020221, velocity: 99 });
});

test("humanizing keeps notes of one pitch apart", async () => {
  const lengths = fc.array(fc.constantFrom(0.1, 0.125, 0.2, 0.25, 0.333333, 1), { minLength: 2, maxLength: 12 });
  await fc.assert(
    fc.property(
      lengths,
      fc.integer(),
      fc.nat(12),
      fc.constantFrom(0, 0.02, 0.5),
      (durations, seed, fixed, timingBeats) => {
        let startBeats = 0;
        const notes = durations.map((durationBeats, index) => {
          // Rounds each start but not the running sum, so rounding errors don't add up along the
          // line.
          const placed = note(String(index), 60, Number(startBeats.toFixed(6)), durationBeats);
          startBeats += durationBeats;
          return placed;
        });
        // Leaves one note unselected, so moving notes must also respect a neighbour that stays.
        // When fixed is no index of the list, all are selected.
        const noteIds = notes.map(({ id }) => id).filter((id) => id !== String(fixed));
        const result = applyNoteOperations(notes, [
          { kind: "humanize", noteIds, seed, timingBeats, velocityAmount: 0 },
        ]);
        if (!result.ok) throw new Error(JSON.stringify(result.errors));
        expect(result.notes.map(({ id }) => id)).toEqual(notes.map(({ id }) => id));
        // After slice(1), index points at the note before next.
        result.notes.slice(1).forEach((next, index) => {
          const { startBeats, durationBeats } = result.notes[index]!;
          // A note of 0.1 beats keeps its successor at least about 0.1 away, while one of a whole
          // beat may be approached to 0.25. The small allowance covers rounding.
          expect(next.startBeats - startBeats).toBeGreaterThan(Math.min(durationBeats, 0.25) - 0.00002);
        });
      },
    ),
    { numRuns: 5000 },
  );
});
