import { condensedMessageIds, isCompactionSummaryMessage, isRealUserMessage } from "@corvane/agent-contracts";
import type { UIMessage } from "ai";

/**
 * What a studio has sent of a chat, with what only others have stored there: the sender may not know of it yet. What it
 * has stored itself and sends no more was taken back.
 */
export function mergeMessages(
  stored: readonly UIMessage[],
  given: readonly UIMessage[],
  isSenders: (messageId: string) => boolean,
): UIMessage[] {
  const sent = withSummary(stored, given);
  const storedById = new Map(stored.map((message) => [message.id, message]));
  const sentIds = new Set(sent.map(({ id }) => id));
  const merged = sent.map((message, index) => {
    const known = storedById.get(message.id);
    // An answer only grows: of somebody else's the sender may have seen just the beginning.
    const hasGrown =
      known &&
      (known.parts.length > message.parts.length ||
        known.parts.some((part, index) => progressOf(part) > progressOf(message.parts[index]!)));
    const isOlder = hasGrown && index < sent.length - 1;
    return isOlder && !isSenders(message.id) ? known : message;
  });

  const summarized = new Set(sent.flatMap(condensedMessageIds));
  let place = isCompactionSummaryMessage(sent[0]) ? 0 : -1;
  for (const message of stored) {
    if (sentIds.has(message.id)) {
      place = merged.findIndex(({ id }) => id === message.id);
    } else if (!summarized.has(message.id) && !isSenders(message.id) && !isCompactionSummaryMessage(message)) {
      place += 1;
      // A question never comes between another one and its answer.
      while (message.role === "user" && merged[place]?.role === "assistant") place += 1;
      merged.splice(place, 0, message);
    }
  }
  return merged;
}

/**
 * The sender may not know that the chat was condensed for another device. The summary may stand for what the sender has
 * never seen, so it stays; beside it, only the sender's newest turn has to be whole. A question that is asked anew takes back
 * what followed it, and so the summary of that.
 */
function withSummary(stored: readonly UIMessage[], sent: readonly UIMessage[]): readonly UIMessage[] {
  const [summary] = stored;
  const summarized = new Set(condensedMessageIds(summary));
  const isKnown = sent.some((message) => [message.id, ...condensedMessageIds(message)].includes(summary?.id ?? ""));
  const newestTurn = sent.findLastIndex(isRealUserMessage);
  const isAskedAnew = newestTurn === sent.length - 1 && summarized.has(sent[newestTurn]?.id ?? "");
  if (!summary || summarized.size === 0 || isKnown || isAskedAnew) return sent;
  return [summary, ...sent.filter(({ id }, index) => index >= newestTurn || !summarized.has(id))];
}

/** A call's end comes into the part that holds the call. Whoever hadn't seen its result may have taken it for broken off. */
const progressOf = (part: UIMessage["parts"][number]): number =>
  "state" in part ? ["output-error", "output-available"].indexOf(part.state ?? "") : -1;
