/*
 * Draws a rectangle from the press to the pointer and makes a selection of it only at the release.
 * Moves touch nothing but the marquee store. What was selected at the press is kept, so that a
 * cancel can bring it back.
 */
import type { Gesture } from "@corvane/page/ui";
import type { Point } from "../../model/gestures/rollView.ts";
import {
  marqueeRectangle,
  noteMarqueeHits,
  resolveMarqueeSelection,
  velocityMarqueeHits,
} from "../../model/gestures/selectNotes.ts";
import { NO_GESTURE, type Roll } from "../interactionOptions.ts";

interface MarqueeOptions {
  readonly selectionMode: "notes" | "velocity";
  /** Adds to what is selected. */
  readonly isAdditive: boolean;
}

export function beginMarquee(roll: Roll, grab: Point, { selectionMode, isAdditive }: MarqueeOptions): Gesture {
  const { selectedNoteIds, anchorId, onSelectionChange } = roll.read();
  const before = { selectedNoteIds, anchorId };
  // Without adding, the former selection goes at the press already, also if no note is hit later.
  const kept = isAdditive ? before : { selectedNoteIds: [], anchorId: null };
  if (!isAdditive) onSelectionChange(kept);
  roll.marquee.set(marqueeRectangle(grab, grab));
  roll.show({ kind: "selecting", selectionMode });

  function finish() {
    roll.marquee.set(null);
    roll.show(NO_GESTURE);
  }
  return {
    move: (point) => roll.marquee.set(marqueeRectangle(grab, roll.pointOf(point))),
    end(point) {
      finish();
      // Read anew, since the notes may have changed since the press.
      const { notes } = roll.read();
      const findHits = selectionMode === "velocity" ? velocityMarqueeHits : noteMarqueeHits;
      const hits = findHits(notes, marqueeRectangle(grab, roll.pointOf(point)), roll.view());
      onSelectionChange(resolveMarqueeSelection(notes, kept, hits, isAdditive));
    },
    cancel() {
      finish();
      onSelectionChange(before);
    },
  };
}
