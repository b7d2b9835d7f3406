import type { ProjectMutationResult } from "../engine.ts";
import type { AffectedEntityIds } from "../guardedInverse.ts";

/** What a batch touched, in the form in which its inverse and its history step are asked for. */
export function affectedIds(result: ProjectMutationResult): AffectedEntityIds {
  return {
    trackIds: result.affectedTrackIds,
    deletedTrackIds: result.deletedTrackIds,
    clipIds: result.affectedClipIds,
    deletedClipIds: result.deletedClipIds,
    automationLaneIds: result.affectedAutomationLaneIds,
    deletedAutomationLaneIds: result.deletedAutomationLaneIds,
    projectUpdated: result.projectUpdated,
  };
}
