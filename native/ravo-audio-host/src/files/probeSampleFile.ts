import type { ProbedSampleFile, ProbeSampleFileOptions, SampleFilePeaks } from "@corvane/agent/audioEngine";
import { putFile, unwritableCode } from "./putFile.ts";
import { openSoundFile } from "./soundFile.ts";
import { damaged, SoundFileError } from "./soundFileError.ts";
import type { SoundSource } from "./soundSource.ts";

/** Enough to zoom in on a short sound. A long one gets fewer for each second, or its peaks would fill megabytes. */
const PEAKS_PER_SECOND = 200;
const MIN_PEAKS = 2048;
const MAX_PEAKS = 65_536;

/** Reads a sound file's properties and writes the peaks from which its waveform is drawn. */
export async function probeSampleFile(
  { absolutePath, peaksPath }: ProbeSampleFileOptions,
  signal?: AbortSignal,
): Promise<ProbedSampleFile> {
  const { sound, peaks } = await readPeaks(absolutePath, signal);
  await putFile(peaksPath, JSON.stringify(peaks)).catch((error) => {
    // The sound file is fine, but the peaks can't be written.
    throw new SoundFileError(unwritableCode(error), `The sound's outline can't be written: ${error.message}`, error);
  });
  const { channels, sampleRate, frameCount, isCutOff } = sound;
  return {
    channels,
    sampleRate,
    frameCount,
    durationSeconds: frameCount / sampleRate,
    peakCount: peaks.min.length,
    ...(isCutOff && { isCutOff }),
  };
}

async function readPeaks(path: string, signal?: AbortSignal) {
  try {
    const sound = await openSoundFile(path);
    return { sound, peaks: await measurePeaks(sound, signal) };
  } catch (error) {
    // Converted to another format, a file that is too long would still be.
    const isKnown = !(error instanceof SoundFileError) || error.code === "too_large";
    // Of a probe's errors, callers know only one code besides.
    throw isKnown ? error : damaged(error.message, error);
  }
}

async function measurePeaks({ sampleRate, frameCount, blocks }: SoundSource, signal?: AbortSignal) {
  const wanted = Math.ceil((PEAKS_PER_SECOND * frameCount) / sampleRate);
  const count = Math.min(frameCount, Math.max(MIN_PEAKS, Math.min(wanted, MAX_PEAKS)));
  const peaks: SampleFilePeaks = { min: [], max: [] };
  let min = Number.POSITIVE_INFINITY;
  let max = Number.NEGATIVE_INFINITY;
  let start = 0;
  for await (const channels of blocks()) {
    signal?.throwIfAborted();
    const frames = channels[0].length;
    for (let frame = 0; frame < frames; ) {
      const sliceEnd = Math.floor(((peaks.min.length + 1) * frameCount) / count) - start;
      const end = Math.min(frames, sliceEnd);
      for (const channel of channels) {
        for (let index = frame; index < end; index++) {
          min = Math.min(min, channel[index]);
          max = Math.max(max, channel[index]);
        }
      }
      frame = end;
      if (end < sliceEnd) continue;
      peaks.min.push(rounded(min));
      peaks.max.push(rounded(max));
      min = Number.POSITIVE_INFINITY;
      max = Number.NEGATIVE_INFINITY;
    }
    start += frames;
  }
  return peaks;
}

/** Finer than any screen can show, and a third as long in the file. */
function rounded(sample: number): number {
  return Math.round(sample * 1e4) / 1e4;
}
