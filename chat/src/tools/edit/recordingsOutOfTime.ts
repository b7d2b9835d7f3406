import { type EngineProjectSnapshot, findTrack, isAudioTrack } from "@corvane/project-ops";
import { lanesWithPointsWhere } from "./unheardValues.ts";

const MAX_NAMED = 5;

/**
 * Recordings aren't stretched: after a change of the tempo, what was played to the old one goes its own way. Each begins
 * at its beat as before, so that a voice and its guitar, or the pieces of a take, no longer run together.
 */
export function recordingsOutOfTime(before: EngineProjectSnapshot, after: EngineProjectSnapshot): string[] {
  if (before.project.tempo === after.project.tempo) return [];
  const startBeats = new Set<number>();
  const recordings = after.clips.flatMap(({ trackId, name, startBeat }) => {
    const track = findTrack(after, trackId);
    if (!track || !isAudioTrack(track)) return [];
    startBeats.add(startBeat);
    return `"${name}" on ${track.name}`;
  });
  if (recordings.length === 0) return [];
  const more = recordings.length > MAX_NAMED ? `, and ${recordings.length - MAX_NAMED} more` : "";
  const named = recordings.slice(0, MAX_NAMED).join(", ") + more;
  const [oldTempo, tempo] = [before.project.tempo, after.project.tempo];
  const outOfTime = `Recordings keep their own speed, and may no longer fit the beat at ${tempo} BPM: ${named}.`;
  const lanes = lanesBesideTheSound(before, after);
  if (startBeats.size < 2) return [outOfTime, ...lanes];
  // Counted from the take itself: what plays before it keeps its beats, and the take has to come in behind that.
  const shifted =
    "Each still begins at its beat, as hits and loops should. But what was played in one go, such as a voice to its guitar " +
    "or the pieces of one take, no longer runs together: leave the first clip of it at its beat F, and move the others to " +
    `F + (startBeat - F) × ${tempo}/${oldTempo}, with three decimals, in one call. If it last ran together at another ` +
    `tempo than ${oldTempo}, divide by that one.`;
  return [`${outOfTime} ${shifted}`, ...lanes];
}

/** Points keep their beats: what mutes a cough would let it through, and mute a word. The master's fade-out would come too early. */
function lanesBesideTheSound(before: EngineProjectSnapshot, after: EngineProjectSnapshot): string[] {
  const recordings = before.clips.filter(({ trackId }) => {
    const track = findTrack(after, trackId);
    return track && isAudioTrack(track);
  });
  // A point at a recording's start still meets it there.
  const lanes = lanesWithPointsWhere(after, (timeBeats, laneTrackId) =>
    recordings.some(
      ({ trackId, startBeat, lengthBeats }) =>
        (laneTrackId === null || trackId === laneTrackId) &&
        timeBeats > startBeat &&
        timeBeats < startBeat + lengthBeats,
    ),
  );
  if (lanes.length === 0) return [];
  const names = lanes.map(({ id }) => `"${id}"`).join(", ");
  return [
    `These lanes keep their beats, and now meet other moments of their recordings: ${names}. Points that were made for a moment of the sound, as to mute a noise or to fade out its end, belong (timeBeats - startBeat) × ${after.project.tempo}/${before.project.tempo} beats behind the start of their clip.`,
  ];
}
