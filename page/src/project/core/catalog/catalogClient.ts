import type {
  CatalogEntry,
  CatalogLifecycle,
  CreatedLocalProject,
  createLocalProjectInput,
  EdgeInput,
  listCatalogProjectsOptions,
  mergeCloudBackedDiscoveryInput,
  PublicationAttempt,
} from "@corvane/agent";
import { getAuthenticatedUserId } from "../../../session/authenticatedUser.ts";
import { getLocalProjectBridge, type LocalProjectBridge } from "../store/localProjectBridge.ts";

// The projects that this device knows, also those that are on the hosted service.

export function getLocalCatalogBridge(): LocalProjectBridge {
  const bridge = getLocalProjectBridge();
  if (!bridge) throw new Error("Desktop local project catalog is not available");
  return bridge;
}

export const createLocalProject = async (
  input: EdgeInput<typeof createLocalProjectInput> = {},
): Promise<CreatedLocalProject> => getLocalCatalogBridge().createLocalProject(input);

export const listCatalogProjects = async (
  options: EdgeInput<typeof listCatalogProjectsOptions> = {},
): Promise<CatalogEntry[]> => getLocalCatalogBridge().listCatalogProjects(options);

export const getCatalogProject = async (projectId: string): Promise<CatalogEntry | null> =>
  getLocalCatalogBridge().getCatalogProject(projectId);

export const recordProjectOpened = async (projectId: string, openedAt?: number): Promise<CatalogEntry> =>
  getLocalCatalogBridge().recordProjectOpened(projectId, openedAt);

/** The store may give the project another name than the one asked for: no two have the same. */
export const renameLocalProject = async (projectId: string, name: string): Promise<CatalogEntry> =>
  getLocalCatalogBridge().renameLocalProject({ projectId, name });

export const archiveLocalProject = async (projectId: string): Promise<CatalogEntry> =>
  getLocalCatalogBridge().archiveLocalProject(projectId);

export const markArchivedCloudDeleteCompleted = async (projectId: string): Promise<CatalogEntry> =>
  getLocalCatalogBridge().markArchivedCloudDeleteCompleted(projectId);

export const mergeCloudBackedDiscovery = async (
  input: EdgeInput<typeof mergeCloudBackedDiscoveryInput>,
): Promise<CatalogEntry> => getLocalCatalogBridge().mergeCloudBackedDiscovery(input);

/** Null for a project that this device doesn't know. */
export async function localProjectLifecycle(projectId: string): Promise<CatalogLifecycle | null> {
  const entry = await getLocalProjectBridge()?.getCatalogProject(projectId);
  return entry?.lifecycle ?? null;
}

export async function getCurrentPublicationAttempt(projectId: string): Promise<PublicationAttempt | null> {
  return (await getLocalProjectBridge()?.getCurrentPublicationAttempt(projectId)) ?? null;
}

/** Several people may use one device: what one of them has on the hosted service isn't the other's. */
export function belongsToSignedInUser({ ownerUserId }: Pick<CatalogEntry, "ownerUserId">): boolean {
  return ownerUserId === null || ownerUserId === getAuthenticatedUserId();
}

/** Before a project is published, its changes have nowhere to go. */
export function isCloudOutboxDrainable(
  entry: Pick<CatalogEntry, "lifecycle" | "ownerUserId"> | null | undefined,
): boolean {
  return !entry || (entry.lifecycle === "cloud_backed" && belongsToSignedInUser(entry));
}
