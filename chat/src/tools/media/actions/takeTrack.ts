import { postHistoryNotice } from "@corvane/page/project/core";
import {
  applyProjectOperations,
  type EngineProjectSnapshot,
  findTrack,
  firstAvailableDisplayName,
  type ProjectOperation,
  type TrackKind,
  type TrackRecord,
} from "@corvane/project-ops";
import { buildTrackEditOperations } from "../../edit/editTracks.ts";
import type { ToolWarning } from "../../results/toolResultEnvelope.ts";
import { type MediaTarget, resolveMediaTrack } from "../requests/mediaTracks.ts";

interface TakeTrack {
  readonly track: TrackRecord;
  /** What makes it, where the take's own was deleted while the user sang or played: nobody can do that again. */
  readonly creation: readonly ProjectOperation[];
}

export async function findTakeTrack(
  state: EngineProjectSnapshot,
  target: MediaTarget,
  trackKind: TrackKind,
): Promise<TakeTrack> {
  if (!target.trackId || findTrack(state, target.trackId)) {
    return { track: resolveMediaTrack(state, target), creation: [] };
  }
  const names = state.tracks.map(({ name }) => name);
  const trackName = firstAvailableDisplayName(target.trackName, names);
  const creation = await buildTrackEditOperations(state, { operations: [{ op: "create", trackName, trackKind }] });
  return { track: resolveMediaTrack(applyProjectOperations(state, creation).snapshot, { trackName }), creation };
}

/** The user and the agent, once the take is saved. */
export function tellNewPlace({ track, creation }: TakeTrack, isClipGone = false): readonly ToolWarning[] {
  if (creation.length === 0 && !isClipGone) return [];
  const message =
    creation.length > 0
      ? `The track of your take was deleted. The take is on the new track "${track.name}".`
      : "The clip of your take is gone from its track. The take has a clip of its own.";
  postHistoryNotice({ type: "info", message });
  return [{ code: "TAKE_MOVED", message }];
}
