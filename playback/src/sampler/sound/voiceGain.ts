import { pageBuildSettings } from "@corvane/page/desktop";
import { clampNumber } from "@corvane/sound-catalog";

export type SamplerGainModel = "legacy" | "sf2-fluid-compat";

/** How a note's velocity and a sample's own attenuation become loudness: settled when the page is built. */
export const samplerGainModel: SamplerGainModel =
  pageBuildSettings.samplerGainModel.trim().toLowerCase() === "legacy" ? "legacy" : "sf2-fluid-compat";

/** Players of sound banks have always taken a bank's attenuation for less than it says, and banks are made by ear. */
const HEARD_ATTENUATION = 0.4;
const SILENCE_CENTIBELS = 960;

export interface SampleVoiceLevels {
  /** From 0 to 1. */
  readonly velocity: number;
  /** Linear. */
  readonly sampleGain: number;
  readonly initialAttenuationCb?: number;
}

export function computeSampleVoiceGain(
  { velocity, sampleGain, initialAttenuationCb = 0 }: SampleVoiceLevels,
  model = samplerGainModel,
): number {
  const attenuation = Math.max(0, initialAttenuationCb);
  if (model === "legacy") return velocity * sampleGain * centibelsToGain(attenuation);
  return sampleGain * centibelsToGain(HEARD_ATTENUATION * attenuation + velocityAttenuation(velocity));
}

/** The loudness follows the velocity's square. */
const velocityAttenuation = (velocity: number): number =>
  velocity <= 0 ? SILENCE_CENTIBELS : Math.min(SILENCE_CENTIBELS, Math.max(0, -400 * Math.log10(velocity)));

/** Factors from centibels of attenuation. */
export const centibelsToGain = (centibels: number): number => 10 ** (-centibels / 200);

/** The track's Dynamics knob bends velocities: at 0 to their squares, at 1 to their roots. */
export const applyDynamics = (velocity: number, dynamics: number): number =>
  clampNumber(velocity, 0, 1, 0.5) ** (2 ** (1 - 2 * clampNumber(dynamics, 0, 1, 0.5)));
