import { getAppView } from "@corvane/page/appState";

/** The open project, else the given one. */
export const resolveChatProjectId = (fallback?: string | null): string | null =>
  getAppView().projectId || fallback || null;
