import type { CatalogEntry } from "@corvane/agent";
import { getAgentApiService } from "../../api/agentApiServiceHolder.ts";
import { pageLogger } from "../../log/pageLogger.ts";
import { getAuthenticatedUserId } from "../../session/authenticatedUser.ts";
import { catalogStore } from "../../session/catalogSlice.ts";
import { sessionStore } from "../../session/sessionSlice.ts";
import { belongsToSignedInUser, listCatalogProjects } from "../core/catalog/catalogClient.ts";
import { mergeCloudProjectList } from "../core/catalog/cloudProjectList.ts";
import { toProjectListEntry, withCarriedCounts, withPublicationErrors } from "../core/catalog/projectListEntry.ts";
import { hasLocalProjectBridge } from "../core/store/localProjectBridge.ts";
import { getProjectSyncCoordinator } from "../sync/coordinator/projectSyncCoordinator.ts";
import { retryCloudDeletes } from "./cloudDeletes.ts";
import { projectChats } from "./projectChats.ts";
import type { ProjectAccess, ProjectItem, ProjectState } from "./projectState.ts";

const UNPUBLISHED: readonly unknown[] = ["local_only", "publishing", "publish_blocked"];

/** Whether only this device has the project. */
export const isUnpublishedLifecycle = (lifecycle: string | null | undefined): boolean =>
  UNPUBLISHED.includes(lifecycle);

export const isOpenProject = (projectId: string): boolean => sessionStore.getState().projectId === projectId;

export const findProject = ({ projects }: Pick<ProjectState, "projects">, projectId: string): ProjectItem | undefined =>
  projects.find(({ id }) => id === projectId);

export const withProjectInFront = (projects: readonly ProjectItem[], item: ProjectItem): readonly ProjectItem[] => [
  item,
  ...projects.filter(({ id }) => id !== item.id),
];

export const withProjectReplaced = (projects: readonly ProjectItem[], item: ProjectItem): readonly ProjectItem[] =>
  projects.map((project) => (project.id === item.id ? item : project));

/** A project that is new to the list. */
export function addProjectItem({ set }: ProjectAccess, item: ProjectItem): ProjectItem {
  set(({ projects }) => ({ projects: withProjectInFront(projects, item) }));
  catalogStore.getState().upsertCatalogProject(item);
  return item;
}

export function replaceProjectItem({ set }: ProjectAccess, item: ProjectItem): void {
  set(({ projects }) => ({ projects: withProjectReplaced(projects, item) }));
  catalogStore.getState().upsertCatalogProject(item);
}

/** The open project stays in the list, whatever the list says. */
function storeProjectList({ get, set }: ProjectAccess, list: readonly ProjectItem[]): void {
  const { projectId } = sessionStore.getState();
  const open = findProject(get(), projectId);
  const projects = open && !list.some(({ id }) => id === projectId) ? [open, ...list] : list;
  set({ projects });
  catalogStore.getState().setCatalogProjects(projects);
}

/** As it is now, after a project was deleted. */
export async function reloadProjectList(access: ProjectAccess): Promise<void> {
  const list = hasLocalProjectBridge() ? await itemsOf(await listOwnEntries(access)) : await listServiceProjects();
  storeProjectList(access, list);
}

export async function loadProjects(access: ProjectAccess): Promise<void> {
  const setLoading = (projectLoading: boolean) => sessionStore.setState({ projectLoading });
  setLoading(true);
  const userId = getAuthenticatedUserId();
  try {
    const { list, entries, listedAtService } = hasLocalProjectBridge()
      ? await loadLocalFirst(access)
      : await loadFromService();
    // Somebody else may have signed in meanwhile, who has a list of their own.
    if (getAuthenticatedUserId() === userId) {
      storeProjectList(access, list);
      access.set({ projectsLoadedForUserId: userId, listedAtService });
      void sendWaitingEdits(entries);
    }
  } catch (error) {
    pageLogger.error("[ProjectSlice] loadProjects failed:", error);
  }
  setLoading(false);
}

/**
 * Loads the projects if others have come, gone or been renamed at the hosted service since they were last loaded, and the
 * chats of those where some have come, gone, been renamed or gone on there. What it hasn't deleted yet is tried again.
 */
export async function followServiceProjects(access: ProjectAccess): Promise<void> {
  try {
    const { hasReopened } = await retryCloudDeletes();
    const { projects } = await getAgentApiService().listProjects();
    await followChats(projects);
    if (hasReopened || namesOf(projects) !== access.get().listedAtService) await loadProjects(access);
  } catch (error) {
    pageLogger.debug("[ProjectSlice] The hosted service couldn't be asked for its projects:", error);
  }
}

type ServiceProjects = Awaited<ReturnType<ReturnType<typeof getAgentApiService>["listProjects"]>>["projects"];

/** By project, what tells the state of its chats at the hosted service, as that was last asked. */
let knownChats: ReadonlyMap<string, string> = new Map();

/** Those of the open project are followed as they change. */
async function followChats(listed: ServiceProjects): Promise<void> {
  const before = knownChats;
  knownChats = new Map(listed.map(({ id, chatCount, chatsUpdatedAt }) => [id, `${chatCount} ${chatsUpdatedAt}`]));
  const changed = listed.filter(
    ({ id }) => before.has(id) && before.get(id) !== knownChats.get(id) && !isOpenProject(id),
  );
  await Promise.all(changed.map(({ id }) => projectChats().loadChatsForProject(id, { force: true })));
}

const namesOf = (projects: readonly { readonly id: string; readonly name: string }[]): string =>
  JSON.stringify(projects.map(({ id, name }) => `${id} ${name}`).sort());

interface LoadedCatalog extends Pick<ProjectState, "listedAtService"> {
  readonly list: readonly ProjectItem[];
  readonly entries: readonly CatalogEntry[];
}

async function loadFromService(): Promise<LoadedCatalog> {
  const { projects: list } = await getAgentApiService().listProjects();
  void followChats(list);
  return { list, entries: [], listedAtService: namesOf(list) };
}

async function loadLocalFirst(access: ProjectAccess): Promise<LoadedCatalog> {
  try {
    const service = getAgentApiService();
    await retryCloudDeletes().catch((error) =>
      pageLogger.warn("[ProjectSlice] Pending cloud delete retry failed", error),
    );
    const { projects: listed } = await service.listProjects();
    void followChats(listed);
    const own = (await mergeCloudProjectList(listed)).filter(belongsToSignedInUser);
    access.set({ goneProjectIds: findGone(own, listed) });
    const entries = withoutGone(access, own);
    return { entries, list: await itemsOf(entries, listed), listedAtService: namesOf(listed) };
  } catch (error) {
    pageLogger.warn("[ProjectSlice] Cloud project list unavailable; using local catalog", error);
    const entries = await listOwnEntries(access);
    return { entries, list: await itemsOf(entries), listedAtService: null };
  }
}

/** Several people may use one device, each with projects of their own. */
const listOwnEntries = async (access: ProjectAccess): Promise<CatalogEntry[]> =>
  withoutGone(access, (await listCatalogProjects()).filter(belongsToSignedInUser));

const withoutGone = ({ get }: ProjectAccess, entries: readonly CatalogEntry[]): CatalogEntry[] =>
  entries.filter(({ projectId }) => !get().goneProjectIds.has(projectId));

/** Deleted on another device. What this one has of a project stays in the list: it may be all that is left of it. */
function findGone(entries: readonly CatalogEntry[], listed: readonly { readonly id: string }[]): ReadonlySet<string> {
  const present = new Set(listed.map(({ id }) => id));
  const isGone = ({ projectId, lifecycle, trackCount }: CatalogEntry) =>
    lifecycle === "cloud_backed" && trackCount === undefined && !present.has(projectId);
  return new Set(entries.filter(isGone).map(({ projectId }) => projectId));
}

const itemsOf = async (
  entries: readonly CatalogEntry[],
  counted: Parameters<typeof withCarriedCounts>[1] = [],
): Promise<readonly ProjectItem[]> =>
  withCarriedCounts(await withPublicationErrors(entries.map(toProjectListEntry)), counted);

const listServiceProjects = async (): Promise<readonly ProjectItem[]> =>
  (await getAgentApiService().listProjects()).projects;

/** Edits of projects that nobody opens again would never leave the device. */
async function sendWaitingEdits(entries: readonly CatalogEntry[]): Promise<void> {
  if (entries.length === 0) return;
  try {
    await getProjectSyncCoordinator().sendWaitingEdits(entries);
  } catch (error) {
    pageLogger.warn("[ProjectSlice] Failed to send the waiting edits of other projects", error);
  }
}
