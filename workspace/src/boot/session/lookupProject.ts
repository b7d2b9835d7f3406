import type { CatalogEntry, CatalogLifecycle } from "@corvane/agent";
import { sanitizePreferenceId } from "@corvane/agent";
import { isUnpublishedLifecycle } from "@corvane/page/project/catalog";
import {
  type CloudProject,
  getCatalogProject,
  hasLocalProjectBridge,
  mergeCloudProjectDiscovery,
} from "@corvane/page/project/core";
import { askForCloudAccess, type CloudProjectAccess } from "@corvane/page/project/sync";

export type ProjectOpenDecision =
  | { readonly open: true; readonly projectId: string; readonly projectName: string }
  /** "refused": it is gone, or somebody else's. "unreachable": another time it may be opened. */
  | { readonly open: false; readonly reason: "refused" | "unreachable" };

export interface ProjectOpenCandidate {
  readonly projectId: string;
  readonly name: string;
  readonly ownerUserId: string | null;
  /** Null when only the hosted service knows the project. */
  readonly lifecycle: CatalogLifecycle | null;
}

export interface ProjectSources {
  readEntry(projectId: string): Promise<CatalogEntry | null>;
  askCloud(projectId: string, userId: string, isOnThisDevice: boolean): Promise<CloudProjectAccess>;
  /** Takes the project into the list of this device. */
  merge(project: CloudProject): Promise<void>;
}

const SOURCES: ProjectSources = {
  readEntry: async (projectId) => (hasLocalProjectBridge() ? getCatalogProject(projectId) : null),
  askCloud: (projectId, userId, isOnThisDevice) => askForCloudAccess(projectId, userId, { isOnThisDevice }),
  merge: mergeCloudProjectDiscovery,
};

/** Whether the user may open a project that a link or an earlier session names. */
export async function lookupProjectForOpen(
  id: string,
  userId: string,
  { readEntry, askCloud, merge }: ProjectSources = SOURCES,
): Promise<ProjectOpenDecision> {
  const projectId = sanitizePreferenceId(id);
  if (!projectId) return REFUSED;
  const entry = await readEntry(projectId).catch(() => null);
  const isDecidedHere = entry && (isForeign(entry, userId) || isUnpublishedLifecycle(entry.lifecycle));
  if (isDecidedHere) return decideProjectOpen(userId, entry, "unchecked");

  const { access, project } = await askCloud(projectId, userId, entry !== null);
  // The agent's work is kept with the entry.
  if (project && !entry) await merge(project);
  const listed = project && { projectId: project.id, name: project.name, ownerUserId: project.userId, lifecycle: null };
  return decideProjectOpen(userId, entry ?? listed ?? null, access);
}

export function decideProjectOpen(
  userId: string,
  candidate: ProjectOpenCandidate | null,
  access: CloudProjectAccess["access"] | "unchecked",
): ProjectOpenDecision {
  if (!candidate) return access === "offline" ? UNREACHABLE : REFUSED;
  const projectId = sanitizePreferenceId(candidate.projectId);
  if (!projectId || isForeign(candidate, userId)) return REFUSED;
  const opened = { open: true, projectId, projectName: candidate.name.trim() || "Untitled" } as const;
  // What the hosted service hasn't got yet, it can't refuse.
  if (isUnpublishedLifecycle(candidate.lifecycle)) return opened;
  // What was deleted on another device is still the user's here.
  const isOnlyHere = access === "gone" && candidate.ownerUserId === userId;
  if (access === "denied" || (access === "gone" && !isOnlyHere)) return REFUSED;
  if (candidate.lifecycle || access === "allowed") return opened;
  return access === "offline" ? UNREACHABLE : REFUSED;
}

/** Says why a link has led nowhere. */
export const linkFailure = (decision: ProjectOpenDecision | null): string =>
  decision?.open === false && decision.reason === "refused"
    ? "The linked project can't be opened. It was deleted, or it belongs to another account."
    : "The linked project can't be reached now. Check your connection and try again.";

const REFUSED = { open: false, reason: "refused" } as const;
const UNREACHABLE = { open: false, reason: "unreachable" } as const;

const isForeign = ({ ownerUserId, lifecycle }: Omit<ProjectOpenCandidate, "projectId" | "name">, userId: string) =>
  (ownerUserId !== null && ownerUserId !== userId) || lifecycle === "archived";
