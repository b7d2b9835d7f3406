import type { ClipRecord } from "@corvane/project-ops";
import { pickDefined } from "@corvane/sound-catalog";
import { previewFieldsOf, withPrevious } from "./previousFields.ts";

/** The store's record, with what it leaves out as it was. An empty text is one: notes can be deleted. */
export function projectClipRecord(record: ClipRecord, previous?: ClipRecord): ClipRecord {
  const had = withPrevious(record, previous);
  return {
    ...previous,
    ...pickDefined(record),
    ravoscript: had("ravoscript") ?? "",
    contentOffsetBeats: had("contentOffsetBeats") ?? 0,
    ...previewFieldsOf(had),
    asset: had("asset") ?? null,
    audioState: had("audioState") ?? null,
  };
}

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
