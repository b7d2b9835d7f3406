import type { TrackKind, TrackRecord } from "@corvane/project-ops";
import { getAppView } from "../../../appState/appView.ts";
import { pickTrackColorIndex } from "../../../theme/trackColors.ts";
import { allocateTrackName, commitNewTrack, type NameFamily } from "../../read/selectors/newTrack.ts";
import { listProjectTracks } from "../../read/selectors/projectMembership.ts";
import { requireOpenProjectId } from "../openEntities.ts";
import { planTrackCreation } from "./planTrackCreation.ts";

// No two names may differ only in their case, so "track 3" counts too.
const MIDI_TRACKS: NameFamily = { base: "Track", pattern: /^track(?:\s+(\d+))?$/i };
const AUDIO_TRACKS: NameFamily = { base: "Audio", pattern: /^audio(?:\s+(\d+))?$/i };

/** Selects the new track at once. Fails when the store refuses it. */
export const createMidiTrack = (requestedName = MIDI_TRACKS.base): Promise<TrackRecord> =>
  createTrack("midi", requestedName, MIDI_TRACKS);

export const createAudioTrack = (): Promise<TrackRecord> => createTrack("audio", AUDIO_TRACKS.base, AUDIO_TRACKS);

async function createTrack(trackKind: TrackKind, requestedName: string, family: NameFamily): Promise<TrackRecord> {
  const projectId = requireOpenProjectId();
  const view = getAppView();
  const colors = listProjectTracks(view).map(({ colorIndex = 0 }) => colorIndex);
  const { operation, track } = planTrackCreation(projectId, {
    name: allocateTrackName(view, projectId, requestedName, family),
    trackKind,
    colorIndex: pickTrackColorIndex(colors.length, colors),
  });
  return commitNewTrack({
    ops: [operation],
    intent: { tracks: { [track.id]: track } },
    track,
    initialClipId: null,
  });
}
