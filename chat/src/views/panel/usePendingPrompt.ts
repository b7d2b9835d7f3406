import { useAccountSettingsLoaded } from "@corvane/page/settings";
import { useEffect, useRef } from "react";
import type { ChatContextValue } from "../provider/chatContext.ts";

interface PendingPromptSituation extends Pick<ChatContextValue, "currentChatId" | "isAssistantBusy" | "messages"> {
  readonly isLoading: boolean;
}

export interface PendingPromptOptions {
  /** Handed over by the page. Without one, the page's address may hold one. */
  readonly pendingPrompt?: string | null;
  readonly onClearPendingPrompt?: () => void;
  readonly send: (text: string) => void;
}

/** Sends the prompt that the chat was opened with. Only one, however long the panel stays. */
export function usePendingPrompt(
  situation: PendingPromptSituation,
  { pendingPrompt, onClearPendingPrompt, send }: PendingPromptOptions,
): void {
  const isSent = useRef(false);
  const isAccountLoaded = useAccountSettingsLoaded();
  useEffect(() => {
    // The account knows which model the user wants.
    if (isSent.current || !isAccountLoaded) return;
    const prompt = pendingPrompt ?? addressQuery().get("prompt");
    if (!shouldSendPendingPrompt(situation, prompt)) return;
    isSent.current = true;
    send(prompt);
    onClearPendingPrompt?.();
    if (!pendingPrompt) replaceAddressQuery((query) => query.delete("prompt"));
  });
}

/** Only into an empty chat that is ready for it. */
export const shouldSendPendingPrompt = (
  { currentChatId, isLoading, isAssistantBusy, messages }: PendingPromptSituation,
  prompt: string | null | undefined,
): prompt is string => !!currentChatId && !isLoading && !isAssistantBusy && messages.length === 0 && !!prompt?.trim();

const addressQuery = () => new URLSearchParams(location.search);

/** The page stays, and "back" leads where it led. */
function replaceAddressQuery(change: (query: URLSearchParams) => void): void {
  const query = addressQuery();
  change(query);
  const text = query.toString();
  history.replaceState(history.state, "", `${location.pathname}${text && `?${text}`}`);
}
