/*
 * Takes the result of a publication and carries the open page along with it. A finalized result
 * with a local cutover first refreshes the working projection; if the project is then
 * cloud-backed, its sync is booted and its chats are ensured. The user can switch projects during
 * each await, so whether the project is open is asked again at each step. Two module-level
 * collections keep repeated results from loading or creating the chats twice.
 */
import type { CatalogEntry } from "@corvane/agent";
import { errorMessageOf } from "../../log/logText.ts";
import { pageLogger } from "../../log/pageLogger.ts";
import { refreshWorkingProjection } from "../core/adoption/adoptTransition.ts";
import { sessionForProject } from "../core/projectSession.ts";
import { requireLocalProjectBridge } from "../core/store/localProjectBridge.ts";
import { getProjectSyncCoordinator } from "../sync/coordinator/projectSyncCoordinator.ts";
import type { PublicationResult } from "../sync/publication/publicationResult.ts";
import { projectChats } from "./projectChats.ts";
import { isOpenProject, isUnpublishedLifecycle } from "./projectList.ts";

/** Brings the open project, its sync and its chats to where its publication has come. */
export async function followPublication(
  result: PublicationResult,
  previousLifecycle: string | null,
  entry: CatalogEntry | null,
): Promise<void> {
  const { projectId, outcome } = result;
  const isFinalized = outcome === "finalized" || outcome === "recovered_finalized";
  // Comes before the sync boot. If it throws, neither the boot nor the chats are attempted for
  // this result.
  if (isFinalized && result.localCutover && isOpenProject(projectId)) await showCutover(projectId);
  // The catalog's lifecycle wins over the outcome. Without an entry, "blocked" becomes
  // "publish_blocked" and ends here, while "finalized" goes on.
  if ((entry?.lifecycle ?? lifecycleAfterPublication(result)) !== "cloud_backed") return;
  if (isFinalized && isOpenProject(projectId)) {
    try {
      await getProjectSyncCoordinator().bootProject(projectId, { hasLocalOnlyHydration: () => true });
    } catch (error) {
      // A failed boot is logged, and the chats are still seen to.
      const reason = errorMessageOf(error, "unknown error");
      pageLogger.warn("[ProjectSlice] Failed to boot project after publication", reason);
    }
  }
  // The chats matter at the step from unpublished to cloud-backed; a project that was published
  // before is left alone.
  if (!isUnpublishedLifecycle(previousLifecycle)) return;
  try {
    await ensureChats(projectId);
  } catch (error) {
    pageLogger.warn("[ProjectSlice] Failed to load chats after publication", error);
  }
}

/** For when the catalog has no line of the project. */
function lifecycleAfterPublication({ outcome }: PublicationResult): CatalogEntry["lifecycle"] {
  switch (outcome) {
    case "finalized":
    case "recovered_finalized":
      return "cloud_backed";
    case "blocked":
    case "server_blocked":
      return "publish_blocked";
    default:
      return "publishing";
  }
}

async function showCutover(projectId: string): Promise<void> {
  const state = await requireLocalProjectBridge()
    .getProjectState(projectId)
    .catch(() => null);
  // Asked before the missing state is reported, so someone who has left the project meanwhile gets
  // no error about it.
  if (!isOpenProject(projectId)) return;
  if (!state) {
    throw new Error(
      "Publication completed, but the latest local project state could not be reloaded. Reopen the project to recover and resume sync.",
    );
  }
  const session = sessionForProject(projectId);
  if (session) await refreshWorkingProjection(session, "publication-cutover");
}

/**
 * Projects whose chats are settled, for as long as the page lives. The map below holds the runs
 * still under way.
 */
const ensured = new Set<string>();
const ensuring = new Map<string, Promise<void>>();

/** From now on the hosted service lists the chats. To look there once is enough, however many results come in. */
async function ensureChats(projectId: string): Promise<void> {
  if (ensured.has(projectId)) return;
  // Two results in quick succession share one promise, so an empty project doesn't get two first
  // chats.
  const running = ensuring.get(projectId) ?? loadOrCreateChats(projectId);
  ensuring.set(projectId, running);
  try {
    await running;
    ensured.add(projectId);
  } finally {
    // After a failure the id is in neither collection, so the next result tries again.
    ensuring.delete(projectId);
  }
}

async function loadOrCreateChats(projectId: string): Promise<void> {
  if (isOpenProject(projectId)) await projectChats().loadChats(projectId);
  // Asked anew after the load: if the user has switched, availableChats belongs to another
  // project.
  const chats = isOpenProject(projectId)
    ? projectChats().availableChats
    : await projectChats().loadChatsForProject(projectId);
  if (chats.length === 0) {
    // Without an answer, the project may well have chats.
    if (!projectChats().chatsByProjectId.has(projectId)) throw new Error("The project's chats could not be loaded");
    await projectChats().createChat("New Chat", projectId);
    return;
  }
  // A chat the user already has in front of them is not switched away.
  if (!isOpenProject(projectId) || projectChats().currentChatId) return;
  // A date that can't be parsed gives NaN, which becomes 0 and so counts as the oldest.
  const time = (updatedAt: string) => Date.parse(updatedAt) || 0;
  const latest = chats.reduce((newest, chat) => (time(chat.updatedAt) > time(newest.updatedAt) ? chat : newest));
  projectChats().switchChat(latest.id);
}
