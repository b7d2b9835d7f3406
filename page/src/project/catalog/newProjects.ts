/*
 * Makes projects in three ways: new, as a copy of another, or together with a first chat. With a
 * local project bridge, creating and duplicating go through the local catalog; without it, the
 * hosted service makes the project. Either way the list is brought up to date before the caller
 * gets the item. Failures are logged here and thrown again, so callers still have to handle them.
 */
import type { CatalogEntry } from "@corvane/agent";
import { getAgentApiService } from "../../api/agentApiServiceHolder.ts";
import { pageLogger } from "../../log/pageLogger.ts";
import { requireAuthenticatedUserId } from "../../session/authenticatedUser.ts";
import { catalogStore } from "../../session/catalogSlice.ts";
import { sessionStore } from "../../session/sessionSlice.ts";
import { createLocalProject } from "../core/catalog/catalogClient.ts";
import { toProjectListEntry } from "../core/catalog/projectListEntry.ts";
import { postHistoryNotice } from "../core/history/historyNotice.ts";
import { hasLocalProjectBridge, requireLocalProjectBridge } from "../core/store/localProjectBridge.ts";
import { type ProjectChat, projectChats } from "./projectChats.ts";
import { addProjectItem, findProject, reloadProjectList } from "./projectList.ts";
import type { ProjectAccess, ProjectItem } from "./projectState.ts";

export const toProjectItem: (entry: CatalogEntry) => ProjectItem = toProjectListEntry;

export function createProject(access: ProjectAccess, givenName?: string): Promise<ProjectItem> {
  // A name of nothing but spaces counts as none: "  " becomes undefined, " Demo " becomes "Demo".
  const name = givenName?.trim() || undefined;
  return whileLoading("createProject", async () => {
    if (hasLocalProjectBridge()) {
      const { catalog } = await createLocalProject({ name, ownerUserId: requireAuthenticatedUserId() });
      return addProjectItem(access, toProjectItem(catalog));
    }
    const created = await getAgentApiService().createProject(name);
    // If this fails, the call fails too, although the service has already made the project.
    await reloadProjectList(access);
    return created;
  });
}

export async function duplicateProject(
  access: ProjectAccess,
  sourceProjectId: string,
  givenName?: string,
): Promise<ProjectItem> {
  const source = findProject(access.get(), sourceProjectId);
  // A given name is taken as it is. Otherwise "Demo" becomes "Demo Copy", and a source that isn't
  // in the list leaves the name undefined.
  const name = givenName ?? (source && `${source.name} Copy`);
  try {
    // The await keeps a rejection inside this try, so it is logged as a failed duplicate too.
    if (!hasLocalProjectBridge()) return await createProject(access, name);
    const ownerUserId = requireAuthenticatedUserId();
    // Who deletes something from the project meanwhile may count on the copy to keep it.
    const request = { sourceProjectId, name, ownerUserId, asOfNow: true };
    const copy = await requireLocalProjectBridge().duplicateLocalProject(request);
    const { catalog, missingSounds = [] } = copy;
    // The copy exists even if sounds are missing, so this is a warning and not an error.
    if (missingSounds.length > 0) postHistoryNotice({ type: "warn", message: missingSoundsText(missingSounds) });
    return addProjectItem(access, toProjectItem(catalog));
  } catch (error) {
    pageLogger.error("[ProjectSlice] duplicateProject failed:", error);
    throw error;
  }
}

/** `The copy plays without "Take 1" and "Rain", which neither this device nor the cloud has.` */
export function missingSoundsText(names: readonly string[]): string {
  // One name stands alone, two are joined by "and", and three read as "A", "B", and "C", each in
  // its quotes.
  const list = new Intl.ListFormat("en").format(names.map((name) => `"${name}"`));
  return `The copy plays without ${list}, which neither this device nor the cloud has.`;
}

export function bootstrapProjectWithChat(
  access: ProjectAccess,
  givenName?: string,
): Promise<{ readonly project: ProjectItem; readonly chat: ProjectChat }> {
  return whileLoading("bootstrapProjectWithChat", async () => {
    // Thrown before the service is called, so nothing has been made in the cloud by then.
    if (hasLocalProjectBridge()) {
      throw new Error("Desktop workspace create must stay local-only until Publish. Use createAndOpenNewProject.");
    }
    const { project: created, chat } = await getAgentApiService().bootstrapProject(givenName?.trim() || undefined);
    const { createdAt, updatedAt } = chat;
    // The order matters: the chat's dates and the counts are defaults, and whatever the service
    // sent for the project overrides them.
    const project: ProjectItem = { createdAt, updatedAt, trackCount: 0, chatCount: 1, ...created };
    addProjectItem(access, project);
    // Both the chat store and the catalog store are told, so the first chat is known without
    // another load.
    projectChats().adoptBootstrappedChat(project.id, chat);
    catalogStore.getState().setProjectChats(project.id, [chat]);
    return { project, chat };
  });
}

/**
 * Holds the loading flag up while run is under way. The finally lowers it after a failure too;
 * otherwise the page would go on showing a load that has ended.
 */
async function whileLoading<Result>(action: string, run: () => Promise<Result>): Promise<Result> {
  sessionStore.setState({ projectLoading: true });
  try {
    return await run();
  } catch (error) {
    pageLogger.error(`[ProjectSlice] ${action} failed:`, error);
    throw error;
  } finally {
    sessionStore.setState({ projectLoading: false });
  }
}
