import { chatStore } from "../../state/chatSlice.ts";

interface ComposerDraft {
  readonly input: string;
  readonly setInput: typeof setCurrentComposerDraft;
}

/** What is written in the open chat's composer, or while the chat is still to come. */
export function useComposerDraft(): ComposerDraft {
  const input = chatStore(readDraft);
  return { input, setInput: setCurrentComposerDraft };
}

export function setCurrentComposerDraft(next: string | ((draft: string) => string)): void {
  const state = chatStore.getState();
  const draft = typeof next === "string" ? next : next(readDraft(state));
  if (state.currentChatId) state.setComposerDraft(state.currentChatId, draft);
  else chatStore.setState({ draftBeforeChat: draft });
}

/** Puts what stands in the field that begins a chat behind it. */
export function takeOverStartPrompt(): void {
  const { startPrompt } = chatStore.getState();
  if (!startPrompt) return;
  chatStore.setState({ startPrompt: "" });
  setCurrentComposerDraft((draft) => draft + startPrompt);
}

const readDraft = (state: ReturnType<typeof chatStore.getState>): string =>
  state.currentChatId ? (state.composerDraftsByChatId.get(state.currentChatId) ?? "") : state.draftBeforeChat;
