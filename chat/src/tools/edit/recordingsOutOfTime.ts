import { type EngineProjectSnapshot, findTrack, isAudioTrack } from "@corvane/project-ops";

const MAX_NAMED = 5;

/** Recordings aren't stretched: after a change of the tempo, what was played to the old one goes its own way. */
export function recordingsOutOfTime(before: EngineProjectSnapshot, after: EngineProjectSnapshot): string[] {
  if (before.project.tempo === after.project.tempo) return [];
  const recordings = after.clips.flatMap(({ trackId, name }) => {
    const track = findTrack(after, trackId);
    return track && isAudioTrack(track) ? `"${name}" on ${track.name}` : [];
  });
  if (recordings.length === 0) return [];
  const more = recordings.length > MAX_NAMED ? `, and ${recordings.length - MAX_NAMED} more` : "";
  const named = recordings.slice(0, MAX_NAMED).join(", ") + more;
  return [`Recordings keep their own speed, and may no longer fit the beat at ${after.project.tempo} BPM: ${named}.`];
}
