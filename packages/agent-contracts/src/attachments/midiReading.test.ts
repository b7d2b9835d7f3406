import { describe, expect, it } from "vitest";
import { inBars, midiAttachmentReadingOf, midiAttachmentReadingSchema } from "./midiReading.ts";
import { midiFile, start } from "./testing/attachments.ts";

const at = (bar: number, beat = 1) => ({ at: { bar, beat, quarterNotes: (bar - 1) * 4 + beat - 1 } });

describe("the timing that a window of bars shows", () => {
  it.each([
    [4, 8, [3, 5]],
    [5, 5, [3, 5]],
    [3, 4, [3]],
    [9, 12, [9]],
    [1, 1, [1]],
  ])("from bar %d to bar %d", (from, to, bars) => {
    const shown = inBars([at(1), at(3), at(5, 3), at(9)], { start: from, end: to });
    expect(shown.map((change) => change.at.bar)).toEqual(bars);
  });
});

describe("a reading", () => {
  const selection = { part: null, bars: { start: 1, end: 4 } };

  it("tells the timing in force, implied or not", () => {
    const summary = midiFile({ tempos: [{ bpm: 89.996, ...at(3, 2.5) }] });
    const truncated = { throughBar: 3, nextBar: 4, lastBar: 4 };
    const reading = midiAttachmentReadingOf({ summary, selection, ravoscript: "N: C4 @1:1 → 1", truncated });
    expect(midiAttachmentReadingSchema.parse(reading)).toStrictEqual(reading);
    expect(reading).toStrictEqual({
      format: 1,
      lengthBars: 4,
      lengthQuarterNotes: 16,
      durationSeconds: 8,
      parts: [{ index: 1, name: "Bass", instrument: "Fretless Bass", percussion: false, channel: 2, noteCount: 12 }],
      tempos: [
        { bpm: 120, bar: 1, beat: 1, implied: true },
        { bpm: 90, bar: 3, beat: 2.5 },
      ],
      timeSignatures: [{ numerator: 4, denominator: 4, bar: 1, beat: 1, implied: true }],
      selection,
      ravoscript: "N: C4 @1:1 → 1",
      truncated,
    });
  });

  it("counts what it leaves out", () => {
    const summary = midiFile({
      parts: Array(300).fill(midiFile().parts[0]),
      tempos: Array.from({ length: 3000 }, (_, index) => ({ bpm: 100 + (index % 2), at: start })),
    });
    const reading = midiAttachmentReadingOf({ summary, selection, ravoscript: "" });
    expect(reading).toMatchObject({ partCount: 300, timingOmitted: { tempos: 952, timeSignatures: 0 } });
    expect([reading.parts.length, reading.tempos.length]).toEqual([256, 2048]);
    expect(midiAttachmentReadingSchema.safeParse(reading).success).toBe(true);
  });
});
