import type { CatalogEntry } from "@corvane/agent";
import { sanitizePreferenceId } from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";

export const REOPEN_FAILED = "Couldn't reopen your last project.";

/** What became of a project's file with which the studio was opened. */
export type TakenProjectFile =
  | { readonly status: "none" }
  | { readonly status: "failure"; readonly message: string }
  | { readonly status: "success"; readonly projectId: string; readonly name: string; readonly catalog: CatalogEntry };

let running: Promise<TakenProjectFile> | null = null;

/** Imports the file that waits. Who asks meanwhile gets the same answer, so that it is imported once. */
export function takeLaunchProjectFile(userId: string): Promise<TakenProjectFile> {
  running ??= take(userId).finally(() => {
    running = null;
  });
  return running;
}

async function take(userId: string): Promise<TakenProjectFile> {
  const launch = desktopBridge()?.launch;
  if (!launch) return { status: "none" };
  const answer = await launch.takeProjectFile({ ownerUserId: sanitizePreferenceId(userId) }).catch(() => null);
  if (answer?.status === "none") return answer;
  if (answer?.status === "success") {
    const { catalog } = answer;
    const projectId = sanitizePreferenceId(catalog?.projectId);
    if (projectId) return { status: "success", projectId, name: catalog.name.trim() || "Untitled", catalog };
  }
  const message = answer?.status === "failure" ? answer.message?.trim() : "";
  return { status: "failure", message: message || REOPEN_FAILED };
}
