/*
 * Draws the alert for a run of the agent that failed, and offers a way on from it. The error
 * brings the headline and the reason, while the message's metadata says by its code and `endsTurn`
 * which buttons and which closing sentence belong to it. The chat's messages are read back to the
 * user's last one, and what the agent did after it decides both the sentence about the project and
 * what "Try again" sends.
 */
import { isRealUserMessage } from "@corvane/agent-contracts";
import { shellStore } from "@corvane/page/appState";
import { pageLogger, withFullStop } from "@corvane/page/log";
import { Button, Icon } from "@corvane/page/ui";
import { pickDefined } from "@corvane/sound-catalog";
import {
  CHAT_NOT_LOADED,
  type ChatMessage,
  isChatToolPart,
  isProjectEdit,
  withoutEphemeralErrors,
} from "../../../session/chatMessage.ts";
import { useChatContext } from "../../provider/chatContext.ts";
import { createMessageAttachments } from "../../provider/messageAttachments.ts";
import { joinedMessageText } from "../text/messageText.ts";
import type { ErrorHeadline } from "./errorHeadline.ts";

/** What the user has to mend in the settings before the same request can succeed. */
const SETTINGS_CODES = [
  "BYOK_AUTH_FAILED",
  "BYOK_BILLING_REQUIRED",
  "BYOK_MODEL_NOT_FOUND",
  "MODEL_NOT_FOUND",
  "MODEL_NOT_ALLOWED",
  "MODEL_PROVIDER_MODEL_NOT_FOUND",
];

interface FailedAnswerProps {
  readonly error: ErrorHeadline;
  readonly metadata: ChatMessage["metadata"];
}

/** Why the agent gave no answer, or only a part of one: in full, with what can be done about it. */
export function FailedAnswer({ error: { headline, reason }, metadata }: FailedAnswerProps) {
  const { messages, onSendMessage, loadMessages } = useChatContext();
  const { errorCode = "", endsTurn } = metadata ?? {};
  // The code is matched in capitals, so `model_not_found` gets the settings button as well.
  const isForSettings = SETTINGS_CODES.includes(errorCode.toUpperCase());
  const said = withoutEphemeralErrors(messages);
  const asked = said.findLast((message) => isRealUserMessage(message));
  // What came after the question. With the question at index 4 of 7 messages, these are 5 and 6;
  // without a question there is nothing to look at and no button to ask again.
  const answer = asked ? said.slice(said.indexOf(asked) + 1) : [];
  const fate = answer.some(hasEdited) ? "What was already edited stays as it is." : "Your project is unchanged.";

  function tryAgain() {
    // The question goes out again under its own id, with its attachments, while the reply holds
    // neither text nor a tool's card. Once it does, a short request to go on is sent instead, so
    // that work already begun isn't asked for from the start.
    const sending =
      asked && !answer.some(saysAnything)
        ? onSendMessage(joinedMessageText(asked), {
            messageId: asked.id,
            attachments: createMessageAttachments(asked.parts.filter(({ type }) => type !== "text")),
            ...pickDefined({ pointedAt: asked.metadata?.pointedAt }),
          })
        : onSendMessage("Go on");
    // The click doesn't wait for the sending, so a rejection has to be caught here or it would go
    // unhandled. It is logged and changes nothing in the alert.
    sending.catch((error) => pageLogger.error("[FailedAnswer] The request could not be sent again:", error));
  }

  return (
    <div className="failed-answer" role="alert" data-testid="run-error">
      <Icon name="circle-alert" size={14} />
      <strong>{headline}</strong>
      {(reason || endsTurn) && <p>{[reason && withFullStop(reason), endsTurn && fate].filter(Boolean).join(" ")}</p>}
      <div className="failed-answer-actions">
        {isForSettings && (
          <Button onClick={() => shellStore.getState().openSettingsPage("models")}>Open settings</Button>
        )}
        {endsTurn && asked && <Button onClick={tryAgain}>Try again</Button>}
        {errorCode === CHAT_NOT_LOADED && <Button onClick={loadMessages}>Try again</Button>}
      </div>
    </div>
  );
}

/** A reply that was refused at once may have left an empty message. */
const saysAnything = ({ parts }: ChatMessage): boolean =>
  parts.some((part) => isChatToolPart(part) || (part.type === "text" && part.text.trim() !== ""));

const hasEdited = ({ parts }: ChatMessage): boolean => parts.some(isProjectEdit);
