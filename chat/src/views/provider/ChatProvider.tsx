/*
 * Joins the agent's session, the stored transcripts, the queue of follow-ups and the chat store
 * into one context value for the views. The open chat's id picks the session from the registry;
 * effects then load its transcript, follow news from elsewhere and start queued follow-ups once
 * loading is over. The sender, the queue and the transcripts share one desk that outlives changes
 * of chat and settings, so they read what changes through refs. When a chat comes to rest, its
 * queue, its transcript and its title are seen to by id, whichever chat is open.
 */
import { shellStore } from "@corvane/page/appState";
import { projectStore } from "@corvane/page/project/catalog";
import { getProjectView, selectTrack } from "@corvane/page/project/read";
import { CLOUD_COPY_IS_GONE, getProjectRealtimeClient, syncStore } from "@corvane/page/project/sync";
import { initializationStore, sessionStore } from "@corvane/page/session";
import { useUserSettings } from "@corvane/page/settings";
import { useLatest } from "@corvane/page/ui";
import { type ReactNode, useEffect, useMemo, useState, useSyncExternalStore } from "react";
import { useChatDisplayOptions } from "../../session/chatDisplayOptions.ts";
import { useChatSessionRegistry } from "../../state/ChatRuntimeProvider.tsx";
import { chatStore } from "../../state/chatSlice.ts";
import { followChatsElsewhere } from "../../state/followChatsElsewhere.ts";
import { type ChatSessionBinding, useAgentChatSession } from "../../state/useAgentChatSession.ts";
import { useChatStreamCapacity } from "../../state/useChatStreamCapacity.ts";
import { getOperationConfirmationRegistry } from "../../tools/ports/operationConfirmations.ts";
import { withOptimisticMessage, withoutOptimisticMessage } from "./bootstrapMessage.ts";
import { ChatContext, type ChatContextValue } from "./chatContext.ts";
import { isClientPersistedChat, isLocalChat } from "./chatLookup.ts";
import { cancelGeneration, chatTaskLists, questionContinuation, updateLocalChatTitle } from "./chatOperations.ts";
import { onChatAtRest } from "./chatsAtRest.ts";
import { createFollowUps } from "./followUps.ts";
import { createMessageAttachments } from "./messageAttachments.ts";
import { type ChatDesk, createMessageSender, type SendMessage } from "./messageSender.ts";
import { persistChatMessages, StoredTranscripts } from "./storedTranscripts.ts";
import { useAgentMutationTurns } from "./useAgentMutationTurns.ts";
import { useHistoricalMessageEdit } from "./useHistoricalMessageEdit.tsx";

interface ChatProviderProps {
  readonly children?: ReactNode;
  readonly onPatchReady?: (patch: unknown) => void;
}

/** Ties the open chat to the agent's session in it, for all views of the chat. */
export function ChatProvider({ children, onPatchReady }: ChatProviderProps) {
  const registry = useChatSessionRegistry();
  const projectId = sessionStore.use.projectId() || null;
  const chatId = chatStore.use.currentChatId();
  const availableChats = chatStore.use.availableChats();
  const projects = projectStore.use.projects();
  const chatsByProjectId = chatStore.use.chatsByProjectId();
  const isClientPersisted = isClientPersistedChat(projectId, chatId, availableChats, projects, chatsByProjectId);
  const { settings, updateUserSettings } = useUserSettings();
  const latestSettings = useLatest(settings);
  // One function for the provider's whole life, answering the settings of the latest render. As
  // its identity is stable, a changed setting doesn't rebuild the desk below.
  const [readSettings] = useState(() => () => latestSettings.current);
  const { liveToolChatIds } = useChatDisplayOptions();
  const latestLiveToolChatIds = useLatest(liveToolChatIds);

  const binding = useAgentChatSession({
    projectId,
    chatId,
    onPatchReady,
    ...chatTaskLists,
    persistenceMode: isClientPersisted ? "client" : "server",
    ...studioHandlers,
    onPersistMessages: persistChatMessages,
    getAskQuestionContinuationOptions: (chat) => questionContinuation({ settings: readSettings }, chat),
  });
  const latestBinding = useLatest(binding);
  // All dependencies but the registry are stable refs or functions, so this is built anew only
  // with another registry. A dependency that changes with the chat or the settings would replace
  // the transcripts and the queue, along with whatever they hold.
  const { transcripts, send, followUps } = useMemo(() => {
    const desk: ChatDesk = {
      registry,
      transcripts: new StoredTranscripts(registry, () => latestLiveToolChatIds.current),
      settings: readSettings,
      ask: (request) => latestBinding.current.ask(request),
    };
    // The sender and the queue need each other. The sender gets a function, because the queue
    // doesn't exist until the next line; it may call it only later, when a message is sent.
    const sendMessage: SendMessage = createMessageSender(desk, () => queue);
    const queue = createFollowUps(desk, sendMessage);
    return { transcripts: desk.transcripts, send: sendMessage, followUps: queue };
  }, [registry, latestLiveToolChatIds, readSettings, latestBinding]);

  // Null unless a chat and a project are both open and the registry already has a session for that
  // chat.
  const session = (chatId && projectId && registry.getSession(chatId)) || null;
  const bootstrapStatus = initializationStore.use.bootstrapStatus();
  // What could not be loaded may be there once the project is: hence the status.
  useEffect(() => {
    transcripts.open(chatId && projectId && session ? { chatId, projectId, session } : null);
  }, [transcripts, chatId, projectId, session, bootstrapStatus]);
  useEffect(() => getProjectRealtimeClient().onChatChanged((id) => void transcripts.takeInNews(id)), [transcripts]);
  // Each connection begins with it.
  useEffect(() => getProjectRealtimeClient().onSnapshotRevision(() => void transcripts.catchUp()), [transcripts]);
  useEffect(() => (projectId ? followChatsElsewhere(projectId) : undefined), [projectId]);
  const isFetching = useSyncExternalStore(transcripts.subscribe, transcripts.getIsLoading);
  // While the project is still starting, a transcript that isn't complete counts as loading even
  // if no fetch is running. Otherwise the chat would pass for an empty one, and the follow-ups
  // below would start too early.
  const isLoadingMessages = isFetching || (bootstrapStatus === "loading" && !transcripts.isComplete(session));

  const isProjectLoading = sessionStore.use.projectLoading();
  // Also while no chat is open: the list would say of a turn that ended with the studio that the agent is still at work.
  useEffect(() => {
    if (projectId && !isProjectLoading) void registry.awaitProjectReconciliation(projectId);
  }, [registry, projectId, isProjectLoading]);

  const isProjectGone = syncStore.use.projectConflictContext()?.reason === CLOUD_COPY_IS_GONE;
  // Waits for loading to end, so that what is kept here isn't a half-read transcript.
  useEffect(() => {
    if (isProjectGone && chatId && !isLoadingMessages) void transcripts.keepHere();
  }, [transcripts, isProjectGone, chatId, isLoadingMessages]);

  useEffect(
    () =>
      onChatAtRest(registry, (restedId) => {
        followUps.resume(restedId);
        transcripts.rest(restedId);
        // The session is looked up by the id that came to rest, which needn't be the open chat's;
        // without a session, the title is left alone.
        const messages = registry.getSession(restedId)?.getSnapshot().messages;
        if (messages) void updateLocalChatTitle(restedId, messages);
      }),
    [registry, followUps, transcripts],
  );
  useEffect(() => {
    // Queued follow-ups start only after the earlier messages are there.
    if (chatId && projectId && !isLoadingMessages) void followUps.start(chatId);
  }, [followUps, chatId, projectId, isLoadingMessages]);

  const agentMutationTurns = useAgentMutationTurns(projectId, useChatStreamCapacity().runLedgerTerminalVersion);
  const { editing, historicalMessageEditDialogs } = useHistoricalMessageEdit({
    registry,
    turns: () => agentMutationTurns,
    settings: readSettings,
    updateUserSettings,
    enabled: isLocalChat(availableChats.find(({ id }) => id === chatId)),
    isAssistantBusy: binding.isAssistantBusy,
    // An edited message goes through the same sender as a typed one. The prepared run travels with
    // it, and the edit's attachments are wrapped again for sending.
    sendPreparedMessage: (edit, preparedRun) =>
      send(edit.replacementText, {
        preparedHistoricalMessage: { ...edit, preparedRun },
        attachments: createMessageAttachments(edit.attachments),
      }),
  });

  // Made once, with the binding fetched at each call, so these functions stay the same for the
  // views while the session behind them changes.
  const [operations] = useState(() => chatOperations(() => latestBinding.current));
  const destructiveConfirmationsByToolCallId = useConfirmations();
  const queuedFollowUp = chatStore((state) => (chatId && state.queuedFollowUpByChatId.get(chatId)) || null);
  const isLoading = chatStore.use.chatLoading() || isProjectLoading;

  const value = useMemo((): ChatContextValue => {
    // These three are kept out of the value: views send through the sender with its queue, and
    // change messages only by the operations offered below.
    const { ask, error, setMessages, ...shown } = binding;
    const cancel = () => {
      const open = openSession();
      if (open) cancelGeneration(open, transcripts);
    };
    // Asks the store at the moment of the call, not the render's chatId, so cancelling meets the
    // chat that is open then.
    const openSession = () => {
      const { currentChatId } = chatStore.getState();
      return currentChatId ? registry.getSession(currentChatId) : undefined;
    };
    return {
      ...shown,
      messages: uniqueMessages(shown.messages),
      ...editing,
      ...operations,
      onSendMessage: send,
      onSteerMessage: followUps.steer,
      queuedFollowUp,
      returnQueuedFollowUpToComposer: followUps.returnToComposer,
      removeQueuedFollowUp: followUps.remove,
      convertQueuedFollowUpToSteer: followUps.convertToSteer,
      cancelGeneration: cancel,
      cancelQuestion(toolCallId) {
        // Cancels only while that very question is pending; a late click on one that is already
        // settled doesn't stop a newer run.
        if (openSession()?.getSnapshot().pendingQuestion?.toolCallId === toolCallId) cancel();
      },
      appendEphemeralError: (text, errorCode) => openSession()?.appendEphemeralError(text, errorCode),
      // The store's deletion is handed over as a callback, so the registry decides when it runs in
      // relation to the chat's session.
      deleteChat: (id) => registry.deleteChat(id, () => chatStore.getState().deleteChat(id)),
      availableChats,
      currentChatId: chatId,
      isLoading,
      isLoadingMessages,
      loadMessages: () => void transcripts.ensureLoaded(),
      destructiveConfirmationsByToolCallId,
      agentMutationTurns,
    };
  }, [
    binding,
    registry,
    transcripts,
    send,
    followUps,
    editing,
    operations,
    queuedFollowUp,
    availableChats,
    chatId,
    isLoading,
    isLoadingMessages,
    destructiveConfirmationsByToolCallId,
    agentMutationTurns,
  ]);
  return (
    <ChatContext value={value}>
      {children}
      {historicalMessageEditDialogs}
    </ChatContext>
  );
}

/** What a tool of the agent shows in the studio. */
const studioHandlers: Pick<
  Parameters<typeof useAgentChatSession>[0],
  "onDetailView" | "onPianoRollFocus" | "onSelectTrack"
> = {
  onDetailView: (view) =>
    shellStore
      .getState()
      .showDetailView(view as Parameters<ReturnType<typeof shellStore.getState>["showDetailView"]>[0]),
  onPianoRollFocus(trackId, reason) {
    // Any reason other than "preview" is ignored, so it doesn't move the user's piano roll.
    if (reason === "preview") shellStore.getState().requestPianoRollFocus(String(trackId), reason);
  },
  onSelectTrack(trackId) {
    // The agent may name a track that the open project doesn't have; then the selection stays as
    // it is.
    if (typeof trackId === "string" && getProjectView().tracks.has(trackId)) selectTrack(trackId);
  },
};

function chatOperations(binding: () => ChatSessionBinding) {
  const confirmations = getOperationConfirmationRegistry();
  return {
    appendOptimisticUserMessage: (text: string, messageId: string) =>
      binding().setMessages(withOptimisticMessage(text, messageId)),
    removeOptimisticUserMessage: (messageId: string) => binding().setMessages(withoutOptimisticMessage(messageId)),
    switchChat: (chatId: string | null) => chatStore.getState().switchChat(chatId),
    // Drops the store's result but still waits for it, so a failure reaches the caller.
    createChat: async (title = "New Chat") => void (await chatStore.getState().createChat(title)),
    updateChat: (...change: Parameters<ChatContextValue["updateChat"]>) => chatStore.getState().updateChat(...change),
    approveDestructiveOperation: confirmations.approve,
    rejectDestructiveOperation: confirmations.reject,
  };
}

function useConfirmations(): ChatContextValue["destructiveConfirmationsByToolCallId"] {
  const confirmations = getOperationConfirmationRegistry();
  const pending = useSyncExternalStore(confirmations.subscribe, confirmations.getSnapshot);
  // Keyed by the step's id, under which views look up a tool call. The map is rebuilt only when
  // the registry gives another snapshot; of two requests with the same id, the later one stays.
  return useMemo(() => new Map(pending.map((request) => [request.stepId, request])), [pending]);
}

/** Each message once: the list's keys are made of the ids. */
function uniqueMessages(messages: ChatContextValue["messages"]): ChatContextValue["messages"] {
  const seen = new Set<string>();
  // The first of several with the same id stays: a, b, a becomes a, b. Messages whose id isn't a
  // string are all kept, since they can't be compared.
  const isNew = ({ id }: { readonly id: unknown }) => typeof id !== "string" || (!seen.has(id) && !!seen.add(id));
  const unique = messages.filter(isNew);
  // Without duplicates the same array is returned, so views that compare by identity see no
  // change.
  return unique.length === messages.length ? messages : unique;
}
