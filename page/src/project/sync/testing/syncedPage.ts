/*
 * Starts the state and sync of one page without rendering anything, and returns the handles by
 * which a test drives it. Startup sets the page state, user, API service and operation queue
 * before it creates the coordinator, then passes the realtime client's events on to that
 * coordinator. Most handles work on the project session that is current when they are called, so
 * `open` has to come before `boot` or an edit. The state lives in modules, so a second page needs
 * modules loaded afresh.
 */
import type { EngineProjectSnapshot, ProjectOperation } from "@corvane/project-ops";
import { createAgentApiService } from "../../../api/agentApiServiceHolder.ts";
import { getAppView } from "../../../appState/appView.ts";
import { selectionStore } from "../../../appState/selectionSlice.ts";
import { setAuthenticatedUserId } from "../../../session/authenticatedUser.ts";
import { listUnsentProjects } from "../../catalog/unsentProjects.ts";
import { refreshWorkingProjection } from "../../core/adoption/adoptTransition.ts";
import { onHistoryNotice } from "../../core/history/historyNotice.ts";
import { submitProjectMutation } from "../../core/mutations/submitProjectMutation.ts";
import { currentProjectSession, startProjectSession } from "../../core/projectSession.ts";
import { requireLocalProjectBridge } from "../../core/store/localProjectBridge.ts";
import { getOpQueueStore, initOpQueueStore } from "../../core/store/opQueueStore.ts";
import { bindPageState } from "../../core/testing/pageState.ts";
import { redoLastChange, undoLastChange } from "../../edit/undoRedo.ts";
import { listProjectClips, listProjectTracks } from "../../read/selectors/projectMembership.ts";
import { askForCloudAccess } from "../cloudAccess.ts";
import { createProjectSyncCoordinator, getProjectSyncCoordinator } from "../coordinator/projectSyncCoordinator.ts";
import { defaultSyncCloud, type SyncCloud } from "../coordinator/syncCloud.ts";
import { getPublicationCoordinator, keepRecoveringPublications } from "../publication/publicationCoordinator.ts";
import { getProjectRealtimeClient } from "../realtime/realtimeClientHolder.ts";

// One studio's page without its views, as its workspace drives it. Every studio of a test has modules of its own.

export interface PageSettings {
  readonly serviceUrl: string;
  readonly userId: string;
  token(): string;
  refreshSession(): Promise<unknown>;
  /** Answers some of what the page asks in the service's place. */
  standIn?(service: SyncCloud): Partial<SyncCloud>;
}

export type SyncedPage = ReturnType<typeof startSyncedPage>;

export function startSyncedPage({ serviceUrl, userId, token, refreshSession, standIn }: PageSettings) {
  bindPageState();
  setAuthenticatedUserId(userId);
  createAgentApiService(serviceUrl, token, refreshSession, "installation", "1.0.0");
  initOpQueueStore();
  const coordinator = createProjectSyncCoordinator({ ...defaultSyncCloud, ...standIn?.(defaultSyncCloud) });
  const client = getProjectRealtimeClient();
  const notices: string[] = [];
  onHistoryNotice(({ message }) => notices.push(message));
  // Nobody waits for this work, and tests cut connections on purpose. Without the catch, a failure
  // would be an unhandled rejection, which makes Vitest fail the run.
  client.onEvent((event) => void coordinator.handleRealtimeEvent(event).catch(() => {}));
  client.onReject((rejection) => void coordinator.handleRealtimeReject(rejection).catch(() => {}));

  // `boot` is assigned further down, so the client must not call this listener while it is being
  // registered.
  client.onResyncNeeded(() => void boot().catch(() => {}));

  // Asked anew at each call, so the handles below follow the project that was opened last.
  const openProjectId = () => currentProjectSession()?.projectId ?? "";
  const boot = () => coordinator.bootProject(openProjectId(), { hasLocalOnlyHydration: () => true });
  const storedState = () => requireLocalProjectBridge().getProjectState(openProjectId());

  return {
    coordinator,
    client,
    signIn: setAuthenticatedUserId,
    askForCloudAccess,
    listUnsentProjects,
    notices,
    boot,
    storedState,
    /** As a click in the project list: what this device has is shown at once. */
    async open(projectId: string): Promise<void> {
      await refreshWorkingProjection(startProjectSession(projectId), "boot");
    },
    // All operations of one call form a single mutation under one history label.
    edit: (ops: readonly ProjectOperation[]) =>
      submitProjectMutation({ projectId: openProjectId(), ops, history: { label: "arrangement" } }),
    undo: () => undoLastChange(),
    redo: () => redoLastChange(),
    // Reads what the page shows, whereas `storedState` asks the store; the two can differ for a
    // moment, so a test may have to wait for this one.
    shownTracks: () => listProjectTracks(getAppView()),
    shownClips: () => listProjectClips(getAppView()),
    openClip: (clipId: string) => selectionStore.getState().switchClip(clipId),
    openClipId: () => selectionStore.getState().activeClipId,
    queue: getOpQueueStore,
    publications: getPublicationCoordinator,
    keepRecoveringPublications,
    bridge: requireLocalProjectBridge,
    conflict: () => getOpQueueStore().getConflictContext(openProjectId()),
    /** The user decides for the local work, and at last to give up what can't be kept. */
    async keepLocal(): Promise<void> {
      const requestKey = crypto.randomUUID();
      const keep = (key: string) =>
        getProjectSyncCoordinator().resolveConflict(openProjectId(), "keep-local", { requestKey: key });
      // A first answer of "conflict" means that the plain attempt didn't settle it. The second
      // attempt has a key of its own, so it isn't the same request again.
      if ((await keep(requestKey)).status === "conflict") await keep(`${requestKey}:force`);
    },
    // Needs both halves. An empty outbox alone would also suit a page that has missed news: with
    // the service at revision 7 and 6 confirmed here, the answer is false. A matching revision
    // alone would overlook unsent work. Without a stored state the answer is false, too.
    async isInStep({ revision }: Pick<EngineProjectSnapshot, "revision">): Promise<boolean> {
      const waiting = await requireLocalProjectBridge().listOutboxEntries(openProjectId());
      return waiting.length === 0 && (await storedState())?.confirmedRevision === revision;
    },
  };
}
