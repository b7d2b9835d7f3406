/*
 * Fixes the order of the phases and throws when a step breaks it. The three endings lead nowhere,
 * and committing can't become canceled.
 */
import type { MediaActionLifecyclePhase } from "@corvane/agent-contracts";
import { MediaWorkflowTransitionError } from "./mediaWorkflowError.ts";

export type MediaWorkflowPhase = MediaActionLifecyclePhase;

/** What may follow each phase. */
export const MEDIA_WORKFLOW_TRANSITIONS: Readonly<Record<MediaWorkflowPhase, readonly MediaWorkflowPhase[]>> = {
  awaiting_user: ["active", "canceled", "failure"],
  active: ["committing", "canceled", "failure"],
  committing: ["success", "failure"],
  success: [],
  canceled: [],
  failure: [],
};

/**
 * Staying in a phase is refused as well: active → active throws, because active doesn't list
 * itself.
 */
export function assertMediaWorkflowTransition(from: MediaWorkflowPhase, to: MediaWorkflowPhase): void {
  if (MEDIA_WORKFLOW_TRANSITIONS[from].includes(to)) return;
  throw new MediaWorkflowTransitionError(
    "INVALID_TRANSITION",
    `Invalid media workflow transition: ${from} → ${to}`,
    from,
    to,
  );
}
