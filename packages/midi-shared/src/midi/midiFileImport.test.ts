/*
 * Checks what importing a MIDI file gives: a script for each part, a merged one, and the tempo,
 * time signature and flags that go with them. Files are built in memory with 480 ticks a quarter
 * note unless a test sets another division. Some tests compare the script as text; others read it
 * back with parseRavoScript and compare the notes, so these depend on writer and reader agreeing.
 * In the script a place is bar and beat, while a length is in quarter notes.
 */
import * as fc from "fast-check";
import { expect, test } from "vitest";
import { parseRavoScript } from "../ravoscript/normalize.ts";
import { importMidiFileMergedRavoScript, importMidiFileToRavoScript } from "./midiFileImport.ts";
import { meter, midiBytes, note, tempo, track, trackName } from "./testing/midiBytes.ts";

test("writes each part and all of them, with the file's timing", async () => {
  const bytes = midiBytes([
    track(tempo(0, 93.75), meter(0, 4, 4), meter(7680, 3, 4)),
    track(trackName("Lead"), ...note(0, 480, 60), ...note(8160, 720, 64, 64)),
    track(trackName("Bass"), ...note(0, 240, 60), ...note(0, 240, 36)),
  ]);
  // Four bars of 4/4 end at 4 * 1920 = 7680, so tick 8160 is beat 2 of bar 5, and 720 ticks are
  // 1.5 quarter notes. A velocity of 100 isn't written, one of 64 is.
  const lead = ["N: C4 @1:1 → 1", "N: E4 @5:2 → 1.5 ~64"];
  const bass = ["N: C2 @1:1 → 0.5", "N: C4 @1:1 → 0.5"];
  // Both tracks strike C4 at tick 0, for 480 and for 240 ticks. The merged script keeps a line for
  // each and gives both the longer length, so the lead's first line stands there twice.
  const expected = {
    tracks: [
      { name: "Lead", ravoscript: lead.join("\n"), noteCount: 2, instrument: "", percussion: false },
      { name: "Bass", ravoscript: bass.join("\n"), noteCount: 2, instrument: "", percussion: false },
    ],
    merged: { ravoscript: [bass[0], lead[0], lead[0], lead[1]].join("\n") },
    tempo: 93.75,
    timeSignature: "4/4",
    skippedNoteCount: 0,
    changesTempo: false,
    changesMeter: true,
    firstBeat: 1,
  };
  expect(await importMidiFileToRavoScript(bytes)).toEqual(expected);
  expect(await importMidiFileToRavoScript(new Blob([bytes]))).toEqual(expected);
  // A buffer is passed whole, so the array must fill it: a view into a larger one would bring
  // foreign bytes along.
  expect(await importMidiFileMergedRavoScript(bytes.buffer)).toEqual({
    ravoscript: expected.merged.ravoscript,
    tempo: 93.75,
    timeSignature: "4/4",
  });
});

test("says whether the file holds or bends notes", async () => {
  const used = async (...event: [number, ...number[]]) =>
    (await importMidiFileToRavoScript(midiBytes([track(event, ...note(0, 480, 60))]))).usesPedalOrWheel ?? false;
  // A pedal that is merely released holds nothing. The wheel rests at its centre, where the high
  // byte is 64, so 80 bends and 64 doesn't.
  const found = [
    used(0, 0xb0, 64, 127),
    used(0, 0xb0, 64, 0),
    used(0, 0xb0, 7, 90),
    used(0, 0xe0, 0, 80),
    used(0, 0xe0, 0, 64),
  ];
  expect(await Promise.all(found)).toEqual([true, false, false, true, false]);
});

test("says whether the file mixes its parts", async () => {
  const mixes = async (...events: [number, ...number[]][]) =>
    (await importMidiFileToRavoScript(midiBytes([track(...events), track(...note(0, 480, 60))]))).mixesParts ?? false;
  expect(await mixes([0, 0xb0, 7, 90], [0, 0xb1, 7, 60])).toBe(true);
  // One volume for both channels is no mix, and pan 64 is the centre.
  expect(await mixes([0, 0xb0, 7, 90], [0, 0xb1, 7, 90], [0, 0xb0, 10, 64])).toBe(false);
  expect(await mixes([0, 0xb0, 10, 20])).toBe(true);
  expect(await mixes([0, 0xb0, 11, 20], [240, 0xb0, 11, 127])).toBe(true);
  // Volumes are compared with volumes and expressions with expressions, so 100 beside 127 is no
  // difference.
  expect(await mixes([0, 0xb0, 7, 100], [0, 0xb0, 11, 127], [0, 0xb1, 11, 127])).toBe(false);
});

test("says whether a part changes its instrument between its notes", async () => {
  const violin: [number, ...number[]] = [0, 0xc0, 40];
  const flute = (ticks: number): [number, ...number[]] => [ticks, 0xc0, 73];
  const [first, second] = [note(0, 480, 60), note(480, 480, 60)];
  const changes = async (...events: [number, ...number[]][]) =>
    (await importMidiFileToRavoScript(midiBytes([track(...events)]))).changesProgram ?? false;
  expect(await changes(violin, ...first, flute(480), ...second)).toBe(true);
  // The flute comes at 960, after the last note has begun at 480, so no note is played with it.
  expect(await changes(violin, ...first, violin, ...second, flute(960))).toBe(false);
  // Both programs stand before the first note, and the later one plays throughout.
  expect(await changes(flute(0), violin, ...first, ...second)).toBe(false);
  // Before a file names an instrument, a piano plays.
  expect(await changes(...first, flute(480), ...second)).toBe(true);
  // Program 0 is that same piano, so naming it changes nothing.
  expect(await changes(...first, [480, 0xc0, 0], ...second)).toBe(false);
});

test("says whether the file has lyrics", async () => {
  const hasLyrics = async (type: number, text: string) => {
    // The length counts characters while the data are UTF-8 bytes, so the text must be ASCII. It
    // must also be shorter than 128 to fit a length of one byte.
    const event: [number, ...number[]] = [0, 0xff, type, text.length, ...Buffer.from(text)];
    return (await importMidiFileToRavoScript(midiBytes([track(event, ...note(0, 480, 60))]))).hasLyrics ?? false;
  };
  expect(await hasLyrics(5, "Row ")).toBe(true);
  expect(await hasLyrics(1, "@KMIDI KARAOKE FILE")).toBe(true);
  expect(await hasLyrics(1, "Made in a hurry")).toBe(false);
});

// A start may be late by 480 / 64 = 7.5 ticks: a tempo at tick 1 holds from 0, one at 240 doesn't.
// A tempo that has most of the notes is taken, such as 93.75 with two of three. Where none has,
// the middle one is: 60, 66, 72, 84, 84 gives 72, although 84 occurs most often. A tempo during a
// rest still counts as a change, one after the last note's start doesn't.
test.each<[what: string, events: [number, ...number[]][], bpm: number, timeSignature: string, changesTempo: boolean]>([
  ["nothing stated", [], 120, "4/4", false],
  ["a start that is a tick late", [tempo(1, 90), meter(1, 3, 4), ...note(1, 480, 60)], 90, "3/4", false],
  ["changes after the start", [tempo(240, 90), meter(240, 3, 4)], 120, "4/4", false],
  ["the last of several at the start", [tempo(0, 90), tempo(0, 60), meter(0, 4, 4), meter(0, 6, 8)], 60, "6/8", false],
  [
    "the tempo of most notes",
    [tempo(0, 60), ...note(0, 480, 60), tempo(480, 93.75), ...note(480, 480, 60), ...note(960, 480, 60)],
    ...([93.75, "4/4", true] as const),
  ],
  [
    "the middle of a tempo that never rests",
    [66, 60, 72, 84, 84].flatMap((bpm, beat) => [tempo(480 * beat, bpm), ...note(480 * beat, 400, 60)]),
    ...([72, "4/4", true] as const),
  ],
  ["another tempo before the first note", [tempo(480, 180), ...note(480, 480, 60)], 180, "4/4", true],
  [
    "another tempo in a rest",
    [...note(0, 480, 60), tempo(480, 60), tempo(960, 120), ...note(960, 480, 60)],
    120,
    "4/4",
    true,
  ],
  ["another tempo behind the last note's start", [...note(0, 960, 60), tempo(480, 60)], 120, "4/4", false],
  [
    "tempos that are one when rounded",
    [tempo(0, 90), ...note(0, 9, 60), tempo(9, 90.1), ...note(9, 9, 60)],
    90,
    "4/4",
    false,
  ],
])("the timing: %s", async (_, events, bpm, timeSignature, changesTempo) => {
  const imported = await importMidiFileToRavoScript(midiBytes([track(...events)]));
  expect(imported).toMatchObject({ timeSignature, changesTempo });
  // A file stores whole microseconds a quarter note, so 90 comes back as 60,000,000 / 666,667, a
  // little less than 90.
  expect(imported.tempo).toBeCloseTo(bpm, 3);
});

test("only notes under another time signature make it a change", async () => {
  const changes = async (...events: [number, ...number[]][]) =>
    (await importMidiFileToRavoScript(midiBytes([track(...note(0, 480, 60), ...events)]))).changesMeter;
  expect(await changes(meter(0, 3, 4), meter(1440, 3, 4), ...note(1440, 480, 60))).toBe(false);
  expect(await changes(meter(0, 3, 4), meter(1440, 4, 4))).toBe(false);
  // Nothing is stated before tick 1920, so 4/4 holds there and the second note falls under another
  // time signature.
  expect(await changes(meter(1920, 3, 4), ...note(1920, 480, 60))).toBe(true);
});

// The notes start at 0, 480 and 2400. A quarter before 4/4 becomes beat 4 of a first bar filled up
// in front, and tick 480 opens bar 2. In 6/8 a beat is 720 ticks, so an eighth before the bar line
// is at 1 + 1200 / 720 = 2.667. A whole 3/4 bar isn't moved, and counting goes on in 3/4: tick
// 2400 is 2:3 although 2/4 begins at 1440.
test.each<[what: string, timeSignature: string, places: string, ...bars: [ticks: number, number, number][]]>([
  ["a quarter before 4/4", "4/4", "1:4 2:1 3:1", [0, 1, 4], [480, 4, 4]],
  ["an eighth before 6/8", "6/8", "1:2.667 2:1.333 3:2", [0, 1, 8], [240, 6, 8]],
  ["a half before 2/2", "2/2", "1:1 1:2 3:2", [0, 1, 2], [960, 2, 2]],
  ["a whole bar, which is none", "3/4", "1:1 1:2 2:3", [0, 3, 4], [1440, 2, 4]],
  ["a whole bar before a single longer one", "3/4", "1:1 1:2 2:3", [0, 3, 4], [1440, 4, 4], [3360, 3, 4]],
  ["a whole bar before a single longer one, in eighths", "5/8", "1:1 1:2 2:1", [0, 5, 8], [1200, 7, 8], [2880, 5, 8]],
  ["the end of a late first change", "4/4", "1:1 1:2 2:2", [480, 3, 4]],
])("an upbeat ends the first bar: %s", async (_, timeSignature, places, ...bars) => {
  const notes = [0, 480, 2400].flatMap((start) => note(start, 240, 60));
  const imported = await importMidiFileToRavoScript(midiBytes([track(...bars.map((bar) => meter(...bar)), ...notes)]));
  expect(imported.timeSignature).toBe(timeSignature);
  expect(imported.merged.ravoscript.match(/(?<=@)\S+/g)?.join(" ")).toBe(places);
  // The first beat is the number behind the first colon, 2.667 for an upbeat at 1:2.667.
  expect(imported.firstBeat).toBe(Number(/:(\S+)/.exec(places)![1]));
});

test("a pause under a time signature of its own ends a bar before the song", async () => {
  const bytes = midiBytes([track(meter(0, 4, 4), meter(480, 6, 8), ...note(480, 240, 60))]);
  const { timeSignature, changesMeter, merged } = await importMidiFileToRavoScript(bytes);
  // No note lies under the 4/4, so it is neither the file's time signature nor a change. The
  // length of 240 ticks is 0.5 quarter notes, although a beat of 6/8 is longer than a quarter.
  expect([timeSignature, changesMeter, merged.ravoscript]).toEqual(["6/8", false, "N: C4 @2:1 → 0.5"]);
});

test("a clip keeps notes that reach into the next one of their key", async () => {
  const bytes = midiBytes([
    track(...note(0, 490, 60), ...note(480, 480, 60)),
    track(...note(20, 480, 60), ...note(20, 480, 64)),
  ]);
  const { tracks, merged } = await importMidiFileToRavoScript(bytes);
  const spans = (text: string) =>
    parseRavoScript(text).notes.map(({ pitch, startBeats, durationBeats }) => [pitch, startBeats, durationBeats]);
  // The first note reaches 10 ticks into the second and is cut at tick 480, which makes it one
  // beat long.
  expect(spans(tracks[0]!.ravoscript)).toEqual([
    [60, 0, 1],
    [60, 1, 1],
  ]);
  // Merged, key 60 is struck at 0, 20 and 480, and each strike ends the one before: after 20 / 480
  // = 0.042 beats, then after 1 - 0.042 = 0.958. Key 64 isn't struck again and keeps its whole
  // beat.
  expect(spans(merged.ravoscript)).toEqual([
    [60, 0, 0.042],
    [60, 0.042, 0.958],
    [64, 0.042, 1],
    [60, 1, 1],
  ]);
});

test("what strikes one key at once sounds as long and as loud as any of it", async () => {
  const flute = track(...note(0, 1920, 72, 90));
  const piano = track(...note(0, 240, 72, 60), ...note(960, 240, 72, 60));
  const { tracks, merged } = await importMidiFileToRavoScript(midiBytes([flute, piano]));
  const heard = (text: string) =>
    parseRavoScript(text).notes.map(({ startBeats, durationBeats, velocity }) => [startBeats, durationBeats, velocity]);
  // Three notes go in and two are read back. At tick 0 the flute's velocity of 90 wins, and the
  // piano's strike at 960 cuts its note to 2 beats. That second strike sounds on for 2 beats
  // instead of 0.5, because the flute lasts until 1920, but keeps its own velocity.
  expect(heard(merged.ravoscript)).toEqual([
    [0, 2, 90],
    [2, 2, 60],
  ]);
  // In the piano's own script nothing is lengthened or made louder.
  expect(heard(tracks[1]!.ravoscript)[0]).toEqual([0, 0.5, 60]);
});

test("leaves out, and counts, notes that the notation can't name", async () => {
  const bytes = midiBytes([track(...note(0, 480, 11), ...note(0, 480, 12)), track(...note(0, 480, 0))]);
  // Pitch 12 is C0, the lowest that has a name. The count covers all tracks, and a part that loses
  // its last note stays in the list with an empty script.
  expect(await importMidiFileToRavoScript(bytes)).toMatchObject({
    tracks: [
      { ravoscript: "N: C0 @1:1 → 1", noteCount: 1 },
      { ravoscript: "", noteCount: 0 },
    ],
    skippedNoteCount: 2,
  });
});

test("no note vanishes or moves when a clip reads the text", async () => {
  // Pitches begin at 12, since lower ones would be left out. Velocities begin at 1, since a
  // note-on with velocity 0 is a note-off in MIDI.
  const anyNote = fc.record({
    start: fc.nat(200_000),
    length: fc.integer({ min: 10, max: 20_000 }),
    pitch: fc.integer({ min: 12, max: 127 }),
    velocity: fc.integer({ min: 1, max: 127 }),
  });
  // One note a key at a time, so that which note-off belongs to which note is beyond doubt.
  const notes = fc.uniqueArray(anyNote, { selector: ({ pitch }) => pitch, maxLength: 60 });
  const meters = fc.constantFrom("4/4", "3/4", "5/4", "2/2", "3/8", "7/8", "6/8", "9/8", "12/8", "1/16");
  await fc.assert(
    fc.asyncProperty(notes, meters, fc.constantFrom(96, 480, 960, 3840), async (played, signature, division) => {
      const [numerator = 4, denominator = 4] = signature.split("/").map(Number);
      const events = played.flatMap(({ start, length, pitch, velocity }) => note(start, length, pitch, velocity));
      const bytes = midiBytes([track(meter(0, numerator, denominator), ...events)], { division });
      // Without this option, notes under 0.01 quarter notes would be lengthened: at a division of
      // 3840 that is anything shorter than 39 ticks, and lengths here begin at 10.
      const { merged, timeSignature } = await importMidiFileToRavoScript(bytes, { minNoteLength: 0 });
      expect(timeSignature).toBe(signature);
      // The reader needs the same time signature, or it would turn bars into beats with another
      // bar length.
      const { notes: read, errors } = parseRavoScript(merged.ravoscript, timeSignature);
      expect(errors).toEqual([]);
      // Even the shortest note, 10 / 3840 = 0.0026 quarter notes, must not be rounded away to
      // nothing.
      expect(read).toHaveLength(played.length);
      for (const { pitch, startBeats, durationBeats, velocity } of read) {
        const original = played.find((one) => one.pitch === pitch)!;
        // Felt beats are written to the thousandth, and one may have one and a half quarter notes.
        expect(Math.abs(startBeats - original.start / division)).toBeLessThan(0.00076);
        // Lengths are in quarter notes whatever the beat is, so rounding to the thousandth costs
        // 0.0005 at most, without the factor of 1.5 that starts may have.
        expect(Math.abs(durationBeats - original.length / division)).toBeLessThan(0.00051);
        expect(velocity).toBe(original.velocity);
      }
    }),
  );
});
