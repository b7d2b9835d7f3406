/*
 * Puts the separate measurements of level, rhythm and tone together into one meter. Sound reaches
 * the level parts, the rhythm and the frequency bands directly, while the key and the pitch live
 * on the spectra that the bands pass on. Reading collects everything into the evidence, rounds it
 * for sending, and then derives the findings from it.
 */
import { AUDIO_EVIDENCE_FREQUENCY_BANDS, type SignalEvidence } from "@corvane/agent-contracts";
import { difference } from "./decibels.ts";
import { findFaults, type SignalFinding } from "./findings.ts";
import { createLevelParts, readLevel } from "./level/levelMeter.ts";
import { stereoImage } from "./level/stereoImage.ts";
import { createMeter, type MeasuredRange, type Meter, WHOLE_SOUND } from "./meter.ts";
import { Rhythm } from "./rhythm/rhythm.ts";
import { rounded } from "./rounded.ts";
import { FrequencyBands } from "./tone/frequencyBands.ts";
import { KeyFinder } from "./tone/keyFinder.ts";
import { PitchFinder } from "./tone/pitchFinder.ts";
import { findSpectralPeaks } from "./tone/spectralPeaks.ts";

/**
 * The findings are judged from this same evidence, so the two can't contradict each other about a
 * value.
 */
export interface SignalReading {
  evidence: SignalEvidence;
  findings: SignalFinding[];
}

/** The full measurement, for a clip, a track's effects or the master. */
export function createSignalMeter(sampleRate: number, range: MeasuredRange = WHOLE_SOUND): Meter<SignalReading> {
  const levelParts = createLevelParts(sampleRate);
  const rhythm = new Rhythm(sampleRate);
  const key = new KeyFinder();
  const pitch = new PitchFinder();
  // Called for each window. The powers lie in memory that is shared by all streams with this
  // window length and overwritten by the next window, so they have to be used up within the call.
  const bands = new FrequencyBands(sampleRate, (powers, binHz) => {
    const peaks = findSpectralPeaks(powers, binHz);
    // The energy of all bins, not only of the peaks: key and pitch compare their notes with it to
    // tell tones from noise.
    const energy = powers.reduce((sum, power) => sum + power, 0);
    key.add(peaks, energy);
    pitch.add(peaks, energy);
  });
  return createMeter(sampleRate, range, [...Object.values(levelParts), rhythm, bands], () => {
    const evidence = read();
    return { evidence, findings: findFaults(evidence, levelParts.activity.hasTail) };
  });

  function read(): SignalEvidence {
    const { totals, loudness, activity } = levelParts;
    const level = readLevel(levelParts);
    // Has to come before the pitch and the key are read: it fills up the last windows with
    // silence, and their spectra still add notes to both.
    const levels = bands.read();
    const { balance, correlation, width } = stereoImage(totals);
    // Keeps the offsets finite when no frame was measured.
    const frames = Math.max(1, totals.frames);
    // Silence and `plr` are derived from the level instead of being measured again: an activity
    // ratio of 0.75 gives a silence of 0.25.
    return {
      level,
      momentaryMax: { value: rounded(loudness.momentaryMax), unit: "LUFS", method: "ITU-R BS.1770-4 momentary" },
      shortTermMax: { value: rounded(loudness.shortTermMax), unit: "LUFS", method: "ITU-R BS.1770-4 short-term" },
      loudnessRange: { value: rounded(loudness.range), unit: "LU", method: "EBU Tech 3342" },
      plr: { value: rounded(difference(level.truePeak.value, level.integratedLoudness.value)), unit: "LU" },
      clippedSamples: { value: totals.clippedSamples, unit: "samples" },
      dcOffset: {
        left: rounded(totals.leftSum / frames, 6),
        right: rounded(totals.rightSum / frames, 6),
        unit: "linear",
      },
      activity: {
        active: level.activityRatio,
        silence: { value: rounded(1 - level.activityRatio.value, 4), unit: "ratio" },
        tail: { value: rounded(activity.tailRatio, 4), unit: "ratio" },
        tailWindowSeconds: rounded(activity.tailSeconds),
      },
      frequencyBands: AUDIO_EVIDENCE_FREQUENCY_BANDS.map((band, index) => ({
        ...band,
        energy: { value: rounded(levels[index]), unit: "dBFS" },
      })),
      stereo: {
        balance: { value: rounded(balance), unit: "dB" },
        correlation: { value: rounded(correlation, 4), unit: "ratio" },
        width: { value: rounded(width, 4), unit: "ratio" },
      },
      ...rhythm.read(),
      dominantPitch: pitch.read(),
      key: key.read(),
    };
  }
}
