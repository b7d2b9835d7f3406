/*
 * Turns interleaved floats into the content of a WAV file, as whole numbers of 16 or 24 bits or as
 * 32-bit floats. All sizes follow from the frame count given at the start, so a sound that is too
 * long is refused before anything is encoded. The heading doesn't depend on what encode has seen,
 * and finish adds the padding byte where one is needed.
 */
import { EncodeError } from "../encodeError.ts";
import type { Encoding, SoundShape } from "../encodeRequest.ts";
import type { Codec } from "./codec.ts";
import { toWholeSamples } from "./wholeSamples.ts";

/** A WAV file has 32 bits for its length. */
const MAX_BYTES = 2 ** 32 - 1;

export function createWavCodec(
  { channels, sampleRate }: SoundShape,
  bitDepth: Extract<Encoding, { format: "wav" }>["bitDepth"],
  frameCount: number,
): Codec {
  const isFloat = bitDepth === "32f";
  // Floats need 14 bytes more: 2 for the count of further fields and 12 for the "fact" part.
  const headingBytes = isFloat ? 58 : 44;
  const sampleBytes = isFloat ? 4 : bitDepth / 8;
  const soundBytes = frameCount * channels * sampleBytes;
  // Each part of the file ends on an even byte.
  const padding = soundBytes % 2;
  if (headingBytes + soundBytes + padding > MAX_BYTES) {
    throw new EncodeError("too_long", "The sound is too long for a WAV file.");
  }

  function heading(): Uint8Array {
    const bytes = Buffer.alloc(headingBytes);
    let at = bytes.write("RIFF", 0);
    // This length leaves out the 8 bytes up to its own end but counts the padding, which the
    // "data" length below does not. One mono frame in 24 bits gives 44 - 8 + 3 + 1 = 40 here and 3
    // there.
    at = bytes.writeUInt32LE(headingBytes - 8 + soundBytes + padding, at);
    at += bytes.write("WAVEfmt ", at);
    at = bytes.writeUInt32LE(isFloat ? 18 : 16, at);
    at = bytes.writeUInt16LE(isFloat ? 3 : 1, at);
    at = bytes.writeUInt16LE(channels, at);
    at = bytes.writeUInt32LE(sampleRate, at);
    at = bytes.writeUInt32LE(sampleRate * channels * sampleBytes, at);
    at = bytes.writeUInt16LE(channels * sampleBytes, at);
    at = bytes.writeUInt16LE(8 * sampleBytes, at);
    if (isFloat) {
      // Readers expect a number of further fields, here none, and the length once more.
      at = bytes.writeUInt16LE(0, at);
      at += bytes.write("fact", at);
      at = bytes.writeUInt32LE(4, at);
      at = bytes.writeUInt32LE(frameCount, at);
    }
    at += bytes.write("data", at);
    bytes.writeUInt32LE(soundBytes, at);
    return bytes;
  }

  return {
    headingBytes,
    encode: sampleWriter(bitDepth),
    finish: () => ({ rest: new Uint8Array(padding), heading: heading() }),
  };
}

function sampleWriter(bitDepth: 16 | 24 | "32f"): Codec["encode"] {
  // A view and not a copy, so it only holds until the next block overwrites the samples.
  if (bitDepth === "32f") return (samples) => new Uint8Array(samples.buffer, samples.byteOffset, samples.byteLength);
  const toWhole = toWholeSamples(bitDepth);
  // The values are already clamped to -32768 to 32767, so none wraps around in the Int16Array.
  if (bitDepth === 16) return (samples) => new Uint8Array(new Int16Array(toWhole(samples)).buffer);
  return (samples) => withoutEveryFourthByte(toWhole(samples));
}

function withoutEveryFourthByte(samples: Int32Array<ArrayBuffer>): Uint8Array {
  const bytes = new Uint8Array(samples.length * 3);
  for (let index = 0, at = 0; index < samples.length; index++) {
    const sample = samples[index];
    // A Uint8Array keeps the low 8 bits of what is stored, so the lowest byte comes first: -2
    // becomes FE FF FF.
    bytes[at++] = sample;
    bytes[at++] = sample >> 8;
    bytes[at++] = sample >> 16;
  }
  return bytes;
}
