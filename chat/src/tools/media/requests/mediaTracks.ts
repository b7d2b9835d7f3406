import type { RequestMediaActionInput } from "@corvane/agent-contracts";
import { errorMessageOf } from "@corvane/page/log";
import { findFreeClipStart } from "@corvane/page/project/edit";
import {
  type EngineProjectSnapshot,
  findTrack,
  isAudioTrack,
  resolveClipByName,
  resolveTrackByName,
  type TrackRecord,
  unwrapNameResolution,
} from "@corvane/project-ops";
import type { ProjectToolPort } from "../../ports/projectToolPort.ts";
import { buildToolProjectState } from "../../toolProjectState.ts";

/**
 * Where a request's clip goes. The user may rename the track before they answer or while they play: then only its id still
 * finds it.
 */
export interface MediaTarget {
  readonly trackName: string;
  readonly trackId: string;
}

export function findMediaTarget(port: ProjectToolPort, wanted: WantedTrack): MediaTarget {
  const { trackName } = wanted;
  try {
    return { trackName, trackId: resolveMediaTrack(buildToolProjectState(port.getSnapshot()), wanted).id };
  } catch {
    return { trackName, trackId: "" };
  }
}

type WantedTrack = Pick<MediaTarget, "trackName"> & Partial<MediaTarget>;

export const resolveMediaTrack = (
  state: EngineProjectSnapshot,
  { trackName, trackId = "" }: WantedTrack,
): TrackRecord => findTrack(state, trackId) ?? unwrapNameResolution(resolveTrackByName(state.tracks, trackName)).entity;

/** Longer than any recording. */
const ANY_LENGTH_BEATS = 1e9;

/** Where a take covers nothing, however long it gets. */
export function findOpenPlace(port: ProjectToolPort, trackId: string, preferredStartBeat = 0): number {
  const existingClips = buildToolProjectState(port.getSnapshot()).clips.filter((clip) => clip.trackId === trackId);
  return findFreeClipStart({ preferredStartBeat, lengthBeats: ANY_LENGTH_BEATS, existingClips });
}

/** Why the track can't take what is asked for. */
export function mediaTrackKindProblem(
  port: ProjectToolPort,
  input: RequestMediaActionInput,
  target?: MediaTarget,
): string | undefined {
  if (!("trackName" in input)) return undefined;
  const { trackName, action } = input;
  try {
    const state = buildToolProjectState(port.getSnapshot());
    const track = resolveMediaTrack(state, target ?? { trackName });
    const isAudio = isAudioTrack(track);
    if (input.action === "record_midi") {
      if (isAudio) {
        return `Track "${trackName}" is an audio track. MIDI recording requires a MIDI track; create or select a MIDI track first.`;
      }
      const { clipName } = input;
      // Later, a clip that has gone gets a new one in its place. One that never was there would refuse what was played.
      const isThere = () => resolveClipByName(state.tracks, state.clips, { trackName, clipName: clipName! }).ok;
      if (target || clipName === undefined || isThere()) return undefined;
      return `Track "${trackName}" has no clip "${clipName}" to record into. For a new clip, pass its name as newClipName.`;
    }
    const what = action === "import_audio" ? "Audio import" : "Audio recording";
    return isAudio
      ? undefined
      : `Track "${trackName}" is a MIDI track. ${what} requires an audio track; create or select an audio track first.`;
  } catch (error) {
    return errorMessageOf(error, `Track "${trackName}" not found`);
  }
}
