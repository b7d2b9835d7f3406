/*
 * Checks the way of notes into MIDI files and back, and the names, layouts and notices that go
 * with an import. Files are written by notesToMidiFile, then read either by the importer, to see
 * the music, or by parseMidi, to see the single events. Layouts and notices get small handmade
 * objects instead, so they need no file.
 */
import { importMidiFileToRavoScript, parseRavoScript } from "@corvane/midi-shared";
import { parseMidi } from "midi-file";
import { expect, it } from "vitest";
import { clampTempoBpm } from "../../../api/tempo.ts";
import { importedTrackBaseName, sanitizeFileBaseName } from "./fileNames.ts";
import { midiImportLayout, midiImportTrackParts } from "./importLayout.ts";
import { mergedPartsNotice, midiImportNotices, otherTemposNotice } from "./importNotices.ts";
import { notesToMidiFile } from "./notesToMidiFile.ts";

it("writes notes so that they are read again on their beats, at the project's tempo", async () => {
  // Out of order on purpose, and with both spellings of start and length. Beats count from 0 here
  // and from 1 in the script, so 1.5 is read as 1:2.5. The second C4 starts just where the first
  // ends, so neither may swallow the other. Velocity 200 comes back as 127, 76.2 as 76, and none
  // at all as 127.
  const bytes = notesToMidiFile(
    [
      { pitch: 60, startBeats: 1.5, durationBeats: 0.5, velocity: 200 },
      { pitch: 60, start_time: 1, duration: 0.5, velocity: 0.6 * 127 },
      { pitch: 64, startBeats: 0, durationBeats: 4 },
    ],
    97,
  );
  const { tempo, tracks } = await importMidiFileToRavoScript(bytes);
  // A MIDI file holds whole microseconds per quarter note. At 97 BPM that would be 618,556.7, so
  // the tempo read is only close to 97.
  expect(Math.round(tempo)).toBe(97);
  expect(tracks.map(({ ravoscript }) => ravoscript.split("\n"))).toEqual([
    ["N: E4 @1:1 → 4 ~127", "N: C4 @1:2 → 0.5 ~76", "N: C4 @1:2.5 → 0.5 ~127"],
  ]);

  const drums = { name: "Trömmel", timeSignature: "6/8", percussion: true };
  const [events] = parseMidi(notesToMidiFile([{ pitch: 36, startBeats: 0, durationBeats: 1 }], 97, drums)).tracks;
  // The parser gives one character for each byte, so the UTF-8 bytes of "ö" are expected as two
  // Latin-1 characters. Channels count from 0: 9 is the tenth, which General MIDI keeps for
  // percussion.
  expect(events).toMatchObject([
    { type: "trackName", text: Buffer.from("Trömmel").toString("latin1") },
    { type: "timeSignature", numerator: 6, denominator: 8 },
    { type: "setTempo" },
    { type: "noteOn", channel: 9 },
    { type: "noteOff", channel: 9 },
    { type: "endOfTrack" },
  ]);

  // Without options there is neither a name nor a time signature event, and without notes the
  // track must still have its end.
  const empty = parseMidi(notesToMidiFile([]));
  expect(empty.tracks.map((events) => events.map(({ type }) => type))).toEqual([["setTempo", "endOfTrack"]]);
});

it("writes a track of thousands of notes at once", () => {
  const count = 20_000;
  const notes = Array.from({ length: count }, (_, at) => ({ pitch: 60, startBeats: at, durationBeats: 0.5 }));
  // 200 characters are more than the 127 that one byte of a MIDI length can tell, so the length
  // takes two bytes.
  const name = "Song ".repeat(40);
  const [events] = parseMidi(notesToMidiFile(notes, 120, { name })).tracks;
  expect(events![0]).toMatchObject({ type: "trackName", text: name });
  // Each note ends half a beat before the next begins, so the time before a start stays small
  // however long the track is. Times counted from the beginning of the track would soon exceed the
  // bound.
  expect(events!.filter(({ type, deltaTime }) => type === "noteOn" && deltaTime <= 240)).toHaveLength(count);
});

it("writes a file from elsewhere as it came, also where the studio's bars are longer than the file's", async () => {
  // Fourteen eighths last 7 quarter beats, which is two bars of 7/8 at 3.5 beats each, so notes of
  // the second bar are tested too.
  const eighths = Array.from({ length: 14 }, (_, at) => ({ pitch: 60 + at, startBeats: at / 2, durationBeats: 0.5 }));
  const file = notesToMidiFile(eighths, 90, { timeSignature: "7/8" });
  const { merged, timeSignature, tempo } = await importMidiFileToRavoScript(file);
  const { notes } = parseRavoScript(merged.ravoscript, timeSignature);
  const read = notes.map((note) => ({ ...note, pitch: note.pitch ?? 0 }));
  // Whole files are compared, so the tempo must be rounded before it is written again: 90 BPM
  // doesn't come back exactly from whole microseconds.
  expect(notesToMidiFile(read, Math.round(tempo), { timeSignature })).toEqual(file);
});

// In the first row, white space is joined before forbidden characters go. The line break is one of
// those, and removing it first would leave two spaces after "My". In the fourth, name and fallback
// both come to nothing, which leaves "file".
it.each([
  ["  My \n song: take <2>. ", "Track", "My song take 2"],
  ["a . .", "Track", "a . "],
  ['<>:"/\\|?*', " Track 3 ", "Track 3"],
  ["...", "  ", "file"],
  [null, "Track", "Track"],
])("makes of %j, or else %j, the file name %j", (name, fallback, expected) =>
  expect(sanitizeFileBaseName(name, fallback)).toBe(expected),
);

it("names tracks after the file that they come from", () => {
  const names = ["Take.MIDI", "mix.final.wav", "v1.2", ".mid"];
  // Case doesn't matter, and only a known extension at the very end goes: "mix.final.wav" keeps
  // its first dot, and "v1.2" stays whole. Nothing is left of ".mid", so the fallback is used.
  expect(names.map(importedTrackBaseName)).toEqual(["Take", "mix.final", "v1.2", "Imported Track"]);

  const drums = { instrument: "", percussion: true };
  const flute = { instrument: "Flute", percussion: false };
  const file = {
    tracks: [
      { name: " Drums ", ravoscript: "a", noteCount: 1, ...drums },
      { name: " ", ravoscript: "b", noteCount: 1, ...flute },
    ],
    merged: { ravoscript: "ab" },
  };
  // The blank name gets number 2 from its place among all tracks, not among the nameless ones. An
  // extra noteCount or index in a part would fail here.
  expect(midiImportTrackParts(midiImportLayout(file, true), "Song")).toEqual([
    { name: "Drums", ravoscript: "a", ...drums },
    { name: "Song – Part 2", ravoscript: "b", ...flute },
  ]);
  // The flute gives the sound although the drums come first.
  expect(midiImportTrackParts(midiImportLayout(file, false), "Song")).toEqual([
    { name: "Song", ravoscript: "ab", ...flute },
  ]);
});

it("says what of a file a project can't hold", () => {
  // One flag turns on every peculiarity at once. A project tempo of 0 stands for the one that the
  // file's own tempo is clamped to.
  const notices = (
    changesTempo: boolean,
    skippedNoteCount: number,
    noteCount = 1,
    tempo = 128.98,
    projectTempo = 0,
  ) => {
    const track = { name: "", ravoscript: "", noteCount, instrument: "", percussion: false };
    return midiImportNotices(projectTempo || clampTempoBpm(tempo), "Song.mid", {
      tempo,
      changesTempo,
      changesMeter: changesTempo,
      usesPedalOrWheel: changesTempo,
      mixesParts: changesTempo,
      changesProgram: changesTempo,
      hasLyrics: changesTempo,
      firstBeat: changesTempo ? 4 : 1,
      skippedNoteCount,
      tracks: [track],
    });
  };
  // 128.98 is only 0.02 from 129, within the 0.05 that counts as rounding.
  expect(notices(false, 0)).toEqual([]);
  expect(notices(false, 0, 0)).toEqual(["“Song.mid” has no notes, so its clip is empty."]);
  for (const tempo of [97.5, 400]) {
    expect(notices(false, 0, 1, tempo)).toEqual([
      `“Song.mid” is at ${tempo} BPM. A project's tempo is a whole number from 20 to 300, so it plays at another speed.`,
    ]);
  }
  // The user has kept the project's tempo.
  expect(notices(false, 0, 1, 97.5, 120)).toEqual([]);
  // The order matters as well. A single skipped note takes the singular.
  expect(notices(true, 1)).toEqual([
    "“Song.mid” begins with an upbeat, so it starts at beat 4 of its first bar. Place recordings of the same song there, too.",
    "“Song.mid” changes its tempo. A project has one tempo, so it plays at that throughout.",
    "“Song.mid” changes its time signature. A project has one, so its bars are counted in that throughout.",
    "“Song.mid” uses the sustain pedal or bends notes. Clips can't, so its notes sound without that.",
    "“Song.mid” has volumes or pans of its own, which were left out. Set them in the mixer.",
    "“Song.mid” changes instruments within a part. A track has one sound, so it plays with the part's first.",
    "“Song.mid” has lyrics, which were left out. Keep that file for them.",
    "1 note was left out of “Song.mid”: no clip can hold a note below C0.",
  ]);
});

it("says that a band's parts share a track, but not a pianist's hands", () => {
  const notice = (...tracks: { instrument: string; percussion: boolean }[]) =>
    mergedPartsNotice([{ name: "Song.mid", midi: { tracks } }]);
  const piano = { instrument: "Acoustic Grand Piano", percussion: false };
  // The same instrument twice is one sound, and a part that names none isn't counted.
  expect(notice(piano, piano, { instrument: "", percussion: false })).toEqual([]);
  // Percussion counts as a sound even without an instrument name, which makes two here.
  expect(notice(piano, { instrument: "", percussion: true })).toEqual([
    "All parts of “Song.mid” have come onto one track, and play with its sound. To be asked before, open Settings, Editor.",
  ]);
});

it("says which of several MIDI files play at another tempo than their own", () => {
  const notice = (projectTempo: number, ...tempos: number[]) =>
    otherTemposNotice(
      projectTempo,
      tempos.map((tempo, at) => ({ name: `${at + 1}.mid`, midi: { tempo } })),
    );
  // 149.9 is clamped to 150 before it is compared, so it is no other tempo.
  expect(notice(150, 150, 149.9)).toEqual([]);
  // The user has kept the project's tempo.
  expect(notice(90, 150, 150)).toEqual([]);
  expect(notice(150, 150, 180)).toEqual([
    "“2.mid” is at 180 BPM, and plays at 150 BPM here: a project has one tempo. Import it into a project of its own to keep its tempo.",
  ]);
  // The third file shares the project's tempo, so only 180 and 96 are counted.
  expect(notice(150, 150, 180, 150, 96)).toEqual([
    "2 of the files have other tempos, and play at 150 BPM here: a project has one tempo. Import each into a project of its own to keep them.",
  ]);
});
