import type { OperationOf } from "@corvane/project-ops";
import type { HistoryOptions } from "../history/recordHistoryStep.ts";
import type { ProjectMutationOutcome } from "../mutations/mutationOutcome.ts";
import { submitProjectOps } from "../mutations/submitProjectMutation.ts";

export type ProjectSettings = OperationOf<"project.update">["updates"];

/** A knob that is turned for a while becomes one change on its way to the hosted service. */
export function queueProjectMetadataUpdate(
  projectId: string,
  updates: ProjectSettings,
  { history }: { readonly history?: HistoryOptions } = {},
): Promise<ProjectMutationOutcome> {
  const coalesceKey = `project:${projectId}:metadata`;
  return submitProjectOps(
    projectId,
    [{ type: "project.update", updates }],
    { metadata: updates },
    { coalesceKey, history },
  );
}
