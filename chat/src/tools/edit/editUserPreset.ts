import { irrevertibleToolResults } from "../results/ephemeralResults.ts";
import { NO_DURABLE_MUTATION_REASON } from "../results/mutationResult.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const userPresetToolResults = irrevertibleToolResults(NO_DURABLE_MUTATION_REASON);

export const editUserPresetToolEntry = defineUnbuiltTool("edit_user_preset", userPresetToolResults);
