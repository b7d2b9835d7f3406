/*
 * Signs the user out once the questions about a running agent and unsent edits have been answered.
 * prepareSignOut asks them in that order and cancels turns only after both, so a refusal at either
 * leaves the agent working. The hook calls logout only when it answers true.
 */
import { type ChatSessionRegistry, chatStore, useChatSessionRegistry } from "@corvane/chat/state";
import { finalizeActiveGenerationMessages } from "@corvane/chat/views";
import { messageOf, pageLogger } from "@corvane/page/log";
import { listUnsentProjects } from "@corvane/page/project/catalog";
import { sessionStore, useAuth } from "@corvane/page/session";
import { requestConfirm, usePlatformAdapter } from "@corvane/page/ui";

export function useSignOut(onSignedOut?: () => void): () => void {
  const { logout } = useAuth();
  const registry = useChatSessionRegistry();
  const { notify } = usePlatformAdapter();
  const tell = (error: unknown) => {
    const reason = messageOf(error, "the sign-in service can't be reached.");
    notify("warn", `You are signed out on this device only: ${reason}`);
  };
  return () =>
    void prepareSignOut(registry).then((isReady) => {
      // Given as the second argument and not as a catch, tell hears only of a failed logout, not
      // of an error thrown by onSignedOut.
      if (isReady) logout().then(onSignedOut, tell);
    });
}

/** Answers false when the user stays. Otherwise the agent's turns have ended, and their chats say so. */
export async function prepareSignOut(registry: ChatSessionRegistry): Promise<boolean> {
  const { projectId } = sessionStore.getState();
  // A function and not a value: the questions take time, and a turn may end or begin before the
  // second look below.
  const isAgentAtWork = () => registry.activeGenerationsForProject(projectId).length > 0;
  if (isAgentAtWork() && !(await requestConfirm(AGENT_AT_WORK))) return false;
  if (!(await isSignOutWanted())) return false;
  try {
    if (isAgentAtWork())
      await finalizeActiveGenerationMessages(registry, projectId, chatStore.getState().saveChatMessages);
  } catch (error) {
    // The sign-out goes on even so: a chat that can't be saved doesn't keep the user signed in.
    pageLogger.warn("[SignOut] A chat can't say that its turn has ended", error);
  }
  return true;
}

const AGENT_AT_WORK = {
  title: "Sign out while the agent is still working?",
  explanation: "What it is doing will be cancelled. What it has done so far stays in the project.",
  keepLabel: "Stay signed in",
  loseLabel: "Sign out",
};

/** Other devices won't see what wasn't sent, until its user is back at this one. */
async function isSignOutWanted(): Promise<boolean> {
  // A failed lookup counts as an empty list, so it is logged and the sign-out goes on without this
  // question.
  const unsent = await listUnsentProjects().catch((error) => {
    pageLogger.warn("[SignOut] Nobody can say whether edits wait to be sent", error);
    return [];
  });
  if (unsent.length === 0) return true;
  // The names are quoted and joined as an English list: two projects give “A” and “B”, three give
  // “A”, “B”, and “C”.
  return requestConfirm({
    title: "Sign out before your latest changes are synced?",
    subject: new Intl.ListFormat("en").format(unsent.map((name) => `“${name}”`)),
    explanation: ": the changes stay on this computer. Sign in here again to sync them.",
    keepLabel: "Stay signed in",
    loseLabel: "Sign out",
  });
}
