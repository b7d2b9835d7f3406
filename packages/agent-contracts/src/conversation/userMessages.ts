import { isObjectValue } from "../attachments/messageAttachments.ts";
import { isCompactionSummaryMessage } from "./messageText.ts";

/** Whether the message only steers a turn that was already running. */
export function isSteerGuidanceMessage(message: unknown): boolean {
  return isObjectValue(message) && isObjectValue(message.metadata) && message.metadata.isSteerGuidance === true;
}

/** Whether the user began a turn with it. */
export function isRealUserMessage(message: unknown): boolean {
  return (
    isObjectValue(message) &&
    message.role === "user" &&
    !isSteerGuidanceMessage(message) &&
    !isCompactionSummaryMessage(message)
  );
}
