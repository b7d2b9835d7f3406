import { z } from "zod";

/**
 * The checks of a text of `min` to `max` UTF-16 code units: `z.string().check(...textLength(1, 256))`.
 * zod's own `min` and `max` count code points, so they let a text full of emoji pass at twice the length that the
 * rest of the system accepts.
 */
export function textLength(min: number, max: number) {
  return [
    z.superRefine<string>((text, context) => {
      const bound = { origin: "string", inclusive: true, input: text } as const;
      if (text.length < min) context.addIssue({ code: "too_small", minimum: min, ...bound });
      if (text.length > max) context.addIssue({ code: "too_big", maximum: max, ...bound });
    }),
    z.meta<string>({ minLength: min, maxLength: max }),
  ] as const;
}
