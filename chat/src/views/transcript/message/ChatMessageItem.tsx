/*
 * Draws one message of the transcript in a frame that carries its id and role. An assistant's
 * message that doesn't stand for a stopped or failed run goes to AssistantMessage, which turns it
 * into entries, folds them into groups in the compact view, and has them drawn with a context made
 * for this message. The rest, such as user messages, compaction summaries and run errors, go
 * through OtherMessage. Which reasoning is open and which suggestions are used is state of the
 * message's own component, and reaches the drawn parts through that context.
 */
import { isCompactionSummaryMessage } from "@corvane/agent-contracts";
import { useUserSetting } from "@corvane/page/settings";
import { Fragment, memo, type ReactNode, useMemo, useState } from "react";
import { useChatDisplayOptions } from "../../../session/chatDisplayOptions.ts";
import type { ChatMessage } from "../../../session/chatMessage.ts";
import { cleanErrorTextForDisplay } from "../../../session/errorTexts.ts";
import { chatStore } from "../../../state/chatSlice.ts";
import type { TranscriptContext } from "../../cards/toolCallCard.ts";
import { ActivityLine, ActivityStatusRow } from "../activity/ActivityStatusRow.tsx";
import { CopyTextButton, MessageActionsBar } from "../copy/CopyTextButton.tsx";
import { describeRunError } from "../errors/describeRunError.ts";
import type { ErrorHeadline } from "../errors/errorHeadline.ts";
import { FailedAnswer } from "../errors/FailedAnswer.tsx";
import { COMPACTION_SUMMARY_TEXT, joinedMessageText, withoutRetryAdvice } from "../text/messageText.ts";
import { ActivityGroup } from "./ActivityGroup.tsx";
import { groupActivityEntries } from "./activityGroups.ts";
import { HistoricalUserMessage } from "./HistoricalUserMessage.tsx";
import { messageEntryKey, renderMessagePart } from "./renderMessagePart.tsx";
import { useTranscriptChat } from "./transcriptChat.tsx";
import { type MessageEntry, type MessageIndicators, visibleAssistantEntries } from "./visibleEntries.ts";

export interface ChatMessageItemProps extends MessageIndicators {
  readonly message: ChatMessage;
  readonly isFirst: boolean;
  readonly hasUserRepliedAfter: boolean;
}

/** One message. It is drawn again only when one of these inputs changes. */
export const ChatMessageItem = memo(function ChatMessageItem(props: ChatMessageItemProps) {
  const { message, isFirst, hasUserRepliedAfter } = props;
  // AssistantMessage brings its own frame, since it may turn out to have nothing to draw; the
  // frame below is drawn in any case.
  if (message.role === "assistant" && !errorOfMessage(message)) return <AssistantMessage {...props} />;
  return (
    <MessageFrame message={message} isFirst={isFirst}>
      <OtherMessage message={message} />
      {hasUserRepliedAfter && <EarlierFailure message={message} />}
    </MessageFrame>
  );
});

function MessageFrame({
  message,
  isFirst,
  children,
}: Pick<ChatMessageItemProps, "message" | "isFirst"> & { readonly children: ReactNode }) {
  // A compaction summary can come with the role of a user, so the class tells the two apart, while
  // data-chat-message-role keeps the role as it is.
  const role = isCompactionSummaryMessage(message) ? "summary" : message.role;
  return (
    <div
      className={`chat-message ${role}`}
      data-first={isFirst ? "" : undefined}
      data-chat-message-id={message.id}
      data-chat-message-role={message.role}
    >
      {children}
    </div>
  );
}

/** Why the turn has failed that ended with the message, once the user has gone on. */
function EarlierFailure({ message: { metadata } }: { readonly message: ChatMessage }) {
  // Callers need only check that the user has replied; a message without a recorded failure draws
  // nothing here.
  if (!metadata?.failure) return null;
  const { headline } = describeRunError(metadata.failure);
  return <ActivityStatusRow status="failed" summary={headline} testId="earlier-run-error" />;
}

function OtherMessage({ message }: Pick<ChatMessageItemProps, "message">) {
  if (message.role === "user") {
    return isCompactionSummaryMessage(message) ? (
      <ActivityLine>{COMPACTION_SUMMARY_TEXT}</ActivityLine>
    ) : (
      <HistoricalUserMessage message={message} />
    );
  }
  // An assistant's message has an error here, as those without one went to AssistantMessage. The
  // notice is thus for the roles that are left.
  const error = errorOfMessage(message);
  if (!error) return <p className="chat-notice">{joinedMessageText(message)}</p>;
  // A run that was canceled is told in one quiet row like a step; any other status gets the fuller
  // answer, which is given the metadata as well.
  if (error.status !== "canceled") return <FailedAnswer error={error} metadata={message.metadata} />;
  return (
    <ActivityStatusRow status={error.status} summary={error.headline} details={error.details} testId="run-error" />
  );
}

/** Of a message that stands for a run that was stopped or has failed. */
function errorOfMessage(message: ChatMessage): ErrorHeadline | undefined {
  if (message.role !== "assistant") return undefined;
  const { cancelledRequest, isEphemeralError, errorCode } = message.metadata ?? {};
  // A cancelled request wins when both marks are set, and its text goes on as it stands, without
  // the cleaning that error texts get.
  if (cancelledRequest) return describeRunError({ text: joinedMessageText(message) });
  // With neither mark the message is an ordinary answer, even when its metadata holds a failure:
  // that one is told by EarlierFailure beneath the answer, after the user's reply.
  if (!isEphemeralError) return undefined;
  return describeRunError({
    text: withoutRetryAdvice(cleanErrorTextForDisplay(joinedMessageText(message))),
    ...(typeof errorCode === "string" && { code: errorCode }),
  });
}

function AssistantMessage({ message, isFirst, hasUserRepliedAfter, ...indicators }: ChatMessageItemProps) {
  const transcript = useTranscriptContext(message, hasUserRepliedAfter);
  const isCompact = useIsCompact();
  const entries = visibleAssistantEntries({
    message,
    hasUserRepliedAfter,
    usedSuggestions: transcript.usedSuggestions,
    ...indicators,
  });
  const hasEarlierFailure = hasUserRepliedAfter && message.metadata?.failure !== undefined;
  // No entries means no frame either, so that no empty block is left in the list. A failed turn
  // without entries is still drawn once the user has replied, or its failure row would be lost.
  // The hooks stand above this return, because React needs them called in the same order on every
  // draw.
  if (entries.length === 0 && !hasEarlierFailure) return null;
  const text = joinedMessageText(message);
  const draw = (entry: MessageEntry) => (
    <Fragment key={messageEntryKey(entry)}>{renderMessagePart(entry, transcript)}</Fragment>
  );
  // A group's key holds the index of its first entry. Steps that are added at its end leave the
  // key alone, so the group stays the same component and keeps its fold open or closed.
  return (
    <MessageFrame message={message} isFirst={isFirst}>
      {isCompact
        ? groupActivityEntries(entries).map((group) =>
            group.kind === "singleton" ? (
              group.entries.map(draw)
            ) : (
              <ActivityGroup
                key={`${transcript.messageId}-activity-${group.entries[0]?.index}`}
                entries={group.entries}
                transcript={transcript}
              />
            ),
          )
        : entries.map(draw)}
      {hasUserRepliedAfter && <EarlierFailure message={message} />}
      {text.trim() !== "" && (
        <MessageActionsBar placement="bottom-right">
          <CopyTextButton text={text} label="Copy response" />
        </MessageActionsBar>
      )}
    </MessageFrame>
  );
}

/**
 * The setting folds the activity, except in chats listed for full activity. Without a current chat
 * the setting alone decides.
 */
function useIsCompact(): boolean {
  const isCompact = useUserSetting("chat_activity_compact");
  const { fullActivityChatIds } = useChatDisplayOptions();
  const chatId = chatStore.use.currentChatId();
  return isCompact && !(chatId && fullActivityChatIds.includes(chatId));
}

function useTranscriptContext({ id }: ChatMessage, hasUserRepliedAfter: boolean): TranscriptContext {
  const chat = useTranscriptChat();
  const [expandedReasoning, setExpandedReasoning] = useState<TranscriptContext["expandedReasoning"]>({});
  const [usedSuggestions, setUsed] = useState<TranscriptContext["usedSuggestions"]>({});
  // The context stays the same object until one of the listed inputs changes. An input used in
  // here but left out of the list would reach the parts out of date.
  return useMemo(() => {
    // The list of all turns is kept out of the context; the parts get just the one turn that
    // belongs to this message, or undefined.
    const { agentMutationTurns, ...shared } = chat;
    // An empty id becomes “msg” in the context, but the turn is looked up by the id as it came.
    return {
      ...shared,
      messageId: id || "msg",
      hasUserRepliedAfter,
      expandedReasoning,
      // Builds on the known state, not on the one from this draw, so that two changes in quick
      // succession both last.
      setReasoningExpanded: (key, isExpanded) => setExpandedReasoning((known) => ({ ...known, [key]: isExpanded })),
      usedSuggestions,
      setUsedSuggestions: (toolCallId, isUsed) => setUsed((known) => ({ ...known, [toolCallId]: isUsed })),
      mutationTurn: agentMutationTurns.find(({ assistantMessageId }) => assistantMessageId === id),
    };
  }, [chat, id, hasUserRepliedAfter, expandedReasoning, usedSuggestions]);
}
