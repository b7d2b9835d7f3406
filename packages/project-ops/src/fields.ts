// Rules of single fields that zod alone would break off too early: the faults of the other fields would go unreported.
import { z } from "zod";

/** Unlike zod's own integers, a fraction doesn't keep the checks of the records around it from running. */
export const wholeNumber = z.number().superRefine((value, context) => {
  if (!Number.isInteger(value)) context.addIssue({ code: "invalid_type", expected: "int", input: value });
});

export const wholeFromZero = wholeNumber.min(0);

/** A list whose items are looked at even when it is too long. */
export function listOf<Item extends z.ZodType>(item: Item) {
  // zod gives up on an overlong list only when the length is its first check.
  return z.array(item).refine(() => true);
}
