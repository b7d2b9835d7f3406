import { isPositiveInteger, type NormalizeSoundOptions } from "@corvane/agent/audioEngine";
import {
  SOUND_GENERATION_BOUNDS,
  SOUND_GENERATION_KINDS,
  SOUND_GENERATION_PROFILE_IDS,
  SOUND_GENERATION_TARGET_SAMPLE_RATE,
  type SoundGenerationKind,
  type TrustedGeneratedNormalization,
} from "@corvane/sound-catalog";
import { softEdge } from "../dsp/softEdge.ts";
import { toMono, toStereo } from "./mixDown.ts";
import { resample } from "./resample.ts";
import { openSoundFile } from "./soundFile.ts";
import { SoundFileError } from "./soundFileError.ts";
import { firstSeconds, joined, type SoundSource } from "./soundSource.ts";
import { writeSound } from "./soundWriter.ts";

const RATE = SOUND_GENERATION_TARGET_SAMPLE_RATE;
/** Only this much of a generated sound is read, any silence at its start included. */
const MAX_SOURCE_SECONDS = 60;

/** Sound that is 60 dB quieter than the loudest sample counts as silence. */
const SILENCE = 0.001;
/** A longer silence at the start of a loop is part of its rhythm, and stays. */
const MAX_LOOP_LEAD_FRAMES = 0.1 * RATE;

const PEAK_DBFS = -1;
/** A higher gain would only raise the noise of a sound that is nearly silent. */
const MAX_GAIN_DB = 40;
/** The level that is reported for digital silence, which has none. */
const LOWEST_DBFS = -120;

const FADE_IN_FRAMES = 0.001 * RATE;
const FADE_OUT_FRAMES = 0.005 * RATE;

/**
 * Makes a generated sound ready for use: trims the silence around it, brings its peak to the usual level, and fades its
 * edges against clicks.
 */
export async function normalizeSoundCandidate(
  options: NormalizeSoundOptions,
  signal?: AbortSignal,
): Promise<TrustedGeneratedNormalization> {
  const { profileId, inputFilePath, outputFilePath } = options;
  const kind = checkedKind(options);
  const source = await openSoundFile(inputFilePath);
  const recorded = await readSound(source, kind, signal);
  const start = findStart(recorded, kind);
  const end = Math.min(
    kind === "loop" ? recorded[0].length : findEnd(recorded),
    start + (options.targetFrameCount ?? maxFrameCount(kind)),
  );
  const outputFrameCount = options.targetFrameCount ?? end - start;

  const finished = recorded.map((channel) => withSoftEdges(channel.subarray(start, end), outputFrameCount));
  const ownPeakDb = decibels(peakOf(finished));
  const gainDb = ownPeakDb > LOWEST_DBFS ? Math.min(PEAK_DBFS - ownPeakDb, MAX_GAIN_DB) : 0;
  for (const channel of finished) amplify(channel, 10 ** (gainDb / 20));
  const format = { channels: finished.length, sampleRate: RATE };
  await writeSound(outputFilePath, { container: "wav", encoding: "float32", ...format }, [finished], signal);
  return {
    profileId,
    profileVersion: "1",
    sourceMediaType: "audio/wav",
    sourceChannels: source.channels,
    sourceSampleRate: source.sampleRate,
    sourceDurationSeconds: source.frameCount / source.sampleRate,
    outputChannels: format.channels,
    outputSampleRate: RATE,
    outputFrameCount,
    outputDurationSeconds: outputFrameCount / RATE,
    trimStartFrames: start,
    trimEndFrames: recorded[0].length - end,
    gainDb,
    peakDbfs: decibels(peakOf(finished)),
  };
}

function checkedKind({ profileId, profileVersion, targetFrameCount }: NormalizeSoundOptions): SoundGenerationKind {
  const kind = SOUND_GENERATION_KINDS.find((each) => SOUND_GENERATION_PROFILE_IDS[each] === profileId);
  if (!kind || profileVersion !== "1") {
    throw new SoundFileError("invalid_request", `There is no profile "${profileId}" of version ${profileVersion}.`);
  }
  const isLengthGiven = isPositiveInteger(targetFrameCount) && targetFrameCount <= maxFrameCount(kind);
  if (targetFrameCount === undefined ? kind === "loop" : !isLengthGiven) {
    throw new SoundFileError("invalid_request", `The length of ${targetFrameCount} frames can't be made.`);
  }
  return kind;
}

function maxFrameCount(kind: SoundGenerationKind): number {
  return SOUND_GENERATION_BOUNDS[kind].maxDurationSeconds * RATE;
}

/** Reads a one-shot in mono and a loop in stereo. */
async function readSound(source: SoundSource, kind: SoundGenerationKind, signal?: AbortSignal) {
  async function* mixed() {
    for await (const block of firstSeconds(source, MAX_SOURCE_SECONDS)) {
      const [left, right = left] = toStereo(block);
      yield kind === "one_shot" ? [toMono([left, right])] : [left, right];
    }
  }
  const blocks: Float32Array[][] = [];
  for await (const block of resample(mixed(), source.sampleRate, RATE)) {
    signal?.throwIfAborted();
    blocks.push(block);
  }
  return blocks[0].map((_, channel) => joined(blocks.map((block) => block[channel])));
}

function findStart(channels: Float32Array[], kind: SoundGenerationKind): number {
  const start = Math.max(0, channels[0].findIndex(soundsIn(channels)) - FADE_IN_FRAMES);
  return kind === "loop" && start > MAX_LOOP_LEAD_FRAMES ? 0 : start;
}

function findEnd(channels: Float32Array[]): number {
  const last = channels[0].findLastIndex(soundsIn(channels));
  return last < 0 ? channels[0].length : Math.min(channels[0].length, last + 1 + FADE_OUT_FRAMES);
}

function soundsIn(channels: Float32Array[]) {
  const silence = SILENCE * peakOf(channels);
  return (_: number, frame: number) => channels.some((channel) => Math.abs(channel[frame]) > silence);
}

/** Fades both ends of a sound, and adds silence up to the wanted length. */
function withSoftEdges(sound: Float32Array, frameCount: number): Float32Array {
  const result = new Float32Array(frameCount);
  for (let frame = 0; frame < sound.length; frame++) {
    const rise = Math.min(1, frame / FADE_IN_FRAMES);
    const fall = Math.min(1, (sound.length - 1 - frame) / FADE_OUT_FRAMES);
    result[frame] = softEdge(rise) * softEdge(fall) * sound[frame];
  }
  return result;
}

function amplify(sound: Float32Array, gain: number) {
  for (let frame = 0; frame < sound.length; frame++) sound[frame] *= gain;
}

function peakOf(channels: Float32Array[]): number {
  return channels.reduce((peak, channel) => channel.reduce((max, sample) => Math.max(max, Math.abs(sample)), peak), 0);
}

function decibels(gain: number): number {
  return Math.max(20 * Math.log10(gain), LOWEST_DBFS);
}
