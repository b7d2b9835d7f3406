import type { EditArrangementOperation } from "@corvane/agent-contracts";
import {
  type EngineProjectSnapshot,
  ProjectOpError,
  resolveClipByName,
  secondsToAudioBeats,
} from "@corvane/project-ops";
import { ROUNDING_SECONDS } from "./roundedEnds.ts";

/**
 * A faster tempo lays recordings over one another that touched before. From then on there is no room for any of them, be
 * it made shorter or moved along with its neighbours. So the agent, refused, hears of the way out.
 */
export function tellLaidOver(
  refusal: unknown,
  edits: readonly EditArrangementOperation[],
  { tracks, clips, project }: EngineProjectSnapshot,
): unknown {
  if (!(refusal instanceof ProjectOpError)) return refusal;
  const { message, code, suggestion, detail } = refusal;
  // Only where there was no room does a refusal have a detail. It names what is in the way.
  const track = tracks.find(({ name }) => detail?.includes(`on track "${name}",`));
  const recordings = clips.filter(({ trackId, audioState }) => trackId === track?.id && audioState);
  const inTheWay = recordings.find(({ name }) => detail?.includes(`"${name}" on track`));
  const rounding = secondsToAudioBeats(ROUNDING_SECONDS, project.tempo);
  const isLaidOver = edits.some((edit) => {
    const named = resolveClipByName(tracks, recordings, edit);
    if (!named.ok || !inTheWay || named.entity === inTheWay) return false;
    const [first, next] = [named.entity, inTheWay].sort((one, other) => one.startBeat - other.startBeat);
    return first!.startBeat + first!.lengthBeats - next!.startBeat > rounding;
  });
  if (!isLaidOver) return refusal;
  const wayOut =
    "The recordings on this track lie over one another, as after a change to a faster tempo. First trim each of them to end " +
    "where the next one begins, from the first to the last in one call.";
  return new ProjectOpError(message, code, suggestion, `${detail} ${wayOut}`);
}
