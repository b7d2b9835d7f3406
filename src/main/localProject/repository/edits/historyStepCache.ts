import type { HistoryStepBasis } from "@corvane/project-ops";

export const HISTORY_STEP_CACHE_LIMIT = 500;
export const HISTORY_STEP_CACHE_BYTES = 16 * 1024 * 1024;

interface ProjectSteps {
  /** The oldest first. */
  readonly entries: Map<string, { readonly basis: HistoryStepBasis; readonly bytes: number }>;
  bytes: number;
}

/** The latest undoable steps of each project by their request, so that a repeated request gets the same step again. */
export class HistoryStepCache {
  readonly #projects = new Map<string, ProjectSteps>();

  remember(projectId: string, requestKey: string, basis: HistoryStepBasis): void {
    const steps = this.#projects.get(projectId) ?? { entries: new Map(), bytes: 0 };
    this.#projects.set(projectId, steps);
    forget(steps, requestKey);
    const bytes = roomOf(basis);
    steps.entries.set(requestKey, { basis, bytes });
    steps.bytes += bytes;
    for (const oldest of steps.entries.keys()) {
      if (steps.entries.size <= HISTORY_STEP_CACHE_LIMIT && steps.bytes <= HISTORY_STEP_CACHE_BYTES) break;
      forget(steps, oldest);
    }
  }

  recall(projectId: string, requestKey: string): HistoryStepBasis | undefined {
    return this.#projects.get(projectId)?.entries.get(requestKey)?.basis;
  }
}

function forget(steps: ProjectSteps, requestKey: string): void {
  steps.bytes -= steps.entries.get(requestKey)?.bytes ?? 0;
  steps.entries.delete(requestKey);
}

/** About as much as the value takes. Its JSON would tell, but take longer to write than all else here. */
function roomOf(value: unknown): number {
  if (typeof value === "string") return 2 * value.length;
  if (typeof value !== "object" || value === null) return 8;
  return Object.entries(value).reduce((room, [key, part]) => room + 2 * key.length + roomOf(part), 0);
}
