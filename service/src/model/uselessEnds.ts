import { getToolDefinition, toolNameOfPart } from "@corvane/agent-contracts";
import { isRecord } from "@corvane/sound-catalog";
import type { UIMessage, UIMessageChunk } from "ai";

type Finish = Extract<UIMessageChunk, { type: "finish" }>;

/**
 * Some replies end in peace, and yet the user is left with nothing or with half a sentence: that is a failure, and is
 * told as one. While tools were called the turn goes on, and what the model lacks it can still say.
 */
export function failUselessEnds(conversation: readonly UIMessage[]): TransformStream<UIMessageChunk, UIMessageChunk> {
  let hasText = false;
  let hasCalls = false;
  return new TransformStream({
    transform(chunk, controller) {
      hasText ||= chunk.type === "text-delta" && chunk.delta.trim() !== "";
      hasCalls ||= chunk.type === "tool-input-available" || chunk.type === "tool-input-error";
      const failure =
        chunk.type === "finish" && !hasCalls && failureOf(chunk, hasText || hasResult(conversation.at(-1)));
      controller.enqueue(failure ? { type: "error", errorText: JSON.stringify(failure) } : chunk);
    },
  });
}

/**
 * Whoever has done something, or has answered, may have nothing to add. Whoever has only looked around or asked since then
 * owes an answer: "Let me look at your tracks" is none.
 */
function hasResult(last: UIMessage | undefined): boolean {
  if (last?.role !== "assistant") return false;
  const lastLook = last.parts.findLastIndex(hasLooked);
  return last.parts.some((part, index) =>
    part.type === "text" ? index > lastLook && part.text.trim() !== "" : hasActed(part),
  );
}

type Part = UIMessage["parts"][number];

const toolOf = (part: Part) => getToolDefinition(toolNameOfPart(part.type, { ...part }));

/** The list of tasks is only kept in order, often beside the answer. */
const hasLooked = (part: Part): boolean => {
  const tool = toolOf(part);
  return tool?.writes === "none" && tool.card.kind !== "hidden";
};

const hasActed = (part: Part): boolean =>
  "output" in part && isRecord(part.output) && part.output.status === "success" && toolOf(part)?.writes !== "none";

function failureOf({ finishReason }: Finish, hasAnswered: boolean) {
  if (finishReason === "length") {
    const error = "The answer breaks off: the model had no room for more. Try again, or start a new chat.";
    return { code: "MODEL_ANSWER_CUT", error };
  }
  if (finishReason === "content-filter") {
    const error = "The model's provider has stopped this answer. Try again in other words.";
    return { code: "MODEL_ANSWER_STOPPED", error };
  }
  return !hasAnswered && { code: "MODEL_ANSWER_EMPTY", error: "The model gave no answer. Please try again." };
}
