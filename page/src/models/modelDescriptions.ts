import { ALL_MODELS } from "@corvane/agent-contracts";

/** A model without a text shows none. */
export const MODEL_DESCRIPTIONS: Readonly<Record<string, string>> = Object.freeze(
  Object.fromEntries(
    Object.entries(ALL_MODELS).flatMap(([id, { description }]) => (description ? [[id, description]] : [])),
  ),
);
