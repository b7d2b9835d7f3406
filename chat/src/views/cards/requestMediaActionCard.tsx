/*
 * Adapts a media call to its card, which counts as at work while the assistant is busy and the
 * user hasn't replied.
 */
import { MediaRequestCard } from "./media/MediaRequestCard.tsx";
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const requestMediaActionCard: ToolCallCardEntry = {
  tool: "request_media_action",
  Card: ({ part: { callId, ...call }, transcript: { isAssistantBusy, hasUserRepliedAfter } }) => (
    <MediaRequestCard toolCallId={callId} isAtWork={isAssistantBusy && !hasUserRepliedAfter} {...call} />
  ),
};
