import type { ClipRecord, ProjectMetadataRecord, TrackRecord } from "@corvane/project-ops";
import type { AcceptedWorkingState } from "../../core/projection/acceptedWorkingState.ts";
import type { ProjectSession } from "../../core/projectSession.ts";

/** The project as an import finds it. */
export interface ImportBasis {
  readonly projectId: string;
  readonly trackOrder: readonly string[];
  readonly tracks: ReadonlyMap<string, TrackRecord>;
  readonly clips: ReadonlyMap<string, ClipRecord>;
  readonly metadata: ProjectMetadataRecord | null;
}

export const importBasisOf = (
  { projectId }: Pick<ProjectSession, "projectId">,
  { trackOrder, tracks, clips, metadata }: AcceptedWorkingState,
): ImportBasis => ({ projectId, trackOrder, tracks, clips, metadata });
