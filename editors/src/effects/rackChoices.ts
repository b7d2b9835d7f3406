// Choices that stand on a control as positions or are kept as numbers.
import { clamp01 } from "@corvane/page/ui";
import {
  DELAY_SYNC_DIVISIONS,
  type DelaySyncDivision,
  effectPresetIdsForKind,
  FILTER_MODES,
  type FilterMode,
} from "@corvane/sound-catalog";

const LAST_FILTER_MODE = FILTER_MODES.length - 1;

export const FILTER_MODE_OPTIONS: readonly { readonly value: FilterMode; readonly label: string }[] = [
  { value: "lowpass", label: "LP" },
  { value: "highpass", label: "HP" },
  { value: "bandpass", label: "BP" },
  { value: "notch", label: "Notch" },
];

export const filterModePosition = (mode: FilterMode): number =>
  Math.max(0, FILTER_MODES.indexOf(mode)) / LAST_FILTER_MODE;

export const filterModeFromPosition = (position: number): FilterMode =>
  FILTER_MODES[Math.round(LAST_FILTER_MODE * clamp01(position))] ?? "lowpass";

/** The curves have the names of the presets that use them. */
export const DISTORTION_CURVE_NAMES: readonly string[] = effectPresetIdsForKind("distortion");

export const distortionCurveName = (curve: number): string =>
  DISTORTION_CURVE_NAMES[Math.min(3, Math.max(0, Math.round(curve)))] ?? "Soft";

/** Its place in the list of note values. A quarter for one that isn't there. */
export function noteDivisionPosition(division: string = "1/4"): number {
  const index = DELAY_SYNC_DIVISIONS.indexOf(division as DelaySyncDivision);
  return index < 0 ? DELAY_SYNC_DIVISIONS.indexOf("1/4") : index;
}
