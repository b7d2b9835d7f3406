import { open, rename, rm } from "node:fs/promises";
import { whenFree } from "@corvane/sound-catalog";
import { unfinishedPath } from "./putFile.ts";
import { SoundFileError } from "./soundFileError.ts";

export interface SoundWriterOptions {
  /** "raw" writes the samples alone, without a heading. */
  container: "wav" | "raw";
  encoding: keyof typeof SAMPLE_BYTES;
  channels: number;
  sampleRate: number;
}

interface SoundWriter {
  /** Writes the first `frames` of each channel, or all of them. */
  write(channels: readonly Float32Array[], frames?: number): Promise<void>;
  /** Moves the finished file to its place and returns how many frames it has. */
  finish(): Promise<number>;
  /** Removes what has been written. */
  discard(): Promise<void>;
}

/** A sound file that can be played at any time while it is written, and also when its writer crashes. */
export interface GrowingSound {
  /** As for `SoundWriter`. When it fails, everything written before is kept. */
  write(channels: readonly Float32Array[], frames?: number): Promise<void>;
  readonly frameCount: number;
  /** Puts the sound of one channel into all of them. */
  spread(channel: number): Promise<void>;
  /**
   * Writes the final length into the heading. If that fails, the heading still says that the sound lasts until the
   * file's end.
   */
  close(): Promise<void>;
}

const SAMPLE_BYTES = { int16: 2, int24: 3, float32: 4 };
const HEADING_BYTES = 44;
const SPREAD_FRAMES = 65_536;
/** A WAV file states its length in 32 bits. */
const MAX_WAV_BYTES = 2 ** 32 - 1;
/** The length that a heading states while the file is being written: everything up to its end. */
const UNKNOWN_BYTES = MAX_WAV_BYTES;

/** Writes a whole sound and returns how many frames it has. */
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

/** Opens a file for sound of any length. The writer has to be finished or discarded. */
export async function createSoundWriter(path: string, options: SoundWriterOptions): Promise<SoundWriter> {
  const unfinished = unfinishedPath(path);
  const sound = await createGrowingSound(unfinished, options);
  return {
    write: sound.write,
    async finish() {
      await sound.close();
      await whenFree(() => rename(unfinished, path));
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
  const file = await open(path, "wx+");
  let frameCount = 0;

  async function writeAt(data: DataView, start: number) {
    for (let done = 0; done < data.byteLength; ) {
      done += (await file.write(data, done, data.byteLength - done, start + done)).bytesWritten;
    }
  }

  try {
    if (isWav) await writeAt(wavHeading(options, UNKNOWN_BYTES), 0);
  } catch (error) {
    // A full disk takes an empty file still.
    await file.close().catch(() => {});
    await rm(path, { force: true });
    throw error;
  }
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
    async spread(channel) {
      const end = dataStart + frameCount * frameBytes;
      const part = new Uint8Array(SPREAD_FRAMES * frameBytes);
      for (let start = dataStart; start < end; start += part.length) {
        const { bytesRead } = await file.read(part, 0, Math.min(part.length, end - start), start);
        spreadChannel(part.subarray(0, bytesRead), channel, options);
        await writeAt(new DataView(part.buffer, 0, bytesRead), start);
      }
    },
    async close() {
      const dataBytes = frameCount * frameBytes;
      try {
        // A full disk may have left half a frame at the end. And each chunk of a WAV file has to end on an even byte.
        await file.truncate(dataStart + dataBytes + (isWav ? dataBytes % 2 : 0));
        if (isWav) await writeAt(wavHeading(options, dataBytes), 0);
      } finally {
        await file.close();
      }
    },
  };
}

function spreadChannel(data: Uint8Array, channel: number, { channels, encoding }: SoundWriterOptions) {
  const bytes = SAMPLE_BYTES[encoding];
  const frameBytes = channels * bytes;
  for (let frame = 0; frame < data.length; frame += frameBytes) {
    const source = frame + channel * bytes;
    for (let at = 0; at < frameBytes; at++) data[frame + at] = data[source + (at % bytes)];
  }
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
