/*
 * The tests build small MIDI files as bytes, render them as notation and compare the resulting
 * lines, the selection and the truncation with literal values. One helper does the rendering and
 * flattens its result, so that a refusal and a reading can be matched in the same way. The cases
 * go from bar counting under changing meters and upbeats to windows of bars, cuts at a character
 * budget and a file with a huge number of events. The expected positions follow from 480 ticks to
 * a quarter note.
 */
import { describe, expect, test } from "vitest";
import { type MidiReadingOptions, renderMidiFileRavoScript } from "./midiFileReading.ts";
import { summarizeMidiFile } from "./midiFileSummary.ts";
import { meter, midiBytes, note, program, track, trackName } from "./testing/midiBytes.ts";

/**
 * A refusal gives no lines at all, whereas a reading without text gives one empty line, because
 * splitting an empty string yields that. The tests below tell the two apart by this.
 */
function read(bytes: Uint8Array, options: Partial<MidiReadingOptions> = {}) {
  const result = renderMidiFileRavoScript(bytes, { maxChars: 24_000, cleanName: (name) => name, ...options });
  if (!result.ok) return { refused: result.reason, lines: [] };
  const { selection, ravoscript, truncated } = result.reading;
  return { selection, lines: ravoscript.split("\n"), truncated };
}

test("heads parts and meters, and tells where the studio counts other bars", () => {
  // The last two notes lie 1920 ticks apart, which is 4 quarter notes. In bars of 3 that leads
  // from 3:1 to 4:2; in the file's own bars of 1.5 the last note would be in bar 5.
  const melody = [...note(0, 480, 60), ...note(720, 240, 64, 80), ...note(3840, 240, 67), ...note(5760, 480, 69)];
  const bytes = midiBytes([track(meter(0, 4, 4), meter(3840, 3, 8), ...melody), track(...note(0, 120, 36, 110, 10))]);
  expect(read(bytes)).toEqual({
    selection: { part: null, bars: { start: 1, end: 4 } },
    truncated: undefined,
    lines: [
      "// Part 1 — ch 1, 4 notes",
      "// bars 1–2 · 4/4",
      "N: C4 @1:1 → 1",
      "N: E4 @1:2.5 → 0.5 ~80",
      "// bars 3–4 · 3/8 · bars of 3 quarter notes, as a Studio clip in 3/8 counts them (the file's bar is 1.5)",
      "N: G4 @3:1 → 0.5",
      "N: A4 @4:2 → 1",
      "// Part 2 — percussion, ch 10, 1 notes",
      "// bars 1–2 · 4/4",
      "N: C2 @1:1 → 0.25 ~110",
    ],
  });
});

test("an upbeat lies where an import puts it, and is no change of the meter", () => {
  // The single beat of 1/4 counts as the end of a 4/4 bar, so the first note is at beat 4 and the
  // next one, a beat later, opens bar 2. Only the part's header is sliced off, so a meter line
  // would fail the comparison.
  const bytes = midiBytes([track(meter(0, 1, 4), meter(480, 4, 4), ...note(0, 480, 60), ...note(480, 480, 64))]);
  expect(read(bytes).lines.slice(1)).toEqual(["N: C4 @1:4 → 1", "N: E4 @2:1 → 1"]);
  expect(summarizeMidiFile(bytes)).toMatchObject({
    timeSignatures: [{ numerator: 4, denominator: 4, at: { bar: 1, beat: 4, quarterNotes: 0 } }],
    lengthBars: 2,
  });
});

describe("a window", () => {
  // A note in each of twelve bars, the fourth lasting into the sixth.
  const notes = Array.from({ length: 12 }, (_, bar) => note(bar * 1920, bar === 3 ? 3840 : 480, 60 + bar)).flat();
  // The second track states no program. It is still headed as a clarinet, since the first track
  // sets one on the same channel.
  const bytes = midiBytes([
    track(trackName('The "A" line'), program(71), ...notes),
    track(trackName("Once"), ...note(0, 480, 48)),
  ]);
  const header = `// Part 1 "The 'A' line" — Clarinet, ch 1, 12 notes`;

  test("holds the notes that begin in it, at their whole length", () => {
    // Part 2 has no note in these bars but keeps its header.
    expect(read(bytes, { bars: { start: 3, end: 4 } })).toMatchObject({
      lines: [header, "N: D4 @3:1 → 1", "N: D#4 @4:1 → 8", '// Part 2 "Once" — Clarinet, ch 1, 1 notes'],
    });
    // The long note of bar 4 still sounds in bar 5, but it is left out because it begins before
    // the window.
    expect(read(bytes, { part: 1, bars: { start: 5, end: 6 } })).toMatchObject({
      selection: { part: 1 },
      lines: [header, "N: E4 @5:1 → 1", "N: F4 @6:1 → 1"],
    });
  });

  test("must begin in the file, and ends with it", () => {
    expect(read(bytes, { bars: { start: 5, end: 500 } })).toMatchObject({ selection: { bars: { start: 5, end: 12 } } });
    expect(read(bytes, { bars: { start: 13, end: 13 } })).toMatchObject({ refused: "bars_out_of_range" });
    // Both the part and the bars are out of range here; the part is checked first.
    expect(read(bytes, { part: 3, bars: { start: 13, end: 13 } })).toMatchObject({ refused: "part_out_of_range" });
    // A track without events makes no part, yet the file still counts as one bar long.
    const empty = midiBytes([track()]);
    expect(read(empty)).toMatchObject({ selection: { bars: { start: 1, end: 1 } }, lines: [""] });
    expect(read(empty, { part: 1 })).toMatchObject({ refused: "part_out_of_range" });
  });

  test("is cut behind the last bar that fits", () => {
    const whole = read(bytes, { part: 1 });
    const maxChars = whole.lines.join("\n").length;
    expect(read(bytes, { part: 1, maxChars })).toEqual(whole);
    // One character too few costs the whole of bar 12, which is a single line here.
    expect(read(bytes, { part: 1, maxChars: maxChars - 1 })).toEqual({
      ...whole,
      lines: whole.lines.slice(0, -1),
      truncated: { throughBar: 11, nextBar: 12, lastBar: 12 },
    });
  });

  test("keeps the beginning of a first bar that doesn't fit", () => {
    // Bar 1 of the full reading also needs the header and the note of part 2, so this budget holds
    // only its first two lines.
    const maxChars = `${header}\nN: C4 @1:1 → 1`.length;
    expect(read(bytes, { maxChars })).toMatchObject({
      lines: [header, "N: C4 @1:1 → 1"],
      truncated: { throughBar: 1, nextBar: 2, lastBar: 12, partialBar: true },
    });
    expect(read(bytes, { maxChars: 10 })).toMatchObject({ lines: [""], truncated: { partialBar: true } });
  });
});

test("a file made to be slow is read nonetheless", () => {
  const many = 200_000;
  // The leading 1 is the delta time, which puts each event one tick after the one before.
  const eachTick = (...bytes: number[]) =>
    Array<number[]>(many)
      .fill([1, ...bytes])
      .flat();
  // The meter changes and the note-ons both fill ticks 200,001 to 400,000, so every note begins
  // where a meter is stated.
  const bytes = midiBytes([
    [...eachTick(0xff, 0x51, 3, 1, 0, 0), ...eachTick(0xff, 0x58, 2, 1, 0)],
    // As many note-offs before the first note as there are notes.
    [...eachTick(0x80, 60, 0), ...eachTick(0x90, 60, 100), ...eachTick(0x80, 60, 0)],
  ]);
  const { lines, truncated } = read(bytes);
  expect(lines[0]).toBe(`// Part 1 — ch 1, ${many} notes`);
  expect(truncated?.lastBar).toBeGreaterThan(many);
});
