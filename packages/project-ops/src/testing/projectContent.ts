import { withLastingTarget } from "../automationTargets.ts";
import type { EngineProjectSnapshot, TrackRecord } from "../records.ts";
import { readSound } from "../restore/carrySound.ts";
import { readEffects } from "../restore/effectReading.ts";
import { playedInstrument, withTrackDefaults } from "../trackDefaults.ts";

/**
 * What a person made of the project: two snapshots with equal content are the same song. The order in which entities are
 * listed makes no difference, nor whether a default is written out.
 */
export function projectContent({ project, tracks, clips, automationLanes = [] }: EngineProjectSnapshot) {
  return {
    project: contentOf({ ...project, masterVolumeDb: project.masterVolumeDb ?? 0 }),
    tracks: byId(tracks.map((track) => contentOf(trackContent(track)))),
    clips: byId(clips.map(contentOf)),
    automationLanes: byId(
      automationLanes.map((lane) => ({ ...withLastingTarget(lane, tracks), enabled: lane.enabled ?? true })),
    ),
  };
}

/** All that the track's instrument plays, also where its preset says it. */
export const soundContent = (track: TrackRecord) => readSound(track).instrumentSource;

function trackContent(track: TrackRecord) {
  const { trackKind = "midi", effects } = track;
  // No operation brings back a track's own text.
  const played = { ...withTrackDefaults(track), ...playedInstrument(track), effects: readEffects(effects) };
  return { ...played, trackKind, ravoscript: "" };
}

/** Fields that only say when something was written or where it belongs, and proposals, which no operation makes. */
const NOT_CONTENT = /^(version|revision|createdAt|updatedAt|projectId|provisional.*)$/;

function contentOf(entity: object): Record<string, unknown> {
  const content = Object.entries(entity).filter(([field, value]) => value != null && !NOT_CONTENT.test(field));
  return Object.fromEntries(content);
}

function byId(entities: readonly object[]): Record<string, object> {
  return Object.fromEntries(entities.map((entity) => [(entity as { id: string }).id, entity]));
}
