/*
 * Checks a take from the song that is followed to the clips that hold it, first for MIDI and then
 * for recorded sound. The recorder's tests play a made-up playhead against a faked clock, let the
 * trail look at it often, and hand key events over late, so that a note's place must come from the
 * trail's memory. The clip tests give finished notes to the assembly and compare names, lengths
 * and script text. The sound tests compare plain numbers: start beat, seconds skipped in the file,
 * seconds kept. Store and clock are shared by these tests, so each that binds them also lets them
 * go.
 */
import { testClip } from "@corvane/page/project/core/testing";
import { beatMeantBy } from "@corvane/page/project/edit";
import { composeStoreSlices } from "@corvane/page/store";
import { bindPlayheadClock, transportSlice, transportStore } from "@corvane/playback/host";
import { afterEach, beforeEach, describe, expect, it, onTestFinished, test, vi } from "vitest";
import { findPlayedEnd, placeAudioTake, resolveRecordedClipPlacement } from "../audio/audioTakePlacement.ts";
import { beginWithFirstHit } from "../audio/firstHit.ts";
import { createTakeLine } from "../audio/takeLine.ts";
import { assembleMidiTake, type MidiTakeAssembly } from "./assembleMidiTake.ts";
import { createMidiInputRecorder } from "./midiInputRecorder.ts";
import { createSongTrail } from "./songTrail.ts";
import { finalizeTakeNotes, type MidiTakeNote, resolveSamePitchOverlaps } from "./takeNotes.ts";

/**
 * One beat of pitch 60 unless told otherwise, which the scripts below spell as C4.
 */
const note = (startBeats: number, durationBeats = 1, pitch = 60): MidiTakeNote => ({
  pitch,
  startBeats,
  durationBeats,
  velocity: 100,
});
/**
 * Pitch and velocity are dropped, and three digits hide the rounding of floats. Without a list, it
 * answers with an empty one.
 */
const times = (notes: readonly MidiTakeNote[] = []) =>
  notes.map(({ startBeats, durationBeats }) => [startBeats, durationBeats].map((beats) => Number(beats.toFixed(3))));

// A start moves only when it is near enough to the grid: 1.02 goes to 1, but 2.1 stays where it
// is. Lengths are raised to at least one step in both cases, 0.1 to 0.25.
test("notes near the grid are pulled onto it, and one pitch never sounds twice at once", () => {
  const quantized = { quantize: true, quantization: 0.25 };
  const played = [note(1.02, 0.23), note(2.1, 0.1)];
  expect(times(finalizeTakeNotes(played, quantized))).toEqual([
    [1, 0.25],
    [2.1, 0.25],
  ]);
  // The first note has just 0.02 beats before the next of its pitch. That is less than the
  // shortest piece worth keeping, so it is dropped and not shortened.
  expect(times(resolveSamePitchOverlaps([note(0), note(0.02)]))).toEqual([[0.02, 1]]);
  // Given in the wrong order on purpose: the result is sorted, and the note at 0 is cut to the
  // half beat before its neighbour.
  expect(times(resolveSamePitchOverlaps([note(0.5), note(0)]))).toEqual([
    [0, 0.5],
    [0.5, 1],
  ]);
  // A roll of thirty-seconds, played by a hand.
  const roll = Array.from({ length: 32 }, (_, stroke) => note(stroke / 8 + (stroke % 3) / 100, 0.125));
  // The strokes lie about 0.125 apart, half a step of the grid. If two were pulled onto one beat,
  // or a stroke cut to its gap were thrown away, fewer than 32 would be left.
  expect([finalizeTakeNotes(roll), finalizeTakeNotes(roll, quantized)].map((notes) => notes.length)).toEqual([32, 32]);
  const loop = { startBeats: 0, endBeats: 16 };
  // Played for 0.125 beats before the loop's end, but held for 2. As 15.97 lies behind 16 -
  // 0.0625, it counts for the next pass, and there its length comes from heldBeats.
  const struckEarly = { ...note(15.97, 0.125), heldBeats: 2, loop };
  expect(times(finalizeTakeNotes([struckEarly], quantized))).toEqual([[0, 2]]);
  const laterLoop = { ...loop, startBeats: 8 };
  // One on the way to the loop, one a touch before its start, one behind its end. Only 7.95 is
  // within 0.125 beats of the loop's start and moves to 8; the others keep their places.
  const inLaterLoop = [2, 7.95, 17].map((beat) => ({ ...note(beat), loop: laterLoop }));
  expect(times(finalizeTakeNotes(inLaterLoop))).toEqual([
    [2, 1],
    [8, 1],
    [17, 1],
  ]);
});

describe("the recorder", () => {
  const loop = { enabled: true, startBeats: 0, endBeats: 4 };
  let unbind: () => void;
  beforeEach(() => {
    // Only performance is faked, as the trail reads its time there. Advancing the timers is then
    // what moves the song.
    vi.useFakeTimers({ toFake: ["performance"] });
    unbind = composeStoreSlices(transportSlice).bind();
  });
  afterEach(() => {
    unbind();
    vi.useRealTimers();
  });

  /** The song as a take follows it, by what its playhead shows so long after the take's start. */
  function followSong(beatAfter: (ms: number) => number, { startBeats, endBeats, enabled } = loop) {
    // Must come before the trail is made, which notes tempo and loop in its first sighting at
    // once.
    transportStore.setState({ tempo: 120, loopStart: startBeats, loopEnd: endBeats, isLooping: enabled });
    const startMs = performance.now();
    const trail = createSongTrail({ startMs, startBeat: 0 }, () => beatAfter(performance.now() - startMs));
    // Goes in steps of 33 ms at most, with a look after each, and shortens the last one to land on
    // the moment asked for. A time that has passed already does nothing, so the clock never runs
    // back.
    const waitUntil = (ms: number) => {
      while (performance.now() < startMs + ms) {
        vi.advanceTimersByTime(Math.min(33, startMs + ms - performance.now()));
        trail.look();
      }
    };
    return { trail, startMs, waitUntil, beatAt: (ms: number) => trail.beatAt(startMs + ms) };
  }

  /** At 120 beats a minute, with a page that handles each event late. */
  function record(
    events: readonly (readonly [pitch: number, fromBeat: number, toBeat: number])[],
    inLoop = true,
    lateMs = 100,
  ) {
    // A beat lasts 500 ms at 120 BPM. The remainder brings the playhead back to 0 every four
    // beats.
    const playhead = (ms: number) => (inLoop ? (ms / 500) % 4 : ms / 500);
    const { trail, startMs, waitUntil } = followSong(playhead, { ...loop, enabled: inLoop });
    const recorder = createMidiInputRecorder({
      tempo: 120,
      startMs,
      startBeat: 0,
      loop: inLoop ? loop : null,
      isPlaying: () => true,
      getPlayheadBeats: trail.beatAt,
    });
    // Presses and releases become one list in order of time, for the clock can only go forward and
    // notes may overlap.
    const keys = events
      .flatMap(([pitch, from, to]) => [
        { beat: from, press: (timeMs: number) => recorder.noteOn(pitch, 100, timeMs) },
        { beat: to, press: (timeMs: number) => recorder.noteOff(pitch, timeMs) },
      ])
      .sort((a, b) => a.beat - b.beat);
    // The page gets to a key after lateMs, but hands over the moment at which it was struck. With
    // 100 ms, a key of beat 1 is handled at 600 ms and stamped 500.
    for (const { beat, press } of keys) {
      waitUntil(beat * 500 + lateMs);
      press(startMs + beat * 500);
    }
    return times(recorder.notes);
  }

  it("places notes when they were played, also when the page was late", () => {
    expect(record([[60, 0, 1]], false)).toEqual([[0, 1]]);
    // Held for 10 ms, which is 0.02 beats, and kept at the shortest length of 0.125.
    expect(record([[60, 1.5, 1.52]], false)).toEqual([[1.5, 0.125]]);
    // Such as through headphones without a cable: the song has begun its loop anew before its end is heard.
    expect(record([[60, 3.5, 3.75]], true, 300)).toEqual([[3.5, 0.25]]);
  });
  it("knows where the song was on its way to a loop, whatever happened there", () => {
    const later = { ...loop, startBeats: 4, endBeats: 8 };
    // Looks lie on both sides of the loop's start, 4.1 being the last. Beat 3.5 is found between
    // two earlier ones and isn't folded into the loop.
    const straight = followSong((ms) => ms / 500, later);
    straight.waitUntil(2050);
    expect(straight.beatAt(1750)).toBeCloseTo(3.5);
    // At 1500 ms the playhead falls from almost 3 to 0. That is more than the one beat over which
    // the trail waits for it, so the new place is taken at once: 1950 ms later the song is at 3.9.
    const setBack = followSong((ms) => (ms < 1500 ? ms : ms - 1500) / 500, later);
    setBack.waitUntil(3550);
    expect(setBack.beatAt(3450)).toBeCloseTo(3.9);
    // The store says 120 BPM all the while, by which 3200 ms would be 6.4 beats. What was seen
    // counts instead: 3 beats, then 200 ms at 250 ms a beat.
    const sped = followSong((ms) => (ms < 3000 ? ms / 1000 : 3 + (ms - 3000) / 250), later);
    sped.waitUntil(3300);
    expect(sped.beatAt(3200)).toBeCloseTo(3.8);
  });
  it("goes on when the playhead is put back, which ran ahead of a busy engine", () => {
    // For one second the playhead is 200 ms, or 0.4 beats, ahead. Then it drops back by less than
    // a beat, which the trail bridges by going on slowly until the playhead has caught up.
    const song = followSong((ms) => (ms < 1000 ? ms + 200 : ms) / 500, { ...loop, enabled: false });
    const beats = [950, 1010, 1050, 1100, 1150, 2000].map((ms) => {
      song.waitUntil(ms);
      return song.beatAt(ms);
    });
    // The set drops equal beats and the sort puts them in order, so this holds only if each beat
    // is later than the one before.
    expect(beats).toEqual([...new Set(beats)].sort((a, b) => a - b));
    expect(beats.at(-1)).toBeCloseTo(4);
  });
  it("takes a playhead that is put right just behind the loop's start for no pass", () => {
    // It was a little ahead of the engine.
    const song = followSong((ms) => ((ms < 2000 ? ms + 20 : ms - 40) / 500) % 4);
    // By 1990 ms the playhead shows 0.02, as it is 20 ms ahead. At 2023 ms it shows 3.966: nearly
    // a whole pass in 33 ms, if it were believed.
    song.waitUntil(1990);
    // Ends the first stretch here, so that the steps asked for below begin just behind the loop's
    // start.
    song.trail.followTo(performance.now());
    song.waitUntil(2400);
    const steps = song.trail.followTo(performance.now());
    // A step that didn't begin the loop anew has null for playedAnew, which becomes an empty list
    // and vanishes in the flattening.
    const played = steps.flatMap(({ played, playedAnew }) => [played, playedAnew ?? []].flat());
    // A look every 33 ms makes steps of about 0.07 beats. A pass taken by mistake would show as
    // one of almost four.
    expect(Math.max(...played.map(({ startBeats, endBeats }) => endBeats - startBeats))).toBeLessThan(0.2);
  });
  it("ends a note with the loop, however long it was held", () => {
    // Each is cut at beat 4 or starts in the second pass: 4 - 0.02 leaves 3.98, six held beats
    // from 3 leave 1, and a key struck at 4.05 lies at 0.05.
    expect(record([[60, 0.02, 4.1]])).toEqual([[0.02, 3.98]]);
    expect(record([[60, 3, 9]])).toEqual([[3, 1]]);
    expect(record([[60, 4.05, 5.05]])).toEqual([[0.05, 1]]);
  });
  it("takes a first beat that was struck early for the first beat", () => {
    // Only 0.05 beats were left before the loop's end, but the whole time from 3.95 to 5 counts
    // from the loop's start.
    expect(record([[60, 3.95, 5]])).toEqual([[0, 1.05]]);
  });
  it("goes on with a held note in the next pass, unless it was let go around the loop's end", () => {
    const startMs = performance.now();
    const replace = ([from, to]: readonly [number, number]) => {
      const recorder = createMidiInputRecorder({ tempo: 120, startMs, startBeat: 0, loop });
      recorder.noteOn(60, 100, startMs + from * 500);
      // 2000 ms is beat 4, the loop's end. The key is still down as far as the recorder knows,
      // even where its release, handed over next, bears an earlier time.
      const ended = recorder.beginReplaceTake(startMs + 2000, loop);
      recorder.noteOff(60, startMs + to * 500);
      return [times(ended), times(recorder.notes)];
    };
    const keys = [
      [3, 5],
      [3, 4.2],
      // Heard of late.
      [3, 3.8],
      [3.9, 4.1],
    ] as const;
    // Each pair holds what the first pass gets, then what the next one gets. A release at 4.2
    // leaves no rest behind, and one at 3.8 that comes too late doesn't shorten the first part.
    // Struck at 3.9, the note belongs to the next pass alone.
    expect(keys.map(replace)).toEqual([
      [[[3, 1]], [[0, 1]]],
      [[[3, 1]], []],
      [[[3, 1]], []],
      [[], [[0, 0.125]]],
    ]);
  });
  it("counts the beats of a held note at the tempo at which each was played", () => {
    const clock = { tempo: 120, startMs: performance.now(), startBeat: 0 };
    const recorder = createMidiInputRecorder(clock);
    recorder.noteOn(60, 100, performance.now());
    vi.advanceTimersByTime(1000);
    // Changed on the very object that the recorder was given, while the key is down.
    clock.tempo = 60;
    recorder.heldNotesAt(performance.now(), 0);
    vi.advanceTimersByTime(1000);
    recorder.noteOff(60, performance.now());
    // Two beats in the second at 120 and one in the second at 60. One tempo for both would give 4
    // or 2.
    expect(times(recorder.notes)).toEqual([[0, 3]]);
  });
});

describe("the notes of a take go", () => {
  // Covers beats 0 to 16, with C4 at beat 0 and D4 at beat 8, which is written as bar 3, beat 1.
  const verse = testClip(11, 1, { startBeat: 0, lengthBeats: 16, ravoscript: "N: C4 @1:1 → 1\nN: D4 @3:1 → 1\n" });
  const chorus = testClip(12, 1, { startBeat: 32, lengthBeats: 16, contentOffsetBeats: 4 });
  const assemble = (buffered: readonly MidiTakeNote[], take: Partial<MidiTakeAssembly> = {}) =>
    assembleMidiTake({
      buffered,
      startBeat: 0,
      replaced: [],
      replacedClipId: verse.id,
      quantize: false,
      quantization: 0.25,
      clips: [verse, chorus],
      ...take,
    });
  // Clips that were there come first, by name, and new ones after them, by start beat. An edit
  // without a length of its own shows the clip's.
  const summary = (...args: Parameters<typeof assemble>) => {
    const { edits = [], newClips = [] } = assemble(...args) ?? {};
    return [
      ...edits.map(({ clip, lengthBeats, script }) => [clip.name, lengthBeats ?? clip.lengthBeats, script.trim()]),
      ...newClips.map(({ startBeat, lengthBeats, ravoscript }) => [startBeat, lengthBeats, ravoscript.trim()]),
    ];
  };

  it("to the clip in which it began, which grows, and to those that lie under them", () => {
    // Beat 17 lies behind the first clip, which grows from 16 to 20 beats to hold it.
    expect(summary([note(17), note(33)])).toEqual([
      ["Clip 11", 20, "N: C4 @1:1 → 1\nN: D4 @3:1 → 1\nN: C4 @5:2 → 1"],
      ["Clip 12", 16, "N: C4 @2:2 → 1"],
    ]);
  });
  it("to a clip of their own where none lies", () => {
    expect(summary([note(21)], { startBeat: 20 })).toEqual([[20, 4, "N: C4 @1:2 → 1"]]);
    expect(summary([note(60)], { startBeat: 60, clips: [] })).toEqual([[60, 4, "N: C4 @1:1 → 1"]]);
    // What counts is where a note starts. The one at 47 stays in its clip, though it rings beyond
    // the end at 48; the one at 50 needs a new clip.
    expect(summary([note(47, 3), note(50, 1, 62)])).toEqual([
      ["Clip 12", 16, "N: C4 @5:4 → 3"],
      [48, 4, "N: D4 @1:3 → 1"],
    ]);
    // No clip fits between these two.
    const close = [testClip(13, 1, { lengthBeats: 9 }), testClip(14, 1, { startBeat: 9.5 })];
    // Clip 13 can grow only to where the next one starts, at 9.5, and the note ends exactly there.
    const looped = { ...note(9.25, 0.25), loop: { startBeats: 0, endBeats: 16 } };
    expect(summary([looped], { clips: close })).toMatchObject([["Clip 13", 9.5, {}]]);
    const before = { startBeat: 16, clips: [chorus] };
    expect(summary([note(16), note(31.95, 2)], before)).toEqual([
      ["Clip 12", 16, "N: C4 @2:1 → 2"],
      [16, 4, "N: C4 @1:1 → 1"],
    ]);
  });
  it("to the first beat of their loop, and not behind it, when a short one came just before the loop's end", () => {
    // 15.96 is within 0.0625 of the loop's end and goes to beat 0. There it is written after the
    // C4 that the text has at the same place.
    const hit = { ...note(15.96, 0.125, 64), loop: { startBeats: 0, endBeats: 16 } };
    const behind = testClip(13, 1, { startBeat: 16 });
    for (const clips of [[verse], [verse, behind]]) {
      expect(summary([hit], { clips })).toEqual([
        ["Clip 11", 16, "N: C4 @1:1 → 1\nN: E4 @1:1 → 0.125\nN: D4 @3:1 → 1"],
      ]);
    }
  });
  it("to a clip of their own behind one whose end was cut off, which would sound again", () => {
    // The text still holds D4 at beat 8, now just past the end. If the clip grew to take in beat
    // 9, that note would be heard again.
    const cut = { ...verse, lengthBeats: 8 };
    // The second one is struck a little early.
    expect(summary([note(7.5, 2, 64), note(7.95, 1, 65), note(9)], { clips: [cut] })).toEqual([
      ["Clip 11", 8, "N: C4 @1:1 → 1\nN: E4 @2:4.5 → 2\nN: D4 @3:1 → 1"],
      [8, 4, "N: F4 @1:1 → 1\nN: C4 @1:2 → 1"],
    ]);
  });
  it("between those of their pitch that were there before", () => {
    const clips = [testClip(15, 1, { ravoscript: "N: C4 @1:1 → 0.125\nN: C4 @1:1.25 → 0.125\n" })];
    // The old C4 at 0 is shortened to end where the new one starts, and the new one ends at 0.235,
    // before the next at 0.25.
    expect(summary([note(0.11, 0.125)], { clips })).toEqual([
      ["Clip 15", 4, "N: C4 @1:1 → 0.11\nN: C4 @1:1.11 → 0.125\nN: C4 @1:1.25 → 0.125"],
    ]);
    // One that the text leaves out stays away.
    const hiding = [testClip(15, 1, { ravoscript: "N: C4 @1:1 → 1\nN: C4 @1:1.1 → 1\n" })];
    // Two gaps of 0.1 fare differently. The old C4 at beat 0 was already left out when the text
    // was read as heard, before the take went in. The new one at beat 2 is kept as a piece of 0.1.
    expect(summary([note(2, 0.125), note(2.1, 0.125)], { clips: hiding })).toEqual([
      ["Clip 15", 4, "N: C4 @1:1.1 → 1\nN: C4 @1:3 → 0.1\nN: C4 @1:3.1 → 0.125"],
    ]);
  });
  it("to where they end held ones of their pitch, which it tells", () => {
    const pad = testClip(16, 1, { lengthBeats: 8, ravoscript: "N: C4 @1:1 → 8\n" });
    const tells = (...notes: MidiTakeNote[]) => assemble(notes, { clips: [pad] })?.endsHeldNotes;
    // The first leaves the held C4 silent from beat 3 to 8. The second has another pitch. The
    // third stops at 7.9, and a rest of 0.1 is within the 0.25 that passes unheard.
    expect([tells(note(2)), tells(note(2, 1, 62)), tells(note(2, 5.9))]).toEqual([true, false, false]);
    // In a later pass over the loop.
    const inLoop = (played: MidiTakeNote) => ({ ...played, loop: { startBeats: 0, endBeats: 8 } });
    expect(tells(inLoop(note(0, 8, 64)), inLoop(note(3, 1, 64)))).toBe(true);
    // The second note runs to 2.02 and is cut at 2, where the third takes over, so no silence
    // follows.
    expect(tells(note(0, 1, 64), note(1.02, 1, 64), note(2, 1, 64))).toBe(false);
    // Only pulled onto the grid.
    const onGrid = { clips: [pad], quantize: true, quantization: 4 };
    // Written as 4 beats, the note would miss half a beat of what was held, more than the 0.25
    // allowed. That comes from the grid and not from another note, so it isn't told.
    expect(assemble([note(0, 4.5, 64)], onGrid)?.endsHeldNotes).toBe(false);
  });
  it("an octave higher when no clip can hold them", () => {
    // Pitch 12 is C0 and stays. Pitch 11 becomes 23, which is B0 and so ends up above it.
    expect(summary([note(4, 1, 11), note(5, 1, 12)], { clips: [] })).toEqual([
      [0, 8, "N: B0 @2:1 → 1\nN: C0 @2:2 → 1"],
    ]);
  });
  it("in place of those that they were played over, and of no others", () => {
    const replace = (startBeats: number, endBeats: number) => ({
      startBeat: 8,
      replaced: [{ startBeats, endBeats }],
    });
    // Only D4 at beat 8 starts within the range. C4 at beat 0 stays, and the new note is written
    // at beat 9.
    expect(summary([note(9)], replace(8, 12))).toEqual([["Clip 11", 16, "N: C4 @1:1 → 1\nN: C4 @3:2 → 1"]]);
    const { edits } = assemble([], replace(0, 16))!;
    expect(edits).toMatchObject([{ removedCount: 2, addedCount: 0 }]);
    // An empty range without notes changes nothing, and neither does one that holds no note of the
    // clip named for replacing.
    expect(assemble([], replace(8, 8))).toBeNull();
    expect(assemble([], { ...replace(0, 16), replacedClipId: chorus.id })).toBeNull();
  });
  it("in a time that grows only with their number", () => {
    const cost = (count: number) => {
      // Pitches come round after 40 notes, or 8 beats, so none overlaps another of its own and
      // every note must arrive.
      const played = Array.from({ length: count }, (_, index) => note(index / 5, 0.2, 40 + (index % 40)));
      // Time on the processor, not on the clock, so that waiting for other programs doesn't count.
      const before = process.cpuUsage();
      expect(assemble(played, { clips: [] })?.newClips).toMatchObject([{ addedCount: count }]);
      const { user, system } = process.cpuUsage(before);
      return user + system;
    };
    // The least of three runs is the one that was disturbed least.
    const least = (count: number) => Math.min(...[1, 2, 3].map(() => cost(count)));
    // With their square, it would be a hundred times as much.
    expect(least(40_000)).toBeLessThan(60 * least(4000));
  });
});

test("a first hit that came a little early is in the clip", () => {
  const tempo = 120;
  /** Hits last 50 ms each. The clip would begin after 2 seconds of the file. */
  const begin = (hitSeconds: number, startBeat: number, lastsSeconds = 0.05, clipStarts: readonly number[] = []) => {
    // 200 columns a second, 5 ms each. A column is loud if the hit touches it, so a found hit
    // begins at a column's edge: 1.972 becomes 1.97.
    const loudness = Array.from({ length: 800 }, (_, column) => {
      const [from, to] = [column / 200, (column + 1) / 200];
      return from < hitSeconds + lastsSeconds && to > hitSeconds ? 0.8 : 0.01;
    });
    const peaks = { min: loudness.map((value) => -value), max: loudness };
    // The clip would start at 2.002 seconds. A hit at 1.972 moves it back by 32 ms, which is 0.064
    // beats at 120 BPM: from 8 to 7.936, and 1.032 seconds long.
    const take = { startBeat, sourceOffsetSeconds: 2.002, sourceDurationSeconds: 1 };
    const placed = beginWithFirstHit(take, { peaks, durationSeconds: 4, tempo, earliestBeat: 0, clipStarts });
    return Object.values(placed).map((value) => Number(value.toFixed(3)));
  };
  // Where it was played, and at the song's beginning by a few milliseconds later.
  expect(begin(1.972, 8)).toEqual([7.936, 1.97, 1.032]);
  // The clip can't start before beat 0, so only the place in the file moves, by 7 ms. The 32 ms of
  // the next case but one are too much for that.
  expect(begin(1.998, 0)).toEqual([0, 1.995, 1]);
  const untouched = (startBeat: number) => [startBeat, 2.002, 1];
  expect(begin(1.972, 0)).toEqual(untouched(0));
  expect(begin(2.003, 0)).toEqual(untouched(0));
  expect(begin(2.1, 8)).toEqual(untouched(8));
  // Sound that had been there before is no first hit, nor is one that has ended.
  expect(begin(1, 8, 2)).toEqual(untouched(8));
  // This hit is over at 1.98, before the clip would start, whereas the one at 1.972 still sounds
  // then.
  expect(begin(1.93, 8)).toEqual(untouched(8));
  // A second take leaves nothing of the first, and begins at the same beat.
  expect(begin(2.1, 8, 0.05, [4, 7.95, 12])).toEqual([7.95, 1.977, 1.025]);
  // 0.05 beats before a whole beat counts as that beat; 0.125 or more is taken as it stands.
  const meant = (marker: number) => beatMeantBy(marker, tempo, new Map());
  expect([7.95, 7.5, 8, 7.7, 7.875].map(meant)).toEqual([8, 7.5, 8, 7.7, 7.875]);
});

test("a recorded sound lies where it was played", () => {
  const place = (startBeat: number, capture: object) =>
    resolveRecordedClipPlacement({ startBeat, tempo: 120, capture });
  const timed = (placementBeat: number) => ({ timingAvailable: true, placementBeat });
  expect(place(8, timed(7.9))).toEqual({ startBeat: 7.9, sourceOffsetSeconds: 0 });
  // Half a beat was captured before the song's beginning, so 0.25 seconds of the file are skipped.
  expect(place(0, timed(-0.5))).toEqual({ startBeat: 0, sourceOffsetSeconds: 0.25 });
  expect(place(4, { placementOffsetSeconds: -0.1 }).startBeat).toBeCloseTo(3.8);

  // Read at each call of take below. Unless it is set, the beats before the start are counted at
  // 120.
  let placementTempoBpm: number | undefined;
  const take = (
    startBeat: number,
    placementBeat: number,
    durationSeconds: number,
    loop?: [number, number] | null,
    endSeconds: number | null = null,
  ) => {
    const span = loop ? { startBeats: loop[0], endBeats: loop[1] } : null;
    const place = { startBeat, tempo: 120, capture: { ...timed(placementBeat), placementTempoBpm } };
    return Object.values(placeAudioTake({ ...place, durationSeconds, loop: span, endSeconds }));
  };
  // With the bar that was counted before it.
  expect(take(8, 4, 5)).toEqual([8, 2, 3]);
  // Nothing was recorded later, as far as anybody knows.
  expect(take(8, 4, 2)).toEqual([8, 0, 2, true]);
  // The host counted it at a tempo that was changed at once.
  placementTempoBpm = 240;
  // Four beats at 240 BPM last one second, so half of the two seconds remains, where at 120
  // nothing did.
  expect(take(8, 4, 2)).toEqual([8, 1, 1]);
  placementTempoBpm = undefined;
  // Seven seconds are three passes of two seconds and half a fourth. The last whole one is kept,
  // from second 4.
  expect(take(0, 0, 7, [0, 4])).toEqual([0, 4, 2, 2]);
  expect(take(2, -2, 4, [0, 4])).toEqual([2, 2, 1]);
  expect(take(0, 0, 1, [0, 4])).toEqual([0, 0, 1]);
  // From before the loop.
  expect(take(2, 2, 7, [4, 8])).toEqual([4, 5, 2, 2]);
  // Stopped in the last beat of the second pass, and of the third, which two beats before its end would not have counted.
  expect(take(0, 0, 3.75, [0, 4])).toEqual([0, 2, 1.75, 2]);
  // The third pass lacks 0.25 seconds, or half a beat, and is kept. Stopped at 5 it lacks two
  // beats, and the second is kept instead.
  expect(take(0, 0, 5.75, [0, 4])).toEqual([0, 4, 1.75, 2]);
  expect(take(0, 0, 5, [0, 4])).toEqual([0, 2, 2, 2]);
  // Stopped in the middle of the second pass, and of the third: what was played there lies behind the clip's end.
  expect(take(0, 0, 6.5, [0, 8])).toEqual([0, 0, 4, true]);
  // 2.5 of 4 seconds were played in the unfinished pass, and the result is marked with true. The
  // 1.5 seconds of the next case are not.
  expect(take(0, 0, 10.5, [0, 8])).toEqual([0, 4, 4, 4, true]);
  // Stopped a little late.
  expect(take(0, 0, 5.5, [0, 8])).toEqual([0, 0, 4]);
  // Begun shortly before the loop's end: nothing worth hearing lies before the second pass.
  expect(take(3.5, 3.5, 1.5, [0, 4])).toEqual([0, 0.25, 1.25]);
  // The song went on elsewhere: in its first pass, in its third, and just after a capture that began late.
  expect(take(8, 4, 9, null, 3)).toEqual([8, 2, 3]);
  expect(take(0, 0, 20, [0, 4], 5)).toEqual([0, 2, 2, 2]);
  // The end is counted from beat 8, where the take began, and not from the capture. That one
  // started half a second later, which leaves 2.5 of the 3 seconds.
  expect(take(8, 9, 9, null, 3)).toEqual([9, 0, 2.5]);
  // It had done so already while the input opened.
  expect(take(8, 40, 9, null, 3)).toEqual([40, 0, 9]);
});

/** A song at 120 BPM that plays over a loop. Answers what puts its playhead elsewhere. */
function playOver(loopStart: number, loopEnd: number): (beat: number) => void {
  onTestFinished(composeStoreSlices(transportSlice).bind());
  onTestFinished(() => bindPlayheadClock(null));
  transportStore.setState({ tempo: 120, loopStart, loopEnd, isLooping: true });
  let playhead = loopStart;
  // The clock reads the variable anew each time, so the function returned below moves the playhead
  // without binding again.
  bindPlayheadClock({ getCurrentTime: () => playhead });
  return (beat) => {
    playhead = beat;
  };
}

test("of a sound in whose first pass over a loop the tempo was changed, that pass is kept whole", () => {
  const goTo = playOver(0, 8);
  const follow = createTakeLine({ startMs: 0, startBeat: 0 });
  const place = (durationSeconds: number) => {
    const capture = { timingAvailable: true, placementBeat: 0 };
    // Asking for a place also follows the song up to that moment, so the calls below must come in
    // order of time, each after tempo and playhead are set.
    const take = { startBeat: 0, capture, durationSeconds, ...follow(1000 * durationSeconds) };
    const placed = placeAudioTake(take);
    return [...Object.values(placed), findPlayedEnd(placed, take)].map((value) => Math.round(10 * value) / 10);
  };
  // Two beats in the first second; the other six take nine.
  for (let ms = 0; ms < 10_000; ms += 100) {
    if (ms === 1000) transportStore.setState({ tempo: 40 });
    // 500 ms a beat before the change and 1500 ms after it: 2 + 6 beats fill the loop in 1 + 9
    // seconds.
    goTo(ms < 1000 ? ms / 500 : 2 + (ms - 1000) / 1500);
    follow(ms);
  }
  expect(place(9.9)).toEqual([0, 0, 9.9, 7.9]);
  goTo(0);
  expect(place(10)).toEqual([0, 0, 10, 8]);
  transportStore.setState({ tempo: 120 });
  goTo(4);
  // Half of a second pass has been played at 120 and isn't kept. The first still lasts the 10
  // seconds that it took, and not the 4 that eight beats last at the present tempo.
  expect(place(12)).toEqual([0, 0, 10, 8]);
});

test.each([
  ["goes on where its loop was switched off in the second pass", Number.POSITIVE_INFINITY, [4, 2, 5, 2]],
  ["goes on over a loop that was off for a moment in the second pass", 3500, [4, 4, 2, 2]],
])("a sound %s", (_, onAgainMs, expected) => {
  const goTo = playOver(4, 8);
  const follow = createTakeLine({ startMs: 0, startBeat: 4 });
  for (let ms = 0; ms <= 7000; ms += 100) {
    if (ms === 3000) transportStore.setState({ isLooping: false });
    if (ms === onAgainMs) transportStore.setState({ isLooping: true });
    // At 3500 ms both formulas give beat 7, so the playhead doesn't leap when the loop comes back
    // on. If it stays off, the song runs past beat 8 and reaches 14.
    goTo(4 + (ms < 2000 || ms >= onAgainMs ? ms % 2000 : ms - 2000) / 500);
    follow(ms);
  }
  const capture = { timingAvailable: true, placementBeat: 4 };
  const placed = placeAudioTake({ startBeat: 4, capture, durationSeconds: 7, ...follow(7000) });
  expect(Object.values(placed).map((value) => Math.round(10 * Number(value)) / 10)).toEqual(expected);
});

test("a sound that broke off before a faster tempo was set was played up to its own end", () => {
  const placed = { startBeat: 4, sourceOffsetSeconds: 0, sourceDurationSeconds: 2 };
  // From second 3, at beat 7, the song runs at 240. The sound ends at second 2, so its two seconds
  // count at 60 BPM: 4 + 2 = 6. Reckoned back from beat 7 at 240, it would end at 3.
  const laterTempo = { tempo: 240, seconds: 3, beat: 7 };
  expect(findPlayedEnd(placed, { startBeat: 4, tempo: 60, laterTempo })).toBe(6);
});
