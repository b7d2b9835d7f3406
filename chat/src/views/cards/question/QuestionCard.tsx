/*
 * Shows one question call as a form while it can be answered, as a status line while it can't, and
 * as a list of answers once its output has arrived. The form's questions come from the pending
 * question when that belongs to this call, or else from the call's own parsed input when local
 * interactions are on. Answers go up through the callbacks with the call id, and the card keeps
 * none of them itself.
 */
import "../cards.css";
import {
  type AskQuestionInput,
  type AskQuestionResponse,
  askQuestionInputSchema,
  askQuestionResultDataSchema,
} from "@corvane/agent-contracts";
import { useMemo } from "react";
import { useChatDisplayOptions } from "../../../session/chatDisplayOptions.ts";
import { type PendingQuestion, unansweredQuestions } from "../../../tools/questions/pendingQuestion.ts";
import { questionResponseSummary } from "../../transcript/questionResponses.ts";
import { envelopeOf } from "../resultData.ts";
import type { ToolCallView, TranscriptContext } from "../toolCallCard.ts";
import { QuestionForm, type QuestionSet } from "./QuestionForm.tsx";

interface QuestionCardProps extends Omit<ToolCallView, "callId"> {
  readonly toolCallId: string;
  readonly pendingQuestion: PendingQuestion | null;
  readonly onAnswer: TranscriptContext["answerQuestion"];
  readonly onSkip: TranscriptContext["skipQuestion"];
  readonly onSubmit: TranscriptContext["submitQuestionAnswers"];
}

/** What the agent asks the user, and later what the user has answered. */
export function QuestionCard({ toolCallId, state, output, errorText, ...rest }: QuestionCardProps) {
  const { localToolInteractions } = useChatDisplayOptions();
  const { pendingQuestion, onAnswer, onSkip, onSubmit } = rest;
  // Input that doesn't fit the schema gives undefined here instead of an exception. The memo keeps
  // the parsed object the same for as long as the raw input is.
  const input = useMemo(() => askQuestionInputSchema.safeParse(rest.input).data, [rest.input]);
  // This return has to stay below the hooks, since React needs the same hooks in the same order at
  // each render.
  if (state === "output-available") return <Answers input={input} output={output} />;

  const isPending = pendingQuestion?.toolCallId === toolCallId;
  // A local form starts without responses. Its answer and skip callbacks report success even when
  // the outer ones return false, because the form moves on only after a true result.
  const isLocal = !isPending && localToolInteractions && state === "input-available" && input !== undefined;
  const questions: QuestionSet | undefined = isPending
    ? pendingQuestion
    : isLocal
      ? { input, responses: NO_RESPONSES, submitting: false }
      : undefined;
  // An error wins over questions that could still be shown.
  if (state === "output-error" || !questions) return <QuestionNote>{stateText(errorText)}</QuestionNote>;
  return (
    <QuestionForm
      key={toolCallId}
      questions={questions}
      unanswered={isPending ? unansweredQuestions(pendingQuestion) : []}
      onAnswer={(questionId, answer) => onAnswer(toolCallId, questionId, answer) || isLocal}
      onSkip={(questionId) => onSkip(toolCallId, questionId) || isLocal}
      onSubmit={() => onSubmit(toolCallId)}
    />
  );
}

const NO_RESPONSES: readonly AskQuestionResponse[] = [];

function stateText(errorText: string | undefined): string {
  if (!errorText) return "Waiting for question.";
  // Just the exact text "Cancelled" counts as a cancellation. A call without error text gets the
  // waiting line above.
  return errorText === "Cancelled" ? "Question canceled." : "Question unavailable.";
}

const QuestionNote = ({ children }: { readonly children: string }) => (
  <div className="activity-line" role="status">
    {children}
  </div>
);

function Answers({ input, output }: { readonly input?: AskQuestionInput; readonly output: unknown }) {
  const envelope = envelopeOf(output);
  const { data } = askQuestionResultDataSchema.safeParse(envelope?.data);
  // The summaries need both the answers and the questions from the input, so a success with either
  // one unreadable ends as "Question unavailable."
  if (envelope?.status !== "success" || !input || !data) {
    return (
      <QuestionNote>{envelope?.status === "canceled" ? "Question canceled." : "Question unavailable."}</QuestionNote>
    );
  }
  return (
    <section className="question-answers" aria-label="Question answers">
      {data.responses.map((response) => (
        <p key={response.questionId}>{questionResponseSummary(response, input)}</p>
      ))}
    </section>
  );
}
