/*
 * Words for questions that the agent asks: letters for the choices, index 0 being "A", and a line
 * that sums up the answer.
 */
import type { AskQuestionInput, AskQuestionResponse } from "@corvane/agent-contracts";

/** A for the first choice. */
export const choiceLetter = (index: number): string => String.fromCharCode(65 + index);

export function questionResponseSummary(
  response: AskQuestionResponse,
  input: { readonly questions: readonly Pick<AskQuestionInput["questions"][number], "id" | "choices">[] },
): string {
  if (response.kind === "skipped") return "Skipped";
  // An unknown question counts as one without choices, so the summary falls back to the response's
  // own text.
  const { choices = [] } = input.questions.find(({ id }) => id === response.questionId) ?? {};
  const choice = choices.find(({ id }) => id === response.choiceId);
  return `You answered: ${choice?.label ?? response.text}`;
}
