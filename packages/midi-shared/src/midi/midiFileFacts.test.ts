/*
 * Checks how the bytes of a MIDI file become facts: which notes and parts come out, what the parts
 * are called, and how tempos, time signatures and length are worked out. The tests build small
 * files in memory and hand them to readMidiFileFacts. Ticks are absolute, with 480 to a quarter
 * note unless a test sets another division. Notes come back packed, so tests of timing mostly
 * unpack them, while tests of naming drop them.
 */
import { describe, expect, test } from "vitest";
import { midiFileFactsSchema, readMidiFileFacts } from "./midiFileFacts.ts";
import { unpackedNotes } from "./packedNotes.ts";
import { meter, midiBytes, note, program, tempo, track, trackName } from "./testing/midiBytes.ts";

describe("a note", () => {
  // The low four bits of the status byte hold the channel counted from zero, so channel 10 gives
  // 0x99.
  const on = (ticks: number, pitch = 60, channel = 1) => [ticks, 0x90 + channel - 1, pitch, 100] as const;
  const off = (ticks: number, pitch = 60, channel = 1) => [ticks, 0x80 + channel - 1, pitch, 64] as const;

  // The expected lengths follow from 480 ticks a quarter note: the shortest is Math.ceil(0.01 *
  // 480) = 5 ticks, the longest tail 16 * 480 = 7680. The note at tick 40 that nothing ends lasts
  // 60 ticks when its track ends at 100, while an unended drum gets just the 5.
  test.each<[what: string, events: (readonly [number, ...number[]])[], notes: [start: number, length: number][]]>([
    [
      "that began first ends first",
      [on(0), on(10), off(20), off(30)],
      [
        [0, 20],
        [10, 20],
      ],
    ],
    [
      "takes a note-off of its own tick",
      [on(0), off(20), on(20), off(40)],
      [
        [0, 20],
        [20, 20],
      ],
    ],
    [
      "lasts a hundredth of a beat when it is shorter",
      [on(0), off(1), on(10), off(15), on(20), off(20)],
      [
        [0, 5],
        [10, 5],
        [20, 5],
      ],
    ],
    [
      "never takes an earlier note-off",
      [off(0), off(5), on(10), off(20), on(30), off(40)],
      [
        [10, 10],
        [30, 10],
      ],
    ],
    [
      "isn't ended by a note-off that stands right before it and has nothing to end",
      [off(0), on(0), off(20), off(20), on(20), off(40)],
      [
        [0, 20],
        [20, 20],
      ],
    ],
    [
      "stays without length when the note-off right before it is its own",
      [off(0), on(0), on(10), off(20), on(5000), off(5010)],
      [
        [0, 5],
        [10, 10],
        [5000, 10],
      ],
    ],
    [
      "stays so when the program lets go of all keys once more at the end",
      [off(0), on(0), on(10), off(20), on(30), off(40), off(100)],
      [
        [0, 5],
        [10, 10],
        [30, 10],
      ],
    ],
    [
      "that is struck again before it is let go ends with the key",
      [on(0), on(10), off(20), on(50), off(60), on(70)],
      [
        [0, 20],
        [10, 10],
        [50, 10],
        [70, 5],
      ],
    ],
    [
      "that nothing ends sounds until its key is struck again or the track is over, but for a drum",
      [on(0), on(40), off(60, 62), on(80, 36, 10), off(100, 62)],
      [
        [0, 40],
        [40, 60],
        [80, 5],
      ],
    ],
    [
      "that nothing ends rings on for four bars at most when its track goes on without notes",
      [on(0), off(20), on(40), [1_000_000, 0xb0, 7, 90]],
      [
        [0, 20],
        [40, 7680],
      ],
    ],
    [
      "ends on its own channel",
      [on(0), on(5, 60, 2), off(10, 60, 2), off(20)],
      [
        [0, 20],
        [5, 5],
      ],
    ],
  ])("%s", (_, events, expected) => {
    const { parts } = readMidiFileFacts(
      midiBytes([track(...events.map((event) => [...event] as [number, ...number[]]))]),
    );
    // A drum is a part apart from the other notes of its track, so the notes of all parts are
    // joined before they are compared.
    const notes = parts.flatMap((part) => unpackedNotes(part.notes));
    expect(notes.map(({ start, length }) => [start, length])).toEqual(expected);
  });

  test("comes by start, then by pitch, with its velocity", () => {
    const chord = [...note(480, 10, 67, 1), ...note(480, 10, 60, 127), ...note(480, 10, 64, 64), ...note(0, 10, 72)];
    const { parts } = readMidiFileFacts(midiBytes([track(...chord)]));
    // Four numbers a note: start, length, pitch, velocity. The note at tick 0 is passed last and
    // still comes first.
    expect([...parts[0]!.notes]).toEqual([0, 10, 72, 100, 480, 10, 60, 127, 480, 10, 64, 64, 480, 10, 67, 1]);
  });
});

describe("a part", () => {
  // In a file, a system exclusive event states its length after 0xf0: 8 bytes here, the closing
  // 0xf7 included. A wrong count would shift the reading of all that follows.
  const XG_ON = [0xf0, 8, 0x43, 0x10, 0x4c, 0, 0, 0x7e, 0, 0xf7];
  const partsOf = (bytes: Uint8Array) => readMidiFileFacts(bytes).parts.map(({ notes, ...part }) => part);

  test("is a track with notes", () => {
    const tracks = [
      track(trackName("Song"), tempo(0, 100)),
      track(trackName(" Bässe "), program(35), program(40), ...note(0, 480, 40)),
      track(trackName([0x42, 0xe4, 0x73, 0x73, 0x65]), program(0, 10), ...note(0, 480, 36, 100, 10)),
      track(...note(0, 480, 60, 100, 5), ...note(480, 480, 60, 100, 16)),
    ];
    // The track without notes gives no part, and its name doesn't pass to the others. Of two
    // programs on one tick the later, 40, counts. The name given as single bytes, with 0xe4 for ä,
    // reads like the one given as a string, and spaces around a name go. The last track has one
    // note each on channels 5 and 16 and reports 16.
    expect(partsOf(midiBytes(tracks))).toEqual([
      { name: "Bässe", instrument: "Violin", percussion: false, channel: 1 },
      { name: "Bässe", instrument: "", percussion: true, channel: 10 },
      { name: "", instrument: "", percussion: false, channel: 16 },
    ]);
  });

  test("names its drum kit, if it isn't the standard one", () => {
    const kitOf = (kit: number) => partsOf(midiBytes([track(program(kit, 10), ...note(0, 480, 38, 100, 10))]))[0];
    // Kits 1 and 114 are as nameless as the standard kit 0, so an empty instrument on a percussion
    // part doesn't prove program 0.
    expect([0, 1, 25, 41, 114].map((kit) => kitOf(kit)?.instrument)).toEqual(["", "", "Analog Kit", "Brush Kit", ""]);
  });

  test("keeps the standard kit beside a bass in its track, and stays drums when it sets the volume of all channels", () => {
    const drums = note(0, 480, 38, 100, 10);
    const volumes = Array.from({ length: 16 }, (_, channel): [number, ...number[]] => [0, 0xb0 + channel, 7, 100]);
    // The drums name no program in either track: program 33 belongs to channel 2 and must not
    // reach them.
    const [bass, kit, other] = partsOf(
      midiBytes([track(program(33, 2), ...note(0, 480, 36, 100, 2), ...drums), track(...volumes, ...drums)]),
    );
    expect(bass?.instrument).toBe("Electric Bass (Finger)");
    // Two missing parts would be equal as well, so the next check pins down what the kit is.
    expect([kit, other]).toEqual([kit, kit]);
    expect(kit).toEqual({ name: "", instrument: "", percussion: true, channel: 10 });
  });

  test("without a program of its own plays that of its channel", () => {
    const tracks = [
      track(program(40), ...note(0, 480, 72)),
      track(program(19, 2), ...note(0, 480, 60, 100, 2)),
      track(...note(0, 480, 48, 100, 2)),
      track(...note(0, 480, 48, 100, 3)),
    ];
    // The third track shares channel 2 with the second and so takes program 19. No track names a
    // program for channel 3, which stays empty rather than becoming a piano.
    expect(partsOf(midiBytes(tracks)).map(({ instrument }) => instrument)).toEqual([
      "Violin",
      "Church Organ",
      "Church Organ",
      "",
    ]);
  });

  test("plays the program of its channel on its own port", () => {
    const port = (number: number): [number, ...number[]] => [0, 0xff, 0x21, 1, number];
    // All three tracks use channel 1, so the port alone decides which program the last one plays.
    const tracks = [
      track(port(0), program(68), ...note(0, 480, 72)),
      track(port(1), program(46), ...note(0, 480, 60)),
      track(port(1), ...note(0, 480, 48)),
    ];
    const instruments = partsOf(midiBytes(tracks)).map(({ instrument }) => instrument);
    expect(instruments).toEqual(["Oboe", "Orchestral Harp", "Orchestral Harp"]);
  });

  test("is an instrument where a track plays several", () => {
    const programs = [program(0, 1), program(33, 2), program(0, 3), program(0, 10)];
    const song = track(trackName("Song"), ...programs, ...[2, 10, 3, 1].flatMap((one) => note(0, 480, 36, 100, one)));
    const { parts } = readMidiFileFacts(midiBytes([track(tempo(0, 100)), song]));
    // Channels 1 and 3 share program 0 and become one part with two notes. The parts don't follow
    // the order 2, 10, 3, 1 in which the notes are passed.
    expect(parts.map(({ name, instrument, notes }) => [name, instrument, unpackedNotes(notes).length])).toEqual([
      ["Song", "Acoustic Grand Piano", 2],
      ["Song", "Electric Bass (Finger)", 1],
      ["Song", "", 1],
    ]);
  });

  test("is a channel of its own where the chords below a melody hold the keys that it strikes", () => {
    const melody = [64, 67, 72, 64].flatMap((pitch, index) => note(index * 480, 400, pitch, 100, 1));
    const chord = [60, 64, 67].flatMap((pitch) => note(0, 1920, pitch, 80, 2));
    const notesOf = (...events: Parameters<typeof track>) =>
      readMidiFileFacts(midiBytes([track(), track(...events)])).parts.map((part) => part.notes.length / 4);
    // Three of the four melody notes, 64 at tick 0, 67 at 480 and 64 at 1440, strike a key that
    // the chord holds until 1920.
    expect(notesOf(...melody, ...chord)).toEqual([4, 3]);
    // What a guitar bends has a channel, too, and seldom meets a string that rings.
    const riff = Array.from({ length: 60 }, (_, index) => note(1920 + index * 480, 400, 52, 100, 1)).flat();
    // The riff begins when the chord has ended. Now 3 of 64 notes on channel 1 meet a held key,
    // too few to split the track, and 4 + 3 + 60 = 67 notes stay together.
    expect(notesOf(...melody, ...chord, ...riff)).toEqual([67]);
  });

  // Channel 11 is 10 when counted from zero, so 0xba is a controller on it. Where two banks are
  // set, the later one counts.
  test.each<[how: string, kits: (readonly number[])[], percussion: boolean]>([
    ["GS gives it a kit", [[0xf0, 10, 0x41, 0x10, 0x42, 0x12, 0x40, 0x1a, 0x15, 2, 0x0f, 0xf7]], true],
    ["GS gives another one a kit", [[0xf0, 10, 0x41, 0x10, 0x42, 0x12, 0x40, 0x10, 0x15, 1, 0x1a, 0xf7]], false],
    ["XG gives it a kit", [[0xf0, 8, 0x43, 0x10, 0x4c, 0x08, 10, 0x07, 2, 0xf7]], true],
    ["XG takes its sound from the drums", [XG_ON, [0xba, 0, 127]], true],
    ["XG takes it from elsewhere in the end", [XG_ON, [0xba, 0, 127], [0xba, 0, 0]], false],
    ["it uses the same bank without XG", [[0xba, 0, 127]], false],
    ["GM2 takes its sound from the drums", [[0xba, 0, 120]], true],
  ])("is percussion on channel 11 or not: %s", (_, kits, percussion) => {
    // The setup has a track of its own without notes: what it says about channel 11 must reach the
    // track that plays there.
    const setup = track(...kits.map((bytes): [number, ...number[]] => [0, ...bytes]));
    const bytes = midiBytes([setup, track(program(8, 11), ...note(480, 480, 70, 100, 11))]);
    // The same program 8 is a Room Kit among the drums and a Celesta among the instruments.
    expect(partsOf(bytes)).toEqual([
      { name: "", instrument: percussion ? "Room Kit" : "Celesta", percussion, channel: 11 },
    ]);
  });

  test("stays whole when each of its notes has a channel of its own, unless a track without notes names their sounds", () => {
    const channels = Array.from({ length: 15 }, (_, index) => index + 2);
    const melody = track(...channels.flatMap((channel) => note(channel * 240, 200, 60 + channel, 100, channel)));
    const bass = program(33, 2);
    const soundsOf = (first: number[]) => partsOf(midiBytes([first, melody])).map((part) => part.instrument);
    expect(soundsOf(track(bass, ...note(0, 480, 36, 100, 2)))).toEqual(["Electric Bass (Finger)", ""]);
    // A single program in a track without notes doesn't split the melody.
    expect(soundsOf(track(bass))).toEqual([""]);
    // Two programs do: channels 2 and 3 become parts with their sounds, and the other 13 notes
    // fall into two nameless parts.
    expect(soundsOf(track(bass, program(0, 3)))).toEqual(["Electric Bass (Finger)", "Acoustic Grand Piano", "", ""]);
  });

  test("keeps a song's drums apart when all is on one track that names no sound", () => {
    const channels = Array.from({ length: 15 }, (_, index) => index + 1);
    const tune = channels.flatMap((channel) => note(channel * 240, 200, 60, 100, channel));
    // In the melody of the test above, channel 10 has one note like the rest. Here it has three,
    // pitch 60 from the tune and these two, while the other channels keep one each.
    const beat = [36, 42].flatMap((drum) => note(4800, 200, drum, 100, 10));
    expect(partsOf(midiBytes([track(), track(...tune, ...beat)])).map((part) => part.percussion)).toEqual([
      false,
      true,
    ]);
  });

  test("is a channel in a file of one track", () => {
    const controller = [0, 0xb9, 7, 100] as [number, ...number[]];
    const events = [trackName("Song"), controller, program(56, 1), program(57, 2), ...note(0, 480, 60, 100, 1)];
    const drums = note(480, 480, 36, 100, 10);
    // The track's name goes to no part here. Channel 2 has a program but no notes and is left out.
    // The drums come first although their note is the later one.
    expect(partsOf(midiBytes([track(...events, ...drums)], { format: 0 }))).toEqual([
      { name: "", instrument: "", percussion: true, channel: 10 },
      { name: "", instrument: "Trumpet", percussion: false, channel: 1 },
    ]);
  });
});

test("orders notes whatever order the file has them in", () => {
  const upward = Array.from({ length: 100 }, (_, index) => index);
  // Each track is in order by itself, but the one from tick 5000 stands before the one from 0.
  // Both end up in one part, which must be sorted as a whole.
  const tracks = [5000, 0].map((from) => track(...upward.flatMap((index) => note(from + index * 10, 10, 10 + index))));
  const { parts } = readMidiFileFacts(midiBytes(tracks, { format: 0 }));
  const starts = unpackedNotes(parts[0]!.notes).map(({ start }) => start);
  expect(starts).toEqual([0, 5000].flatMap((from) => upward.map((index) => from + index * 10)));
});

test("times the file by the valid tempos of all tracks", () => {
  // The denominator of a time signature is stored as a power of two. The 33 must not wrap around:
  // 1 << 33 is 2 in JavaScript and would pass for 4/2.
  const invalid: [number, ...number[]][] = [
    [0, 0xff, 0x51, 3, 0, 0, 0],
    [0, 0xff, 0x51, 2, 7, 0],
    [0, 0xff, 0x58, 4, 0, 2, 24, 8],
    [0, 0xff, 0x58, 4, 4, 17, 24, 8],
    [0, 0xff, 0x58, 4, 4, 33, 24, 8],
  ];
  const tracks = [
    track(tempo(960, 240), meter(0, 3, 4), ...invalid),
    track(tempo(480, 60), tempo(960, 30), meter(960, 6, 8), ...note(0, 1440, 60), ...note(1440, 10, 62)),
  ];
  const { parts, ...facts } = readMidiFileFacts(midiBytes(tracks));
  // Until the first tempo 120 holds, so 480 ticks take 0.5 s. The next 480 at 60 take 1 s, and the
  // last 490 at 30 take 2.041667 s. On tick 960 both tempos are kept in track order, and the later
  // track's 30 counts. toEqual passes over undefined values, so the optional flags needn't be
  // listed, but one that is true would fail.
  expect(facts).toEqual({
    format: 1,
    ppq: 480,
    tempos: [
      { ticks: 480, bpm: 60 },
      { ticks: 960, bpm: 240 },
      { ticks: 960, bpm: 30 },
    ],
    meterChanges: [
      { ticks: 0, numerator: 3, denominator: 4 },
      { ticks: 960, numerator: 6, denominator: 8 },
    ],
    endTicks: 1450,
    durationSeconds: 3.541667,
    skippedTempoCount: 2,
    skippedTimeSignatureCount: 3,
  });
});

test("a file without notes is empty, not wrong", () => {
  const facts = readMidiFileFacts(midiBytes([track(tempo(0, 100))], { format: 2 }));
  expect(facts).toMatchObject({ format: 2, parts: [], endTicks: 0, durationSeconds: 0 });
  // Parsing drops keys that the schema lacks, so equality also shows that the facts hold nothing
  // beyond it.
  expect(midiFileFactsSchema.parse(facts)).toEqual(facts);
});

test("says which files it can't use", () => {
  const tracks = [track(...note(0, 480, 60))];
  const read = (options: object) => () => readMidiFileFacts(midiBytes(tracks, options));
  expect(read({ format: 3 })).toThrow(/^Unsupported MIDI format 3$/);
  // 25 frames a second, 40 ticks a frame.
  expect(read({ division: 0xe728 })).toThrow(/^MIDI file has no ticks-per-beat resolution$/);
  // Zero is a number but no resolution, as ticks can't be divided by it. It ends in the same error
  // as a division in frames.
  expect(read({ division: 0 })).toThrow(/^MIDI file has no ticks-per-beat resolution$/);
});
