import { lexicalCompare } from "./exportResults.ts";

/** First the tracks that the order names, then the others by their ids. Of tracks that share an id, the last counts. */
export function orderTracks<Track extends { trackId: string }>(
  tracks: readonly Track[],
  trackOrder: readonly string[] = [],
): Track[] {
  const byId = new Map(tracks.map((track) => [track.trackId, track]));
  const ids = new Set([...trackOrder, ...[...byId.keys()].sort(lexicalCompare)]);
  return [...ids].flatMap((id) => byId.get(id) ?? []);
}

/** Names that differ even where capitals don't count, each with its extension. */
export function collisionFreeNames(bases: readonly string[], extension: string): string[] {
  const taken = new Set<string>();
  return bases.map((base) => {
    let name = base;
    for (let counter = 2; taken.has(name.toLowerCase()); counter++) name = `${base} (${counter})`;
    taken.add(name.toLowerCase());
    return `${name}.${extension}`;
  });
}
