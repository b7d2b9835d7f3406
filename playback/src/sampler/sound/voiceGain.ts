import { pageBuildSettings } from "@corvane/page/desktop";
import { clampNumber } from "@corvane/sound-catalog";

type SamplerGainModel = "legacy" | "sf2-fluid-compat";

/** How a note's velocity and a sample's own attenuation become loudness: settled when the page is built. */
const samplerGainModel: SamplerGainModel =
  pageBuildSettings.samplerGainModel.trim().toLowerCase() === "legacy" ? "legacy" : "sf2-fluid-compat";

/** Players of sound banks have always taken a bank's attenuation for less than it says, and banks are made by ear. */
const HEARD_ATTENUATION = 0.4;
export const SILENCE_CENTIBELS = 960;

interface SampleVoiceLevels {
  /** From 0 to 1. */
  readonly velocity: number;
  /** Linear. */
  readonly sampleGain: number;
  /** Below 0 it makes the sample louder. */
  readonly initialAttenuationCb?: number;
  /** How far the softest note lies below the loudest. */
  readonly velocityDepthCb?: number;
}

export function computeSampleVoiceGain(
  { velocity, sampleGain, initialAttenuationCb = 0, velocityDepthCb }: SampleVoiceLevels,
  model = samplerGainModel,
): number {
  if (model === "legacy") return velocity * sampleGain * centibelsToGain(initialAttenuationCb);
  const ofVelocity = velocityShare(velocityDepthCb) * velocityAttenuation(velocity);
  return sampleGain * centibelsToGain(HEARD_ATTENUATION * initialAttenuationCb + ofVelocity);
}

/** The loudness follows the velocity's square. */
const velocityAttenuation = (velocity: number): number =>
  velocity <= 0 ? SILENCE_CENTIBELS : Math.min(SILENCE_CENTIBELS, Math.max(0, -400 * Math.log10(velocity)));

/** Factors from centibels of attenuation. */
export const centibelsToGain = (centibels: number): number => 10 ** (-centibels / 200);

/** Banks count on it that a sound whose filter rings gets quieter by half of that. */
export const resonanceGain = (decibels = 0): number => 10 ** (-decibels / 40);

/** How much of its velocity a sample heeds: none when soft notes are as loud as hard ones. */
export const velocityShare = (velocityDepthCb = SILENCE_CENTIBELS): number => velocityDepthCb / SILENCE_CENTIBELS;

/**
 * The track's Dynamics knob bends velocities: at 0 to their squares, at 1 to their roots. This is what that does to the
 * loudness of a note, the same as when automation turns the knob in the host.
 */
export function dynamicsGain(velocity: number, dynamics: number, share = 1): number {
  const bend = 2 ** (1 - 2 * clampNumber(dynamics, 0, 1, 0.5));
  return velocity > 0 ? clampNumber(velocity, 0, 1, 0.5) ** (2 * share * (bend - 1)) : 1;
}
