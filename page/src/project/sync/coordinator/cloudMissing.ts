import type { MissingFromCloud } from "@corvane/project-ops";

/** `"The cloud copy is missing 2 tracks and 1 clip that are on this device"`. Null when nothing is. */
export function describeCloudMissing({ tracks, clips, automationLanes }: MissingFromCloud): string | null {
  const kinds = [
    ["track", tracks.length],
    ["clip", clips.length],
    ["automation lane", automationLanes.length],
  ] as const;
  const parts = kinds
    .filter(([, count]) => count > 0)
    .map(([kind, count]) => `${count} ${kind}${count === 1 ? "" : "s"}`);
  const total = kinds.reduce((sum, [, count]) => sum + count, 0);
  if (total === 0) return null;
  const earlier = parts.slice(0, -1).join(", ");
  const list = [earlier, parts.at(-1)].filter(Boolean).join(" and ");
  return `The cloud copy is missing ${list} that ${total === 1 ? "is" : "are"} on this device`;
}
