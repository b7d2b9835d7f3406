import { irrevertibleToolResults } from "../results/ephemeralResults.ts";
import { NO_DURABLE_MUTATION_REASON } from "../results/mutationResult.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const requestMediaActionToolEntry = defineUnbuiltTool(
  "request_media_action",
  irrevertibleToolResults(NO_DURABLE_MUTATION_REASON),
);
