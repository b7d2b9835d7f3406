/*
 * Pins the exact issues that the note-edit rules give, so codes, paths and message texts are all
 * part of the contract. The tables pair an input with what it should yield, and `found` flattens
 * an issue into one "code path: message" string so that a case stays readable. An empty list
 * stands for a valid input. The lists are compared in order, so a change in how issues are
 * collected or sorted fails here too.
 */
import { expect, test } from "vitest";
import { midiEditIssue, sortMidiEditIssues } from "./editIssue.ts";
import { validateNote, validateNoteOperation, validateNotes } from "./validation.ts";

/**
 * A valid note. Cases override one or more of its fields, so an issue can only come from what the
 * case itself changes.
 */
const note = { id: "a", pitch: 60, startBeats: 0, durationBeats: 1, velocity: 100 };

const found = (issues: readonly { code: string; path: string; message: string }[]) =>
  issues.map(({ code, path, message }) => `${code} ${path}: ${message}`);

test("holds a note's values to their bounds and to the timing grid", () => {
  // Without a second entry, no issue is expected. The first case sits on the limits: the shortest
  // duration, the latest start and velocity 0, with an extra field that the rules ignore.
  const cases: [fields: object, issue?: string][] = [
    [{ durationBeats: 0.000001, startBeats: 9e9, velocity: 0, sourceLine: "any" }],
    [{ id: "" }, "invalid_id n.id: Note id must be a non-empty string"],
    [{ pitch: "60" }, "invalid_pitch n.pitch: Pitch must be an integer in 0..127"],
    [{ pitch: 60.5 }, "invalid_pitch n.pitch: Pitch must be an integer in 0..127"],
    [{ velocity: 128 }, "invalid_velocity n.velocity: Velocity must be an integer in 0..127"],
    [{ startBeats: 9000000001 }, "invalid_start n.startBeats: startBeats must be a finite number in 0..9000000000"],
    [
      { durationBeats: 0 },
      "invalid_duration n.durationBeats: durationBeats must be a finite number in 0.000001..9000000000",
    ],
    [
      { startBeats: 0.1234567 },
      "invalid_start n.startBeats: startBeats must align to the 6-decimal engine timing grid; received 0.1234567 beats, nearest 0.123457 beats, residual 2.999999999947489e-7 beats exceeds tolerance 0 beats",
    ],
  ];
  for (const [fields, issue] of cases) {
    expect(found(validateNote({ ...note, ...fields }, "n"))).toEqual(issue ? [issue] : []);
  }
  // An array is an object to `typeof`, so this holds the record check to refusing it.
  expect(found(validateNote([note], "n"))).toEqual(["invalid_operation n: Note must be a non-null object"]);
});

test("names the first note with a repeated id", () => {
  // "b" stands at 1 and 4. The issue is placed at the later one and its message points back to the
  // first.
  const notes = ["a", "b", "c", "d", "b"].map((id) => ({ ...note, id }));
  expect(found(validateNotes(notes))).toEqual([
    'duplicate_id notes[4].id: Duplicate note id "b" (also at notes[1].id)',
  ]);
});

test("checks each kind of operation", () => {
  // A key that is present with the value undefined counts as given: `patch: { pitch: undefined }`
  // fails, while an empty patch passes. The cases with two issues show that one bad field doesn't
  // hide the next.
  const cases: [operation: unknown, issues: string[]][] = [
    [null, ["invalid_operation o: Operation must be a non-null object"]],
    [{ kind: "move" }, ["invalid_operation o.kind: Operation kind must be a supported string"]],
    [{ kind: "constructor" }, ["invalid_operation o.kind: Operation kind must be a supported string"]],
    [{ kind: "insert" }, ["invalid_operation o.notes: notes must be an array"]],
    [{ kind: "insert", notes: [note, note] }, ['duplicate_id o.notes[1].id: Duplicate note id "a" in notes']],
    [{ kind: "update", noteId: "a", patch: {} }, []],
    [
      { kind: "update", noteId: "", patch: { pitch: undefined } },
      [
        "invalid_id o.noteId: Note id must be a non-empty string",
        "invalid_pitch o.patch.pitch: Pitch must be an integer in 0..127",
      ],
    ],
    [{ kind: "update", noteId: "a" }, ["invalid_operation o.patch: patch must be a non-null object"]],
    [{ kind: "transpose", semitones: 0.5 }, ["invalid_semitones o.semitones: semitones must be a finite integer"]],
    [
      { kind: "transpose", semitones: 1, noteIds: ["a", "", "a"] },
      [
        "invalid_id o.noteIds[1]: Note id must be a non-empty string",
        'duplicate_id o.noteIds[2]: Duplicate note id "a" in noteIds',
      ],
    ],
    [{ kind: "quantize", gridBeats: 0.25 }, []],
    [
      { kind: "quantize", gridBeats: 0, strength: 1.5 },
      [
        "invalid_grid o.gridBeats: gridBeats must be a finite number in 0.000001..9000000000",
        "invalid_strength o.strength: strength must be a finite number in 0..1",
      ],
    ],
    [{ kind: "humanize", seed: 2 ** 40, timingBeats: 0, velocityAmount: 1e9 }, []],
    [
      { kind: "humanize", seed: 1.5, timingBeats: -1, velocityAmount: -1 },
      [
        "invalid_seed o.seed: seed must be a finite integer (normalized to uint32 via >>> 0)",
        "invalid_timing o.timingBeats: timingBeats must be a finite number in 0..9000000000",
        "invalid_velocity o.velocityAmount: velocityAmount must be a finite number >= 0",
      ],
    ],
    [
      { kind: "duplicate", items: [1, { sourceId: "a", newId: "b", offsetBeats: Number.POSITIVE_INFINITY }] },
      [
        "invalid_operation o.items[0]: Duplicate item must be a non-null object",
        "invalid_offset o.items[1].offsetBeats: offsetBeats must be a finite number in -9000000000..9000000000",
      ],
    ],
    [{ kind: "delete", noteIds: "a" }, ["invalid_operation o.noteIds: noteIds must be an array"]],
    [{ kind: "replaceRange", startBeat: 2, endBeat: 2, notes: [] }, []],
    [
      { kind: "replaceRange", startBeat: 2, endBeat: 1, notes: [] },
      ["invalid_range o: endBeat must be >= startBeat for half-open [startBeat, endBeat)"],
    ],
  ];
  // The path "o" is only a prefix; the rules extend it to the field or the array index at fault.
  for (const [operation, issues] of cases) expect(found(validateNoteOperation(operation, "o"))).toEqual(issues);
});

test("issues are sorted as plain text", () => {
  // Code and message are the same for both, so only the path can decide the order.
  const paths = ["operations[2]", "operations[10]"].map((path) => midiEditIssue("no_op", path, ""));
  // Compared by character, "1" comes before "2", so index 10 precedes index 2. The input is in
  // numeric order, so a list left as it was would fail.
  expect(sortMidiEditIssues(paths).map((issue) => issue.path)).toEqual(["operations[10]", "operations[2]"]);
});
