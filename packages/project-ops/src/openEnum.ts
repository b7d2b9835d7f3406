import { z } from "zod";

/**
 * Any text, so that a newer service may send what this program doesn't know yet. It is typed as if it were always one
 * of the known ones: code that picks by it has to let others through.
 */
export function openEnum<const Known extends string>(known: readonly Known[]): z.ZodType<Known> {
  return z.string().superRefine(reportUnless(known)) as unknown as z.ZodType<Known>;
}

/** For a choice that means nothing when it isn't known. */
export function knownOrAbsent<const Known extends string>(known: readonly Known[]) {
  return z
    .string()
    .superRefine(reportUnless(known))
    .transform((text) => known.find((choice) => choice === text));
}

let countsDriftAsFault = false;
const DRIFT_MESSAGE = "unknown enumeration value";

/**
 * Where the open enumerations of a schema meet a text that they don't know. zod tells a path only with a fault, so the
 * value is parsed once more, with these texts counted as faults.
 */
export function findEnumDrift(schema: z.ZodType, value: unknown): PropertyKey[][] {
  // A schema can read another answer on its way, and ask the same of that one.
  const isWithinAnother = countsDriftAsFault;
  countsDriftAsFault = true;
  try {
    const issues = schema.safeParse(value).error?.issues ?? [];
    return issues.filter(({ message }) => message === DRIFT_MESSAGE).map(({ path }) => path);
  } finally {
    countsDriftAsFault = isWithinAnother;
  }
}

function reportUnless(known: readonly string[]) {
  return (text: string, context: z.core.$RefinementCtx<string>) => {
    if (countsDriftAsFault && !known.includes(text)) context.addIssue({ code: "custom", message: DRIFT_MESSAGE });
  };
}
