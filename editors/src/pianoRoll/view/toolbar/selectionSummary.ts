/*
 * Puts a selection and a grid into words for the toolbar. One note is described by pitch, length
 * and velocity, several by their number and the range of their velocities. Lengths are told in
 * grid steps where they fit and in plain beats otherwise.
 */
import { TEXT_ROUNDING_BEATS } from "@corvane/midi-shared";
import { findGridValue, GRID_VALUES } from "../../../music/index.ts";
import { pitchLabel } from "../../model/geometry/pitches.ts";
import type { Notes } from "../../model/gestures/rollView.ts";

interface SelectionSummary {
  readonly text: string;
  /** For assistive technology, in whole words. */
  readonly label: string;
}

/** Null without a selection. The grid is in beats; 0 is none. */
export function formatSelectionSummary(notes: Notes, grid: number): SelectionSummary | null {
  const [first] = notes;
  if (!first) return null;
  if (notes.length === 1) {
    const { pitch, durationBeats, velocity } = first;
    const [name, length] = [pitchLabel(pitch), lengthText(durationBeats, grid)];
    return {
      text: `${name} · L ${length} · Vel ${velocity}`,
      label: `${name}, length ${length}, velocity ${velocity}. Open note inspector`,
    };
  }
  let [softest, loudest] = [first.velocity, first.velocity];
  for (const { velocity } of notes) {
    softest = Math.min(softest, velocity);
    loudest = Math.max(loudest, velocity);
  }
  // Equal velocities give a single number; 60 to 100 gives "60–100" on screen and "60 to 100" in
  // the spoken label.
  const range = (joint: string) => (softest === loudest ? `${softest}` : `${softest}${joint}${loudest}`);
  return {
    text: `${notes.length} selected · Vel ${range("–")}`,
    label: `${notes.length} notes selected, velocity ${range(" to ")}. Open note inspector`,
  };
}

/** In steps of the grid where it fits them: "1/8", "3 × 1/16", "0.3 beats". */
function lengthText(beats: number, grid: number): string {
  // With a grid of 0.25, a length of 0.75 makes 3 steps and fits exactly. A length of 0.1 rounds
  // to 0 steps and is told in beats, as is everything when the grid is off.
  const steps = grid > 0 ? Math.round(beats / grid) : 0;
  if (steps > 0 && Math.abs(beats - steps * grid) <= TEXT_ROUNDING_BEATS) {
    const [whole, step] = [findGridValue(steps * grid), findGridValue(grid)];
    // A length that is itself a grid value takes that name before it is counted in steps.
    if (whole) return whole.label;
    if (step) return `${steps} × ${step.label}`;
  }
  // Rounded to three decimals: a third of a beat reads 0.333.
  return `${Math.round(beats * 1000) / 1000} beats`;
}

/**
 * A grid that isn't among the known values reads like the one that is off.
 */
export const gridLabel = (grid: number): string => findGridValue(grid)?.label ?? GRID_OFF_LABEL;
/**
 * The list must contain a value of 0, or loading this module throws.
 */
const GRID_OFF_LABEL = GRID_VALUES.find(({ value }) => value === 0)!.label;
