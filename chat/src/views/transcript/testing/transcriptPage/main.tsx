// The list of messages as the chat's panel shows it, over messages that the test writes.
import { createAgentApiService } from "@corvane/page/api";
import { projectSlice } from "@corvane/page/project/catalog";
import { sessionStore } from "@corvane/page/session";
import { mountTestPage } from "@corvane/page/testing/mount";
import { useLayoutEffect, useRef, useSyncExternalStore } from "react";
import { chatActivitySlice, chatSlice, chatStore, composerAttachmentsSlice } from "../../../../state/index.ts";
import { ChatContext, type ChatContextValue } from "../../../provider/chatContext.ts";
import { ChatMessageList } from "../../list/ChatMessageList.tsx";
import { scrollToChatMessage } from "../../list/scrollToChatMessage.ts";

/**
 * One array for the whole page, only ever added to, with the operation's name first in each
 * record: approving "x" adds ["approve", "x"].
 */
const calls: unknown[][] = [];
/**
 * The void drops the new length that push returns, so a noted operation gives back undefined.
 */
const note =
  (name: string) =>
  (...args: unknown[]) =>
    void calls.push([name, ...args]);

let chat = {
  messages: [],
  isAssistantBusy: false,
  isCompactingContext: false,
  isAwaitingNetworkResume: false,
  destructiveConfirmationsByToolCallId: new Map(),
  agentMutationTurns: [],
  pendingQuestion: null,
  canEditHistoricalMessages: true,
  editingHistoricalMessageId: null,
  historicalMessageEditBusy: false,
  historicalMessageEditError: null,
  // Pushing returns the new length, which is at least 1 here, so sending always resolves to true.
  onSendMessage: async (...message: unknown[]) => calls.push(["send", ...message]) > 0,
  loadMessages: note("load"),
  approveDestructiveOperation: note("approve"),
  submitHistoricalMessageEdit: note("submit"),
  // Editing really changes the state, so the list switches into and out of its edit view as the
  // user clicks.
  startHistoricalMessageEdit: (editingHistoricalMessageId: string) => show({ editingHistoricalMessageId }),
  cancelHistoricalMessageEdit: () => show({ editingHistoricalMessageId: null }),
} as unknown as ChatContextValue;
const listeners = new Set<() => void>();

/**
 * Replaces the chat with a new object instead of changing it: useSyncExternalStore compares
 * snapshots by identity and would miss a change made in place.
 */
function show(change: Partial<ChatContextValue>): void {
  chat = { ...chat, ...change };
  for (const listener of listeners) listener();
}

function Panel() {
  const value = useSyncExternalStore(
    (listener) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    () => chat,
  );
  const panel = useRef<HTMLDivElement>(null);
  // Goes to the end before the browser paints, but only when the messages are a new array; other
  // changes leave the scroll position alone.
  useLayoutEffect(() => {
    panel.current?.scrollTo(0, panel.current.scrollHeight);
  }, [value.messages]);
  return (
    <ChatContext value={value}>
      <div
        ref={panel}
        className="scroll"
        data-chat-message-list=""
        style={{ height: "100%", background: "var(--agent-surface-chrome)" }}
      >
        <ChatMessageList isLoading={false} />
      </div>
    </ChatContext>
  );
}

// The test reaches show and calls through globalThis.probe, as openTranscriptPage.ts does, so
// their names and shapes have to match there.
mountTestPage({
  slices: [projectSlice, chatSlice, chatActivitySlice, composerAttachmentsSlice],
  adapter: { openExternal: note("open") },
  prepare() {
    createAgentApiService(`${location.origin}/service`, () => "token");
    sessionStore.setState({ projectId: "6d1f3c1e-3f53-4b6e-9a5e-0a4a5e4f2c11" });
    chatStore.setState({ currentChatId: "chat" });
  },
  probe: { show, calls, scrollToChatMessage },
  view: <Panel />,
});
