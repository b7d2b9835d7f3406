/*
 * Draws one entry of a message. Tool parts are handed on to the tool cards, and the switch handles
 * the kinds that remain: text, reasoning and the three activity indicators. The entry's index
 * serves as identity wherever a part brings no id of its own.
 */
import type { ReactNode } from "react";
import type { TranscriptContext } from "../../cards/toolCallCard.ts";
import { ActivityLine } from "../activity/ActivityStatusRow.tsx";
import { AnimatedEllipsisText } from "../activity/AnimatedEllipsisText.tsx";
import { PixelGridSpinner } from "../activity/PixelGridSpinner.tsx";
import { MarkdownText } from "../text/MarkdownText.tsx";
import { isToolDisplayPart, toolNameOf } from "./displayPart.ts";
import { ReasoningEntry } from "./ReasoningEntry.tsx";
import { renderToolCall } from "./toolCallCards.tsx";
import type { MessageEntry } from "./visibleEntries.ts";

export function renderMessagePart({ part, index }: MessageEntry, transcript: TranscriptContext): ReactNode {
  if (isToolDisplayPart(part)) {
    // A call stored without an id gets its index as one, for example "3", because the cards use
    // callId as their React key and to look up confirmations.
    return renderToolCall(toolNameOf(part), { ...part, callId: part.toolCallId ?? String(index) }, transcript);
  }
  switch (part.type) {
    case "text":
      return <MarkdownText markdown={part.text ?? ""} />;
    case "reasoning":
      // A reasoning part without a state counts as unfinished. Its key joins the message's id with
      // the part's index, so two thoughts in one message stay apart.
      return (
        <ReasoningEntry
          text={part.text ?? ""}
          isDone={part.state === "done"}
          reasoningKey={`${transcript.messageId}-reasoning-${index}`}
          transcript={transcript}
        />
      );
    case "working-indicator":
      return (
        <ActivityLine>
          <PixelGridSpinner variant="frame" />
        </ActivityLine>
      );
    case "reconnecting-indicator":
      return <Progress text="Reconnecting" />;
    case "compacting-indicator":
      return <Progress text="Compacting context" />;
  }
}

/** A call keeps its place while others before it come and go. */
export const messageEntryKey = ({ part, index }: MessageEntry): string =>
  (isToolDisplayPart(part) && part.toolCallId) || String(index);

const Progress = ({ text }: { readonly text: string }) => (
  <ActivityLine>
    <AnimatedEllipsisText text={text} showPixelGrid />
  </ActivityLine>
);
