/*
 * Turns an assistant's stored message into the list of entries to draw. Each part is reduced,
 * tested for visibility and paired with its place in the stored message; at most one indicator is
 * then put at the end, chosen from the flags and not from the stored parts.
 */
import type { ChatMessage } from "../../../session/chatMessage.ts";
import type { VisibilityContext } from "../../cards/toolCallCard.ts";
import {
  type DisplayPart,
  type IndicatorType,
  isToolDisplayPart,
  normalizeMessagePart,
  toolNameOf,
} from "./displayPart.ts";
import { isToolCallVisible } from "./toolCallCards.tsx";

export interface MessageEntry {
  readonly part: DisplayPart;
  /** Where the part stands in the message, also when others before it aren't shown; an indicator has its type's name. */
  readonly index: number | IndicatorType;
}

export interface MessageIndicators {
  readonly showInlineWorkingIndicator?: boolean;
  readonly showCompactingIndicator?: boolean;
  readonly showReconnectingIndicator?: boolean;
}

/** What is shown of the assistant's message. */
export function visibleAssistantEntries({
  message,
  ...context
}: { readonly message: ChatMessage } & VisibilityContext & MessageIndicators): MessageEntry[] {
  if (message.role !== "assistant") return [];
  const entries = (message.parts ?? []).flatMap((stored, index): MessageEntry[] => {
    const part = normalizeMessagePart(stored);
    // The index is taken before anything is filtered out: if part 0 is hidden, part 1 still has
    // index 1, and so keeps its key when part 0 appears later.
    return part && isShown(part, context) ? [{ part, index }] : [];
  });
  const indicator = indicatorOf(context);
  return indicator ? [...entries, { part: { type: indicator }, index: indicator }] : entries;
}

function isShown(part: DisplayPart, context: VisibilityContext): boolean {
  // Text of nothing but white space would leave an empty block.
  if (part.type === "text") return "text" in part && !!part.text?.trim();
  if (part.type === "reasoning") return true;
  // Indicators found among the stored parts are dropped.
  if (!isToolDisplayPart(part)) return false;
  return isToolCallVisible(toolNameOf(part), { callId: part.toolCallId ?? "", ...part }, context);
}

/**
 * When several flags are set, reconnecting comes before compacting, and compacting before working.
 */
function indicatorOf(indicators: MessageIndicators): IndicatorType | undefined {
  if (indicators.showReconnectingIndicator) return "reconnecting-indicator";
  if (indicators.showCompactingIndicator) return "compacting-indicator";
  return indicators.showInlineWorkingIndicator ? "working-indicator" : undefined;
}
