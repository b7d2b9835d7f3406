import type { ClipRecord, ProvisionalPreview } from "@corvane/project-ops";
import { pickDefined } from "@corvane/sound-catalog";

/** The store's record, with all fields that views ask for. What the record leaves out, the clip doesn't have. */
export const projectClipRecord = (record: ClipRecord): ClipRecord => ({
  ...pickDefined(record),
  ravoscript: record.ravoscript ?? "",
  contentOffsetBeats: record.contentOffsetBeats ?? 0,
  ...proposalOf(record),
  asset: record.asset ?? null,
  audioState: record.audioState ?? null,
});

export const proposalOf = (record: ProvisionalPreview): ProvisionalPreview => ({
  provisionalRavoscript: record.provisionalRavoscript ?? null,
  provisionalBaseVersion: record.provisionalBaseVersion ?? null,
  provisionalPatchId: record.provisionalPatchId ?? null,
  provisionalCreatedAt: record.provisionalCreatedAt ?? null,
  provisionalAddedLines: record.provisionalAddedLines ?? null,
  provisionalRemovedLines: record.provisionalRemovedLines ?? null,
});

/** As they follow each other on the timeline. Each id counts once, and only while its clip exists. */
export function orderTrackClipIds(
  clipIds: Iterable<string>,
  clips: ReadonlyMap<string, Pick<ClipRecord, "startBeat" | "createdAt">>,
): string[] {
  return [...new Set(clipIds)]
    .filter((id) => clips.has(id))
    .sort((a, b) => {
      const [first, second] = [clips.get(a)!, clips.get(b)!];
      return (
        first.startBeat - second.startBeat ||
        compareText(first.createdAt ?? "", second.createdAt ?? "") ||
        compareText(a, b)
      );
    });
}

export function compareText(a: string, b: string): number {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}
