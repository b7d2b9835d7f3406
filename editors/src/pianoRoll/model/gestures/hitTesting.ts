import type { ProjectedNote } from "@corvane/page/project/read";
import { VELOCITY_LANE_PADDING } from "../../../timeline/grid/measures.ts";
import { isInVelocityLane, type Notes, noteRectangle, type Point, type RollView, xOfBeat } from "./rollView.ts";

/** Beyond this distance, in either direction, a press has become a drag. */
export const DRAG_THRESHOLD_PX = 3;
const RESIZE_EDGE_PX = 6;
/** How far from its note's beginning a velocity can be taken. */
export const VELOCITY_HANDLE_REACH_PX = 8;

export type ResizeHandle = "left" | "right";

export const hasCrossedDragThreshold = (from: Point, to: Point): boolean =>
  Math.max(Math.abs(to.x - from.x), Math.abs(to.y - from.y)) >= DRAG_THRESHOLD_PX;

export function noteAtPosition({ x, y }: Point, notes: Notes, view: RollView): ProjectedNote | undefined {
  if (isInVelocityLane(y, view)) return undefined;
  return notes.find((note) => {
    const box = noteRectangle(note, view);
    return box && x >= box.x && x <= box.x + box.width && y >= box.y && y <= box.y + box.height;
  });
}

/** A short note is pulled by its left edge as far as that reaches, so that it can still be moved right. */
export function resizeHandleAtPosition({ x, y }: Point, note: ProjectedNote, view: RollView): ResizeHandle | null {
  const box = isInVelocityLane(y, view) ? null : noteRectangle(note, view);
  if (!box || y < box.y || y > box.y + box.height) return null;
  const right = box.x + box.width;
  if (x >= box.x && x <= box.x + RESIZE_EDGE_PX) return "left";
  return x >= right - RESIZE_EDGE_PX && x <= right ? "right" : null;
}

/** The nearer one. Where notes can be moved, too, the edges of a short one leave half of it for that. */
export function pulledEdgeAtPosition(
  point: Point,
  note: ProjectedNote,
  view: RollView,
  activeTool: "select" | "pencil",
): ResizeHandle | null {
  const box = resizeHandleAtPosition(point, note, view) && noteRectangle(note, view);
  if (!box) return null;
  const [fromStart, toEnd] = [point.x - box.x, box.x + box.width - point.x];
  if (activeTool === "select" && Math.min(fromStart, toEnd) > box.width / 4) return null;
  return fromStart < toEnd ? "left" : "right";
}

/** The note whose stem in the velocity lane can be taken there. */
export const velocityHandleAtPosition = (point: Point, notes: Notes, view: RollView): ProjectedNote | undefined =>
  nearestInLane(point, notes, view, VELOCITY_HANDLE_REACH_PX);

export const nearestNoteInLane = (point: Point, notes: Notes, view: RollView): ProjectedNote | undefined =>
  nearestInLane(point, notes, view, Number.POSITIVE_INFINITY);

function nearestInLane({ x, y }: Point, notes: Notes, view: RollView, reach: number): ProjectedNote | undefined {
  if (!isInVelocityLane(y, view)) return undefined;
  let nearest: ProjectedNote | undefined;
  let shortest = Number.POSITIVE_INFINITY;
  for (const note of notes) {
    const distance = Math.abs(xOfBeat(note.startBeats, view) - x);
    if (distance <= reach && distance < shortest) [nearest, shortest] = [note, distance];
  }
  return nearest;
}

/** What the lane's height has for velocities. */
export const usableLaneHeight = ({ velocityLaneHeight }: Pick<RollView, "velocityLaneHeight">): number =>
  Math.max(1, Math.max(1, velocityLaneHeight) - 2 * VELOCITY_LANE_PADDING);

export function velocityFromY(y: number, view: RollView): number {
  const lane = Math.max(1, view.velocityLaneHeight);
  const above = Math.max(VELOCITY_LANE_PADDING, Math.min(lane - VELOCITY_LANE_PADDING, view.height - y));
  const velocity = ((above - VELOCITY_LANE_PADDING) / usableLaneHeight(view)) * 127;
  return clampVelocity(Math.round(velocity));
}

export const clampVelocity = (velocity: number): number => Math.min(127, Math.max(0, velocity));
