/*
 * Runs structured transforms on script text and checks the text, the notes or the issues that come
 * out. The text is decoded to notes, the operations change these one after another, and the result
 * is written back as text, so a case can fail at any of those steps. `transform` flattens the
 * answer for comparison, while tests that need exact starts or ids call `applyMidiTransform`
 * themselves. Besides fixed cases, a property test tries random clips and meters for side effects
 * on notes outside the target.
 */
import * as fc from "fast-check";
import { expect, test } from "vitest";
import { normalizeRavoScript } from "../ravoscript/normalize.ts";
import { serializePitchNote } from "../ravoscript/serializer.ts";
import { decodeEngineSnapshot } from "./engineScript.ts";
import type { EngineNote } from "./engineTypes.ts";
import { applyMidiTransform } from "./transformAdapter.ts";

/** The written text, or the issues. */
function transform(source: string, operations: unknown, meter?: string): string | string[] {
  const result = applyMidiTransform(source, operations, { meter });
  if (result.ok) return result.source;
  return result.errors.map(({ code, path, message }) => `${code} ${path}: ${message}`);
}

const all = { kind: "all" };
/**
 * The range is half-open and selects notes by where they begin. `expectedNoteCount` is what the
 * caller believes to be in it, and a wrong count refuses the operation.
 */
const range = (startBeat: number, endBeat: number, expectedNoteCount: number) => {
  return { kind: "beat_range", startBeat, endBeat, expectedNoteCount };
};

test("applies transforms in order, each to what the earlier ones left", () => {
  const source = "N: C4 @1:3.5 → 0.25 ~90\nN: Db4 @1:1 → 1";
  expect(transform(source, [{ op: "transpose", target: range(0, 1, 1), semitones: 2 }])).toBe(
    "N: D#4 @1:1 → 1\nN: C4 @1:3.5 → 0.25 ~90",
  );
  const operations = [
    { op: "duplicate_range", target: range(0, 4, 2), offsetBeats: 4 },
    { op: "quantize", target: range(4, 8, 2), gridBeats: 1 },
    { op: "delete_range", target: range(0, 4, 2) },
  ];
  const result = applyMidiTransform(source, operations, { snapshotId: "midi:c1:v3" });
  // Both notes that remain are copies: their ids are built from the snapshot's id and numbers from
  // 1000000 up.
  expect(result).toMatchObject({
    ok: true,
    source: "N: C#4 @2:1 → 1\nN: C4 @2:4 → 0.25 ~90",
    notes: [{ id: "note:midi:c1:v3:line_1000000" }, { id: "note:midi:c1:v3:line_1000001" }],
  });
  // A written beat of 6/8 is 1.5 of the beats in which offsets and durations count, so an offset
  // of 0.5 is written as 1 + 0.5 / 1.5. The first note is cut to 0.5, where its copy on the same
  // pitch begins. The quantize step moves nothing, which is no fault as long as the whole call
  // changes something.
  expect(
    transform(
      "N: C4 @1:1 → 1",
      [
        { op: "quantize", target: all, gridBeats: 1 },
        { op: "duplicate_range", target: range(0, 1, 1), offsetBeats: 0.5 },
      ],
      "6/8",
    ),
  ).toBe("N: C4 @1:1 → 0.5\nN: C4 @1:1.333333333 → 1");
});

test("refuses a text that it couldn't write back", () => {
  // One line of each kind that can't be kept. The blank line is the empty rest after the last line
  // feed. All obstacles are reported together, sorted by path.
  const source = "N: C4 @1:1 → 1\nC: Am @1:1 → 1\nN: rest @1:1 → 1\n// a\nzz\n";
  expect(transform(source, [{ op: "transpose", target: all, semitones: 1 }])).toEqual([
    "unsupported_content script.blankLines: Structured MIDI engine cannot losslessly rewrite blank lines (1 found)",
    "unsupported_content script.chords: Structured MIDI engine does not support chord lines (1 found); write each chord as notes instead",
    "unsupported_content script.comments: Structured MIDI engine cannot losslessly rewrite comment lines (1 found)",
    "parse_error script.errors[0]: Unknown line format: zz",
    "unsupported_content script.rests: Structured MIDI engine cannot losslessly rewrite rest lines (1 found)",
  ]);
  // The note line reads well enough, but no length of 0 gets through the decoding.
  expect(transform("N: C4 @1:1 → 0", [{ op: "transpose", target: all, semitones: 1 }])).toEqual([
    "invalid_duration script.line[0].durationBeats: durationBeats must be a finite number in 0.000001..9000000000",
  ]);
  // The current text is empty in these three calls: an empty id is refused first, then an
  // inspected text that differs from the current one, and two equal texts pass.
  const decode = (id: string, inspected: string) => decodeEngineSnapshot("", { id, source: inspected });
  expect(decode("", "")).toMatchObject({ errors: [{ code: "invalid_id", path: "snapshot.id" }] });
  expect(decode("a", "N: C4 @1:1 → 1")).toMatchObject({ errors: [{ code: "stale_snapshot" }] });
  expect(decode("a", "")).toEqual({ ok: true, notes: [] });
});

test("refuses operations that are wrong in themselves", () => {
  // "toString" is a name that every plain object inherits, so a bare lookup in a table of
  // operations would find it. The other cases show that unknown keys are reported next to missing
  // fields, and that one wrong range can break several rules.
  const cases: [operation: unknown, issues: string[]][] = [
    [1, ["invalid_operation operations[0]: Operation must be an object with an op discriminator"]],
    [
      { op: "toString" },
      [
        'invalid_operation operations[0].op: Unknown op "toString"; expected transpose, quantize, humanize, duplicate_range, or delete_range',
      ],
    ],
    [
      { op: "humanize", target: { ...all, extra: 1 }, timingBeats: 0, velocityAmount: 0 },
      [
        "invalid_seed operations[0].seed: humanize.seed is required",
        'invalid_operation operations[0].target.extra: Unknown or forbidden key "extra"',
      ],
    ],
    [
      { op: "transpose", semitones: 1, noteIds: [] },
      [
        'invalid_operation operations[0].noteIds: Unknown or forbidden key "noteIds"',
        'invalid_operation operations[0].target: target must be { kind: "all" } or a beat_range',
      ],
    ],
    [
      { op: "transpose", semitones: 1, target: { kind: "bar" } },
      ['invalid_operation operations[0].target.kind: Unknown target kind "bar"'],
    ],
    [
      { op: "duplicate_range", target: all, offsetBeats: 0 },
      [
        "invalid_offset operations[0].offsetBeats: duplicate_range offsetBeats must be non-zero",
        "invalid_operation operations[0].target: beat_range target is required",
      ],
    ],
    [
      { op: "delete_range", target: range(4, 2, 0) },
      [
        "invalid_range operations[0].target: endBeat must be > startBeat for a non-empty half-open range",
        "invalid_range operations[0].target: endBeat must be >= startBeat for half-open [startBeat, endBeat)",
        "no_op operations[0].target.expectedNoteCount: beat_range expectedNoteCount 0 is an empty-range no-op",
      ],
    ],
    [
      { op: "delete_range", target: range(0, 4, -1) },
      ["invalid_range operations[0].target.expectedNoteCount: expectedNoteCount must be a non-negative integer"],
    ],
  ];
  // The text is empty, so these issues come from the operations themselves and not from any note.
  for (const [operation, issues] of cases) expect(transform("", [operation])).toEqual(issues);
});

test("refuses what would change nothing, or not what was meant", () => {
  const two = "N: C4 @1:1 → 1\nN: C4 @1:3 → 1";
  // C9 is 120, so an octave up leaves the range at 132. C0 down an octave is pitch 0, which is in
  // range, but its name C-1 can't be read back, and so the written text is refused. In the last
  // case the copy lands on the C4 that already begins at beat 2, and playback would keep 2 of 3
  // notes.
  const cases: [source: string, operation: unknown, issues: string[]][] = [
    [two, { op: "quantize", target: all, gridBeats: 1 }, ["no_op operations: Transform produces no musical change"]],
    ["", { op: "transpose", target: all, semitones: 1 }, ["no_op operations: Transform produces no musical change"]],
    [
      "",
      { op: "delete_range", target: range(0, 4, 1) },
      [
        "stale_snapshot operations[0].target.expectedNoteCount: expectedNoteCount 1 does not match 0 onset(s) in [0, 4)",
      ],
    ],
    [
      "N: C9 @1:1 → 1",
      { op: "transpose", target: all, semitones: 12 },
      ["invalid_pitch notes[0].pitch: Pitch must be an integer in 0..127"],
    ],
    [
      "N: C0 @1:1 → 1",
      { op: "transpose", target: all, semitones: -12 },
      [
        "parse_error script.errors[0]: Invalid note name: N: C-1 @1:1 → 1",
        "unsupported_content source: Transform result failed lossless codec validation",
      ],
    ],
    [
      two,
      { op: "duplicate_range", target: range(0, 1, 1), offsetBeats: 2 },
      [
        "unsupported_content source.playback: Playback projection collapsed 3 engine note(s) to 2; transform cannot preserve same-pitch/onset collisions",
      ],
    ],
  ];
  for (const [source, operation, issues] of cases) expect(transform(source, [operation])).toEqual(issues);
});

test("copies no notes to before the start, where they would all lie on each other", () => {
  // The range takes in both notes of each source. Moved back by 4, starts of 2 and 3 would become
  // -2 and -1, which is refused. A start of 3.95 becomes only -0.05 and is set to beat 0, while
  // the other note goes from 5 to 1.
  const back = (source: string, offsetBeats: number) =>
    transform(source, [{ op: "duplicate_range", target: range(0, 9, 2), offsetBeats }]);
  expect(back("N: C4 @1:3 → 1\nN: E4 @1:4 → 1", -4)).toEqual([
    "invalid_offset operations[0].offsetBeats: Copies of 2 note(s) would begin before beat 0",
  ]);
  // Played a little before its bar.
  expect(back("N: C4 @1:4.95 → 1\nN: E4 @2:2 → 1", -4)).toContain("N: C4 @1:1 → 1\n");
});

test("holds clips to their limits", () => {
  // One note in each bar of four beats, so a range of one bar holds exactly one note.
  const many = Array.from({ length: 8193 }, (_, bar) => `N: C4 @${bar + 1}:1 → 1`);
  const shift = { op: "duplicate_range", target: range(0, 4, 1), offsetBeats: 2 };
  // The source is over the limit by itself, so the operation isn't blamed.
  expect(transform(many.join("\n"), [shift])).toEqual([
    "invalid_operation source: Source decodes to 8193 notes (max 8192)",
  ]);
  // Without the first bar there are 8192 notes, just as many as allowed, and the first begins at
  // beat 4. A single copy is then one too many.
  expect(transform(many.slice(1).join("\n"), [{ ...shift, target: range(4, 8, 1) }])).toEqual([
    "invalid_operation operations[0]: duplicate_range would produce 8193 notes (max 8192)",
  ]);
  expect(transform(" ".repeat(512_001), [shift])).toEqual([
    "invalid_operation source: Source exceeds 512000 characters",
  ]);
});

test("notes that a transform doesn't name stay exactly as they are", async () => {
  // Pitches stay below 60 so that a transpose by 60 lifts the named notes to 72 and above.
  // Whatever is below 60 afterwards was not named. Starts are counted in sixths of a beat, up to
  // 200 / 6.
  const clip = fc.array(fc.tuple(fc.integer({ min: 12, max: 59 }), fc.nat(200), fc.constantFrom(0.1, 1 / 6, 0.5, 2)));
  const signature = fc.constantFrom("4/4", "3/4", "7/8", "6/8", "9/8", "12/8");
  const change = fc.constantFrom(
    (target: object) => ({ op: "transpose", target, semitones: 60 }),
    (target: object) => ({ op: "delete_range", target }),
  );
  // Leaves the ids out: only what can be heard has to stay the same.
  const sound = ({ pitch, startBeats, durationBeats, velocity }: EngineNote) => [
    pitch,
    startBeats,
    durationBeats,
    velocity,
  ];
  await fc.assert(
    fc.property(clip, signature, fc.nat(30), change, (notes, meter, from, toOperation) => {
      const lines = notes.map(([pitch, sixth, durationBeats]) =>
        serializePitchNote({ pitch, startBeats: sixth / 6, durationBeats }, meter),
      );
      // Random notes may collide on one pitch, so the text is normalized first and the comparison
      // starts from its decoded notes, not from the generated ones.
      const source = normalizeRavoScript(lines.join("\n"), meter);
      const decoded = decodeEngineSnapshot(source, { id: "a", source, meter });
      if (!decoded.ok) throw new Error(JSON.stringify(decoded.errors));
      const isNamed = (note: EngineNote) => note.startBeats >= from && note.startBeats < from + 4;
      const named = decoded.notes.filter(isNamed).length;
      // A range without notes would be refused as a no-op, which isn't what this property is
      // about.
      if (named === 0) return;
      const result = applyMidiTransform(source, [toOperation(range(from, from + 4, named))], { meter });
      if (!result.ok) throw new Error(JSON.stringify(result.errors));
      const others = decoded.notes.filter((note) => !isNamed(note));
      expect(result.notes.filter((note) => note.pitch < 60).map(sound)).toEqual(others.map(sound));
      // Normalizing the written text again must change nothing, or a second edit would alter notes
      // that nobody named.
      expect(normalizeRavoScript(result.source, meter)).toBe(result.source);
    }),
    { numRuns: 2000 },
  );
});

test("sixteenths of one pitch are loosened against each other, and can be tightened again", () => {
  // The notes begin at 0, 0.25, 0.5 and so on, so `index / 4` is the exact place of each.
  // Subtracting it relies on the notes keeping their order, which shifts of at most 0.03 can't
  // upset.
  const hat = [...Array(16).keys()].map((index) => `N: F#2 @1:${1 + index / 4} → 0.25`).join("\n");
  const starts = (source: string, operation: object) => {
    const result = applyMidiTransform(source, [operation]);
    if (!result.ok) throw new Error(JSON.stringify(result.errors));
    return { source: result.source, late: result.notes.map(({ startBeats }, index) => startBeats - index / 4) };
  };
  const loose = starts(hat, { op: "humanize", target: all, seed: 7, timingBeats: 0.03, velocityAmount: 0 });
  // If notes of one pitch were all shifted alike, this set would hold a single value.
  expect(new Set(loose.late).size).toBeGreaterThan(12);
  expect(Math.max(...loose.late.map(Math.abs))).toBeLessThanOrEqual(0.03);
  const tight = starts(loose.source, { op: "quantize", target: all, gridBeats: 0.25, strength: 0.5 });
  // A strength of 0.5 goes half the way to the grid, so half of each shift should be left. The
  // small tolerance allows for rounded positions.
  const lag = tight.late.map((late, index) => Math.abs(late - loose.late[index]! / 2));
  expect(Math.max(...lag)).toBeLessThan(0.00001);
});

test("triplets stay on their beats in a long clip, however the grid is rounded", () => {
  // The starts are 0.35, 127.69 and 128.02, each slightly after a third of a beat or a whole one.
  const late = "N: C4 @1:1.35 → 0.25\nN: C4 @32:4.69 → 0.25\nN: C4 @33:1.02 → 0.25";
  // A literal grid of 0.33 would drift over 32 bars: 128.02 would go to 388 steps, or 128.04. The
  // expected 127.666667 and 128 are 383 and 384 exact thirds.
  for (const gridBeats of [0.33, 0.333, 0.333333]) {
    expect(applyMidiTransform(late, [{ op: "quantize", target: all, gridBeats }])).toMatchObject({
      ok: true,
      notes: [{ startBeats: 0.333333 }, { startBeats: 127.666667 }, { startBeats: 128 }],
    });
  }
  // A grid of 0.2 is taken as it is: 127.69 is nearest to 638 steps, or 127.6.
  const fives = applyMidiTransform(late, [{ op: "quantize", target: all, gridBeats: 0.2 }]);
  expect(fives).toMatchObject({ ok: true, notes: [{ startBeats: 0.4 }, { startBeats: 127.6 }, { startBeats: 128 }] });
});
