import type { ProjectOperation } from "@corvane/project-ops";

/** Does nothing. */
export const leaveTrack = (trackId: string): ProjectOperation => ({ type: "track.update", trackId, updates: {} });

export const doesNothing = (op: ProjectOperation | undefined): boolean =>
  op?.type === "track.update" && Object.values(op.updates).every((value) => value === undefined);
