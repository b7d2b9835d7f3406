/*
 * Moves the user from one project to another, and holds the move back while agent turns still run
 * in the project being left. A requested move either runs its callback at once or is parked in a
 * small store, where it waits for stay, switchAnyway or close. The requester awaits one promise
 * for both cases. The navigation function at the end supplies the callback that opens the new
 * project and then prunes what the registry keeps for the old one.
 */
import { finishRecordingBeforeLeaving } from "@corvane/editors/recording";
import { pageLogger } from "@corvane/page/log";
import { type NavigateToProject, projectStore } from "@corvane/page/project/catalog";
import { sessionStore } from "@corvane/page/session";
import { createStore, type StoreApi } from "zustand/vanilla";
import type { ChatSessionRegistry } from "../../state/chatSessionRegistry.ts";
import { chatStore } from "../../state/chatSlice.ts";
import { finalizeActiveGenerationMessages } from "./activeGenerations.ts";

export type ProjectSwitchResult = "completed" | "cancelled";

export interface ProjectSwitchRequest {
  readonly targetProjectId: string;
  readonly targetProjectName: string | null | undefined;
  /** Opens the project. */
  complete(): void | Promise<void>;
  /**
   * Resolves the promise that the requester awaits; a cancelled switch is an ordinary result
   * there, while fail rejects it.
   */
  settle(result: ProjectSwitchResult): void;
  fail(error: unknown): void;
}

export type RequestProjectSwitch = (
  targetProjectId: string,
  targetProjectName: string | null | undefined,
  complete: ProjectSwitchRequest["complete"],
) => Promise<ProjectSwitchResult>;

interface ProjectSwitchState {
  /** Waits for the user's answer. */
  readonly request: ProjectSwitchRequest | null;
  /** The project is being left: nobody can ask for another one meanwhile. */
  readonly isSwitching: boolean;
}

interface ProjectSwitch {
  readonly state: StoreApi<ProjectSwitchState>;
  readonly requestProjectSwitch: RequestProjectSwitch;
  stay(): void;
  switchAnyway(): Promise<void>;
  /** For when nobody can answer any more. */
  close(): void;
}

const openProjectId = () => sessionStore.getState().projectId;

/** The agent's turns end with the project that they work in: the user is asked before one is left. */
export function createProjectSwitch(registry: ChatSessionRegistry): ProjectSwitch {
  const state = createStore<ProjectSwitchState>(() => ({ request: null, isSwitching: false }));
  const { getState: get, setState: set } = state;

  function settle(request: ProjectSwitchRequest | null, result: ProjectSwitchResult): void {
    // Compares by identity, so a late answer to a request that was replaced or closed changes
    // nothing.
    if (!request || get().request !== request) return;
    set({ request: null });
    request.settle(result);
  }

  return {
    state,
    async requestProjectSwitch(targetProjectId, targetProjectName, complete) {
      const leftId = openProjectId();
      // With no project open, or the same one asked for again, there is nothing to leave and no
      // question to ask.
      if (!leftId || leftId === targetProjectId) {
        await complete();
        return "completed";
      }
      if (get().isSwitching) return "cancelled";
      if (registry.activeGenerationsForProject(leftId).length === 0) {
        try {
          await registry.prepareProjectLeave(leftId);
          await complete();
        } finally {
          // Also runs when preparing or opening throws, so the follow-ups of the project don't
          // stay held back after a failed switch.
          registry.resumeFollowUpDrain(leftId);
        }
        return "completed";
      }
      // One question stands at a time: if A waits and B is asked for, A resolves as cancelled
      // before B takes its place.
      settle(get().request, "cancelled");
      const { promise, resolve, reject } = Promise.withResolvers<ProjectSwitchResult>();
      set({ request: { targetProjectId, targetProjectName, complete, settle: resolve, fail: reject } });
      return promise;
    },

    stay() {
      if (!get().isSwitching) settle(get().request, "cancelled");
    },

    async switchAnyway() {
      const { request, isSwitching } = get();
      const leftId = openProjectId();
      if (!request || isSwitching || !leftId) return;
      set({ isSwitching: true });
      try {
        await finalizeActiveGenerationMessages(registry, leftId, chatStore.getState().saveChatMessages);
        await registry.prepareProjectLeave(leftId);
        // While the steps above were awaited, close may have cancelled the request; the project is
        // then not opened. stay can't do this, as it does nothing during a switch.
        if (get().request !== request) return;
        await request.complete();
        if (get().request !== request) return;
        forgetProjectWork(registry, leftId);
        settle(request, "completed");
      } catch (error) {
        pageLogger.error("[ProjectSwitchProvider] Failed to confirm project switch", error);
        // Must come before settle: the first outcome of a promise wins, so the requester gets the
        // error, and settle then only clears the request from the store.
        request.fail(error);
        settle(request, "cancelled");
      } finally {
        registry.resumeFollowUpDrain(leftId);
        set({ isSwitching: false });
      }
    },

    close: () => settle(get().request, "cancelled"),
  };
}

/** Opens a project once the one before it may be left. */
export const createProjectNavigation =
  (registry: ChatSessionRegistry, requestProjectSwitch: RequestProjectSwitch): NavigateToProject =>
  (projectId, projectName, afterOpen) =>
    requestProjectSwitch(projectId, projectName, async () => {
      // Read before setProject and kept, so that the pruning below still names the project that
      // was left.
      const leftId = openProjectId();
      // What is being recorded belongs to the project in which it began.
      if (leftId && leftId !== projectId) await finishRecordingBeforeLeaving(leftId);
      projectStore.getState().setProject(projectId, projectName);
      await afterOpen?.();
      // Comes last: if afterOpen throws, the sessions and queue of the old project are not pruned
      // here.
      if (leftId && leftId !== projectId) forgetProjectWork(registry, leftId);
    });

function forgetProjectWork(registry: ChatSessionRegistry, projectId: string): void {
  registry.pruneIdleSessionsForProject(projectId);
  registry.pruneMutationQueue(projectId);
}
