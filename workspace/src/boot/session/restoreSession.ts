import type { StoredProjectView } from "@corvane/agent";
import { shellStore } from "@corvane/page/appState";
import { desktopBridge } from "@corvane/page/desktop";
import { pageLogger } from "@corvane/page/log";
import { type NavigateToProject, projectStore } from "@corvane/page/project/catalog";
import { initializationStore, sessionStore } from "@corvane/page/session";
import { openOrOffer } from "../../commands/index.ts";
import { writeLastOpenProject } from "./lastOpenProject.ts";
import { REOPEN_FAILED, takeLaunchProjectFile } from "./launchProjectFile.ts";
import { projectIdFromLaunchUrl } from "./launchUrl.ts";
import { linkFailure, lookupProjectForOpen } from "./lookupProject.ts";
import { type ProjectToOpen, resolveStartupProject, STARTUP_SOURCES } from "./resolveStartupProject.ts";

interface SessionView {
  readonly navigate: NavigateToProject;
  /** Until then nobody knows what to show. */
  onRestored(): void;
  onNotice(notice: string | null): void;
}

/**
 * Brings a user back to where they were, and from then on opens what comes from outside and notes what is open. Answers
 * the operation that ends it, which belongs to the sign-out.
 */
export function restoreSession(userId: string, { navigate, onRestored, onNotice }: SessionView): () => void {
  const ended = new AbortController();
  const { signal } = ended;
  let isRestored = false;
  let isHomeRemembered = false;
  let pendingProjectId: string | null = null;
  let hasFileArrived = false;
  /** Panels to bring back once their project is there. */
  let pendingView: PendingView | null = null;
  let loadingProjectId: string | null = null;
  let lastNote = "";

  const takePendingProjectId = () => {
    const taken = pendingProjectId;
    pendingProjectId = null;
    return taken;
  };

  function open({ projectId, projectName, view, catalog }: ProjectToOpen): void {
    const { adoptImportedProject, setProject } = projectStore.getState();
    if (catalog) adoptImportedProject(catalog);
    setProject(projectId, projectName);
    pendingView = view && { projectId, view, begun: currentView() };
  }

  function reportFailure(error: unknown): void {
    if (signal.aborted) return;
    pageLogger.error("[sessionRestore] A project could not be opened:", error);
    onNotice(REOPEN_FAILED);
  }

  const attempt = (open: () => Promise<void>) => void open().catch(reportFailure);

  async function restore(): Promise<void> {
    const resolution = await resolveStartupProject(userId, { ...STARTUP_SOURCES, takePendingProjectId });
    if (signal.aborted) return;
    if (resolution.kind === "project") open(resolution);
    else {
      if (resolution.forgetSaved) await writeLastOpenProject(userId, null);
      if (signal.aborted) return;
      isHomeRemembered = resolution.rememberHome;
      onNotice(resolution.notice);
    }
    isRestored = true;
    onRestored();
    followStore();
    attempt(openLinkedProject);
    if (hasFileArrived) attempt(openArrivedFile);
  }

  async function openLinkedProject(): Promise<void> {
    const linkedId = isRestored && takePendingProjectId();
    if (!linkedId) return;
    const decision = await lookupProjectForOpen(linkedId, userId);
    if (signal.aborted) return;
    if (!decision.open) onNotice(linkFailure(decision));
    else if (decision.projectId !== openProjectId()) await navigate(decision.projectId, decision.projectName);
  }

  async function openArrivedFile(): Promise<void> {
    if (!isRestored) return;
    hasFileArrived = false;
    const taken = await takeLaunchProjectFile(userId);
    if (signal.aborted || taken.status === "none") return;
    if (taken.status === "failure") {
      onNotice(taken.message);
      return;
    }
    // Before the question whether to leave the open project: whoever stays finds the new one in the list.
    const project = projectStore.getState().adoptImportedProject(taken.catalog);
    const { projectId, name } = taken;
    if (projectId !== openProjectId()) await openOrOffer(project, async () => navigate(projectId, name));
  }

  function followStore(): void {
    if (signal.aborted || !isRestored) return;
    followLoading();
    noteOpenProject();
  }

  function followLoading(): void {
    const projectId = openProjectId();
    const { bootstrapStatus } = initializationStore.getState();
    if (pendingView && pendingView.projectId !== projectId) pendingView = null;
    if (!projectId) {
      loadingProjectId = null;
    } else if (bootstrapStatus === "loading") {
      // Whatever couldn't be opened before: the user goes on.
      if (loadingProjectId !== projectId) onNotice(null);
      loadingProjectId = projectId;
    } else if (bootstrapStatus === "ready" && pendingView) {
      const { view, begun } = pendingView;
      pendingView = null;
      showView(view, begun);
    } else if (bootstrapStatus === "selecting" && loadingProjectId === projectId) {
      // Otherwise it would stay open, empty, and couldn't be opened again.
      isHomeRemembered = false;
      projectStore.getState().setProject("", "");
      onNotice(REOPEN_FAILED);
    }
  }

  function noteOpenProject(): void {
    const projectId = openProjectId();
    if (pendingView) return;
    if (!projectId && !isHomeRemembered) return;
    isHomeRemembered = true;
    const note = projectId ? { projectId, view: currentView() } : null;
    const text = JSON.stringify(note);
    if (text === lastNote) return;
    lastNote = text;
    void writeLastOpenProject(userId, note);
  }

  // One operation may change the store several times: what counts is how it leaves it.
  let isDue = false;
  const stops = [
    sessionStore.subscribe(() => {
      if (isDue) return;
      isDue = true;
      queueMicrotask(() => {
        isDue = false;
        followStore();
      });
    }),
    desktopBridge()?.onDeepLink((url) => {
      const linkedId = projectIdFromLaunchUrl(url);
      if (!linkedId) return;
      // The main process keeps it for the next start of the page, too.
      void STARTUP_SOURCES.readLaunchUrls().catch(() => {});
      pendingProjectId = linkedId;
      attempt(openLinkedProject);
    }),
    desktopBridge()?.launch.onProjectFile(() => {
      hasFileArrived = true;
      attempt(openArrivedFile);
    }),
  ];
  restore().catch((error) => {
    reportFailure(error);
    isRestored = true;
    if (!signal.aborted) onRestored();
  });
  return () => {
    ended.abort();
    for (const stop of stops) stop?.();
  };
}

interface PendingView {
  readonly projectId: string;
  readonly view: StoredProjectView;
  /** How the panels stood when the project began to load. */
  readonly begun: StoredProjectView;
}

const openProjectId = (): string => sessionStore.getState().projectId;

function currentView(): StoredProjectView {
  const { rightPanelOpen, rightPanelTab, viewMode } = shellStore.getState();
  return { rightPanelOpen, rightPanelTab, viewMode };
}

/** What the user has chosen while the project was loading stays. */
function showView({ rightPanelOpen, rightPanelTab, viewMode }: StoredProjectView, begun: StoredProjectView): void {
  const { setRightPanelOpen, setRightPanelTab, setViewMode } = shellStore.getState();
  const now = currentView();
  if (now.rightPanelOpen === begun.rightPanelOpen) setRightPanelOpen(rightPanelOpen);
  if (now.rightPanelTab === begun.rightPanelTab) setRightPanelTab(rightPanelTab);
  if (now.viewMode === begun.viewMode) setViewMode(viewMode);
}
