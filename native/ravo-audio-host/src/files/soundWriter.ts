import { open, rename, rm } from "node:fs/promises";
import { unfinishedPath } from "./putFile.ts";
import { SoundFileError } from "./soundFileError.ts";

export interface SoundWriterOptions {
  /** "raw" is nothing but the samples. */
  container: "wav" | "raw";
  encoding: keyof typeof SAMPLE_BYTES;
  channels: number;
  sampleRate: number;
}

export interface SoundWriter {
  /** The first `frames` of each channel; all when none are given. */
  write(channels: readonly Float32Array[], frames?: number): Promise<void>;
  /** Puts the finished file in its place. The answer is the number of its frames. */
  finish(): Promise<number>;
  /** Leaves nothing behind. */
  discard(): Promise<void>;
}

const SAMPLE_BYTES = { int16: 2, int24: 3, float32: 4 };
const HEADING_BYTES = 44;
/** WAV files have 32 bits for their length. */
const MAX_WAV_BYTES = 2 ** 32 - 1;

/** Writes a sound from its start to its end. The answer is the number of its frames. */
export async function writeSound(
  path: string,
  options: SoundWriterOptions,
  blocks: AsyncIterable<Float32Array[]> | Iterable<Float32Array[]>,
  signal?: AbortSignal,
): Promise<number> {
  const writer = await createSoundWriter(path, options);
  try {
    for await (const block of blocks) {
      signal?.throwIfAborted();
      await writer.write(block);
    }
    signal?.throwIfAborted();
    return await writer.finish();
  } catch (error) {
    await writer.discard();
    throw error;
  }
}

/** Opens a file for sound of any length. It has to be finished or discarded. */
export async function createSoundWriter(path: string, options: SoundWriterOptions): Promise<SoundWriter> {
  const frameBytes = options.channels * SAMPLE_BYTES[options.encoding];
  const dataStart = options.container === "wav" ? HEADING_BYTES : 0;
  const unfinished = unfinishedPath(path);
  const file = await open(unfinished, "wx");
  let frameCount = 0;

  async function writeAt(data: DataView, start: number) {
    for (let done = 0; done < data.byteLength; ) {
      done += (await file.write(data, done, data.byteLength - done, start + done)).bytesWritten;
    }
  }

  return {
    async write(channels, frames = channels[0].length) {
      const start = dataStart + frameCount * frameBytes;
      if (options.container === "wav" && start + frames * frameBytes > MAX_WAV_BYTES) {
        throw new SoundFileError("too_large", "The sound is too long for a WAV file.");
      }
      frameCount += frames;
      await writeAt(encode(channels, frames, options), start);
    },
    async finish() {
      if (options.container === "wav") {
        const dataBytes = frameCount * frameBytes;
        await writeAt(wavHeading(options, dataBytes), 0);
        // Each part of the file has to end on an even byte.
        if (dataBytes % 2) await writeAt(new DataView(new ArrayBuffer(1)), dataStart + dataBytes);
      }
      await file.close();
      await rename(unfinished, path);
      return frameCount;
    },
    async discard() {
      await file.close();
      await rm(unfinished, { force: true });
    },
  };
}

function encode(channels: readonly Float32Array[], frames: number, { encoding }: SoundWriterOptions): DataView {
  const bytes = SAMPLE_BYTES[encoding];
  const data = new DataView(new ArrayBuffer(frames * channels.length * bytes));
  let at = 0;
  for (let frame = 0; frame < frames; frame++) {
    for (const channel of channels) {
      const sample = channel[frame];
      if (encoding === "float32") data.setFloat32(at, sample, true);
      else if (encoding === "int16") data.setInt16(at, wholeSample(sample, 16), true);
      else {
        const whole = wholeSample(sample, 24);
        data.setUint16(at, whole & 0xffff, true);
        data.setInt8(at + 2, whole >> 16);
      }
      at += bytes;
    }
  }
  return data;
}

function wholeSample(sample: number, bits: number): number {
  const full = 2 ** (bits - 1);
  return Math.min(Math.max(Math.round(sample * full), -full), full - 1);
}

function wavHeading({ encoding, channels, sampleRate }: SoundWriterOptions, dataBytes: number): DataView {
  const bytes = SAMPLE_BYTES[encoding];
  const heading = new DataView(new ArrayBuffer(HEADING_BYTES));
  const write = (at: number, text: string) => {
    for (let index = 0; index < text.length; index++) heading.setUint8(at + index, text.charCodeAt(index));
  };
  write(0, "RIFF");
  heading.setUint32(4, HEADING_BYTES - 8 + dataBytes + (dataBytes % 2), true);
  write(8, "WAVEfmt ");
  heading.setUint32(16, 16, true);
  heading.setUint16(20, encoding === "float32" ? 3 : 1, true);
  heading.setUint16(22, channels, true);
  heading.setUint32(24, sampleRate, true);
  heading.setUint32(28, sampleRate * channels * bytes, true);
  heading.setUint16(32, channels * bytes, true);
  heading.setUint16(34, 8 * bytes, true);
  write(36, "data");
  heading.setUint32(40, dataBytes, true);
  return heading;
}
