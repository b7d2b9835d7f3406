import { describeApiError } from "../../../api/agentApiError.ts";
import { getAgentApiService } from "../../../api/agentApiServiceHolder.ts";
import { storedConfirmedRevision } from "./projectSync.ts";

export const LOCAL_COPY_IS_NEWER = "This device has the newer copy.";
export const CLOUD_COPY_IS_GONE = "This project was deleted on another device. This device still has it.";

/**
 * "outdated": the hosted service has fallen behind this device, as after a restored backup, or has the project no more. Then
 * neither copy can be put on top of the other, and only a new project saves the work.
 */
type CloudCopy = "usable" | "outdated" | "unreachable";

export async function askForCloudCopy(projectId: string): Promise<CloudCopy> {
  let revision: number;
  try {
    ({ revision } = await getAgentApiService().getProject(projectId));
  } catch (error) {
    return describeApiError(error).status === 404 ? "outdated" : "unreachable";
  }
  return revision < ((await storedConfirmedRevision(projectId)) ?? 0) ? "outdated" : "usable";
}

export const isLocalCopyNewer = async (projectId: string): Promise<boolean> =>
  (await askForCloudCopy(projectId)) === "outdated";
