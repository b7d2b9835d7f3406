/*
 * Works out the next state of a velocity drag from the last one and the pointer, without changing
 * what it is given. Painting adds to the preview, so each result has to be passed to the next
 * call.
 */
import { clampVelocity, nearestNoteInLane, velocityFromY } from "./hitTesting.ts";
import type { Notes, Point, RollView } from "./rollView.ts";

export type VelocityPreview = ReadonlyMap<string, number>;

type VelocityDragStart =
  /** All dragged notes become louder or softer by as much. */
  | {
      readonly mode: "drag";
      readonly activeNoteId: string;
      readonly y: number;
      readonly originalVelocities: VelocityPreview;
    }
  /** The pointer sets the velocity of each note that it passes. */
  | { readonly mode: "set"; readonly activeNoteId: string };

export interface VelocityDrag {
  readonly start: VelocityDragStart;
  readonly draggedIds: readonly string[];
  readonly preview: VelocityPreview;
}

const UNKNOWN_VELOCITY = 64;

export function dragVelocities(drag: VelocityDrag, pointer: Point, notes: Notes, view: RollView): VelocityDrag {
  const { start, draggedIds, preview } = drag;
  const velocity = velocityFromY(pointer.y, view);
  if (start.mode === "drag") {
    // Counted from where the drag began, not from the last preview: notes that were stopped at a
    // limit regain their distance when the pointer returns.
    const delta = velocity - velocityFromY(start.y, view);
    const moved = draggedIds.map((id): [string, number] => [
      id,
      clampVelocity((start.originalVelocities.get(id) ?? UNKNOWN_VELOCITY) + delta),
    ]);
    return { ...drag, preview: new Map(moved) };
  }
  const activeNoteId = nearestNoteInLane(pointer, notes, view)?.id ?? start.activeNoteId;
  // A note that is passed again gets the newer velocity, but its id is listed once.
  return {
    start: { mode: "set", activeNoteId },
    draggedIds: draggedIds.includes(activeNoteId) ? draggedIds : [...draggedIds, activeNoteId],
    preview: new Map([...preview, [activeNoteId, velocity]]),
  };
}
