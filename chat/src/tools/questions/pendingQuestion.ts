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

/** A for the first choice. */
export const choiceLetter = (index: number): string => String.fromCharCode(65 + index);

/** What the user has written, without the space around it. A choice keeps its own words. */
export const answersToSend = (pending: PendingQuestion): AskQuestionResponse[] =>
  pending.responses.map((response) =>
    response.kind === "answered" && response.choiceId === undefined
      ? { ...response, text: withSuggestion(response.text.trim(), promptOf(pending, response.questionId)) }
      : response,
  );

/** Finds "C minor", "F♯", "Am7" and "E2", but not "A slow waltz". */
const NOTE_NAME = /\b(?!A [a-ln-z])[A-G][#b♯♭]?(?:maj|min|m)?\d*(?!\w)/;
const ASKS_FOR_NOTE = /\b(?:key|chord|note)s?\b/i;

/**
 * The letter before a suggested answer stands for that. The agent doesn't know the letters, and might take it for a key.
 * Where keys, chords or notes are asked for or suggested, it may be one: only the agent can ask.
 */
function withSuggestion(text: string, prompt: AskQuestionPrompt | undefined): string {
  const letter = text.replace(/[.)]$/, "").toUpperCase();
  const choice = prompt?.choices?.find((_, position) => choiceLetter(position) === letter);
  if (!prompt || !choice) return text;
  const isAboutNotes =
    ASKS_FOR_NOTE.test(prompt.question) || prompt.choices?.some(({ label }) => NOTE_NAME.test(label));
  const mayBeNote = text.length === 1 && isAboutNotes;
  return mayBeNote
    ? `${letter} (unclear: the note ${letter}, or answer ${letter}, “${choice.label}”)`
    : `${letter}. ${choice.label}`;
}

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
