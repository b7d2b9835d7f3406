import { describeApiError } from "../../../api/agentApiError.ts";
import { getAgentApiService } from "../../../api/agentApiServiceHolder.ts";
import { storedConfirmedRevision } from "./projectSync.ts";

export const LOCAL_COPY_IS_NEWER = "This device has the newer copy.";

/**
 * Whether the hosted service has fallen behind this device, as after a restored backup, or has the project no more. Then
 * neither copy can be put on top of the other, and only a new project saves the work.
 */
export async function isLocalCopyNewer(projectId: string): Promise<boolean> {
  try {
    const { revision } = await getAgentApiService().getProject(projectId);
    return revision < ((await storedConfirmedRevision(projectId)) ?? 0);
  } catch (error) {
    return describeApiError(error).status === 404;
  }
}
