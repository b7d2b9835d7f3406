import { findEnumDrift } from "@corvane/project-ops";
import { z } from "zod";

/** What a route answers that has nothing to tell. */
export const acknowledgementSchema = z.object({ ok: z.literal(true) });

/** A response read with its schema, and where it held a choice that this studio doesn't know. */
export function collectContractDrift<Response>(schema: z.ZodType<Response>, value: unknown) {
  const result = schema.safeParse(value);
  return { result, drift: result.success ? findEnumDrift(schema, value) : [] };
}

/** A list without the elements whose choice isn't known here: they mean nothing to this studio. */
export function listOfKnown<Item extends object, Key extends keyof Item>(item: z.ZodType<Item>, key: Key) {
  type Known = Item & { [Each in Key]-?: NonNullable<Item[Each]> };
  return z.array(item).transform((items) => items.filter((each): each is Known => each[key] !== undefined));
}

export const STUDIO_UPDATE_REQUIRED_CODE = "STUDIO_UPDATE_REQUIRED";

/** Any route's answer, with status 426, to a studio that the service no longer takes. */
export const studioUpdateRequiredSchema = z.object({
  error: z.string(),
  code: z.literal(STUDIO_UPDATE_REQUIRED_CODE),
  minimumVersion: z.string().nullable(),
});
