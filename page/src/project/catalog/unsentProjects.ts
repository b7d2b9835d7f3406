import { sleep } from "../../time/index.ts";
import { belongsToSignedInUser, isCloudOutboxDrainable, listCatalogProjects } from "../core/catalog/catalogClient.ts";
import { hasLocalProjectBridge, requireLocalProjectBridge } from "../core/store/localProjectBridge.ts";
import { flushAllProjectSync } from "../sync/coordinator/projectSyncCoordinator.ts";
import { isOffline } from "../sync/network.ts";

const SENDING_PATIENCE_MS = 2000;

/** The names of the user's projects with edits that the hosted service still hasn't got after a last try. */
export async function listUnsentProjects(): Promise<readonly string[]> {
  const unsent = await readUnsentProjects();
  if (unsent.length === 0 || isOffline()) return unsent;
  await Promise.race([flushAllProjectSync().catch(() => {}), sleep(SENDING_PATIENCE_MS)]);
  return readUnsentProjects();
}

async function readUnsentProjects(): Promise<readonly string[]> {
  if (!hasLocalProjectBridge()) return [];
  const { hasPendingLocalWork } = requireLocalProjectBridge();
  const projects = (await listCatalogProjects()).filter(belongsToSignedInUser);
  const isUnsent = await Promise.all(
    projects.map(
      // Of a project that is still being published, the service has nothing to show yet.
      (project) =>
        project.lifecycle === "publishing" ||
        (isCloudOutboxDrainable(project) && hasPendingLocalWork(project.projectId)),
    ),
  );
  return projects.filter((_, index) => isUnsent[index]).map(({ name }) => name);
}
