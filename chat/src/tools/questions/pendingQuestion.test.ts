/*
 * Runs answersToSend on one typed answer per row and compares the whole response, not just its
 * text.
 */
import { expect, it } from "vitest";
import { answersToSend } from "./pendingQuestion.ts";

// The last cell is the question's wording; rows without it use an empty one.
it.each([
  ["b", ["Darker", "A bright waltz"], "B. A bright waltz"],
  ["c)", ["C major", "G major", "D minor"], "C. D minor"],
  ["c ", ["C major", "G major", "D minor"], "C (unclear: the note C, or answer C, “D minor”)"],
  ["A", ["F♯m7", "Another chord"], "A (unclear: the note A, or answer A, “F♯m7”)"],
  ["b", ["Any", "A bright one"], "B (unclear: the note B, or answer B, “A bright one”)", "In which key?"],
])("takes the letter %j for the suggested answer, unless it may be a note: %j", (text, labels, sent, question = "") => {
  const choices = labels.map((label) => ({ id: label, label }));
  const input = { questions: [{ id: "asked", question, allowSkip: false, choices }] };
  // Without a choiceId the answer counts as typed text; one that was picked would be returned
  // untouched.
  const responses = [{ questionId: "asked", kind: "answered" as const, text }];
  const pending = { runId: "run", token: 1, toolCallId: "call", input, responses, submitting: false };
  expect(answersToSend(pending)).toEqual([{ questionId: "asked", kind: "answered", text: sent }]);
});
