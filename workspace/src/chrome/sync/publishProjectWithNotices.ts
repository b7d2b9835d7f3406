/*
 * Starts or cancels the publication of a project through the project store and turns each result
 * into a notice. Errors from the store are caught here, logged and told, so callers work with the
 * returned value alone. That value says whether their card may close, not whether the project has
 * arrived in the cloud.
 */
import { pageLogger, serviceMessageOf, withoutIds } from "@corvane/page/log";
import { isUnpublishedLifecycle, projectChats, projectStore } from "@corvane/page/project/catalog";
import { hasLocalProjectBridge } from "@corvane/page/project/core";
import type { AuthContextValue, PlatformAdapter } from "@corvane/page/session";
import { publicationTexts } from "./publicationTexts.ts";

/**
 * "started" means that an attempt was made, also one that was blocked or failed. "unavailable"
 * comes without a notice.
 */
type PublishStart = "unavailable" | "needs-sign-in" | "started";

const WAITS_FOR_SERVICE = "Corvane can’t be reached right now. Your project will be published as soon as it can be.";

/** Publishes the project, and tells the user how that goes. */
export async function publishProjectWithNotices({
  projectId,
  ensureSession,
  notify,
}: {
  readonly projectId: string;
  readonly ensureSession: AuthContextValue["ensureSession"];
  readonly notify: PlatformAdapter["notify"];
}): Promise<PublishStart> {
  const { projectPublicationInFlight, publishProject } = projectStore.getState();
  // A publication that already runs isn't started twice.
  if (!hasLocalProjectBridge() || projectPublicationInFlight.get(projectId)) return "unavailable";
  try {
    // `ensureSession` may be missing, which counts as having no session.
    const session = await ensureSession?.();
    if (!session?.access_token) {
      notify("warn", "Sign in again to publish this project to the cloud.");
      return "needs-sign-in";
    }
    const result = await publishProject(projectId);
    if (!result) return "unavailable";
    if (result.outcome === "upload_required" || result.outcome === "prepared") {
      notify("info", "Publishing project. Uploads will continue in the background.");
    } else if (result.outcome === "finalized" || result.outcome === "recovered_finalized") {
      // What the project has become instead has been told.
      if (!result.localCopy) notify("info", publicationTexts().done);
      // Read after publishing, as that can have changed the lifecycle. It is undefined if the
      // project has left the list, and then no chats are loaded.
      const lifecycle = lifecycleOf(projectId);
      if (lifecycle !== undefined && !isUnpublishedLifecycle(lifecycle)) {
        await projectChats().loadChatsForProject(projectId, { force: true });
      }
    } else if ("blockingError" in result && result.blockingError) {
      notify("warn", withoutIds(result.blockingError));
    }
  } catch (error) {
    pageLogger.warn("[AgentStatusBar] Publish failed:", error);
    // The lifecycle tells a delay from a failure: a project still "publishing" gets the promise
    // that it goes on, any other the error's message.
    const goesOn = lifecycleOf(projectId) === "publishing";
    notify("warn", goesOn ? WAITS_FOR_SERVICE : serviceMessageOf(error, "Failed to publish project"));
  }
  return "started";
}

/**
 * Looks into the store anew at each call, so it gives the state after an await and not the one
 * from before.
 */
const lifecycleOf = (projectId: string) =>
  projectStore.getState().projects.find(({ id }) => id === projectId)?.lifecycle;

/** Answers whether that worked. The project may be published already, or nobody can say without the hosted service. */
export async function cancelPublicationWithNotices(
  projectId: string,
  notify: PlatformAdapter["notify"],
): Promise<boolean> {
  try {
    const result = await projectStore.getState().cancelProjectPublication(projectId);
    if (result?.outcome === "cancelled") notify("info", "Publication cancelled. Project remains local only.");
    // Also the answer when the outcome isn't "cancelled". No notice comes then, but the card
    // closes all the same.
    return true;
  } catch (error) {
    pageLogger.warn("[AgentStatusBar] Cancel publish failed:", error);
    notify("warn", serviceMessageOf(error, "Publishing couldn't be cancelled"));
    return false;
  }
}
