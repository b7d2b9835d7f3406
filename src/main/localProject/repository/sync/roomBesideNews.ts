import {
  assertClipHasRoom,
  type ClipRecord,
  clipsOverlap,
  type EngineProjectSnapshot,
  findTrack,
  type ProjectOperation,
  SLOWEST_TEMPO,
  valuesEqual,
} from "@corvane/project-ops";

/** Whether edits that go past sounds might go past what others have put there since. */
export function mustLeaveRoom(
  before: EngineProjectSnapshot,
  confirmed: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
): boolean {
  if (!ops.some((op) => op.type === "project.update" && op.updates.tempo === SLOWEST_TEMPO)) return false;
  const earlier = clipsById(before);
  return confirmed.clips.some((clip) => !isAt(clip, earlier.get(clip.id)));
}

/**
 * Where a faster tempo had laid sounds over one another, an edit goes past them while the project is slow. It isn't to go past
 * what others have put there since, too, which the user hasn't `seen`. Later edits here have moved or deleted `movedLater`.
 */
export function assertRoomBesideNews(
  { seen, found, reached }: Record<"seen" | "found" | "reached", EngineProjectSnapshot>,
  movedLater: ReadonlySet<string>,
): void {
  const [seenById, foundById] = [clipsById(seen), clipsById(found)];
  const placed = new Map(
    reached.clips.flatMap((clip) => (isAt(clip, foundById.get(clip.id)) ? [] : [[clip.id, clip]])),
  );
  const standing = seen.clips.filter(({ id }) => !placed.has(id));
  // A part that others have cut off lies where the whole clip did.
  const isPart = ({ trackId, startBeat, lengthBeats, asset }: ClipRecord) =>
    standing.some(
      (clip) =>
        clip.trackId === trackId &&
        clipsOverlap(clip.startBeat, clip.lengthBeats, startBeat, lengthBeats) &&
        valuesEqual(clip.asset, asset),
    );
  // What the user has cleared away since, with its track or alone, is in nobody's way.
  const isLeft = ({ id, trackId }: ClipRecord) => findTrack(seen, trackId) !== undefined && !movedLater.has(id);
  const news = reached.clips.filter(
    (clip) => !placed.has(clip.id) && !isAt(clip, seenById.get(clip.id)) && !isPart(clip) && isLeft(clip),
  );
  const amongNews = { ...reached, clips: news };
  for (const clip of news.length > 0 ? placed.values() : []) assertClipHasRoom(amongNews, clip);
}

const clipsById = ({ clips }: EngineProjectSnapshot): ReadonlyMap<string, ClipRecord> =>
  new Map(clips.map((clip) => [clip.id, clip]));

const isAt = (clip: ClipRecord, other?: ClipRecord): boolean =>
  clip.trackId === other?.trackId && clip.startBeat === other.startBeat;
