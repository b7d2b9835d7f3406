import type { AgentClipPreview } from "@corvane/agent";
import { normalizeTimeSignature } from "@corvane/midi-shared";
import type { EngineProjectSnapshot, HistoryMeter, NormalizedChange } from "@corvane/project-ops";
import { isRecord } from "@corvane/sound-catalog";
import type { OpenClipPreview } from "./clipPreviews.ts";

export interface PreviewedMutation {
  readonly changes: readonly NormalizedChange[];
  readonly clipPreviews: readonly OpenClipPreview[];
  /** Where it is known. */
  readonly meter?: HistoryMeter;
}

/**
 * The previews of each mutation with the meters in which their notes were written, which follow from going back from the
 * present one. The mutations are given with the newest first.
 */
export function assignHistoricalClipPreviewMeters<Mutation extends PreviewedMutation>(
  mutations: readonly Mutation[],
  { project }: EngineProjectSnapshot,
): ReadonlyMap<Mutation, AgentClipPreview[]> {
  let meter = normalizeTimeSignature(project.timeSignature);
  return new Map(
    mutations.map((mutation) => {
      const { clipPreviews: previews, changes } = mutation;
      // Another one, which has changed the meter, may have been taken back since.
      const change = mutation.meter ?? mutationTimeSignatureChange(changes);
      const after = previews.find((preview) => preview.afterTimeSignature)?.afterTimeSignature ?? change.after ?? meter;
      const before =
        previews.find((preview) => preview.beforeTimeSignature)?.beforeTimeSignature ?? change.before ?? after;
      meter = before;
      const filled = previews.map((preview) => ({
        ...preview,
        beforeTimeSignature: preview.beforeTimeSignature || before,
        afterTimeSignature: preview.afterTimeSignature || after,
      }));
      return [mutation, filled];
    }),
  );
}

interface TimeSignatureChange {
  readonly before?: string;
  readonly after?: string;
}

/** Both sides are missing when the changes don't concern the meter. */
export function mutationTimeSignatureChange(changes: readonly NormalizedChange[]): TimeSignatureChange {
  for (const { path, before, after } of changes) {
    if (path === "project.timeSignature") return { before: readMeter(before), after: readMeter(after) };
    if (path !== "project") continue;
    const change = { before: readMeter(timeSignatureIn(before)), after: readMeter(timeSignatureIn(after)) };
    if (change.before || change.after) return change;
  }
  return {};
}

function timeSignatureIn(project: unknown): unknown {
  return isRecord(project) ? project.timeSignature : undefined;
}

function readMeter(value: unknown): string | undefined {
  if (value === null) return normalizeTimeSignature(value);
  return typeof value === "string" ? value.trim() || undefined : undefined;
}
