/*
 * Turns a sound file into raw mono samples at one fixed rate. Its blocks are cut and mixed by a
 * generator as they are asked for, then resampled, then written.
 */
import type { DecodedListeningPcm, DecodeListeningPcmOptions } from "@corvane/agent/audioEngine";
import { toMono } from "./mixDown.ts";
import { resample } from "./resample.ts";
import { openSoundFile } from "./soundFile.ts";
import { firstSeconds, type SoundSource } from "./soundSource.ts";
import { writeSound } from "./soundWriter.ts";

const FORMAT = { channels: 1, sampleRate: 48_000 } as const;

/** Writes the first seconds of a file in the format that the encoder of listening copies reads. */
export async function decodeListeningPcm(
  { inputFilePath, maxSeconds, outputFilePath }: DecodeListeningPcmOptions,
  signal?: AbortSignal,
): Promise<DecodedListeningPcm> {
  const sound = await openSoundFile(inputFilePath, maxSeconds);
  const blocks = resample(inMono(sound, maxSeconds), sound.sampleRate, FORMAT.sampleRate);
  const options = { container: "raw", encoding: "float32", ...FORMAT } as const;
  const frames = await writeSound(outputFilePath, options, blocks, signal);
  // The duration comes from the source's own length and rate, so a limit of 1.5 seconds still
  // gives 3 for a file of 3 seconds.
  return { ...FORMAT, frames, sourceDurationSeconds: sound.frameCount / sound.sampleRate };
}

async function* inMono(sound: SoundSource, seconds: number) {
  // The cut is needed although the limit went to the opener, too: compressed sound may be decoded
  // a second further.
  for await (const block of firstSeconds(sound, seconds)) yield [toMono(block)];
}
