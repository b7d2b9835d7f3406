import type { HistoryGesture } from "@corvane/page/project/core";
import type { EditorSessionTarget } from "@corvane/page/project/read";
import type { Gesture, GesturePoint } from "@corvane/page/ui";
import { captureEditorTarget, isStillEdited } from "../../model/edit/editableTarget.ts";
import type { Point } from "../../model/gestures/rollView.ts";
import { type ClientPoint, clientPointOf, NO_GESTURE, type Roll, type ShownGesture } from "../interactionOptions.ts";
import { scrollAtEdge } from "../scrollAtEdge.ts";

/** Writes notes while the pencil is drawn. */
export interface Stroke {
  /** Does what is to be done at this place, in the order of the places. */
  visit(point: Point, at: ClientPoint, edits: StrokeEdits): void;
  /** When all its edits have landed, and are still shown. */
  finish(): void;
}

interface StrokeEdits {
  readonly history: HistoryGesture;
  /** What the stroke began on: its notes go there, whatever is shown by then. */
  readonly target: EditorSessionTarget | null;
  /** Runs after the edits before it, whatever becomes of them. The stroke's undo step stays open until then. */
  queue(edit: () => Promise<void>): void;
}

/** A fast pointer skips notes and cells; the way between two of its places is gone in steps of this size. */
const STEP_PX = 8;

/**
 * Draws a stroke from here on. It ends in one way only: what it has written is there, as one step to undo. Once another clip
 * is shown, as when another device deletes this one, it does nothing more.
 */
export function beginStroke(roll: Roll, press: GesturePoint, stroke: Stroke, shown: ShownGesture): Gesture {
  const { undoGroup } = roll.read();
  const history = undoGroup.start();
  const target = captureEditorTarget();
  let pending = Promise.resolve();
  const first = roll.pointOf(press);
  let last = first;
  let hasLeftRow = false;
  const edits: StrokeEdits = {
    history,
    target,
    queue(edit) {
      const release = history.reserve();
      pending = pending.then(edit).finally(release);
    },
  };
  roll.show(shown);
  stroke.visit(last, clientPointOf(press), edits);

  function end() {
    roll.show(NO_GESTURE);
    undoGroup.end(history);
    void pending.then(() => isStillEdited(target) && stroke.finish());
  }
  return {
    move(point) {
      if (!isStillEdited(target)) return;
      const next = roll.pointOf(point);
      // Who draws along the highest or lowest row in view wants to stay on it.
      hasLeftRow ||= Math.abs(next.y - first.y) > roll.view().rowLayout.rowHeight;
      scrollAtEdge(roll, next, hasLeftRow ? "both" : "horizontal");
      const steps = Math.max(1, Math.ceil(Math.hypot(next.x - last.x, next.y - last.y) / STEP_PX));
      for (let step = 1; step <= steps; step++) {
        const way = step / steps;
        const between = { x: last.x + (next.x - last.x) * way, y: last.y + (next.y - last.y) * way };
        stroke.visit(between, clientPointOf(point), edits);
      }
      last = next;
    },
    end,
    cancel: end,
  };
}
