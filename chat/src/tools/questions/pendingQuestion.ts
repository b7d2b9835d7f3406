import type { AskQuestionInput, AskQuestionPrompt, AskQuestionResponse } from "@corvane/agent-contracts";

/** What the agent has asked, and what the user has answered so far. */
export interface PendingQuestion {
  readonly runId: string;
  /** Of the request that asked. */
  readonly token: number;
  readonly toolCallId: string;
  readonly input: AskQuestionInput;
  /** In the order of the questions. */
  readonly responses: readonly AskQuestionResponse[];
  readonly submitting: boolean;
}

/** Null takes an answer back. */
export type QuestionAnswer =
  { readonly kind: "choice"; readonly choiceId: string } | { readonly kind: "freeform"; readonly text: string } | null;

/** The question with one more answer; null when it has no such question or no such choice. */
export function withAnswer(
  pending: PendingQuestion,
  questionId: string,
  answer: QuestionAnswer,
): PendingQuestion | null {
  const prompt = promptOf(pending, questionId);
  if (!prompt) return null;
  if (answer === null) return withResponse(pending, questionId, null);
  const response = responseOf(prompt, answer);
  return response && withResponse(pending, questionId, response);
}

/** Every question can be skipped. */
export const withSkip = (pending: PendingQuestion, questionId: string): PendingQuestion | null =>
  promptOf(pending, questionId) ? withResponse(pending, questionId, { questionId, kind: "skipped" }) : null;

/** The numbers of the questions that have neither an answer nor a skip. */
export const unansweredQuestions = ({ input, responses }: PendingQuestion): readonly number[] =>
  input.questions.flatMap(({ id }, index) => {
    const isDone = responses.some(
      (response) => response.questionId === id && (response.kind === "skipped" || response.text.trim() !== ""),
    );
    return isDone ? [] : [index + 1];
  });

export const isAnswered = (pending: PendingQuestion): boolean => unansweredQuestions(pending).length === 0;

/** What the user has written, without the space around it. A choice keeps its own words. */
export const answersToSend = ({ responses }: PendingQuestion): AskQuestionResponse[] =>
  responses.map((response) =>
    response.kind === "answered" && response.choiceId === undefined
      ? { ...response, text: response.text.trim() }
      : response,
  );

const promptOf = ({ input }: PendingQuestion, questionId: string): AskQuestionPrompt | undefined =>
  input.questions.find(({ id }) => id === questionId);

function responseOf(
  { id: questionId, choices = [] }: AskQuestionPrompt,
  answer: NonNullable<QuestionAnswer>,
): AskQuestionResponse | null {
  if (answer.kind === "freeform") return answer.text ? { questionId, kind: "answered", text: answer.text } : null;
  const choice = choices.find(({ id }) => id === answer.choiceId);
  return choice ? { questionId, kind: "answered", text: choice.label, choiceId: choice.id } : null;
}

function withResponse(
  pending: PendingQuestion,
  questionId: string,
  response: AskQuestionResponse | null,
): PendingQuestion {
  const others = pending.responses.filter((each) => each.questionId !== questionId);
  const placeOf = (each: AskQuestionResponse) => pending.input.questions.findIndex(({ id }) => id === each.questionId);
  const responses = (response ? [...others, response] : others).sort((a, b) => placeOf(a) - placeOf(b));
  return { ...pending, responses };
}
