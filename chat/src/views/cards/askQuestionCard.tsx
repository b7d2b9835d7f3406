/*
 * Binds the question tool to its card: callId becomes toolCallId, other call fields pass through,
 * and the transcript supplies the pending question and handlers.
 */
import { QuestionCard } from "./question/QuestionCard.tsx";
import type { ToolCallCardEntry } from "./toolCallCard.ts";

export const askQuestionCard: ToolCallCardEntry = {
  tool: "ask_question",
  Card: ({ part: { callId, ...call }, transcript }) => (
    <QuestionCard
      toolCallId={callId}
      {...call}
      pendingQuestion={transcript.pendingQuestion}
      onAnswer={transcript.answerQuestion}
      onSkip={transcript.skipQuestion}
      onSubmit={transcript.submitQuestionAnswers}
    />
  ),
};
