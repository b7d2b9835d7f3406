import { type EngineProjectSnapshot, isShallowEngineProjectSnapshot } from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";

/**
 * The project as the hosted service had it when it refused an edit. That there is one, and not the status, tells that the
 * edit was made on an older revision.
 */
export function conflictSnapshotOf(error: unknown): EngineProjectSnapshot | null {
  if (!isRecord(error)) return null;
  const { snapshot, payload } = error;
  const candidates = [snapshot, isRecord(payload) ? payload.snapshot : undefined];
  return candidates.find(isShallowEngineProjectSnapshot) ?? null;
}
