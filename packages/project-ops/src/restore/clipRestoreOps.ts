/*
 * Works out how to undo a clip's change by comparing its earlier and later records, giving at most
 * one operation: a delete, a create or an update.
 */
import type { ProjectOperation } from "../operationForms.ts";
import { CLIP_CONTENT, clipContent } from "../recordFields/clipFields.ts";
import type { ClipRecord } from "../records.ts";
import { valuesEqual } from "../valueEqual.ts";

interface ClipRestore {
  readonly supported: true;
  readonly ops: readonly ProjectOperation[];
}

/** The operation that takes a clip back from `after` to `before`, either of which may not exist. */
export function buildClipRestoreOps(before: ClipRecord | undefined, after: ClipRecord | undefined): ClipRestore {
  return { supported: true, ops: clipRestore(before, after) };
}

function clipRestore(before: ClipRecord | undefined, after: ClipRecord | undefined): ProjectOperation[] {
  if (!before) return after ? [{ type: "clip.delete", clipId: after.id }] : [];
  if (!after) return [{ type: "clip.create", clip: { id: before.id, ...clipContent(before) } }];
  // A missing field is read as null on both sides, so a field that only `after` has is written
  // back as null. With the name changed from "Clip 1" to "Verse", the patch holds just the name
  // "Clip 1".
  const patch = CLIP_CONTENT.filter((field) => !valuesEqual(before[field] ?? null, after[field] ?? null)).map(
    (field) => [field, before[field] ?? null],
  );
  return patch.length > 0 ? [{ type: "clip.update", clipId: before.id, patch: Object.fromEntries(patch) }] : [];
}
