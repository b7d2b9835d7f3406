import type { ProjectOperation } from "@corvane/project-ops";

/** Does nothing. */
export const leaveTrack = (trackId: string): ProjectOperation => ({ type: "track.update", trackId, updates: {} });

export const doesNothing = (op: ProjectOperation | undefined): boolean =>
  op?.type === "track.update" && Object.values(op.updates).every((value) => value === undefined);

const TELL: ProjectOperation = { type: "project.update", updates: {} };

/** An undo that changes nothing, since others have changed the same: it counts once they take that back. */
export const TELL_UNDO: readonly ProjectOperation[] = [TELL];

/** The same of a redo. */
export const TELL_REDO: readonly ProjectOperation[] = [TELL, TELL];

const countTold = (ops: readonly ProjectOperation[]): number =>
  ops.filter((op) => op.type === "project.update" && Object.keys(op.updates).length === 0).length;

/** Also a redo. */
export const isUndoTold = (ops: readonly ProjectOperation[]): boolean => countTold(ops) > 0;

export const isRedoTold = (ops: readonly ProjectOperation[]): boolean => countTold(ops) > 1;
