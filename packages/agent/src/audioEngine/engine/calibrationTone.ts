/*
 * Holds a calibration tone to 20 to 12000 Hz and gain 0 to 1, falling back to 440 and 0.15.
 */
import { clampNumber } from "@corvane/sound-catalog";

export interface CalibrationTone {
  frequencyHz: number;
  gain: number;
}

export function clampToneFrequency(frequencyHz?: number): number {
  return clampNumber(frequencyHz, 20, 12000, 440);
}

export function clampToneGain(gain?: number): number {
  return clampNumber(gain, 0, 1, 0.15);
}
