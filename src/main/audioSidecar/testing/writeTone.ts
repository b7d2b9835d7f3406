/*
 * Lays out a mono 16-bit PCM file in memory, header before samples, and writes it at once.
 */
import { writeFileSync } from "node:fs";

/** A second of a tone, in a WAV file. */
export function writeTone(path: string, sampleRate = 48_000): void {
  // A 44-byte header and two bytes a frame: 96,044 at the default rate.
  const file = Buffer.alloc(44 + 2 * sampleRate);
  file.write("RIFF", 0, "latin1");
  file.writeUInt32LE(file.length - 8, 4);
  file.write("WAVEfmt ", 8, "latin1");
  file.writeUInt32LE(16, 16);
  file.writeUInt16LE(1, 20);
  file.writeUInt16LE(1, 22);
  file.writeUInt32LE(sampleRate, 24);
  file.writeUInt32LE(2 * sampleRate, 28);
  file.writeUInt16LE(2, 32);
  file.writeUInt16LE(16, 34);
  file.write("data", 36, "latin1");
  file.writeUInt32LE(2 * sampleRate, 40);
  for (let frame = 0; frame < sampleRate; frame++) {
    // A period takes about 126 frames, so pitch follows the rate: some 382 Hz at 48,000.
    file.writeInt16LE(Math.round(16_000 * Math.sin(frame / 20)), 44 + 2 * frame);
  }
  writeFileSync(path, file);
}
