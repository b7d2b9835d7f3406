import { shellStore } from "@corvane/page/appState";
import { initializationStore, sessionStore } from "@corvane/page/session";
import { Button } from "@corvane/page/ui";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import { useChatContextUsage } from "../../session/contextUsage.ts";
import { chatStore } from "../../state/chatSlice.ts";
import { type ChatAttachmentIntake, useChatAttachmentIntake } from "../composer/attachments/useChatAttachmentIntake.ts";
import { AttachmentDropOverlay, useChatFileDrop } from "../composer/attachments/useChatFileDrop.tsx";
import { ChatInput } from "../composer/ChatInput.tsx";
import { useNeedsModel } from "../composer/ModelNotice.tsx";
import type { ModelControl } from "../composer/model/useModelControl.ts";
import { takeOverStartPrompt, useComposerDraft } from "../composer/useComposerDraft.ts";
import { useChatContext } from "../provider/chatContext.ts";
import type { SendMessage } from "../provider/messageSender.ts";
import { ChatMessageList } from "../transcript/list/ChatMessageList.tsx";
import { AgentNews } from "./AgentNews.tsx";
import { EmptyComposerView } from "./start/EmptyComposerView.tsx";
import { givenBack } from "./start/submitPrompt.ts";
import { CurrentChatTaskList } from "./tasks/AgentTaskList.tsx";
import { useChatContextMenu } from "./useChatContextMenu.ts";
import { type PendingPromptOptions, usePendingPrompt } from "./usePendingPrompt.ts";
import { useStickToEnd } from "./useStickToEnd.ts";
import "./panel.css";

export interface ChatPanelProps extends Pick<PendingPromptOptions, "pendingPrompt" | "onClearPendingPrompt"> {
  readonly modelControl: ModelControl;
  /** What the page was opened for. */
  readonly intent?: string | null;
}

/** The open chat: its messages over the composer, or the question that begins one. */
export function ChatPanel({ modelControl, pendingPrompt, onClearPendingPrompt, intent }: ChatPanelProps) {
  const chat = useChatContext();
  const { messages, isAssistantBusy, currentChatId, onSendMessage } = chat;
  const isBootstrapping = initializationStore.use.bootstrapStatus() === "loading";
  const isNew = useIsNewToView(currentChatId);
  const isLoading = chat.isLoadingMessages || isBootstrapping || isNew;
  const needsModel = useNeedsModel();
  const isEmpty = !isLoading && messages.length === 0 && !isAssistantBusy && !chat.queuedFollowUp;
  const prompt = chatStore.use.startPrompt();
  const { scroller, onScroll, follow, isWaitingBelow } = useStickToEnd(currentChatId, messages, !isEmpty);
  const send: SendMessage = (text, options) => {
    follow();
    return onSendMessage(text, options);
  };
  usePendingPrompt(
    { currentChatId, isLoading, isAssistantBusy, messages },
    {
      pendingPrompt,
      onClearPendingPrompt,
      // What can't be sent is there to be sent again.
      send: (text) =>
        void send(text).then(
          (isSent) => isSent || setPrompt(givenBack(text)),
          () => setPrompt(givenBack(text)),
        ),
    },
  );
  useDraftOfEmptyChat(isEmpty);
  useStartOfSameChat(isEmpty, currentChatId);
  useFocusAfterStart(isEmpty);
  const intake = useChatAttachmentIntake();
  const { isDragging, dropProps } = useChatFileDrop(intake.addFiles, { enabled: !isEmpty && !needsModel });
  return (
    <div className="chat-panel" {...useChatContextMenu()} {...dropProps}>
      {isEmpty ? (
        <EmptyComposerView
          intent={intent}
          prompt={prompt}
          onPromptChange={setPrompt}
          onSendPrompt={send}
          onOptimisticPrompt={(text, messageId) => {
            setFocusDue(true);
            chat.appendOptimisticUserMessage(text, messageId);
          }}
          onRemoveOptimisticPrompt={(messageId) => {
            setFocusDue(false);
            chat.removeOptimisticUserMessage(messageId);
          }}
          modelControl={modelControl}
        />
      ) : (
        <>
          <div ref={scroller} className="chat-scroller scroll" data-chat-message-list onScroll={onScroll}>
            <div>
              <ChatMessageList isLoading={isLoading} />
            </div>
          </div>
          {isWaitingBelow && (
            <Button className="chat-waiting" icon="chevron-down" onClick={follow}>
              The agent waits for your answer
            </Button>
          )}
          <PanelComposer modelControl={modelControl} onSendMessage={send} intake={intake} />
        </>
      )}
      <AgentNews />
      {isDragging && <AttachmentDropOverlay />}
    </div>
  );
}

/** In its first render a chat looks empty: whether messages are to come is known only after it. */
function useIsNewToView(chatId: string | null): boolean {
  const key = `${sessionStore.use.projectId()}:${chatId}`;
  const [seenKey, setSeenKey] = useState<string>();
  useEffect(() => setSeenKey(key), [key]);
  return chatId !== null && seenKey !== key;
}

/** Outlives the panel, which is made anew when the message makes a project. */
const focusAfterStart = createStore(() => ({ isDue: false }));
const setFocusDue = (isDue: boolean) => focusAfterStart.setState({ isDue });

/**
 * The start's field goes with the first message. Who writes on means the agent, so the composer gets the focus, and what was
 * written since, unless the user has clicked elsewhere meanwhile.
 */
function useFocusAfterStart(isStart: boolean): void {
  const { isDue } = useStore(focusAfterStart);
  useEffect(() => {
    if (!isDue) return;
    if (!isStart) {
      setFocusDue(false);
      const { currentChatId } = chatStore.getState();
      if (!currentChatId) return;
      takeOverStartPrompt();
      shellStore.getState().requestComposerFocus(currentChatId);
      return;
    }
    const giveUp = ({ target }: PointerEvent) => (target as Element).closest(".composer-box") || setFocusDue(false);
    addEventListener("pointerdown", giveUp, { capture: true });
    return () => removeEventListener("pointerdown", giveUp, { capture: true });
  }, [isDue, isStart]);
}

interface PanelComposerProps {
  readonly modelControl: ModelControl;
  readonly onSendMessage: SendMessage;
  readonly intake: ChatAttachmentIntake;
}

function setPrompt(next: string | ((prompt: string) => string)): void {
  chatStore.setState(({ startPrompt }) => ({ startPrompt: typeof next === "string" ? next : next(startPrompt) }));
}

/** By itself, so that typing draws no messages. */
function PanelComposer({ modelControl, onSendMessage, intake }: PanelComposerProps) {
  const { messages, appendEphemeralError } = useChatContext();
  const usage = useChatContextUsage(messages, useComposerDraft().input);
  return (
    <div className="chat-panel-composer">
      <ChatInput
        modelControl={modelControl}
        onSendMessage={onSendMessage}
        isContextFull={usage.isFull && !usage.canAutoCompact}
        onContextFull={() => appendEphemeralError("Error: Model's context window is full. Start a new chat.")}
        contextPercent={usage.percent}
        contextEstimatedTokens={usage.estimatedTokens}
        contextWindow={usage.contextWindow}
        above={<CurrentChatTaskList />}
        attachmentIntake={intake}
      />
      {usage.isWarning && (
        <p className="context-warning">
          Context window is getting full. Older messages will be automatically compacted.
        </p>
      )}
    </div>
  );
}

/**
 * What was written while the chat was read, and a message that comes back unsent, lie in the chat's draft, which an empty chat
 * doesn't show. Before the next key: who writes on does so behind it.
 */
function useDraftOfEmptyChat(isEmpty: boolean): void {
  const { input, setInput } = useComposerDraft();
  useLayoutEffect(() => {
    if (!isEmpty || !input.trim()) return;
    setPrompt((prompt) => (!prompt.trim() || prompt.trim() === input.trim() ? input : `${prompt}\n${input}`));
    setInput("");
  }, [isEmpty, input, setInput]);
}

/** The other way round, for a chat that is read anew, or in which somebody else has written first. */
function useStartOfSameChat(isEmpty: boolean, chatId: string | null): void {
  const emptyChatId = useRef<string>(null);
  useLayoutEffect(() => {
    if (!isEmpty && chatId && chatId === emptyChatId.current) takeOverStartPrompt();
    emptyChatId.current = isEmpty ? chatId : null;
  }, [isEmpty, chatId]);
}
