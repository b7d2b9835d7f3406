import type { TracksView } from "./projectMembership.ts";

/** Names that are counted: `{ base: "Track", pattern: /^Track(?:\s+(\d+))?$/ }`. */
export interface NameFamily {
  readonly base: string;
  readonly pattern: RegExp;
}

/** "Bass 2" beside "Bass" and "Bass 1"; a name of the family gets the number after the highest. */
export function allocateTrackName(
  { entities }: Pick<TracksView, "entities">,
  projectId: string,
  requested: string,
  { base, pattern }: NameFamily,
): string {
  const names = Array.from(entities.tracks.values()).flatMap((track) =>
    track.projectId === projectId ? [track.name] : [],
  );
  if (pattern.test(requested)) {
    const numbers = names.flatMap((name) => {
      const match = pattern.exec(name);
      return match ? [Number(match[1] ?? 1)] : [];
    });
    return `${base} ${numbers.reduce((highest, number) => Math.max(highest, number), 0) + 1}`;
  }
  if (!names.includes(requested)) return requested;
  let number = 1;
  while (names.includes(`${requested} ${number}`)) number += 1;
  return `${requested} ${number}`;
}
