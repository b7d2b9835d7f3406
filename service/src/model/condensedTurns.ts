import { firstUserMessageText, isCompactionSummaryMessage, isRealUserMessage } from "@corvane/agent-contracts";
import { isRecord } from "@corvane/sound-catalog";
import type { UIMessage } from "ai";

// A summary goes on telling of what the user undoes later. So it keeps which changes it stands for.

const MAX_WISH_CHARS = 100;

/** The agent's changes in one turn, and what the user had asked for. */
interface CondensedTurn {
  readonly wish: string;
  readonly operationIds: readonly string[];
}

/** Without those that are undone by now: of these the summary tells itself. */
export function condensedTurnsOf(
  messages: readonly UIMessage[],
  takenBack: ReadonlySet<string>,
): readonly CondensedTurn[] {
  let wish = "";
  const turns = messages.flatMap((message) => {
    if (isCompactionSummaryMessage(message)) return turnsBehind(message);
    if (isRealUserMessage(message)) wish = firstUserMessageText([message]).slice(0, MAX_WISH_CHARS);
    return { wish, operationIds: message.parts.flatMap(operationsOf) };
  });
  return turns
    .map((turn) => ({ ...turn, operationIds: turn.operationIds.filter((id) => !takenBack.has(id)) }))
    .filter(({ operationIds }) => operationIds.length > 0);
}

export function withUndoneTurns(summary: UIMessage, takenBack: ReadonlySet<string>): UIMessage {
  const undone = turnsBehind(summary).filter(({ operationIds }) => operationIds.some((id) => takenBack.has(id)));
  if (undone.length === 0) return summary;
  const wishes = undone.map(({ wish }) => `“${wish}”`).join(", ");
  const text = `Since then the user has undone changes that you made for ${wishes}. They are no longer in the project.`;
  return { ...summary, parts: [...summary.parts, { type: "text", text }] };
}

function turnsBehind({ metadata }: UIMessage): readonly CondensedTurn[] {
  return isRecord(metadata) && Array.isArray(metadata.condensedTurns) ? metadata.condensedTurns : [];
}

function operationsOf(part: UIMessage["parts"][number]): readonly string[] {
  const output = "output" in part && isRecord(part.output) ? part.output : {};
  return Array.isArray(output.operationIds) ? output.operationIds : [];
}
