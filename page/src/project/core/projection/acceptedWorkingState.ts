import type {
  AutomationLaneRecord,
  ClipRecord,
  ConfirmedRevision,
  ProjectMetadataRecord,
  TrackRecord,
  WorkingGeneration,
} from "@corvane/project-ops";

/** The open project as the views show it: its entities, and the order in which they stand. */
export interface WorkingProjection {
  readonly tracks: ReadonlyMap<string, TrackRecord>;
  readonly clips: ReadonlyMap<string, ClipRecord>;
  readonly automationLanes: ReadonlyMap<string, AutomationLaneRecord>;
  readonly trackOrder: readonly string[];
  readonly clipsByTrack: ReadonlyMap<string, readonly string[]>;
  readonly automationLanesByTrack: ReadonlyMap<string, readonly string[]>;
  /** Lanes that belong to no track. */
  readonly masterAutomationLaneIds: readonly string[];
}

/**
 * The open project as the store has it. What didn't change from one state to the next keeps its identity, also whole
 * maps and lists: by that, views and caches know what they needn't do again.
 */
export interface AcceptedWorkingState extends WorkingProjection {
  /** Null until it is known. */
  readonly workingGeneration: WorkingGeneration | null;
  readonly confirmedRevision: ConfirmedRevision;
  readonly metadata: ProjectMetadataRecord | null;
}
