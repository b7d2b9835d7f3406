/*
 * Turns what four listeners gather from the same sound into one reading of its level. The meter
 * feeds the listeners while rendering goes on, and the values are worked out from their state only
 * when it is read. Making the parts and reading them are separate steps, so that another meter can
 * add listeners of its own and still report the same level.
 */
import type { LevelEvidence } from "@corvane/agent-contracts";
import { amplitudeToDb, difference, powerToDb } from "../decibels.ts";
import { createMeter, type Listener, type MeasuredRange, type Meter, WHOLE_SOUND } from "../meter.ts";
import { rounded } from "../rounded.ts";
import { Activity } from "./activity.ts";
import { Loudness } from "./loudness.ts";
import { SampleTotals } from "./sampleTotals.ts";
import { TruePeakLevel } from "./truePeakLevel.ts";

/** A meter for taps where only the level matters: after a fader, on a bus. */
export function createLevelMeter(sampleRate: number, range: MeasuredRange = WHOLE_SOUND): Meter<LevelEvidence> {
  const parts = createLevelParts(sampleRate);
  return createMeter(sampleRate, range, Object.values(parts), () => readLevel(parts));
}

type LevelParts = ReturnType<typeof createLevelParts>;

export function createLevelParts(sampleRate: number) {
  // `satisfies` checks that each part can listen but keeps its own class, whose getters
  // `readLevel` needs.
  return {
    totals: new SampleTotals(),
    truePeak: new TruePeakLevel(),
    loudness: new Loudness(sampleRate),
    activity: new Activity(sampleRate),
  } satisfies Record<string, Listener>;
}

export function readLevel({ totals, truePeak, loudness, activity }: LevelParts): LevelEvidence {
  // Peak and rms stay unrounded until the crest factor is taken. A full-scale sine on both sides
  // has a peak of 0 dBFS and a power of 0.5, about -3 dBFS, hence a crest of 3 dB; silence gives
  // null for all three.
  const samplePeak = amplitudeToDb(totals.peak);
  const rms = powerToDb(totals.power);
  return {
    samplePeak: { value: rounded(samplePeak), unit: "dBFS" },
    truePeak: { value: rounded(amplitudeToDb(truePeak.peak)), unit: "dBTP" },
    rms: { value: rounded(rms), unit: "dBFS" },
    crestFactor: { value: rounded(difference(samplePeak, rms)), unit: "dB" },
    integratedLoudness: {
      value: rounded(loudness.integrated),
      unit: "LUFS",
      method: "ITU-R BS.1770-4-style gated",
    },
    activityRatio: { value: rounded(activity.activeRatio, 4), unit: "ratio" },
  };
}
