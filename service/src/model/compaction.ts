import { randomUUID } from "node:crypto";
import {
  availableHistoryTokens,
  chatAttachmentPartsWithAssetOf,
  condensedMessageIds,
  contextUsagePercent,
  estimateContext,
  estimateMessageTokens,
  isCompactionDue,
  isCompactionSummaryMessage,
  isRealUserMessage,
  messagePartToTextLines,
  percentOfWindow,
  SYSTEM_PROMPT_TOKEN_ESTIMATE,
} from "@corvane/agent-contracts";
import type { UIMessage } from "ai";
import { condensedTurnsOf } from "./condensedTurns.ts";
import { describeModelFailure } from "./providerErrors.ts";
import { withShortResults } from "./shortResults.ts";

/** So much of the room for the conversation the newest messages may keep. */
const KEPT_SHARE = 0.3;
const MAX_TOOL_FIELD_CHARS = 400;
const CHARS_READ_PER_TOKEN = 2;
const MAX_HELD_SUMMARIES = 100;

interface CompactedChat {
  readonly messages: readonly UIMessage[];
  /** The conversation has been condensed just now. */
  readonly isCompacted: boolean;
}

type Summarize = (conversation: string) => Promise<string>;

/** Long conversations, with their older part put into a summary before the model's limit is reached. */
interface Compactor {
  /** `window` is how much the model takes, and `takenBack` are the changes that the user has undone since. */
  compact(
    chatId: string,
    window: number,
    messages: readonly UIMessage[],
    takenBack: ReadonlySet<string>,
    summarize: Summarize,
  ): Promise<CompactedChat>;
}

export function createCompactor(): Compactor {
  /** A studio that keeps a chat itself sends it whole each time. */
  const summaries = new Map<string, { readonly lastId: string; readonly summary: UIMessage }>();

  /** By chat. */
  const underWay = new Map<string, Promise<unknown>>();

  function withHeldSummary(chatId: string, messages: readonly UIMessage[]): readonly UIMessage[] {
    const held = summaries.get(chatId);
    const index = held ? messages.findIndex(({ id }) => id === held.lastId) : -1;
    return held && index >= 0 ? [held.summary, ...messages.slice(index + 1)] : messages;
  }

  return {
    async compact(chatId, window, given, takenBack, summarize) {
      // Another device may ask in the chat meanwhile: with two summaries, one of them could get lost.
      while (underWay.has(chatId)) await underWay.get(chatId);
      const messages = withHeldSummary(chatId, given);
      const estimate = estimateContext({ messages, systemPromptTokens: SYSTEM_PROMPT_TOKEN_ESTIMATE });
      const room = availableHistoryTokens(window, SYSTEM_PROMPT_TOKEN_ESTIMATE);
      const first = firstKept(messages, room * KEPT_SHARE);
      // Counted as the studio does, which lets the user go on for that.
      const isFull = percentOfWindow(estimate.totalTokens, window) === 100;
      const isDue = isCompactionDue(given.length, contextUsagePercent(estimate, window), isFull);
      // Of a summary alone another one would only be poorer.
      const isCondensable = first > (isCompactionSummaryMessage(messages[0]) ? 1 : 0);
      if (!isDue || !isCondensable) return { messages, isCompacted: false };

      const older = messages.slice(0, first);
      const conversation = older.map((message) => textOf(withShortResults(message, takenBack))).join("\n\n");
      // The beginning is the first that a chat can do without, where all of it is too long for a summary, too: the model
      // refuses it, or has no room left to answer.
      const summarizeWhatFits = async () => {
        const text = await summarize(conversation).catch((error) => {
          if (describeModelFailure(error).code !== "CONTEXT_WINDOW_EXCEEDED") throw error;
          return "";
        });
        return text.trim() ? text : summarize(conversation.slice(-room * CHARS_READ_PER_TOKEN));
      };
      const summarizing = summarizeWhatFits().catch((error) => {
        console.warn("A long chat couldn't be condensed:", describeModelFailure(error).error);
        return "";
      });
      underWay.set(chatId, summarizing);
      const text = await summarizing;
      underWay.delete(chatId);
      // An empty summary would leave nothing of the conversation. What an earlier one stands for may not fit any more.
      if (!text.trim()) return { messages, isCompacted: false };
      const summary: UIMessage = {
        id: `summary-${randomUUID()}`,
        role: "user",
        metadata: {
          isCompactionSummary: true,
          condensedTurns: condensedTurnsOf(older, takenBack),
          condensedMessageIds: older.flatMap((message) => [message.id, ...condensedMessageIds(message)]),
        },
        parts: [
          { type: "text", text: `Summary of the conversation so far:\n${text}` },
          // Files are asked for by ids, which no summary has to hold.
          ...(older.flatMap(chatAttachmentPartsWithAssetOf) as UIMessage["parts"]),
        ],
      };
      summaries.delete(chatId);
      summaries.set(chatId, { lastId: older.at(-1)!.id, summary });
      if (summaries.size > MAX_HELD_SUMMARIES) summaries.delete(summaries.keys().next().value!);
      return { messages: [summary, ...messages.slice(first)], isCompacted: true };
    },
  };
}

/** How much is left before the reply of a conversation that was condensed: the studio has it whole, and counts by that. */
export function condensedTokensOf(messages: readonly UIMessage[]): number | undefined {
  if (!isCompactionSummaryMessage(messages[0])) return undefined;
  // What the reply goes on with is counted with it.
  const before = messages.at(-1)?.role === "assistant" ? messages.slice(0, -1) : messages;
  return before.reduce((sum, message) => sum + estimateMessageTokens(message), 0);
}

/** A turn is kept whole, and the newest one always. */
function firstKept(messages: readonly UIMessage[], maxTokens: number): number {
  let kept = messages.findLastIndex(isRealUserMessage);
  let tokens = 0;
  for (let index = messages.length - 1; index >= 0; index--) {
    tokens += estimateMessageTokens(messages[index]);
    if (tokens > maxTokens) break;
    if (isRealUserMessage(messages[index])) kept = Math.min(kept, index);
  }
  return kept;
}

const textOf = ({ role, parts }: UIMessage): string =>
  `${role}: ${parts.flatMap((part) => messagePartToTextLines(part, { maxToolFieldChars: MAX_TOOL_FIELD_CHARS })).join("\n")}`;
