/*
 * Tests `readMidiEvents` in three ways. Random tracks are written by the midi-file library, and
 * what the reader finds in the bytes must equal what the library's own parser finds, once both are
 * brought into one plain shape. Then one small track is wrapped in odd but readable files, which
 * must all give the same tracks. Last come damaged and cut files, which must throw the reader's
 * own error.
 */
import * as fc from "fast-check";
import { type MidiData, type MidiEvent, parseMidi, writeMidi } from "midi-file";
import { expect, test } from "vitest";
import { type MidiTrack, noteKey, readMidiEvents } from "./midiEvents.ts";
import { chunk, letters, midiBytes, note, track } from "./testing/midiBytes.ts";

test("reads what another program has written", async () => {
  const byte = fc.nat(127);
  // Three channels only, so that events often share one. Steps of up to 300,000 ticks need one to
  // three bytes.
  const channelEvent = <Fields extends object>(
    type: string,
    fields: { [Key in keyof Fields]: fc.Arbitrary<Fields[Key]> },
  ) => fc.record({ deltaTime: fc.nat(300_000), type: fc.constant(type), channel: fc.nat(2), ...fields });
  // A note-on has at least velocity 1, since 0 would make it a note-off. Some kinds yield no note,
  // program or tempo: they show that the reader steps over them by the right length.
  const event = fc.oneof(
    channelEvent("noteOn", { noteNumber: byte, velocity: fc.integer({ min: 1, max: 127 }) }),
    channelEvent("noteOff", { noteNumber: byte, velocity: byte }),
    channelEvent("controller", { controllerType: byte, value: byte }),
    channelEvent("programChange", { programNumber: byte }),
    channelEvent("channelAftertouch", { amount: byte }),
    channelEvent("pitchBend", { value: fc.integer({ min: -8192, max: 8191 }) }),
    channelEvent("sysEx", { data: fc.array(byte, { maxLength: 200 }) }),
    channelEvent("setTempo", { microsecondsPerBeat: fc.nat(2 ** 24 - 1) }),
  );
  await fc.assert(
    fc.property(fc.array(fc.array(event), { maxLength: 3 }), (tracks) => {
      const header = { format: 1, numTracks: tracks.length, ticksPerBeat: 480 };
      // Repeated status bytes are left out, and a note-off may be written as a note-on of velocity
      // 0, so the reader meets both short forms.
      const written = writeMidi({ header, tracks } as MidiData, { running: true, useByte9ForNoteOff: true });
      const bytes = Uint8Array.from(written);
      const content = readMidiEvents(bytes);
      expect(content).toMatchObject({ format: 1, ticksPerQuarter: 480 });
      expect(content.tracks.map(eventsOfTrack)).toEqual(parseMidi(bytes).tracks.map(eventsOfParser));
    }),
  );
});

/**
 * Sets and maps are spread into lists, because `toEqual` would ignore their order.
 */
function eventsOfTrack({ notes, channels, programs, tempos }: MidiTrack) {
  const { ticks, keys, velocities } = notes;
  return {
    notes: Array.from(keys, (key, index) => [ticks[index], key, velocities[index]]),
    channels: [...channels],
    programs: [...programs],
    tempos: tempos.map((tempo) => [tempo.ticks, tempo.microsecondsPerQuarter]),
  };
}

function eventsOfParser(events: MidiEvent[]) {
  let ticks = 0;
  const timed = events.map((event) => {
    ticks += event.deltaTime;
    return { ...event, ticks };
  });
  const programs = timed.filter((event) => event.type === "programChange");
  // -1 for a channel without notes.
  const firstNote = (ofChannel: number) =>
    timed.findIndex((event) => event.type === "noteOn" && event.channel === ofChannel);
  return {
    notes: timed
      .filter((event) => event.type === "noteOn" || event.type === "noteOff")
      .map(({ ticks, type, channel, noteNumber, velocity }) => [
        ticks,
        noteKey(channel, noteNumber),
        type === "noteOn" ? velocity : 0,
      ]),
    channels: [...new Set(timed.flatMap((event) => ("channel" in event ? event.channel : [])))],
    programs: Array.from(
      Map.groupBy(programs, ({ channel }) => channel),
      ([channel, asked]) => {
        // The last program before the first note counts, or else the first one asked for: 5, 12,
        // note gives 12, but note, 5, 12 gives 5. Places in the list are compared, not ticks, as
        // several events may share a tick.
        const heard = asked.findLast((event) => timed.indexOf(event) < firstNote(channel)) ?? asked[0];
        return [channel, heard?.programNumber];
      },
    ),
    tempos: timed.filter((event) => event.type === "setTempo").map((event) => [event.ticks, event.microsecondsPerBeat]),
  };
}

const c4 = track(...note(0, 480, 60));
const file = [...midiBytes([c4])];
/**
 * Two words of four bytes, the id and the length, and three 16-bit numbers.
 */
const header = file.slice(0, 14);

test("reads past what is no concern of it", () => {
  const { tracks } = readMidiEvents(midiBytes([c4]));
  // The length has seven bits a byte: 8 * 128 * 128 = 131,072, which is 2 ** 17.
  const longText = [0, 0xff, 0x01, 0x88, 0x80, 0x00, ...Array(2 ** 17).fill(0x41)];
  // In the RIFF frame, the part before "data" has the odd length 3, so a filling byte follows it
  // that has to be skipped too.
  const files = {
    "a chunk before the track": [...header, ...chunk("XFIH", [1, 2, 3]), ...chunk("MTrk", c4)],
    "padding behind the track's end": [...header, ...chunk("MTrk", [...c4, 0, 0, 0, 0])],
    "padding behind the last track": [...file, 0, 0, 0],
    "a text of 128 KB": [...header, ...chunk("MTrk", [...longText, ...c4])],
    "no end of track": [...header, ...chunk("MTrk", c4.slice(0, -4))],
    "a RIFF frame": [...letters("RIFF\0\0\0\0RMIDDISP\x03\0\0\0abc\0data"), ...[file.length, 0, 0, 0], ...file],
    "a track more than announced": [...midiBytes([c4], { trackCount: 0 })],
  };
  for (const [what, bytes] of Object.entries(files)) {
    expect(readMidiEvents(Uint8Array.from(bytes)).tracks, what).toEqual(tracks);
  }
});

test("refuses a damaged file at once", () => {
  // A given `length` is what the chunk claims, whatever the data really holds.
  const withTrack = (data: number[], length?: number) => [...header, ...chunk("MTrk", data, length)];
  const files = {
    nothing: [],
    "a text": [...new TextEncoder().encode("Dear Sir or Madam")],
    "a track too few": [...midiBytes([c4], { trackCount: 2 })],
    "a track longer than the file": withTrack(c4, 2 ** 32 - 1),
    "a track longer than its chunk": withTrack(c4, 4),
    "a number without end": withTrack(Array(100_000).fill(0xff).with(0, 0x80)),
    // Read as a signed number, the length is -16, and the same notes come again and again.
    "a length below zero": withTrack([
      0, 0x90, 60, 64, 96, 60, 0, 0, 60, 1, 0, 60, 0, 0, 0xf0, 0x8f, 0xff, 0xff, 0xff, 0x70,
    ]),
    "a text longer than the track": withTrack([0, 0xff, 0x03, 100, 0x41]),
    "a note without a status": withTrack([0, 60, 100]),
    "a status in the middle of a note": withTrack([0, 0x90, 60, 0x90, 60, 100]),
    "an unknown status": withTrack([0, 0xf4, 1]),
  };
  for (const [what, bytes] of Object.entries(files)) {
    // The prefix tells a refusal by the reader from an error that merely happens on the way, such
    // as a range error.
    expect(() => readMidiEvents(Uint8Array.from(bytes)), what).toThrow(/^Bad MIDI file: /);
  }
  // Every shorter beginning of the file has to fail, even one that lacks only the last byte.
  for (let length = 0; length < file.length; length += 1) {
    expect(() => readMidiEvents(Uint8Array.from(file.slice(0, length))), `${length} bytes`).toThrow("Bad MIDI file");
  }
});
