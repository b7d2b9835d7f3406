/*
 * Describes the quantize command for the toolbar: its label, its tooltip, whether it is blocked,
 * and the function that runs it. One reason, worked out first, drives the tooltip, the blocked
 * state and the run function, so they can't disagree.
 */
import type { PianoRollToolbarData } from "./PianoRollToolbar.tsx";
import { gridLabel } from "./selectionSummary.ts";

export interface QuantizeAction {
  readonly label: string;
  /** What it would do, or why it can't. */
  readonly title: string;
  readonly isBlocked: boolean;
  readonly run: () => void;
}

interface QuantizeInput {
  readonly data: PianoRollToolbarData | null;
  readonly quantization: number;
  readonly displayMode: "clip" | "track";
  readonly targetName?: string;
}

export function describeQuantize({ data, quantization, displayMode, targetName }: QuantizeInput): QuantizeAction {
  // Nothing selected means all notes in the wording; one selected note gives "Quantize 1" and "1
  // selected note".
  const count = data?.selectedNotes.length ?? 0;
  const reason = blockedReason(data, quantization, displayMode);
  const what = count === 0 ? "all notes" : `${count} selected ${count === 1 ? "note" : "notes"}`;
  return {
    label: count === 0 ? "Quantize all" : `Quantize ${count}`,
    title: reason ?? `Quantize ${what} in ${targetName || "the clip"} to ${gridLabel(quantization)}`,
    isBlocked: reason !== null,
    // The button stays clickable while blocked, so the reason is tested here again.
    run: () => {
      if (reason === null) data?.onQuantize(quantization);
    },
  };
}

/**
 * The first reason that applies wins, so in Track mode the grid and the notes aren't looked at.
 * The negated comparison also blocks NaN.
 */
function blockedReason(data: PianoRollToolbarData | null, grid: number, mode: "clip" | "track"): string | null {
  if (mode === "track") return "Notes are read-only in Track mode";
  if (!(grid > 0)) return "Set Grid to a value other than Off";
  return data?.notes.length ? null : "There are no notes to quantize";
}
