/*
 * Draws a message that the user has sent, and puts an editor in its place when the chat context
 * names it as the one being edited. That context owns which message is edited, whether an edit is
 * being sent and what went wrong; the components here just ask it to start, cancel or submit. The
 * draft is also written to the store of unsent edits with every change, so that an editor mounted
 * again goes on from there. Outside the editor, a long text is cut until the user opens it.
 */
import { CHAT_ATTACHMENT_PART_TYPE } from "@corvane/agent-contracts";
import { selectedPageText } from "@corvane/page/keyboard";
import { sessionStore } from "@corvane/page/session";
import { Button } from "@corvane/page/ui";
import { type ReactNode, useEffect, useId, useRef, useState } from "react";
import type { ChatMessage } from "../../../session/chatMessage.ts";
import { forgetMessageEdit, keepMessageEdit, readMessageEdit } from "../../../state/unsentMessageEdits.ts";
import { MessageAttachments } from "../attachments/MessageAttachments.tsx";
import { CopyTextButton, MessageActionsBar } from "../copy/CopyTextButton.tsx";
import { MarkdownText } from "../text/MarkdownText.tsx";
import { joinedMessageText } from "../text/messageText.ts";
import { useTranscriptChat } from "./transcriptChat.tsx";

/** In lines of the text's size; the style sheet cuts at the same height. */
const LONG_MESSAGE_EM = 8.25;

export function isEditableUserMessage({ role, metadata }: Pick<ChatMessage, "role" | "metadata">): boolean {
  // A mark that is missing counts as not set: includes(true) matches nothing but true itself.
  const { isOptimisticBootstrap, isCompactionSummary, isSteerGuidance } = metadata ?? {};
  return role === "user" && ![isOptimisticBootstrap, isCompactionSummary, isSteerGuidance].includes(true);
}

export function HistoricalUserMessage({ message }: { readonly message: ChatMessage }) {
  const chat = useTranscriptChat();
  const projectId = sessionStore.use.projectId() || null;
  const [isExpanded, setExpanded] = useState(false);
  const { content, isLong } = useIsLong();
  const text = joinedMessageText(message);
  const textId = `historical-user-message-text-${message.id}`;
  const isEditing = chat.editingHistoricalMessageId === message.id;
  const isEditable = chat.canEditHistoricalMessages && isEditableUserMessage(message);
  // Made once for both views, so the attachments stay in sight while the text is edited. Without
  // an attachment this is false, which React draws as nothing.
  const attachments = message.parts.some(({ type }) => type === CHAT_ATTACHMENT_PART_TYPE) && (
    <MessageAttachments parts={message.parts} projectId={projectId} />
  );
  const marks = { "data-testid": "historical-user-message", "data-message-id": message.id };
  // Stands after the hooks, so that their order is the same with and without the editor. The
  // component stays mounted during the edit, so a text that was opened before is open again
  // afterwards.
  if (isEditing) {
    return (
      <div {...marks} className="user-message editing">
        <MessageEditor messageId={message.id} text={text}>
          {attachments}
        </MessageEditor>
      </div>
    );
  }
  // While the text is open just data-long is dropped. isLong stays true, or the button that closes
  // the text again would vanish.
  const body = (
    <div id={textId} className="user-message-text" data-long={isLong && !isExpanded ? "" : undefined}>
      <div ref={content}>
        {text.trim() !== "" && <MarkdownText markdown={text} />}
        {attachments}
      </div>
    </div>
  );
  // The toggle and the copy button stand beside the body, not within it, so a click on them
  // doesn't start an edit.
  return (
    <div
      {...marks}
      className="user-message"
      data-expanded={isExpanded ? "true" : undefined}
      data-toggle={isLong ? "" : undefined}
    >
      {isEditable ? (
        // A text may hold links and blocks, which a real button can't.
        // biome-ignore lint/a11y/useSemanticElements: see above.
        <div
          role="button"
          tabIndex={0}
          className="user-message-body"
          id={`${textId}-edit`}
          aria-label="Edit message"
          aria-labelledby={`${textId}-edit ${textId}`}
          onClick={() => {
            // Who marks a passage wants to copy it.
            if (!selectedPageText()) chat.startHistoricalMessageEdit(message.id);
          }}
          onKeyDown={(event) => {
            // Keys pressed on a link within the text bubble up to here, but belong to that link.
            // Just Enter and the space bar on the body itself start the edit, as they would press
            // a real button.
            if (event.target !== event.currentTarget || (event.key !== "Enter" && event.key !== " ")) return;
            // Otherwise the space bar would also scroll the page.
            event.preventDefault();
            chat.startHistoricalMessageEdit(message.id);
          }}
        >
          {body}
        </div>
      ) : (
        <div className="user-message-body">{body}</div>
      )}
      {isLong && (
        <button
          type="button"
          className="user-message-toggle"
          data-testid="historical-user-message-toggle"
          aria-expanded={isExpanded}
          aria-controls={textId}
          onClick={() => setExpanded(!isExpanded)}
        >
          {isExpanded ? "Show less" : "Show more"}
        </button>
      )}
      {text.trim() !== "" && (
        <MessageActionsBar placement="top-right">
          <CopyTextButton text={text} label="Copy message" />
        </MessageActionsBar>
      )}
    </div>
  );
}

/** Measures the content, which the cut leaves at its full height. */
function useIsLong() {
  // The setter serves as the ref: React calls it with the element, and with null when the element
  // goes. As this is state, the effect runs again for the new element after an edit; a ref object
  // would change unnoticed.
  const [element, content] = useState<HTMLElement | null>(null);
  const [isLong, setLong] = useState(false);
  useEffect(() => {
    if (!element) return;
    // It reports once when it begins to observe, which gives the first measure, and again when the
    // size changes, such as when a narrower list wraps the text into more lines.
    const observer = new ResizeObserver(() => {
      const fontSize = Number.parseFloat(getComputedStyle(element).fontSize);
      // At a font size of 16 pixels the limit is 8.25 × 16 + 1 = 133: a content 133 pixels high is
      // still short, one of 134 is long. The extra pixel makes up for offsetHeight being rounded.
      setLong(element.offsetHeight > LONG_MESSAGE_EM * fontSize + 1);
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [element]);
  return { content, isLong };
}

function MessageEditor({
  messageId,
  text,
  children,
}: {
  readonly messageId: string;
  readonly text: string;
  readonly children: ReactNode;
}) {
  const chat = useTranscriptChat();
  // Read at the mount alone, so a later change of the message's text doesn't overwrite what is
  // being typed. A kept draft that is empty stays empty, as ?? falls back just for null and
  // undefined.
  const [draft, setDraft] = useState(() => readMessageEdit(messageId) ?? text);
  const area = useRef<HTMLTextAreaElement>(null);
  const errorId = useId();
  // Runs once, at the mount, and puts the caret behind the last character. Run again later, it
  // would tear the caret away from where the user types.
  useEffect(() => {
    const { current } = area;
    current?.focus();
    current?.setSelectionRange(current.value.length, current.value.length);
  }, []);
  const { historicalMessageEditBusy: isBusy, historicalMessageEditError: error } = chat;
  return (
    <>
      <textarea
        ref={area}
        rows={1}
        aria-label="Edit historical message"
        aria-describedby={error ? errorId : undefined}
        data-testid="historical-message-editor"
        value={draft}
        onChange={({ target }) => {
          keepMessageEdit(messageId, target.value);
          setDraft(target.value);
        }}
      />
      {children}
      {error && (
        <p id={errorId} role="alert">
          {error}
        </p>
      )}
      <div className="user-message-buttons">
        <Button
          variant="ghost"
          size="toolbar"
          disabled={isBusy}
          onClick={() => {
            // Cancelling gives up the draft, so the next edit starts from the message's own text.
            // Sending doesn't forget it here.
            forgetMessageEdit(messageId);
            chat.cancelHistoricalMessageEdit();
          }}
        >
          Cancel
        </Button>
        <Button
          variant="primary"
          size="toolbar"
          disabled={isBusy || draft.trim() === ""}
          onClick={() => void chat.submitHistoricalMessageEdit(messageId, draft)}
        >
          Send
        </Button>
      </div>
    </>
  );
}
