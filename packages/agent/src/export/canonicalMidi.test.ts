/*
 * Pins down the MIDI writer byte by byte, then its optional track facts, the errors for notes and
 * tempos that don't fit a file, and the rounding of beats to ticks. Most cases vary one plain note
 * of one beat.
 */
import { readMidiFileFacts } from "@corvane/midi-shared";
import { expect, it } from "vitest";
import { createCanonicalMidiUint8Array, MidiContractError, prepareCanonicalMidiWrite } from "./canonicalMidi.ts";

const note = { pitch: 60, startBeats: 0, durationBeats: 1, velocity: 100 };

it("writes each note at its tick, and the tempo", () => {
  // Handed over before the note that it follows, so the writer has to sort.
  const again = { ...note, startBeats: 1, velocity: 1 };
  const bytes = createCanonicalMidiUint8Array(
    [again, note, { ...note, pitch: 127, startBeats: 300, velocity: 127 }],
    90,
  );
  // The track length 0x28 is 40 bytes. 8360 is 3 * 128 + 96 = 480 ticks, one beat; 88dd40 is
  // 143,040, the way from tick 960 to beat 300 at tick 144,000.
  const expected = [
    "4d546864 00000006 0000 0001 01e0 4d54726b 00000028",
    // 666,666 µs a beat. The second note begins where the first has ended.
    "00ff51030a2c2a 00903c64 8360803c00 00903c01 8360803c00 88dd40907f7f 8360807f00 00ff2f00",
  ];
  expect(Buffer.from(bytes).toString("hex")).toBe(expected.join("").replaceAll(" ", ""));
  expect(readMidiFileFacts(bytes)).toMatchObject({ ppq: 480 });
});

it("tells the track's name, its meter and that it is drums", () => {
  const bytes = createCanonicalMidiUint8Array([note], 90, { name: "Bässe", timeSignature: "6/8", percussion: true });
  expect(readMidiFileFacts(bytes)).toMatchObject({
    parts: [{ percussion: true }],
    meterChanges: [{ ticks: 0, numerator: 6, denominator: 8 }],
  });
  expect(Buffer.from(bytes).toString("utf8")).toContain("Bässe");
  // The name is cut to 42 characters, 84 bytes in UTF-8. A meter of 5/7 is left out of the file.
  const facts = { name: "é".repeat(500), timeSignature: "5/7" };
  expect(readMidiFileFacts(createCanonicalMidiUint8Array([note], 90, facts))).toMatchObject({ meterChanges: [] });
});

// The fault sits in the second note, hence the index 1. Beat 559,240.54 would be tick 268,435,459,
// just above the limit of 268,435,455; 0.001 beats are 0.48 ticks, which round to none. A tempo of
// 3.5 needs more microseconds than three bytes hold, and 70,000,000 leaves less than one.
it.each<[object, number, string, string]>([
  [{ pitch: 60.5 }, 120, "invalid_pitch", "notes[1].pitch"],
  [{ pitch: "60" }, 120, "invalid_pitch", "notes[1].pitch"],
  [{ velocity: 0 }, 120, "invalid_velocity", "notes[1].velocity"],
  [{ startTime: 0 }, 120, "invalid_note", "notes[1].startTime"],
  [{ startBeats: -1 }, 120, "invalid_start", "notes[1].startBeats"],
  [{ startBeats: 1e300 }, 120, "unrepresentable_seconds", "notes[1].startBeats"],
  [{ startBeats: 5e-324 }, 120, "unrepresentable_seconds", "notes[1].startBeats"],
  [{ startBeats: 559_240.54 }, 120, "tick_out_of_range", "notes[1].startBeats"],
  [{ durationBeats: 0.001 }, 120, "tick_out_of_range", "notes[1].durationBeats"],
  [{ startBeats: 500_000, durationBeats: 1e-12 }, 120, "unrepresentable_seconds", "notes[1].durationBeats"],
  [{}, 0, "invalid_tempo", "tempo"],
  [{}, 3.5, "invalid_tempo", "tempo"],
  [{}, 70_000_000, "invalid_tempo", "tempo"],
])("refuses a note with %j at %d beats a minute", (fault, tempo, code, path) => {
  const write = () => createCanonicalMidiUint8Array([note, { ...note, ...fault }], tempo);
  expect(write).toThrow(MidiContractError);
  expect(write).toThrow(expect.objectContaining({ code, path }));
});

// In ticks, the first start of 0.5 becomes 1 and its end 481. The second length of 0.504 still
// reaches tick 1. The third start of 0.6 becomes 1, and 1 + 1.4 = 2.4 ends at 2.
it("rounds halves up, and measures a length from where its note has come to lie", () => {
  const notes = [
    { ...note, startBeats: 0.5 / 480 },
    { ...note, durationBeats: 0.00105 },
    { ...note, startBeats: 0.6 / 480, durationBeats: 1.4 / 480 },
  ];
  const ticks = prepareCanonicalMidiWrite(notes, 120).map(({ startTick, endTick }) => [startTick, endTick]);
  expect(ticks).toEqual([
    [1, 481],
    [0, 1],
    [1, 2],
  ]);
});
