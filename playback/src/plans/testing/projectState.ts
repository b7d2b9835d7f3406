/*
 * Builds the state that playback's tests start from: the page's view of a project named "song",
 * and beside it the transport and overlays. Records go into maps by their ids, while the lists
 * hold only ids, in the order given. A clip whose track isn't passed in is therefore among the
 * entities but in no list.
 */
import { type AppView, DEFAULT_COMPOSITION_SETTINGS } from "@corvane/page/appState";
import { type AutomationLaneRecord, audioGeneration, type ClipRecord, type TrackRecord } from "@corvane/project-ops";
import type { ParameterOverlays } from "../project/playbackStateOwners.ts";

/** The page's view of an open project, as far as playback reads it. */
export function projectState(
  tracks: readonly TrackRecord[],
  clips: readonly ClipRecord[] = [],
  lanes: readonly AutomationLaneRecord[] = [],
): AppView {
  // A null track id picks the lanes that belong to no track, which are the master's.
  const idsOf = (
    records: readonly { readonly id: string; readonly trackId: string | null }[],
    trackId: string | null,
  ) => records.filter((record) => record.trackId === trackId).map(({ id }) => id);
  const byId = <Entity extends { readonly id: string }>(entities: readonly Entity[]) =>
    new Map(entities.map((entity) => [entity.id, entity]));
  // Only these fields exist at runtime. The cast below hides from the type checker that the others
  // are undefined.
  const project: Partial<AppView> = {
    projectId: "song",
    audioGeneration: audioGeneration(7),
    activeCompositionSettings: DEFAULT_COMPOSITION_SETTINGS,
    entities: { tracks: byId(tracks), clips: byId(clips), automationLanes: byId(lanes) },
    lists: {
      tracksByProject: new Map([["song", tracks.map(({ id }) => id)]]),
      clipsByTrack: new Map(tracks.map(({ id }) => [id, idsOf(clips, id)])),
      automationLanesByTrack: new Map(tracks.map(({ id }) => [id, idsOf(lanes, id)])),
      masterAutomationLaneIds: idsOf(lanes, null),
    },
  };
  return project as AppView;
}

const STOPPED = { loopStart: 0, loopEnd: 16, isLooping: false, masterVolumeDb: 0 };

export const ownedState = (transport: Partial<typeof STOPPED> = {}, overlays: ParameterOverlays = new Map()) => ({
  transport: { ...STOPPED, ...transport },
  overlays,
});
