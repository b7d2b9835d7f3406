/*
 * Takes a request from raw input to finished file: blocks are read one at a time, measured,
 * encoded and appended, and the heading goes last into the room left for it at the front. The
 * input is opened first because the codecs need its frame count, so a failure there or in making
 * the codec comes before the output is touched.
 */
import type { Codec } from "./codecs/codec.ts";
import { createFlacCodec } from "./codecs/flacCodec.ts";
import { createMp3Codec } from "./codecs/mp3Codec.ts";
import { createWavCodec } from "./codecs/wavCodec.ts";
import type { EncodeRequest, Encoding, SoundShape } from "./encodeRequest.ts";
import { LevelMeter } from "./levelMeter.ts";
import { openRawSound } from "./rawSound.ts";
import { writeWholeFile } from "./wholeFile.ts";

interface EncodedFile {
  bytes: number;
  frames: number;
  /**
   * Of the input before any clamping, so it can be above 1.
   */
  peak: number;
  clippedSamples: number;
}

export async function encodeFile({ inputPath, outputPath, shape, encoding }: EncodeRequest): Promise<EncodedFile> {
  // The input is closed on leaving, also when something below throws.
  await using sound = await openRawSound(inputPath, shape.channels);
  const codec = await createCodec(encoding, shape, sound.frameCount);
  const meter = new LevelMeter();
  const bytes = await writeWholeFile(outputPath, codec.headingBytes, async (append) => {
    for await (const samples of sound.blocks()) {
      // Comes before encoding, so that a sample that isn't finite stops the run before it reaches
      // the codec.
      meter.measure(samples);
      // The wait matters: the next block reuses the same memory, and the codec for WAV floats
      // returns a view of it.
      await append(codec.encode(samples));
    }
    const { rest, heading } = codec.finish();
    await append(rest);
    return heading;
  });
  const clippedSamples = keepsPeaks(encoding) ? 0 : meter.samplesAboveFull;
  return { bytes, frames: sound.frameCount, peak: meter.peak, clippedSamples };
}

/** A file of floats also holds what is above full scale. It may clip where it is played, but not in the file. */
const keepsPeaks = (encoding: Encoding): boolean => encoding.format === "wav" && encoding.bitDepth === "32f";

function createCodec(encoding: Encoding, shape: SoundShape, frameCount: number): Codec | Promise<Codec> {
  switch (encoding.format) {
    case "wav":
      return createWavCodec(shape, encoding.bitDepth, frameCount);
    case "flac":
      return createFlacCodec(shape, encoding.bitDepth, frameCount);
    case "mp3":
      return createMp3Codec(shape, encoding.bitrateKbps, frameCount);
  }
}
