/*
 * Lets code outside React ask for a project name and read the answer.
 */
import {
  type NewProjectNameAnswer,
  type NewProjectNameRequest,
  newProjectNameHost,
} from "@corvane/page/project/catalog";

/**
 * Check for this action before reading the name: a canceled and a skipped prompt both give
 * undefined.
 */
export const CANCELED_NAME_PROMPT_RESULT: NewProjectNameAnswer = { action: "cancel" };

export const requestNewProjectName = (request: NewProjectNameRequest): Promise<NewProjectNameAnswer> =>
  newProjectNameHost.read().request(request);

/** Nothing for a project that gets the usual name. */
export const projectNameFromResult = (result: NewProjectNameAnswer): string | undefined =>
  result.action === "create" ? result.name.trim() || undefined : undefined;
