import type { CatalogEntry } from "@corvane/agent";
import { getAuthenticatedUserId } from "../../../session/authenticatedUser.ts";
import { hasLocalProjectBridge } from "../store/localProjectBridge.ts";
import { listCatalogProjects, mergeCloudBackedDiscovery } from "./catalogClient.ts";

/** A project as the hosted service lists it. */
export interface CloudProject {
  readonly id: string;
  readonly name: string;
  readonly description?: string | null;
  readonly revision?: number | null;
  readonly updatedAt?: string | null;
}

/** Takes the signed-in user's projects on the hosted service into the catalog, and answers all that is in there. */
export async function mergeCloudProjectList(projects: readonly CloudProject[]): Promise<CatalogEntry[]> {
  const known = new Map(
    (await listCatalogProjects({ includeArchived: true })).map((entry) => [entry.projectId, entry]),
  );
  for (const project of projects) {
    if (catalogNeedsCloudMerge(known.get(project.id), project)) known.set(project.id, await mergeIntoCatalog(project));
  }
  return listCatalogProjects();
}

export async function mergeCloudProjectDiscovery(project: CloudProject): Promise<void> {
  if (hasLocalProjectBridge()) await mergeIntoCatalog(project);
}

/** What was begun on this device, or put away here, is never changed by the service's list. */
export function catalogNeedsCloudMerge(entry: CatalogEntry | null | undefined, project: CloudProject): boolean {
  if (!entry) return true;
  if (entry.lifecycle !== "cloud_backed") return false;
  return (
    entry.name.trim() !== project.name.trim() ||
    (entry.description ?? null) !== (project.description ?? null) ||
    (entry.remoteRevision ?? null) !== (project.revision ?? null)
  );
}

function mergeIntoCatalog({ id, name, description, revision, updatedAt }: CloudProject): Promise<CatalogEntry> {
  const time = Date.parse(updatedAt ?? "");
  return mergeCloudBackedDiscovery({
    projectId: id,
    name,
    description: description ?? null,
    // Others who sign in on this device are not to see or send it.
    ownerUserId: getAuthenticatedUserId(),
    remoteRevision: revision ?? null,
    updatedAt: Number.isNaN(time) ? Date.now() : time,
  });
}
