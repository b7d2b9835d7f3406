import type {
  AudioGeneration,
  AutomationLaneRecord,
  ClipRecord,
  ConfirmedRevision,
  TrackRecord,
  WorkingGeneration,
} from "@corvane/project-ops";

/** Everything in the open project that can be looked up by its id. */
export interface ProjectEntities {
  readonly tracks: ReadonlyMap<string, TrackRecord>;
  readonly clips: ReadonlyMap<string, ClipRecord>;
  readonly automationLanes: ReadonlyMap<string, AutomationLaneRecord>;
}

/** Ids in the order in which they are shown. */
export interface ProjectLists {
  readonly tracksByProject: ReadonlyMap<string, readonly string[]>;
  readonly clipsByTrack: ReadonlyMap<string, readonly string[]>;
  readonly automationLanesByTrack: ReadonlyMap<string, readonly string[]>;
  /** Lanes that belong to no track. */
  readonly masterAutomationLaneIds: readonly string[];
}

/** The page's copy of the open project. Only the project client writes it; records are never changed in place. */
export interface ProjectReplicaState {
  /** The editing session that the copy belongs to; null while no project is open. */
  readonly session: ProjectSession | null;
  readonly entities: ProjectEntities;
  readonly lists: ProjectLists;
  readonly confirmedRevision: ConfirmedRevision;
  readonly workingGenerationByProject: ReadonlyMap<string, WorkingGeneration>;
}

export interface ProjectSession {
  readonly projectId: string;
  /** Another one each time a project is opened. */
  readonly sessionId: string;
}

/** What of the project changed, as the sound sees it. */
export interface ProjectionChange {
  readonly stamp: ProjectionStamp;
  /** Clips that sound otherwise or elsewhere, and whether tracks came, went or moved. */
  readonly geometry: { readonly clipIds: readonly string[]; readonly trackListChanged: boolean } | null;
  /** Ids of tracks whose instrument, mixing values or effects changed. */
  readonly instrument: readonly string[];
  readonly params: readonly string[];
  readonly effects: readonly string[];
  readonly automation: boolean;
  readonly transport: { readonly tempo: boolean; readonly meter: boolean; readonly loop: boolean };
}

interface ProjectionStamp extends ProjectSession {
  readonly workingGeneration: WorkingGeneration;
}

export interface StampedProjectionChange extends ProjectionChange {
  readonly stamp: ProjectionStamp & { readonly audioGeneration: AudioGeneration };
}
