/*
 * Checks the text written for notes, rests and chords, then that random notes survive a round trip
 * through the parser. The fixed cases pin spelling: which parts are left out and how numbers look.
 * The round trip requires pitch and velocity to come back exactly, while starts and durations may
 * differ by the rounding to thousandths.
 */
import * as fc from "fast-check";
import { expect, test } from "vitest";
import { parseRavoScriptLine, type RavoScriptChord, type RavoScriptNote } from "./parser.ts";
import { serializeChord, serializeNote, serializePitchNote } from "./serializer.ts";
import { parseMeterInfo } from "./timeSignature.ts";

/**
 * Has neither name nor pitch, so a case that adds none is written as C4.
 */
const note: RavoScriptNote = { type: "note", startBeats: 0, durationBeats: 1, velocity: 100, sourceLine: "" };

test("writes canonical lines", () => {
  // 4.5 beats is bar 2, beat 1.5 in the default meter. `Db4` is kept although pitch 61 alone would
  // give C#4.
  const notes: [Partial<RavoScriptNote>, string][] = [
    [{ pitch: 60 }, "N: C4 @1:1 → 1"],
    [{ noteName: "Db4", pitch: 61, startBeats: 4.5, durationBeats: 0.5, velocity: 80 }, "N: Db4 @2:1.5 → 0.5 ~80"],
    [{ type: "rest", startBeats: 2, velocity: 0 }, "N: rest @1:3 → 1"],
    [{ durationBeats: 1 / 3 }, "N: C4 @1:1 → 0.333"],
  ];
  for (const [fields, line] of notes) expect(serializeNote({ ...note, ...fields })).toBe(line);

  const chord: RavoScriptChord = { ...note, chordName: "Am", style: { type: "block" } };
  // Rates aren't rounded to thousandths as durations are, and a tiny one is written out without an
  // exponent.
  const chords: [Partial<RavoScriptChord>, string][] = [
    [{}, "C: Am @1:1 → 1 [block]"],
    [{ style: { type: "strum", direction: "up", rate: 0.125 }, velocity: 70 }, "C: Am @1:1 → 1 [strum↑:1/8] ~70"],
    [{ style: { type: "arp", direction: "alternate", rate: 1 / 3 } }, "C: Am @1:1 → 1 [arp↕:0.3333333333333333]"],
    [{ style: { type: "strum", direction: "up" } }, "C: Am @1:1 → 1 [strum↑]"],
    [{ style: { type: "roll", rate: 1.25e-7 } }, "C: Am @1:1 → 1 [roll:0.000000125]"],
  ];
  for (const [fields, line] of chords) expect(serializeChord({ ...chord, ...fields })).toBe(line);
});

test("what is written reads back as the same note in every meter", async () => {
  const beats = (max: number) => fc.double({ min: 0, max, noNaN: true });
  // Pitches start at 12, which is C0, because the notation can't write a lower octave.
  const written = fc.record({
    pitch: fc.integer({ min: 12, max: 127 }),
    startBeats: fc.oneof(beats(5000), beats(20)),
    durationBeats: beats(64),
    velocity: fc.integer({ min: 0, max: 127 }),
  });
  const signature = fc.constantFrom("4/4", "3/4", "1/4", "2/2", "7/8", "6/8", "9/8", "12/8");
  await fc.assert(
    fc.property(written, signature, (note, meter) => {
      const result = parseRavoScriptLine(serializePitchNote(note, meter), meter);
      if (result.type !== "note") throw new Error("not a note");
      const { pitch, velocity, startBeats, durationBeats } = result.data;
      expect({ pitch, velocity }).toEqual({ pitch: note.pitch, velocity: note.velocity });
      // A place is rounded in written beats, so the error of half a thousandth grows with the
      // beat's length: about 0.00075 in 6/8, where it is 1.5. The extra millionth leaves room for
      // floating-point error.
      const rounding = 0.000501 * parseMeterInfo(meter).absoluteUnitPerFeltBeat;
      expect(Math.abs(startBeats - note.startBeats)).toBeLessThanOrEqual(rounding);
      // Durations don't depend on the meter, so their tolerance isn't scaled.
      expect(Math.abs(durationBeats - note.durationBeats)).toBeLessThanOrEqual(0.000501);
    }),
    { numRuns: 5000 },
  );
});
