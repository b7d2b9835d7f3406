import type { ProjectOperation } from "@corvane/project-ops";

/** Does nothing. */
export const leaveTrack = (trackId: string): ProjectOperation => ({ type: "track.update", trackId, updates: {} });

export const doesNothing = (op: ProjectOperation | undefined): boolean =>
  op?.type === "track.update" && Object.values(op.updates).every((value) => value === undefined);

/** An undo that changes nothing, since others have changed the same: it counts once they take that back. */
export const TELL_UNDO: ProjectOperation = { type: "project.update", updates: {} };

export const isUndoTold = (ops: readonly ProjectOperation[]): boolean =>
  ops.some((op) => op.type === "project.update" && Object.keys(op.updates).length === 0);
