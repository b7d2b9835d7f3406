/*
 * Passes the part of the chat that messages use through a context of its own. Operations are
 * wrapped once in functions that never change and that look up the chat's current operation when
 * called. The remaining fields go through a memo, so consumers are drawn again only when one of
 * those fields changes, not at every change of the chat.
 */
import { useLatest } from "@corvane/page/ui";
import { createContext, type ReactNode, useContext, useMemo, useState } from "react";
import { type ChatContextValue, useChatContext } from "../../provider/chatContext.ts";

/**
 * The type of the operations and the wrappers are both made from this list, so a new operation
 * needs only its name here.
 */
const OPERATIONS = [
  "onSendMessage",
  "approveDestructiveOperation",
  "rejectDestructiveOperation",
  "answerQuestion",
  "skipQuestion",
  "submitQuestionAnswers",
  "cancelQuestion",
  "startHistoricalMessageEdit",
  "cancelHistoricalMessageEdit",
  "submitHistoricalMessageEdit",
] as const;

type Operations = Pick<ChatContextValue, (typeof OPERATIONS)[number]>;

/** What the messages need of the chat. Unlike the chat itself it stays the same while a reply streams in. */
interface TranscriptChat
  extends Operations,
    Pick<
      ChatContextValue,
      | "isAssistantBusy"
      | "destructiveConfirmationsByToolCallId"
      | "agentMutationTurns"
      | "pendingQuestion"
      | "canEditHistoricalMessages"
      | "editingHistoricalMessageId"
      | "historicalMessageEditBusy"
      | "historicalMessageEditError"
    > {}

const TranscriptChatContext = createContext<TranscriptChat | null>(null);

export function useTranscriptChat(): TranscriptChat {
  // The context starts out as null, so use outside the provider fails at once with a clear
  // message.
  const chat = useContext(TranscriptChatContext);
  if (!chat) throw new Error("A message is drawn within ChatMessageList");
  return chat;
}

export function TranscriptChatProvider({ children }: { readonly children: ReactNode }) {
  const chat = useChatContext();
  const latest = useLatest(chat);
  // The initializer runs once, when the provider mounts. Reading latest.current inside the
  // wrapper, not outside it, is what keeps a call from reaching an outdated operation.
  const [operations] = useState(
    () =>
      Object.fromEntries(
        OPERATIONS.map((name) => [
          name,
          (...args: never[]) => (latest.current[name] as (...all: never[]) => unknown)(...args),
        ]),
      ) as unknown as Operations,
  );
  const { isAssistantBusy, destructiveConfirmationsByToolCallId, agentMutationTurns, pendingQuestion } = chat;
  const { canEditHistoricalMessages, editingHistoricalMessageId } = chat;
  const { historicalMessageEditBusy, historicalMessageEditError } = chat;
  // A new field has to be added in the object and in the dependency list alike; if it were missing
  // from the list, messages would go on showing its old value.
  const value = useMemo(
    () => ({
      ...operations,
      isAssistantBusy,
      destructiveConfirmationsByToolCallId,
      agentMutationTurns,
      pendingQuestion,
      canEditHistoricalMessages,
      editingHistoricalMessageId,
      historicalMessageEditBusy,
      historicalMessageEditError,
    }),
    [
      operations,
      isAssistantBusy,
      destructiveConfirmationsByToolCallId,
      agentMutationTurns,
      pendingQuestion,
      canEditHistoricalMessages,
      editingHistoricalMessageId,
      historicalMessageEditBusy,
      historicalMessageEditError,
    ],
  );
  return <TranscriptChatContext value={value}>{children}</TranscriptChatContext>;
}
