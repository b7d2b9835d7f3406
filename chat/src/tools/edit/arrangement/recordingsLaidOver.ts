import { type EngineProjectSnapshot, ProjectOpError, secondsToAudioBeats } from "@corvane/project-ops";
import { ROUNDING_SECONDS } from "./roundedEnds.ts";

/**
 * A faster tempo lays recordings over one another that touched before. From then on there is no room for any of them, be
 * it made shorter or moved along with its neighbours. So the agent, refused, hears of the way out.
 */
export function tellLaidOver(refusal: unknown, { tracks, clips, project }: EngineProjectSnapshot): unknown {
  if (!(refusal instanceof ProjectOpError)) return refusal;
  const { message, code, suggestion, detail } = refusal;
  // Only where there was no room does a refusal have a detail. It names what is in the way.
  const track = tracks.find(({ name }) => detail?.includes(`on track "${name}",`));
  const recordings = clips
    .filter(({ trackId, audioState }) => trackId === track?.id && audioState)
    .sort((one, other) => one.startBeat - other.startBeat);
  const rounding = secondsToAudioBeats(ROUNDING_SECONDS, project.tempo);
  const areLaidOver = recordings.some(({ startBeat, lengthBeats }, index) => {
    const next = recordings[index + 1];
    return next && startBeat + lengthBeats - next.startBeat > rounding;
  });
  if (!areLaidOver) return refusal;
  const wayOut =
    "The recordings on this track lie over one another, as after a change to a faster tempo. First trim each of them to end " +
    "where the next one begins, from the first to the last in one call.";
  return new ProjectOpError(message, code, suggestion, `${detail} ${wayOut}`);
}
