import type { ProjectOperation } from "../operationForms.ts";
import type { ClipRecord } from "../records.ts";
import { valuesEqual } from "../valueEqual.ts";

export interface ClipRestore {
  readonly supported: true;
  readonly ops: readonly ProjectOperation[];
}

/** The operation that takes a clip back from `after` to `before`, either of which may not exist. */
export function buildClipRestoreOps(before: ClipRecord | undefined, after: ClipRecord | undefined): ClipRestore {
  return { supported: true, ops: clipRestore(before, after) };
}

function clipRestore(before: ClipRecord | undefined, after: ClipRecord | undefined): ProjectOperation[] {
  if (!before) return after ? [{ type: "clip.delete", clipId: after.id }] : [];
  if (!after) return [recreation(before)];
  const patch = Object.fromEntries([
    ...(["name", "ravoscript", "startBeat", "lengthBeats", "trackId", "contentOffsetBeats"] as const)
      .filter((field) => before[field] !== after[field])
      .map((field) => [field, before[field]]),
    ...(["asset", "audioState"] as const)
      .filter((field) => !valuesEqual(before[field] ?? null, after[field] ?? null))
      .map((field) => [field, before[field] ?? null]),
  ]);
  return Object.keys(patch).length > 0 ? [{ type: "clip.update", clipId: before.id, patch }] : [];
}

function recreation({
  id,
  trackId,
  name,
  ravoscript,
  startBeat,
  lengthBeats,
  contentOffsetBeats,
  asset,
  audioState,
}: ClipRecord): ProjectOperation {
  const clip = { id, trackId, name, ravoscript, startBeat, lengthBeats, contentOffsetBeats };
  return { type: "clip.create", clip: { ...clip, ...(asset && { asset }), ...(audioState && { audioState }) } };
}
