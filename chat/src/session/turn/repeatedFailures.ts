import { toolNameOfPart } from "@corvane/agent-contracts";
import { isRecord } from "@corvane/sound-catalog";
import { type ChatMessage, type ChatMessagePart, type ChatToolPart, isChatToolPart } from "../chatMessage.ts";

/** A model that has tried nothing else by then never does, and each try costs money. */
const SAME_FAILURES_LIMIT = 5;

/** Whether a call of the latest answer has failed as often as it may: with the same input, and for the same reason. */
export function isStuck(messages: readonly ChatMessage[]): boolean {
  const said = messages.findLastIndex(({ role }) => role === "user");
  const answers = messages.slice(said + 1).flatMap(({ parts }) => failuresByAnswer(parts));
  const latest = answers.at(-1) ?? [];
  return latest.some((failure) => answers.filter((each) => each.includes(failure)).length >= SAME_FAILURES_LIMIT);
}

function failuresByAnswer(parts: readonly ChatMessagePart[]): string[][] {
  const answers: string[][] = [[]];
  for (const part of parts as readonly unknown[]) {
    if (isChatToolPart(part)) answers.at(-1)!.push(...failureOf(part));
    else if (isRecord(part) && part.type === "step-start") answers.push([]);
  }
  return answers;
}

function failureOf(part: ChatToolPart): string[] {
  const { type, input, output, errorText } = part;
  const error = errorText ?? (isRecord(output) && output.status === "failure" ? output.error : undefined);
  return error === undefined ? [] : [JSON.stringify([toolNameOfPart(type, { ...part }), input, error])];
}
