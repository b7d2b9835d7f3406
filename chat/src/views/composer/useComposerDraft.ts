import { chatStore } from "../../state/chatSlice.ts";

export interface ComposerDraft {
  /** Empty also when no chat is open. */
  readonly input: string;
  readonly setInput: typeof setCurrentComposerDraft;
}

/** What is written in the open chat's composer. */
export function useComposerDraft(): ComposerDraft {
  const input = chatStore(readDraft);
  return { input, setInput: setCurrentComposerDraft };
}

export function setCurrentComposerDraft(next: string | ((draft: string) => string)): void {
  const state = chatStore.getState();
  const { currentChatId } = state;
  if (!currentChatId) return;
  state.setComposerDraft(currentChatId, typeof next === "string" ? next : next(readDraft(state)));
}

const readDraft = ({ currentChatId, composerDraftsByChatId }: ReturnType<typeof chatStore.getState>): string =>
  (currentChatId && composerDraftsByChatId.get(currentChatId)) || "";
