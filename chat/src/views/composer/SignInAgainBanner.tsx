import { pageLogger } from "@corvane/page/log";
import { useAuth } from "@corvane/page/session";
import { Button } from "@corvane/page/ui";
import { useEffect } from "react";
import { chatStore } from "../../state/chatSlice.ts";
import { PENDING_PROMPT_KEY } from "../../state/unsentTexts.ts";
import { setCurrentComposerDraft } from "./useComposerDraft.ts";

export function SignInAgainBanner({ text, draft }: { readonly text: string; readonly draft: string }) {
  const { logout } = useAuth();
  async function signInAgain() {
    if (draft.trim()) sessionStorage.setItem(PENDING_PROMPT_KEY, draft);
    try {
      await logout();
    } catch (error) {
      pageLogger.error("[ChatInput] Failed to log out before re-login:", error);
    }
  }
  return (
    <div role="alert" className="composer-alert">
      <span className="grow">{text}</span>
      <Button size="toolbar" onClick={signInAgain}>
        Sign in again
      </Button>
    </div>
  );
}

/**
 * Once, when the composer appears. What is written there by then stays, and the other text waits on: unless it is still where
 * it was written, in a chat that may open only now.
 */
export function useDraftFromBeforeSignIn(): void {
  useEffect(() => {
    const pending = sessionStorage.getItem(PENDING_PROMPT_KEY);
    if (!pending) return;
    const isThere = [...chatStore.getState().composerDraftsByChatId.values()].includes(pending);
    setCurrentComposerDraft((draft) => {
      if (draft.trim() && !isThere) return draft;
      sessionStorage.removeItem(PENDING_PROMPT_KEY);
      return isThere ? draft : pending;
    });
  }, []);
}
