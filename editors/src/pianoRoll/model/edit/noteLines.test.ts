/*
 * Runs edits, deletions and new notes against small scripts and compares the whole resulting text,
 * the line numbers and the refusals. Each test projects a script, looks up the addresses of its
 * notes by ids that carry line numbers counted from 0, and hands both to the edit functions. An
 * address belongs to the projection it was taken from, which the test with a changed note relies
 * on.
 */
import type { NoteValues } from "@corvane/page/project/read";
import { expect, test } from "vitest";
import {
  appendCreatedNotes,
  deleteNotesByAddress,
  editNotesByAddress,
  emptyScriptEdit,
  type ScriptEditResult,
} from "./editNotesByAddress.ts";
import { addressesOfNoteIds, projectScriptRevision } from "./scriptProjection.ts";

const project = (source: string, meter = "4/4") => projectScriptRevision("clip", source, meter);
/**
 * An id that the projection doesn't hold gives no address, so the answer can be shorter than
 * `lines`.
 */
const addresses = (projection: ReturnType<typeof project>, ...lines: number[]) =>
  addressesOfNoteIds(
    projection,
    lines.map((line) => `note:clip:line_${line}`),
  );
const editOf = (result: ScriptEditResult) => {
  if (!result.ok) throw new Error(result.stale.reason);
  return result.edit;
};
const note = (startBeats: number, fields: Partial<NoteValues> = {}): NoteValues => ({
  pitch: 62,
  startBeats,
  durationBeats: 1,
  velocity: 100,
  ...fields,
});

test("an edit rewrites the lines of its notes and leaves the others to the letter", () => {
  const script = "// verse\r\nN: C4  @1:1 → 1 ~90\r\nN: Db4 @1:2 →  2";
  const projection = project(script);
  const [first, second] = addresses(projection, 1, 2);
  const edit = (...edits: { address: NonNullable<typeof first>; changes: Partial<NoteValues> }[]) =>
    editOf(editNotesByAddress(projection, edits, "4/4"));
  // A velocity of 100 is written by leaving out the `~` part. The rewritten line also loses its
  // double space, while the untouched one keeps its own.
  expect(edit({ address: first!, changes: { velocity: 100 } }).edited.source).toBe(
    "// verse\r\nN: C4 @1:1 → 1\r\nN: Db4 @1:2 →  2",
  );
  // The first edit of a note counts, and one that changes nothing isn't one.
  const both = edit(
    { address: second!, changes: { pitch: 61 } },
    { address: first!, changes: { pitch: 64 } },
    { address: first!, changes: { pitch: 65 } },
  );
  // C4 is 60 here, so Db4 already has pitch 61 and its line stays as it is. For the first note 64
  // wins over 65, which gives E4.
  expect(both).toMatchObject({
    notesTouched: 1,
    edited: { source: "// verse\r\nN: E4 @1:1 → 1 ~90\r\nN: Db4 @1:2 →  2" },
  });
});

test("lines that a note has swallowed go with it", () => {
  const projection = project("N: C4 @1:1 → 1\nN: E4 @1:1 → 1\nN: C4 @1:1 → 1");
  const [address] = addresses(projection, 2);
  const moved = editOf(editNotesByAddress(projection, [{ address: address!, changes: { startBeats: 4 } }], "4/4"));
  expect([moved.edited.source, moved.notesTouched]).toEqual(["N: E4 @1:1 → 1\nN: C4 @2:1 → 1", 1]);
  expect(editOf(deleteNotesByAddress(projection, [address!])).edited.source).toBe("N: E4 @1:1 → 1");
});

test("nothing is edited when one of the notes has changed", () => {
  const [address] = addresses(project("N: C4 @1:1 → 1"), 0);
  const now = project("N: C4 @1:1 → 2\nN: D4 @1:1 → 1");
  // The address was taken when the note was 1 beat long; now it is 2.
  expect(editNotesByAddress(now, [{ address: address!, changes: { pitch: 70 } }], "4/4")).toMatchObject({
    ok: false,
    stale: { reason: "occurrence-missing" },
  });
  expect(deleteNotesByAddress(now, [address!, ...addresses(now, 1)]).ok).toBe(false);
});

test("new notes stand in order of time, after those that begin with them", () => {
  const add = (source: string, notes: NoteValues[], meter = "4/4") =>
    editOf(appendCreatedNotes(emptyScriptEdit(project(source, meter)), notes, meter));
  const { edited, createdLines } = add("N: C4 @1:1 → 1\n// chorus\nN: C4 @2:1 → 1\nN: rest @3:1 → 1\n", [
    note(8),
    note(4),
    note(4, { pitch: 64 }),
  ]);
  expect(edited.source.split("\n").map((line) => line.slice(0, 12))).toEqual([
    "N: C4 @1:1 →",
    "// chorus",
    "N: C4 @2:1 →",
    "N: D4 @2:1 →",
    "N: E4 @2:1 →",
    "N: rest @3:1",
    "N: D4 @3:1 →",
    "",
  ]);
  expect([createdLines, [...edited.lineMap]]).toEqual([
    [6, 3, 4],
    [
      [0, 0],
      [1, 1],
      [2, 2],
      [3, 5],
      [4, 7],
    ],
  ]);
  expect(add("", [note(0)]).edited.source).toBe("N: D4 @1:1 → 1\n");
  // In 3/4 the two notes begin at beats 3 and 4, so 3.5 goes between them; read in 4/4 they would
  // be at 4 and 5.
  expect(add("N: C4 @2:1 → 1\nN: C4 @2:2 → 1", [note(3.5)], "3/4").createdLines).toEqual([1]);
  // The notation rounds two thirds up; notes that begin together keep their order all the same.
  expect(add("", [note(2 / 3), note(2 / 3, { pitch: 64 })]).createdLines).toEqual([0, 1]);
});
