/*
 * Tests how a one-shot request is built and how its three forms are kept apart by their strict
 * schemas.
 */
import { expect, test } from "vitest";
import {
  buildOneShotGenerationRequest,
  oneShotGenerationRequestSchema,
  publicOneShotGenerationRequestSchema,
  soundGenerationRequestSchema,
} from "./generationRequest.ts";

const fields = { prompt: "a dusty kick", category: "bass", durationMs: 1000 } as const;

test("the agent's one-shot request becomes the service's", () => {
  const prompt = "x".repeat(1000);
  // The prompt has the full 1000 characters, so this passes only because the spaces are trimmed
  // before the length is checked.
  expect(buildOneShotGenerationRequest({ ...fields, prompt: `  ${prompt}\n` })).toEqual({
    version: 1,
    ...fields,
    prompt,
  });
  // The length and both durations lie just one outside their ranges.
  for (const wrong of [{ prompt: "  " }, { prompt: `${prompt}x` }, { durationMs: 999 }, { durationMs: 10001 }]) {
    expect(() => buildOneShotGenerationRequest({ ...fields, ...wrong })).toThrow();
  }
});

test("each form of a one-shot request refuses the fields of the others", () => {
  const request = { version: 1, ...fields };
  expect(oneShotGenerationRequestSchema.safeParse(request).success).toBe(true);
  // Refused for its `version`, as the next is for its `kind`.
  expect(publicOneShotGenerationRequestSchema.safeParse(request).success).toBe(false);
  expect(oneShotGenerationRequestSchema.safeParse({ kind: "one_shot", ...request }).success).toBe(false);
  expect(soundGenerationRequestSchema.safeParse({ kind: "one_shot", ...request }).success).toBe(true);
});
