/*
 * Compares the clips in a change's before and after snapshots and makes a preview, with both
 * sides, of each clip whose notes differ or moved. A side on which the clip is missing becomes
 * null. Meters stay undefined where the snapshots hold no project record, to be filled in later by
 * assignHistoricalClipPreviewMeters.
 */
import type { AgentClipPreview } from "@corvane/agent";
import { normalizeTimeSignature } from "@corvane/midi-shared";
import type { ClipRecord, EntitySnapshots, GuardedProjectInverse, ProjectMetadataRecord } from "@corvane/project-ops";

/** A preview may still lack the meters: most changes don't tell in which one they were made. */
export type OpenClipPreview = Omit<AgentClipPreview, "beforeTimeSignature" | "afterTimeSignature"> &
  Partial<Pick<AgentClipPreview, "beforeTimeSignature" | "afterTimeSignature">>;

/** The clips whose notes a change wrote or moved. */
export function buildClipPreviews({ beforeSnapshots, afterSnapshots }: GuardedProjectInverse): OpenClipPreview[] {
  // A deleted clip stands just in the first record and a new one just in the second; the set keeps
  // a clip found in both from being previewed twice.
  const clipIds = new Set([...Object.keys(beforeSnapshots.clips), ...Object.keys(afterSnapshots.clips)]);
  return [...clipIds].flatMap((clipId) => {
    const before = clipOf(beforeSnapshots, clipId);
    const after = clipOf(afterSnapshots, clipId);
    const clip = after ?? before;
    if (!clip || (before?.ravoscript === after?.ravoscript && !hasMovedNotes(before, after))) return [];
    return {
      clipId,
      trackId: clip.trackId,
      name: clip.name,
      beforeRavoscript: before?.ravoscript ?? null,
      afterRavoscript: after?.ravoscript ?? null,
      beforeLengthBeats: before?.lengthBeats ?? null,
      afterLengthBeats: after?.lengthBeats ?? null,
      beforeStartBeat: before?.startBeat ?? null,
      afterStartBeat: after?.startBeat ?? null,
      beforeContentOffsetBeats: before?.contentOffsetBeats ?? null,
      afterContentOffsetBeats: after?.contentOffsetBeats ?? null,
      beforeTimeSignature: timeSignatureOf(beforeSnapshots.project),
      afterTimeSignature: timeSignatureOf(afterSnapshots.project),
    };
  });
}

function clipOf({ clips }: EntitySnapshots, clipId: string): ClipRecord | undefined {
  // Without the own-property test, an ID such as "constructor" would find something inherited.
  return Object.hasOwn(clips, clipId) ? clips[clipId] : undefined;
}

function hasMovedNotes(before: ClipRecord | undefined, after: ClipRecord | undefined): boolean {
  // A new or deleted clip returns false here because the caller's comparison of the scripts
  // already catches it. The scripts are equal at this point, so testing one for blankness is
  // enough.
  if (!before || !after || before.audioState || after.audioState || after.ravoscript.trim() === "") return false;
  // Moving a clip from beat 4 to 8 counts, while a mere renaming doesn't.
  return (["startBeat", "lengthBeats", "contentOffsetBeats"] as const).some((field) => before[field] !== after[field]);
}

function timeSignatureOf(project: ProjectMetadataRecord | undefined): string | undefined {
  return project && normalizeTimeSignature(project.timeSignature);
}
