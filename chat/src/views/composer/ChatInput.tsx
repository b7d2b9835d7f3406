/*
 * Draws the message box of the open chat and decides what Enter, Ctrl or Cmd with Enter, and the
 * send button do. The draft, the chips and the stream counts are condensed into one `situation` on
 * each render; the decision functions turn it into an action, and perform() carries that out.
 * While files are still being read, the keys put the action off instead. The same flags choose the
 * placeholder, the tooltip and whether the button can be pressed.
 */
import { getRecordingCommands } from "@corvane/editors/recording";
import { shellStore } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { IconButton } from "@corvane/page/ui";
import { type KeyboardEvent, type ReactNode, type RefObject, useEffect, useRef } from "react";
import { composerAttachmentsStore, selectComposerAttachments } from "../../state/composerAttachmentsSlice.ts";
import {
  canSendComposerMessage,
  decideComposerSendAction,
  decideComposerSteerAction,
  sendObstacle,
} from "../../state/composerDecisions.ts";
import { useChatStreamCapacity } from "../../state/useChatStreamCapacity.ts";
import { useChatContext } from "../provider/chatContext.ts";
import { composerMessageAttachments } from "../provider/messageAttachments.ts";
import type { SendMessage } from "../provider/messageSender.ts";
import { noteWriting } from "../provider/readPointedAt.ts";
import { ComposerAttachMenu } from "./attachments/ComposerAttachMenu.tsx";
import { ComposerAttachmentChips } from "./attachments/ComposerAttachmentChips.tsx";
import type { ChatAttachmentIntake } from "./attachments/useChatAttachmentIntake.ts";
import { ContextBudgetMeter } from "./ContextBudgetMeter.tsx";
import { keysToMessage } from "./keysToMessage.ts";
import { ModelNotice, useNeedsModel } from "./ModelNotice.tsx";
import { ModelEffortPicker } from "./model/ModelEffortPicker.tsx";
import type { ModelControl } from "./model/useModelControl.ts";
import { QueuedFollowUpChips } from "./QueuedFollowUpChips.tsx";
import { SignInAgainBanner, useDraftFromBeforeSignIn } from "./SignInAgainBanner.tsx";
import { isForNextChat } from "./typeAhead.ts";
import { useComposerDraft } from "./useComposerDraft.ts";
import { useSendOnceRead } from "./useSendOnceRead.ts";
import { useWriteOn } from "./useWriteOn.ts";
import "./composer.css";

export const COMPOSER_PLACEHOLDER = "Compose MIDI, explore theory, discover new ideas…";

interface ChatInputProps {
  readonly modelControl: ModelControl;
  readonly onSendMessage: SendMessage;
  /** The model can't take any more, and the conversation can't be shortened. */
  readonly isContextFull: boolean;
  /**
   * Called in place of sending when the decision is "context-full".
   */
  readonly onContextFull: () => void;
  /**
   * Left out, it counts as 0, for which the meter draws nothing.
   */
  readonly contextPercent?: number;
  readonly contextEstimatedTokens?: number;
  readonly contextWindow?: number;
  /** Stands on the input box like a sheet behind it. */
  readonly above?: ReactNode;
  /**
   * Pasted files and those from the attach menu both go through this one object.
   */
  readonly attachmentIntake: ChatAttachmentIntake;
}

/** The composer of the open chat. */
export function ChatInput({
  modelControl,
  onSendMessage,
  isContextFull,
  onContextFull,
  contextPercent = 0,
  contextEstimatedTokens,
  contextWindow,
  above,
  attachmentIntake,
}: ChatInputProps) {
  const chat = useChatContext();
  const { currentChatId, isAssistantBusy, authError, queuedFollowUp } = chat;
  const { input, setInput } = useComposerDraft();
  const chips = selectComposerAttachments(composerAttachmentsStore.use.composerAttachmentsByChatId(), currentChatId);
  const { activeStreamCount, maxConcurrentStreams, isChatGenerating } = useChatStreamCapacity();
  const area = useRef<HTMLTextAreaElement>(null);
  const needsModel = useNeedsModel();
  useDraftFromBeforeSignIn();
  useFocusRequests(area, currentChatId);
  useWriteOn(area);

  // The chips are weighed along with the text, so it isn't the text alone that decides, whatever
  // the name says.
  const hasText = canSendComposerMessage(input, chips);
  // True only for a chat that would need a further stream. With 3 of 3 streams running, an idle
  // chat is held back, but one that is among the three isn't. Without a chat id there can be no
  // such exemption, so a chat still to be made is held back too.
  const isAtConcurrentCap =
    !isAssistantBusy &&
    activeStreamCount >= maxConcurrentStreams &&
    !(currentChatId && isChatGenerating(currentChatId));
  // Both decision functions read this one object, so sending and steering judge the same state.
  const situation = { authError: !!authError, isContextFull, isAssistantBusy, hasText, isAtConcurrentCap };

  // The order matters: a "noop", or typing meant for the next chat, ends here before anything else
  // happens, and a full context is reported before any attachments are gathered.
  function perform(action: ReturnType<typeof decideComposerSendAction | typeof decideComposerSteerAction>) {
    if (action === "noop" || isForNextChat()) return;
    if (action === "context-full") return onContextFull();
    // Gathered at the moment of sending, by chat id, not taken from the chips that were drawn. No
    // result stops the send and leaves the draft alone; an empty array would still pass, since it
    // is truthy.
    const attachments = composerMessageAttachments(currentChatId);
    if (!attachments) return;
    // Only "steer" takes the way through the chat context. Whatever other action is left goes
    // through the prop.
    const deliver = action === "steer" ? chat.onSteerMessage : onSendMessage;
    // Without a text, it is the draft that goes.
    deliver(undefined, { attachments }).catch((error) => pageLogger.error("[ChatInput] Failed to send:", error));
  }
  const send = () => perform(decideComposerSendAction(situation));
  const steer = () => perform(decideComposerSteerAction(situation));
  // Gets the same two functions that the keys and the button use, along with the text and chips
  // they are about.
  const onceRead = useSendOnceRead({ chatId: currentChatId, text: input, chips }, { send, steer });

  // Enter sends, Ctrl or Cmd with Enter steers, and Shift+Enter is left to the textarea, which
  // starts a new line.
  function onKeyDown(event: KeyboardEvent) {
    const isMod = event.metaKey || event.ctrlKey;
    // Shift counts only by itself: Ctrl+Shift+Enter still gets past this line and steers.
    if (event.key !== "Enter" || (event.shiftKey && !isMod)) return;
    // Without this, the textarea would also put a line break into the draft that is being sent.
    event.preventDefault();
    // While files are being read, only the wish is noted, and which of the two it was.
    if (onceRead.isReading) onceRead.defer(isMod ? "steer" : "send");
    else if (isMod) steer();
    else send();
  }

  // An idle chat with a full context isn't blocked here: its button stays live, so that a click
  // can still reach the decision and from there onContextFull(). While the agent is busy, the
  // limit on streams plays no part, and a full context does block.
  const isBlocked = isAssistantBusy ? isContextFull : isAtConcurrentCap;
  // The model notice replaces the box only while the agent is idle, so a reply that is still
  // running keeps its stop button. The sheet above is drawn in either case, and left out when it
  // would be empty.
  return (
    <div className="composer">
      {(above || queuedFollowUp) && (
        <div className="composer-sheet scroll">
          {above}
          {queuedFollowUp && (
            <QueuedFollowUpChips
              key={queuedFollowUp.id}
              text={queuedFollowUp.text}
              delivery={queuedFollowUp.delivery}
              attachmentNames={queuedFollowUp.attachments.map(({ fileName }) => fileName)}
              onEdit={chat.returnQueuedFollowUpToComposer}
              onRemove={chat.removeQueuedFollowUp}
              onSteer={queuedFollowUp.delivery === "queue" ? () => void chat.convertQueuedFollowUpToSteer() : undefined}
            />
          )}
        </div>
      )}
      {needsModel && !isAssistantBusy ? (
        <ModelNotice />
      ) : (
        <div className="composer-box" {...keysToMessage}>
          {authError && <SignInAgainBanner text={authError} draft={input} />}
          <ComposerAttachmentChips chatId={currentChatId} chips={chips} isSendDue={onceRead.isDue} />
          <textarea
            ref={area}
            rows={2}
            aria-label="Message"
            className="composer-text"
            placeholder={isAssistantBusy ? "Send follow-up" : COMPOSER_PLACEHOLDER}
            value={input}
            onChange={({ target }) => {
              // Gets `input`, the text as it was before this change; the new text is in
              // `target.value`.
              noteWriting(input);
              setInput(target.value);
            }}
            onKeyDown={onKeyDown}
            onPaste={attachmentIntake.onPaste}
          />
          <div className="composer-row">
            <ComposerAttachMenu
              onAttachFiles={attachmentIntake.addFiles}
              onRecordMidi={() => getRecordingCommands()?.startRecording("midi")}
            />
            <span className="grow" />
            <ModelEffortPicker control={modelControl} />
            <ContextBudgetMeter
              percent={contextPercent}
              estimatedTokens={contextEstimatedTokens}
              contextWindow={contextWindow}
            />
            {isAssistantBusy && (
              <IconButton
                icon="square"
                label="Cancel generation"
                title="Stop"
                className="composer-stop"
                onClick={() => {
                  // With a sign-in error the button still shows, but a click does nothing.
                  if (!authError) chat.cancelGeneration();
                }}
              />
            )}
            <IconButton
              icon="arrow-up"
              label={isAssistantBusy ? "Queue message" : "Send message"}
              title={sendObstacle(chips) ?? sendTooltip(isAssistantBusy, isAtConcurrentCap, maxConcurrentStreams)}
              className="composer-send"
              disabled={!!authError || !hasText || isBlocked}
              onClick={send}
            />
          </div>
        </div>
      )}
    </div>
  );
}

/**
 * Used only where sendObstacle() has nothing to say. A busy agent comes first, so the limit is
 * mentioned only in an idle chat.
 */
function sendTooltip(isBusy: boolean, isAtCap: boolean, limit: number): string {
  if (isBusy) return "Queue message";
  return isAtCap ? `Maximum ${limit} concurrent generations reached. Wait for one to finish.` : "Send message";
}

/** Others ask for the focus when they open a chat. */
function useFocusRequests(area: RefObject<HTMLTextAreaElement | null>, chatId: string | null): void {
  // Subscribing makes the effect run again when a request comes after the composer is already on
  // the page.
  const requestedId = shellStore.use.composerFocusChatId();
  useEffect(() => {
    // A request for another chat is left untouched, for when that chat is the open one.
    if (!chatId || requestedId !== chatId) return;
    // The store is asked again here, because `requestedId` dates from the last render. The focus
    // moves only if the store grants the request.
    if (shellStore.getState().consumeComposerFocus(chatId)) area.current?.focus();
  }, [area, requestedId, chatId]);
}
