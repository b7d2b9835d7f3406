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

interface SoundWriter {
  /** The first `frames` of each channel; all when none are given. */
  write(channels: readonly Float32Array[], frames?: number): Promise<void>;
  /** Puts the finished file in its place. The answer is the number of its frames. */
  finish(): Promise<number>;
  /** Leaves nothing behind. */
  discard(): Promise<void>;
}

/** A file that can be listened to from its first frame on, whatever becomes of whoever writes it. */
export interface GrowingSound {
  /** As for `SoundWriter`. When it fails, what had been written before is still there. */
  write(channels: readonly Float32Array[], frames?: number): Promise<void>;
  readonly frameCount: number;
  /** Says in the file how long it is. When that fails, it still says that it lasts until its end. */
  close(): Promise<void>;
}

const SAMPLE_BYTES = { int16: 2, int24: 3, float32: 4 };
const HEADING_BYTES = 44;
/** WAV files have 32 bits for their length. */
const MAX_WAV_BYTES = 2 ** 32 - 1;
/** Stands for all that there is, in a file that is still being written. */
const UNKNOWN_BYTES = MAX_WAV_BYTES;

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
  const unfinished = unfinishedPath(path);
  const sound = await createGrowingSound(unfinished, options);
  return {
    write: sound.write,
    async finish() {
      await sound.close();
      await rename(unfinished, path);
      return sound.frameCount;
    },
    async discard() {
      await sound.close().catch(() => {});
      await rm(unfinished, { force: true });
    },
  };
}

export async function createGrowingSound(path: string, options: SoundWriterOptions): Promise<GrowingSound> {
  const frameBytes = options.channels * SAMPLE_BYTES[options.encoding];
  const isWav = options.container === "wav";
  const dataStart = isWav ? HEADING_BYTES : 0;
  const file = await open(path, "wx");
  let frameCount = 0;

  async function writeAt(data: DataView, start: number) {
    for (let done = 0; done < data.byteLength; ) {
      done += (await file.write(data, done, data.byteLength - done, start + done)).bytesWritten;
    }
  }

  if (isWav) await writeAt(wavHeading(options, UNKNOWN_BYTES), 0);
  return {
    async write(channels, frames = channels[0].length) {
      const start = dataStart + frameCount * frameBytes;
      if (isWav && start + frames * frameBytes > MAX_WAV_BYTES) {
        throw new SoundFileError("too_large", "The sound is too long for a WAV file.");
      }
      await writeAt(encode(channels, frames, options), start);
      frameCount += frames;
    },
    get frameCount() {
      return frameCount;
    },
    async close() {
      const dataBytes = frameCount * frameBytes;
      try {
        // Half a frame may be left of a disk that ran full; and each part of a WAV file has to end on an even byte.
        await file.truncate(dataStart + dataBytes + (isWav ? dataBytes % 2 : 0));
        if (isWav) await writeAt(wavHeading(options, dataBytes), 0);
      } finally {
        await file.close();
      }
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
  heading.setUint32(4, Math.min(HEADING_BYTES - 8 + dataBytes + (dataBytes % 2), MAX_WAV_BYTES), true);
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
