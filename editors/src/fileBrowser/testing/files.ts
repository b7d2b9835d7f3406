/*
 * Builds small WAV and MIDI files in memory from a duration or a list of notes. The WAV header is
 * written by hand at fixed offsets, while the MIDI bytes are left to midi-file.
 */
import { type MidiEvent, writeMidi } from "midi-file";

const RATE = 48_000;

/** A WAV file: a sine of 440 Hz at half of full scale. */
export function tone(seconds: number): Buffer {
  const frames = Math.round(seconds * RATE);
  // A header of 44 bytes, then two for each mono sample: half a second is 24,000 frames and 48,044
  // bytes.
  const file = Buffer.alloc(44 + frames * 2);
  file.write("RIFF", 0);
  // The RIFF size leaves out its own first 8 bytes, hence 36 and not 44.
  file.writeUInt32LE(36 + frames * 2, 4);
  file.write("WAVEfmt ", 8);
  file.writeUInt32LE(16, 16);
  file.writeUInt16LE(1, 20);
  file.writeUInt16LE(1, 22);
  file.writeUInt32LE(RATE, 24);
  file.writeUInt32LE(RATE * 2, 28);
  file.writeUInt16LE(2, 32);
  file.writeUInt16LE(16, 34);
  file.write("data", 36);
  file.writeUInt32LE(frames * 2, 40);
  for (let frame = 0; frame < frames; frame++) {
    file.writeInt16LE(Math.round(16_384 * Math.sin((2 * Math.PI * 440 * frame) / RATE)), 44 + frame * 2);
  }
  return file;
}

/** A MIDI file: these notes one after another, each a beat long. */
export function midiFile(...noteNumbers: readonly number[]): Uint8Array {
  // Times count from the event before: with notes 60 and 64, the second starts at tick 480, just
  // as the first ends.
  const notes = noteNumbers.flatMap((noteNumber): MidiEvent[] => [
    { deltaTime: 0, type: "noteOn", channel: 0, noteNumber, velocity: 100 },
    { deltaTime: 480, type: "noteOff", channel: 0, noteNumber, velocity: 0 },
  ]);
  const track: MidiEvent[] = [...notes, { deltaTime: 0, type: "endOfTrack", meta: true } as MidiEvent];
  return Uint8Array.from(writeMidi({ header: { format: 0, numTracks: 1, ticksPerBeat: 480 }, tracks: [track] }));
}
