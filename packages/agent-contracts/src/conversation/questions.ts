/*
 * Defines with zod what the agent may ask the user and what comes back. The input nests
 * choiceSchema in promptSchema and that in askQuestionInputSchema, and each level adds a rule of
 * its own: labels that aren't reserved, choice ids unique within a question, question ids unique
 * within the input. The answers have their own pair of schemas, and reportRepeats serves the three
 * uniqueness checks. The objects are strict, so an unknown key is an error and isn't silently
 * dropped.
 */
import { textLength } from "@corvane/sound-catalog";
import { z } from "zod";
import { listOf } from "../attachments/listOf.ts";

/**
 * Groups of lowercase letters and digits joined by single hyphens, such as a-b-2. The minimum
 * length is 0 so that an empty id is left to the pattern and its clearer message.
 */
export const stableId = z
  .string()
  .check(...textLength(0, 48))
  .regex(/^[a-z0-9]+(?:-[a-z0-9]+)*$/, "id must be a lowercase stable slug");

/** What the studio's own free answer may be called; a choice of the agent that says the same would stand beside it. */
export const rendererOwnedLabels: ReadonlySet<string> = new Set([
  "other",
  "other answer",
  "other option",
  "other response",
  "other please specify",
  "something else",
  "something else please specify",
  "none of the above",
  "type your own answer",
  "enter your own answer",
  "write your own answer",
  "provide your own answer",
  "custom answer",
  "custom response",
  "freeform",
  "free form",
  "free text",
  "open response",
]);

/** `"Something else (please specify)…"` becomes `"something else please specify"`. */
export function normalizeChoiceLabel(label: string): string {
  // NFKC runs first, so that full-width letters and the one-character ellipsis are plain before
  // the later steps. The fixed locale keeps the result the same on every machine. The last trim
  // removes what closing punctuation leaves: "Other:" becomes "other " and then "other".
  return label
    .normalize("NFKC")
    .trim()
    .toLocaleLowerCase("en-US")
    .replace(/[\s\p{P}]+/gu, " ")
    .trim();
}

/**
 * The refinement gets the label already trimmed. Its path is set because the issue would otherwise
 * lie on the whole choice.
 */
export const choiceSchema = z
  .strictObject({
    id: stableId,
    label: z
      .string()
      .trim()
      .check(...textLength(1, 80)),
  })
  .refine(({ label }) => !rendererOwnedLabels.has(normalizeChoiceLabel(label)), {
    path: ["label"],
    error: "choice label is reserved for the renderer-owned Other/freeform path",
  });

/**
 * A question without choices is open, and the check for repeats then sees an empty list. Parsing
 * fills in allowSkip, so later code can rely on a boolean.
 */
export const promptSchema = z
  .strictObject({
    id: stableId,
    question: z
      .string()
      .trim()
      .check(...textLength(1, 240)),
    context: z
      .string()
      .trim()
      .check(...textLength(1, 320))
      .optional(),
    choices: listOf(choiceSchema, 2, 4).optional(),
    allowSkip: z.boolean().default(false),
  })
  .superRefine(({ choices = [] }, context) =>
    reportRepeats(context, "choices", "id", choices, "choice ids must be unique within a question"),
  );

export const askQuestionInputSchema = z
  .strictObject({ questions: listOf(promptSchema, 1, 3) })
  .superRefine(({ questions }, context) =>
    reportRepeats(context, "questions", "id", questions, "question ids must be unique"),
  );

/**
 * An answer needs text even when it has a choiceId.
 */
export const responseSchema = z.discriminatedUnion("kind", [
  z.strictObject({
    questionId: stableId,
    kind: z.literal("answered"),
    text: z.string().trim().min(1),
    choiceId: stableId.optional(),
  }),
  z.strictObject({ questionId: stableId, kind: z.literal("skipped") }),
]);

export const askQuestionResultDataSchema = z
  .strictObject({ responses: listOf(responseSchema, 1, 3) })
  .superRefine(({ responses }, context) =>
    reportRepeats(
      context,
      "responses",
      "questionId",
      responses,
      "responses must contain each question at most once in question order",
    ),
  );

export type AskQuestionInput = z.infer<typeof askQuestionInputSchema>;
export type AskQuestionPrompt = z.infer<typeof promptSchema>;
export type AskQuestionResponse = z.infer<typeof responseSchema>;

/**
 * Reports an item whose key occurred earlier in the list: for the ids a, b, a, a the issues lie at
 * positions 2 and 3. The path starts at the refined object, and zod puts the outer path before it,
 * as in questions.0.choices.2.id.
 */
function reportRepeats<Key extends string>(
  context: z.RefinementCtx,
  list: string,
  key: Key,
  items: readonly Record<Key, string>[],
  message: string,
): void {
  const seen = new Set<string>();
  items.forEach((item, position) => {
    if (seen.has(item[key])) context.addIssue({ code: "custom", path: [list, position, key], message });
    seen.add(item[key]);
  });
}
