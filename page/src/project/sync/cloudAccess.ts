import { describeApiError } from "../../api/agentApiError.ts";
import { currentAgentApiService } from "../../api/agentApiServiceHolder.ts";
import type { CloudProject } from "../core/catalog/cloudProjectList.ts";

/**
 * "denied": the project is somebody else's. "gone": the hosted service has none that the user could open. "offline": it can't be
 * asked now.
 */
type CloudAccess = "allowed" | "denied" | "gone" | "offline";

export interface CloudProjectAccess {
  readonly access: CloudAccess;
  /** Of a project that may be opened. */
  readonly project?: CloudProject & { readonly userId: string };
}

/** A project that is on this device isn't kept from its user for longer. */
const KNOWN_PROJECT_PATIENCE_MS = 3000;

/** Whether the hosted service lets the user open a project, asked before it is opened. */
export async function askForCloudAccess(
  projectId: string,
  userId: string,
  { isOnThisDevice }: { readonly isOnThisDevice: boolean },
): Promise<CloudProjectAccess> {
  const answer = ask(projectId, userId);
  return isOnThisDevice ? Promise.race([answer, offlineAfter(KNOWN_PROJECT_PATIENCE_MS)]) : answer;
}

async function ask(projectId: string, userId: string): Promise<CloudProjectAccess> {
  const service = currentAgentApiService();
  if (!service) return { access: "offline" };
  try {
    const project = await service.getProject(projectId);
    return project.userId === userId ? { access: "allowed", project } : { access: "denied" };
  } catch (error) {
    const { status } = describeApiError(error);
    return { access: status === 404 ? "gone" : status === 403 ? "denied" : "offline" };
  }
}

const offlineAfter = (ms: number): Promise<CloudProjectAccess> =>
  new Promise((resolve) => setTimeout(() => resolve({ access: "offline" }), ms));
