import { sessionStore } from "@corvane/page/session";
import { useLatest } from "@corvane/page/ui";
import { type RefObject, useEffect, useMemo, useState, useSyncExternalStore } from "react";
import type { ChatSessionSnapshot } from "../session/chatSessionSnapshot.ts";
import { DEFAULT_CHAT_SESSION_SNAPSHOT } from "../session/chatSessionSnapshot.ts";
import type { AgentChatSession } from "../session/turn/agentChatSession.ts";
import type { AskRequest } from "../session/turn/agentChatSessionConfig.ts";
import { useChatSessionRegistry } from "./ChatRuntimeProvider.tsx";
import type { ChatSessionRegistry, ChatViewHandlers } from "./chatSessionRegistry.ts";
import { chatStore } from "./chatSlice.ts";

interface ChatSessionView extends ChatViewHandlers {
  readonly projectId: string | null;
  readonly chatId: string | null;
}

export interface ChatSessionBinding
  extends ChatSessionSnapshot,
    Pick<AgentChatSession, "answerQuestion" | "skipQuestion" | "submitQuestionAnswers" | "stop" | "setMessages"> {
  ask(request: AskRequest): Promise<void>;
}

/**
 * Ties a chat's view to the chat's session. What the view shows is the session of the chat that it was given; what the
 * user does reaches the chat that is open at that moment, also while the view is still catching up.
 */
export function useAgentChatSession(view: ChatSessionView): ChatSessionBinding {
  const { projectId, chatId, persistenceMode } = view;
  const registry = useChatSessionRegistry();
  const latest = useLatest(view);
  const [handlers] = useState(() => forwardingHandlers(latest));

  useEffect(() => registry.setForegroundChatId(chatId), [registry, chatId]);
  // A session may end while its chat is still shown, such as when the chat could not be deleted after all.
  const known = useSyncExternalStore(registry.subscribe, () => (chatId ? registry.getSession(chatId) : undefined));
  const bound = useMemo(() => {
    if (!chatId || !projectId) return null;
    return known ?? registry.getOrCreateSession({ chatId, projectId, ...handlers });
  }, [registry, chatId, projectId, handlers, known]);
  useEffect(() => bound?.updateConfig({ persistenceMode, ...handlers }), [bound, persistenceMode, handlers]);

  const snapshot = useSyncExternalStore(
    bound?.subscribe ?? subscribeToNothing,
    bound?.getSnapshot ?? (() => DEFAULT_CHAT_SESSION_SNAPSHOT),
  );
  const operations = useMemo(() => {
    const current = () => openCurrentSession(registry, latest.current, handlers);
    return {
      ask: async (request: AskRequest) => current()?.ask(request),
      stop: () => current()?.stop(),
      setMessages: (change: Parameters<AgentChatSession["setMessages"]>[0]) => current()?.setMessages(change),
    };
  }, [registry, latest, handlers]);
  return useMemo(
    () => ({
      ...snapshot,
      ...operations,
      answerQuestion: (...answer) => bound?.answerQuestion(...answer) ?? false,
      skipQuestion: (...question) => bound?.skipQuestion(...question) ?? false,
      submitQuestionAnswers: (toolCallId) => bound?.submitQuestionAnswers(toolCallId) ?? false,
    }),
    [snapshot, operations, bound],
  );
}

const subscribeToNothing = () => () => {};

function openCurrentSession(
  registry: ChatSessionRegistry,
  view: ChatSessionView,
  handlers: ChatViewHandlers,
): AgentChatSession | null {
  const chatId = chatStore.getState().currentChatId ?? view.chatId;
  const projectId = sessionStore.getState().projectId || view.projectId;
  if (!chatId || !projectId) return null;
  registry.setForegroundChatId(chatId);
  // Who stores another chat's messages is known when the view has got there.
  const { persistenceMode } = view;
  return registry.getOrCreateSession({
    chatId,
    projectId,
    ...handlers,
    ...(chatId === view.chatId && { persistenceMode }),
  });
}

/** Made once: a session that outlives a render still reaches what the view has by then. */
function forwardingHandlers(latest: RefObject<ChatSessionView>): Omit<ChatViewHandlers, "persistenceMode"> {
  return {
    onPatchReady: (patch) => latest.current.onPatchReady?.(patch),
    onDetailView: (view) => latest.current.onDetailView?.(view),
    onPianoRollFocus: (trackId, reason) => latest.current.onPianoRollFocus?.(trackId, reason),
    onSelectTrack: (trackId) => latest.current.onSelectTrack?.(trackId),
    onMessagesReloaded: (messages) => latest.current.onMessagesReloaded?.(messages),
    async onPersistMessages(chatId, messages) {
      const { onPersistMessages } = latest.current;
      if (!onPersistMessages) throw new Error("Chat message persistence is unavailable.");
      await onPersistMessages(chatId, messages);
    },
    async replaceTaskList(list) {
      const { replaceTaskList } = latest.current;
      if (!replaceTaskList) throw new Error("Chat task-list persistence is unavailable.");
      return replaceTaskList(list);
    },
    settleOpenTasks: async (chat) => latest.current.settleOpenTasks?.(chat),
    getAskQuestionContinuationOptions: async (chat) =>
      (await latest.current.getAskQuestionContinuationOptions?.(chat)) ?? null,
  };
}
