/*
 * Makes tones of 500 Hz in stereo WAV files, normalizes them, and checks both the facts reported
 * and the sound written. The tests get their input from one helper and pass its path to another,
 * which loads the result again and compares it with the facts before a test sees either. Sources
 * run at 44.1 kHz and results at 48 kHz, so trims and lengths are counted in frames of the result.
 */
import { join } from "node:path";
import type { NormalizeSoundOptions } from "@corvane/agent/audioEngine";
import { SOUND_GENERATION_PROFILE_IDS, trustedGeneratedNormalizationSchema } from "@corvane/sound-catalog";
import { expect, test } from "vitest";
import { decibels } from "../dsp/testing/levels.ts";
import { levelAt } from "../sampler/testing/sound.ts";
import { loadSampleBuffer } from "./loadSample.ts";
import { normalizeSoundCandidate } from "./normalizeSoundCandidate.ts";
import { writeSound } from "./soundWriter.ts";
import { testFolder } from "./testing/soundFiles.ts";

const SOURCE_RATE = 44_100;
const { one_shot: ONE_SHOT, sample: SAMPLE, loop: LOOP } = SOUND_GENERATION_PROFILE_IDS;

/** A tone between two silences, on the left alone. */
async function candidate(leadSeconds: number, toneSeconds: number, amplitude = 0.1) {
  const path = join(testFolder(), "encoded.wav");
  const end = leadSeconds + toneSeconds;
  // Half a second of silence follows the tone in any case: 0.25 and 1 make 1.75 seconds, or 77,175
  // frames.
  const side = Float32Array.from({ length: Math.round((end + 0.5) * SOURCE_RATE) }, (_, frame) => {
    const second = frame / SOURCE_RATE;
    // The phase counts from the start of the tone, which thus begins at zero and without a jump.
    return second >= leadSeconds && second < end ? amplitude * Math.sin(2 * Math.PI * 500 * (second - leadSeconds)) : 0;
  });
  const options = { container: "wav", encoding: "int24", channels: 2, sampleRate: SOURCE_RATE } as const;
  await writeSound(path, options, [[side, new Float32Array(side.length)]]);
  return path;
}

async function normalized(inputFilePath: string, fields: Partial<NormalizeSoundOptions>) {
  const outputFilePath = join(testFolder(), "normalized.wav");
  // The fields come last, so that a test can replace the profile.
  const options = { inputFilePath, outputFilePath, profileId: ONE_SHOT, profileVersion: "1", ...fields } as const;
  const facts = trustedGeneratedNormalizationSchema.parse(await normalizeSoundCandidate(options));
  const sound = await loadSampleBuffer(1, outputFilePath);
  expect([sound.channels.length, sound.sampleRate, sound.frameCount]).toEqual([
    facts.outputChannels,
    48_000,
    facts.outputFrameCount,
  ]);
  return { facts, sound: sound.channels[0] };
}

// An amplitude of 0.1 is -20 dB, so 19 dB bring it to the peak of -1. In mono the silent right
// side halves it to -26 dB, which takes 25.
test.each([
  [ONE_SHOT, 1, 25],
  [SAMPLE, 2, 19],
])("%s: without the silence around it, at full level, with soft edges", async (profileId, channels, gainDb) => {
  const { facts, sound } = await normalized(await candidate(0.25, 1), { profileId });
  expect(facts).toMatchObject({
    profileId,
    sourceChannels: 2,
    sourceSampleRate: SOURCE_RATE,
    sourceDurationSeconds: 1.75,
  });
  expect(facts.outputChannels).toBe(channels);
  expect(facts.outputDurationSeconds).toBeCloseTo(1, 1);
  expect(facts.trimStartFrames / 48_000).toBeCloseTo(0.25, 2);
  expect(facts.trimEndFrames / 48_000).toBeCloseTo(0.5, 1);
  expect(facts.gainDb).toBeCloseTo(gainDb, 1);
  expect(facts.peakDbfs).toBeCloseTo(-1, 5);
  // Leaves out both ends, where the soft edges would lower the level.
  expect(levelAt(500, sound.subarray(1000, 40_000))).toBeCloseTo(-1, 1);
  expect([sound[0], sound.at(-1)]).toEqual([0, 0].map((edge) => expect.closeTo(edge, 5)));
});

test("a loop has exactly the frames asked for, and keeps a rest before its first beat", async () => {
  const loop = (path: string, targetFrameCount: number) => normalized(path, { profileId: LOOP, targetFrameCount });
  const late = await candidate(0.02, 2);
  const cut = await loop(late, 48_001);
  expect(cut.facts.outputFrameCount).toBe(48_001);
  expect(cut.facts.trimStartFrames / 48_000).toBeCloseTo(0.02, 2);
  expect(cut.sound.at(-1)).toBeCloseTo(0, 5);
  // About 10 ms before the end there is still sound, so the fade at the cut has to be shorter than
  // that.
  expect(Math.abs(cut.sound.at(-500)!)).toBeGreaterThan(0);

  const padded = await loop(late, 300_000);
  expect(padded.facts).toMatchObject({ outputFrameCount: 300_000, trimEndFrames: 0 });
  // 300,000 frames are 6.25 seconds, far more than the source has. By frame 200,000 its sound is
  // long over, and the rest must be exact zeros.
  expect(padded.sound.subarray(200_000).every((sample) => sample === 0)).toBe(true);

  // A lead of 0.02 seconds was trimmed above, but one of 0.5 counts as a rest and stays.
  expect((await loop(await candidate(0.5, 1), 96_000)).facts.trimStartFrames).toBe(0);
});

test("what is too long is cut, and silence stays silence with numbers that can be stored", async () => {
  const long = await normalized(await candidate(0, 11), {});
  expect(long.facts.outputFrameCount).toBe(480_000);
  const silent = await normalized(await candidate(0, 1, 0), { profileId: SAMPLE });
  // The logarithm of a peak of zero would be minus infinity, so a floor of -120 stands for it,
  // without any gain.
  expect(silent.facts).toMatchObject({ gainDb: 0, peakDbfs: -120, trimStartFrames: 0, trimEndFrames: 0 });
  const faint = await normalized(await candidate(0, 1, 1e-4), {});
  // Mixing to mono halves 1e-4, which gives about -86 dB. The gain ends at 40 dB, so the peak
  // stays near -46 instead of reaching -1.
  expect(faint.facts.peakDbfs).toBeCloseTo(decibels(0.5e-4) + 40, 1);
});

test("unknown profiles and lengths that can't be made are refused", async () => {
  const path = await candidate(0, 0.1);
  // An unknown profile, then a loop without a length, with none at all, and with one frame more
  // than 30 seconds.
  for (const fields of [
    { profileId: "ravo.generated-noise.v1" as typeof LOOP },
    { profileId: LOOP },
    { profileId: LOOP, targetFrameCount: 0 },
    { profileId: LOOP, targetFrameCount: 1_440_001 },
  ]) {
    await expect(normalized(path, fields)).rejects.toMatchObject({ code: "invalid_request" });
  }
});
