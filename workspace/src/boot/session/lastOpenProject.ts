import {
  type LastOpenProjectRecord,
  resolveLastOpenProject,
  type StoredProjectView,
  sanitizePreferenceId,
} from "@corvane/agent";
import { desktopBridge } from "@corvane/page/desktop";

/** What the user had open last; null when nothing usable is known. */
export async function readLastOpenProject(userId: string): Promise<LastOpenProjectRecord | null> {
  if (!sanitizePreferenceId(userId)) return null;
  try {
    return resolveLastOpenProject(await desktopBridge()?.userPreferences.getLastOpenProject(userId)) ?? null;
  } catch {
    return null;
  }
}

/** Null is the home screen. That the next start begins elsewhere is no reason to trouble anybody. */
export async function writeLastOpenProject(
  userId: string,
  open: { readonly projectId: string; readonly view: StoredProjectView } | null,
): Promise<void> {
  const record = resolveLastOpenProject(open ?? { projectId: null });
  if (!sanitizePreferenceId(userId) || !record) return;
  try {
    await desktopBridge()?.userPreferences.setLastOpenProject(userId, record);
  } catch (error) {
    console.debug("[sessionRestore] The open project was not noted:", error);
  }
}
