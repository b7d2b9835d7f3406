/*
 * Tests the schemas for questions and answers by the issues they report. The helper issues wraps
 * its questions in a whole input, so a path shows how deep a fault lies; valid input gives
 * undefined and not an empty list. labelled uses the same helper with one label swapped in.
 */
import { describe, expect, it } from "vitest";
import { askQuestionInputSchema, askQuestionResultDataSchema } from "./questions.ts";

const choices = [
  { id: "warm", label: "Warm" },
  { id: "cold", label: "Cold" },
];
const question = { id: "mood", question: "Which mood?", choices };
const issues = (...questions: unknown[]) =>
  askQuestionInputSchema
    .safeParse({ questions })
    .error?.issues.map(({ path, message }) => `${path.join(".")}: ${message}`);
/**
 * The second choice is needed because a list of choices has at least two. With valid ids around
 * it, only the label can fail.
 */
const labelled = (label: string) => issues({ ...question, choices: [{ id: "a-b-2", label }, choices[0]] });

describe("questions to the user", () => {
  it("are passed on trimmed and can't be skipped unless they say so", () => {
    const input = { questions: [{ id: "mood", question: " Which mood? " }] };
    expect(askQuestionInputSchema.parse(input)).toEqual({
      questions: [{ id: "mood", question: "Which mood?", allowSkip: false }],
    });
  });

  // These match after normalizing: NFKC makes the full-width letters plain, and punctuation turns
  // into spaces, so "Free-form" is compared as "free form".
  it.each([
    " Other, please specify ",
    "Other:",
    "Other…",
    "Something else (please specify)",
    "None of the above.",
    "Free-form",
    "ＯＴＨＥＲ",
  ])("leave the choice %j to the studio", (label) => {
    expect(labelled(label)).toEqual([
      "questions.0.choices.0.label: choice label is reserved for the renderer-owned Other/freeform path",
    ]);
  });

  // Only a whole label is reserved, so "Other ideas" passes. A plus is a symbol and not
  // punctuation; it stays, and "other +" matches no entry. Eighty characters are the longest label
  // allowed.
  it.each(["Other ideas", "Other +", "x".repeat(80)])("may offer %j", (label) =>
    expect(labelled(label)).toBeUndefined(),
  );

  // The empty id fails on the pattern alone, since the length check starts at 0; that is why it
  // gives the same single issue as the others.
  it.each(["-a", "a-", "a--b", "A", "a_b", ""])("have no id like %j", (id) => {
    expect(issues({ ...question, id })).toEqual(["questions.0.id: id must be a lowercase stable slug"]);
  });

  it("report every fault together", () => {
    expect(issues({ ...question, id: "a".repeat(48) })).toBeUndefined();
    expect(issues({ ...question, id: "a".repeat(49) })?.[0]).toMatch(/^questions.0.id: Too big/);
    // Reserved words concern labels, so "other" is a valid id.
    expect(issues(question, { ...question, id: "other" })).toBeUndefined();
    expect(issues({ ...question, choices: [choices[0]] })?.[0]).toMatch(/^questions.0.choices: Too small/);
    // The repeats are still looked for when the list is too long. The first question with an id
    // goes unreported, and the later ones are named by position, here 1, 2 and 3.
    expect(issues({ ...question, choices: [...choices, choices[0]] }, question, question, question)).toEqual([
      "questions.0.choices.2.id: choice ids must be unique within a question",
      "questions: Too big: expected array to have <=3 items",
      "questions.1.id: question ids must be unique",
      "questions.2.id: question ids must be unique",
      "questions.3.id: question ids must be unique",
    ]);
  });

  it("are answered once each", () => {
    const messages = (...responses: unknown[]) =>
      askQuestionResultDataSchema.safeParse({ responses }).error?.issues.map(({ path }) => path.join("."));
    const answer = { questionId: "mood", kind: "answered", text: "Warm", choiceId: "warm" };
    expect(messages(answer, { questionId: "key", kind: "skipped" })).toBeUndefined();
    expect(messages(answer, { questionId: "mood", kind: "skipped" })).toEqual(["responses.1.questionId"]);
    expect(messages({ ...answer, text: "  " })).toEqual(["responses.0.text"]);
    // A skipped response has no text field at all, so even an empty text is an unknown key,
    // reported on the response itself.
    expect(messages({ questionId: "mood", kind: "skipped", text: "" })).toEqual(["responses.0"]);
  });
});
