/*
 * Reads a file of interleaved 32-bit floats in blocks of at most 65536 frames. The size is checked
 * on opening, so the frame count is known before the first read. If that check fails the file is
 * closed here; otherwise it stays open until the caller disposes of the sound.
 */
import { type FileHandle, open } from "node:fs/promises";
import { EncodeError } from "./encodeError.ts";

const BLOCK_FRAMES = 1 << 16;
const SAMPLE_BYTES = Float32Array.BYTES_PER_ELEMENT;

/** Sound as the audio host renders it: interleaved floats and nothing else. */
interface RawSound extends AsyncDisposable {
  readonly frameCount: number;
  /** From the start to the end. Each block overwrites the one before. */
  blocks(): AsyncIterable<Float32Array>;
}

export async function openRawSound(path: string, channels: number): Promise<RawSound> {
  const file = await open(path).catch(refuseToRead);
  try {
    const frameCount = countFrames((await file.stat()).size, channels * SAMPLE_BYTES);
    return {
      frameCount,
      async *blocks() {
        const block = new Float32Array(BLOCK_FRAMES * channels);
        for (let frame = 0; frame < frameCount; frame += BLOCK_FRAMES) {
          // subarray stops at the end of the block, so only the last one can be shorter: 100,001
          // frames come as 65,536 and 34,465.
          const samples = block.subarray(0, (frameCount - frame) * channels);
          await fill(samples, file, frame * channels * SAMPLE_BYTES).catch(refuseToRead);
          yield samples;
        }
      },
      [Symbol.asyncDispose]: () => file.close(),
    };
  } catch (error) {
    await file.close();
    throw error;
  }
}

function countFrames(bytes: number, frameBytes: number): number {
  if (bytes === 0) throw new EncodeError("input_invalid", "The input is empty.");
  if (bytes % frameBytes !== 0) {
    throw new EncodeError("input_invalid", `The input's ${bytes} bytes are no whole number of frames.`);
  }
  return bytes / frameBytes;
}

async function fill(samples: Float32Array, file: FileHandle, start: number) {
  // Shares its memory with the samples, so the bytes that are read need no conversion.
  const bytes = new Uint8Array(samples.buffer, samples.byteOffset, samples.byteLength);
  for (let done = 0; done < bytes.length; ) {
    // A read may give fewer bytes than asked for, so the next one goes on where it stopped.
    const { bytesRead } = await file.read(bytes, done, bytes.length - done, start + done);
    // No bytes means the end of the file; without this error the loop would never end.
    if (bytesRead === 0) throw new EncodeError("input_invalid", "The input became shorter while it was read.");
    done += bytesRead;
  }
}

function refuseToRead(error: NodeJS.ErrnoException): never {
  // The error for an input that became shorter also passes through here and has to keep its own
  // code.
  if (error instanceof EncodeError) throw error;
  throw new EncodeError("input_unreadable", `The input can't be read (${error.code}).`, error);
}
