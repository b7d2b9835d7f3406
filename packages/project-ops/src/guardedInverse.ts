import type { ProjectOperation } from "./operationForms.ts";
import type {
  AutomationLaneRecord,
  ClipRecord,
  EngineProjectSnapshot,
  ProjectMetadataRecord,
  TrackRecord,
} from "./records.ts";

/** What a batch touched; a list that is absent is empty. */
export interface AffectedEntityIds {
  readonly trackIds?: readonly string[];
  readonly deletedTrackIds?: readonly string[];
  readonly clipIds?: readonly string[];
  readonly deletedClipIds?: readonly string[];
  readonly automationLaneIds?: readonly string[];
  readonly deletedAutomationLaneIds?: readonly string[];
  readonly projectUpdated?: boolean;
}

/** The touched entities that exist on one side of a batch, by id. */
export interface EntitySnapshots {
  readonly tracks: Readonly<Record<string, TrackRecord>>;
  readonly clips: Readonly<Record<string, ClipRecord>>;
  readonly automationLanes: Readonly<Record<string, AutomationLaneRecord>>;
  /** On both sides when the batch updated the project, else on neither. */
  readonly project?: ProjectMetadataRecord;
}

/** What takes a batch back, with what it touched as it was before and after. Receipts keep it in this form. */
export interface GuardedProjectInverse {
  readonly supported: boolean;
  /** Why the batch can't be taken back. */
  readonly reason?: string;
  readonly inverseOps: readonly ProjectOperation[];
  readonly beforeSnapshots: EntitySnapshots;
  readonly afterSnapshots: EntitySnapshots;
}

export function buildGuardedProjectInverse(
  _before: EngineProjectSnapshot,
  _after: EngineProjectSnapshot,
  _affected: AffectedEntityIds,
): GuardedProjectInverse {
  throw new Error("not built yet");
}
