/** A sound file with one channel of 16 bits. The samples are from -1 to 1. */
export function wavFile(samples: ArrayLike<number>, sampleRate: number): Buffer {
  // The header has 12 bytes for RIFF, 24 for the format and 8 before the samples. The size at byte
  // 4 leaves out the first 8 bytes, hence 36.
  const header = Buffer.alloc(44);
  const bytes = 2 * samples.length;
  header.write("RIFF", 0);
  header.writeUInt32LE(36 + bytes, 4);
  header.write("WAVEfmt ", 8);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(1, 22);
  header.writeUInt32LE(sampleRate, 24);
  header.writeUInt32LE(2 * sampleRate, 28);
  header.writeUInt16LE(2, 32);
  header.writeUInt16LE(16, 34);
  header.write("data", 36);
  header.writeUInt32LE(bytes, 40);
  // Scaling by 32767 keeps a sample of 1 within 16 bits; 32768 would wrap around to the lowest
  // value.
  return Buffer.concat([header, Buffer.from(Int16Array.from(samples, (sample) => 32767 * sample).buffer)]);
}
