import { type ClipRecord, entityVersion, type ProjectOperation } from "@corvane/project-ops";
import type { IntentPatch } from "../changeIntent.ts";

/** The version of everything that has just been made. */
export const FIRST_VERSION = entityVersion(1);

/** What the operations will do to clips, to be shown before the store has done it. */
export function previewClipPatchFromOps(operations: readonly ProjectOperation[]): NonNullable<IntentPatch["clips"]> {
  const clips: Record<string, Partial<ClipRecord> | null> = {};
  for (const operation of operations) {
    if (operation.type === "clip.delete") {
      clips[operation.clipId] = null;
    } else if (operation.type === "clip.create") {
      const { asset, audioState, ...clip } = operation.clip;
      clips[clip.id] = {
        id: clip.id,
        trackId: clip.trackId,
        name: clip.name ?? "",
        ravoscript: clip.ravoscript ?? "",
        startBeat: clip.startBeat ?? 0,
        lengthBeats: clip.lengthBeats ?? 4,
        contentOffsetBeats: clip.contentOffsetBeats ?? 0,
        ...(asset && { asset }),
        ...(audioState && { audioState }),
        version: FIRST_VERSION,
      };
    } else if (operation.type === "clip.update") {
      const { expectedVersion, ...fields } = operation.patch;
      clips[operation.clipId] = { ...clips[operation.clipId], ...fields };
    }
  }
  return clips;
}
