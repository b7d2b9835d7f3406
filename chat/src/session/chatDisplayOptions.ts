/*
 * Hands the display options of a chat down the React tree through a context.
 */
import { createContext, useContext } from "react";

/** What of the agent's work a chat shows besides its words. */
interface ChatDisplayOptions {
  readonly expandMutationPreviews: boolean;
  readonly fullActivityChatIds: readonly string[];
  readonly workingIndicatorChatIds: readonly string[];
  readonly liveToolChatIds: readonly string[];
  readonly localToolInteractions: boolean;
}

/**
 * Freezing is shallow: the lists inside are read-only by type alone.
 */
export const DEFAULT_CHAT_DISPLAY_OPTIONS: ChatDisplayOptions = Object.freeze({
  expandMutationPreviews: false,
  fullActivityChatIds: [],
  workingIndicatorChatIds: [],
  liveToolChatIds: [],
  localToolInteractions: false,
});

/**
 * Components without a provider above them read the defaults.
 */
export const ChatDisplayOptionsContext = createContext(DEFAULT_CHAT_DISPLAY_OPTIONS);

export const useChatDisplayOptions = (): ChatDisplayOptions => useContext(ChatDisplayOptionsContext);
