import type { ProjectedNote } from "@corvane/page/project/read";
import { PIANO_KEY_COLUMN_WIDTH, TIMELINE_HEADER_HEIGHT } from "../../timeline/grid/measures.ts";
import { noteAtPosition, velocityHandleAtPosition } from "../model/gestures/hitTesting.ts";
import { isInVelocityLane, type Notes, type Point, type RollView } from "../model/gestures/rollView.ts";

export const isInHeader = ({ y }: Point): boolean => y <= TIMELINE_HEADER_HEIGHT;

/** The grid of notes and the velocity lane below it. */
export const isBesideKeys = ({ x }: Point): boolean => x > PIANO_KEY_COLUMN_WIDTH;

export const isInNoteGrid = (point: Point, view: RollView): boolean =>
  isBesideKeys(point) && !isInHeader(point) && !isInVelocityLane(point.y, view);

/** Notes that have been scrolled below the keys or the ruler can't be taken there. */
export const visibleNoteAt = (point: Point, notes: Notes, view: RollView): ProjectedNote | undefined =>
  isInNoteGrid(point, view) ? noteAtPosition(point, notes, view) : undefined;

export const visibleVelocityHandleAt = (point: Point, notes: Notes, view: RollView): ProjectedNote | undefined =>
  isBesideKeys(point) ? velocityHandleAtPosition(point, notes, view) : undefined;
