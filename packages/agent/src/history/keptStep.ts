import type { EntitySnapshots, HistoryStepBasis } from "@corvane/project-ops";
import { hasOnlyMoved } from "./planTracks.ts";
import type { HistoryRestoreRequest } from "./restoreRequest.ts";

/** Stands for a step that the store keeps, by the client operation id of its change. */
export interface KeptStep {
  readonly keptFor: string;
  /** With its sides swapped: of an undo, the change that it took back. */
  readonly isTurned: boolean;
}

export const isKeptStep = (step: object): step is KeptStep => "keptFor" in step;

/** An undo or redo as the page asks the store for it. */
export interface AskedRestore extends Omit<HistoryRestoreRequest, "bases"> {
  readonly bases: readonly (HistoryStepBasis | KeptStep)[];
}

/**
 * Whether the step only brings or takes tracks, with all that is on them. The page can't show its undo before the store has
 * done it, and needs no more of it than its name: with all tracks that made room, the step of a long song is large.
 */
export function bringsOnlyTracks({ before, after }: HistoryStepBasis): boolean {
  const tracks = { ...before.tracks, ...after.tracks };
  const isWhole = (id: string | null | undefined) =>
    id != null && Object.hasOwn(tracks, id) && !(before.tracks[id] && after.tracks[id]);
  const isOnWhole = ({ clips, automationLanes }: EntitySnapshots) =>
    [...Object.values(clips), ...Object.values(automationLanes)].every(({ trackId }) => isWhole(trackId));
  const ids = Object.keys(tracks);
  return (
    !(before.project || after.project) &&
    ids.some(isWhole) &&
    isOnWhole(before) &&
    isOnWhole(after) &&
    ids.every((id) => isWhole(id) || hasOnlyMoved(before.tracks[id], after.tracks[id]))
  );
}
