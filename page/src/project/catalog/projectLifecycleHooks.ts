import type { ProjectLayoutSnapshot } from "@corvane/api-contracts";
import { createRegistry } from "../../store/registry.ts";

/** What a view's own state does when projects come and go. */
export interface ProjectLifecycleHooks {
  /** Runs before anything else changes. */
  leave(projectId: string): void;
  open(projectId: string): ProjectOpening;
}

/** One of the two is called once it is known where the project's layout is. */
export interface ProjectOpening {
  /** The hosted service doesn't have the project yet. */
  localFirst(): void;
  loaded(layout: ProjectLayoutSnapshot): void;
}

const hooks = createRegistry<ProjectLifecycleHooks>();

/** Answers the operation that takes the hooks away. */
export const registerProjectLifecycleHooks = hooks.add;

export function runLeaveHooks(projectId: string): void {
  for (const { leave } of hooks.snapshot()) leave(projectId);
}

export const runOpenHooks = (projectId: string): readonly ProjectOpening[] =>
  hooks.snapshot().map(({ open }) => open(projectId));
