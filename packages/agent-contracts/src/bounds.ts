// Bounds that zod counts, orders or gives up on otherwise than a tool's input needs.
import { z } from "zod";

/**
 * An integer of any size. After a fraction, zod's own integers skip every later check of the value and of the records
 * around it.
 */
export const wholeNumber = z
  .number()
  .superRefine((value, context) => {
    if (!Number.isInteger(value)) context.addIssue({ code: "invalid_type", expected: "int", input: value });
  })
  .meta({ type: "integer" });

const MAX_OPERATIONS = 64;

/**
 * The operations of one call. The model is told the first issue only, so a wrong count comes before the faults of the
 * operations themselves; zod's own `max` would not look at them at all.
 */
export function operationList<Operation extends z.ZodType>(operation: Operation) {
  return z
    .array(operation)
    .superRefine(
      (operations, context) => {
        const bound = { origin: "array", inclusive: true, input: operations } as const;
        if (operations.length < 1) context.addIssue({ code: "too_small", minimum: 1, ...bound });
        else if (operations.length > MAX_OPERATIONS) {
          context.addIssue({ code: "too_big", maximum: MAX_OPERATIONS, ...bound });
          context.issues.unshift(context.issues.pop()!);
        }
      },
      { when: ({ value }) => Array.isArray(value) },
    )
    .meta({ minItems: 1, maxItems: MAX_OPERATIONS });
}
