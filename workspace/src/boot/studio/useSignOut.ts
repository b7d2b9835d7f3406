import { messageOf, pageLogger } from "@corvane/page/log";
import { listUnsentProjects } from "@corvane/page/project/catalog";
import { useAuth } from "@corvane/page/session";
import { requestConfirm, usePlatformAdapter } from "@corvane/page/ui";

export function useSignOut(onSignedOut?: () => void): () => void {
  const { logout } = useAuth();
  const { notify } = usePlatformAdapter();
  const tell = (error: unknown) => {
    const reason = messageOf(error, "the sign-in service can't be reached.");
    notify("warn", `You are signed out on this device only: ${reason}`);
  };
  return () =>
    void isSignOutWanted().then((isWanted) => {
      if (isWanted) logout().then(onSignedOut, tell);
    });
}

/** Other devices won't see what wasn't sent, until its user is back at this one. */
async function isSignOutWanted(): Promise<boolean> {
  const unsent = await listUnsentProjects().catch((error) => {
    pageLogger.warn("[SignOut] Nobody can say whether edits wait to be sent", error);
    return [];
  });
  if (unsent.length === 0) return true;
  return requestConfirm({
    title: "Sign out before your latest changes are synced?",
    subject: new Intl.ListFormat("en").format(unsent.map((name) => `“${name}”`)),
    explanation: ": the changes stay on this computer. Sign in here again to sync them.",
    keepLabel: "Stay signed in",
    loseLabel: "Sign out",
  });
}
