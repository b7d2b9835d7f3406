import { toolNameOfPart } from "@corvane/agent-contracts";
import { isRecord } from "@corvane/sound-catalog";
import {
  type ChatMessage,
  type ChatMessagePart,
  type ChatToolPart,
  isChatToolPart,
  isProjectEdit,
} from "../chatMessage.ts";

/** A model that has tried nothing else by then never does, and each try costs money. */
const SAME_FAILURES_LIMIT = 5;
/** What succeeds may be meant, such as a clip that goes up by a tone each time. */
const SAME_CALLS_LIMIT = 20;

/**
 * Whether a call of the latest answer was made as often as it may be: with the same input, and if it has failed, for the same
 * reason. Whoever has edited the song between gets on, unless it was the same edit each time.
 */
export function isStuck(messages: readonly ChatMessage[]): boolean {
  const said = messages.findLastIndex(({ role }) => role === "user");
  const answers = messages.slice(said + 1).flatMap(({ parts }) => callsByAnswer(parts));
  const sinceEdit = answers.slice(lastNewEdit(answers) + 1);
  return (
    isLatestRepeated(
      sinceEdit.map((calls) => calls.flatMap(failureOf)),
      SAME_FAILURES_LIMIT,
    ) ||
    isLatestRepeated(
      sinceEdit.map((calls) => calls.map((call) => textOf(call))),
      SAME_CALLS_LIMIT,
    )
  );
}

const isLatestRepeated = (answers: readonly string[][], limit: number): boolean =>
  (answers.at(-1) ?? []).some((call) => answers.filter((each) => each.includes(call)).length >= limit);

/** The latest answer with an edit that none before it had made; -1 without any. */
function lastNewEdit(answers: readonly ChatToolPart[][]): number {
  const made = new Set<string>();
  return answers.reduce((latest, calls, place) => {
    const former = made.size;
    for (const call of calls.filter(isProjectEdit)) made.add(textOf(call));
    return made.size > former ? place : latest;
  }, -1);
}

function callsByAnswer(parts: readonly ChatMessagePart[]): ChatToolPart[][] {
  const answers: ChatToolPart[][] = [[]];
  for (const part of parts as readonly unknown[]) {
    if (isChatToolPart(part)) answers.at(-1)!.push(part);
    else if (isRecord(part) && part.type === "step-start") answers.push([]);
  }
  return answers;
}

function failureOf(part: ChatToolPart): string[] {
  const { output, errorText } = part;
  const error = errorText ?? (isRecord(output) && output.status === "failure" ? output.error : undefined);
  return error === undefined ? [] : [textOf(part, error)];
}

/** They say when the agent has read a clip, not what it wants: each reading gives others. */
const SIGNS_OF_READING = ["baseSnapshot", "expectedVersion"];

const textOf = (part: ChatToolPart, error?: unknown): string =>
  JSON.stringify([toolNameOfPart(part.type, { ...part }), part.input, error], (key, value) =>
    SIGNS_OF_READING.includes(key) ? undefined : value,
  );
