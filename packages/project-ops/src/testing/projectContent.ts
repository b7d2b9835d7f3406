import { withMixerDefaults } from "../mixerDefaults.ts";
import type { EngineProjectSnapshot } from "../records.ts";
import { readEffects } from "../restore/effectReading.ts";
import { withLastingTarget } from "../restore/restoreLanes.ts";

/** Fields that no operation can write back, or that only say when something was written. */
const NOT_CONTENT = /^(version|revision|createdAt|updatedAt|provisional.*)$/;

/**
 * What a person made of the project: two snapshots with equal content are the same song, at whichever revision. Entities
 * are listed by their ids.
 */
export function projectContent({ project, tracks, clips, automationLanes = [] }: EngineProjectSnapshot) {
  return {
    project: contentOf(project),
    tracks: byId(
      tracks.map(({ ravoscript, ...track }) => ({
        ...contentOf(withMixerDefaults({ ravoscript, ...track })),
        ravoscript: undefined,
        automationMode: track.automationMode ?? "read",
        effects: readEffects(track.effects),
      })),
    ),
    clips: byId(clips.map(contentOf)),
    automationLanes: byId(
      automationLanes.map((lane) => ({ ...withLastingTarget(lane, tracks), enabled: lane.enabled ?? true })),
    ),
  };
}

function contentOf(entity: object): Record<string, unknown> {
  const content = Object.entries(entity).filter(([field, value]) => value != null && !NOT_CONTENT.test(field));
  return Object.fromEntries(content);
}

function byId(entities: readonly object[]): Record<string, object> {
  return Object.fromEntries(entities.map((entity) => [(entity as { id: string }).id, entity]));
}
