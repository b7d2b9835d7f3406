/*
 * Keeps the studio behind a waiting screen until restoreSession reports back for the signed-in
 * user, then shows the children with a notice that can be dismissed. The effect hands React the
 * function that ends a restore, so the old one is ended before another user's begins, and on
 * unmount. Without a user nothing is restored and the children show at once.
 */
import type { NavigateToProject } from "@corvane/page/project/catalog";
import { useAuth } from "@corvane/page/session";
import { Icon, IconButton } from "@corvane/page/ui";
import { type ReactNode, useEffect, useState } from "react";
import { WaitingScreen } from "../studio/WaitingScreen.tsx";
import { restoreSession } from "./restoreSession.ts";

interface SessionRestoreGateProps {
  readonly navigate: NavigateToProject;
  readonly children?: ReactNode;
}

/** Shows the studio once it is known what is to be open in it. */
export function SessionRestoreGate({ navigate, children }: SessionRestoreGateProps) {
  const { authUser } = useAuth();
  const userId = authUser?.id ?? null;
  // An id rather than a flag: when "ann" gives way to "bob", the two differ in that very render,
  // so bob waits too.
  const [restoredFor, setRestoredFor] = useState<string | null>(null);
  const [notice, setNotice] = useState<string | null>(null);
  useEffect(() => {
    setNotice(null);
    if (userId === null) return undefined;
    return restoreSession(userId, { onRestored: () => setRestoredFor(userId), onNotice: setNotice, navigate });
  }, [userId, navigate]);

  if (userId !== null && restoredFor !== userId) {
    return <WaitingScreen text="Preparing workspace..." testId="studio-session-restore" />;
  }
  return (
    <>
      {children}
      {notice && (
        <div role="status" className="agent-pop-in float notice top-notice" data-testid="studio-last-project-notice">
          <Icon name="info" />
          <span className="grow">{notice}</span>
          <IconButton
            icon="x"
            size="row"
            label="Dismiss"
            data-testid="studio-last-project-notice-dismiss"
            onClick={() => setNotice(null)}
          />
        </div>
      )}
    </>
  );
}
