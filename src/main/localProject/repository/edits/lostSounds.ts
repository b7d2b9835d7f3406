import { mergeHistorySteps } from "@corvane/agent";
import {
  type ClipRecord,
  type EngineProjectSnapshot,
  type EntitySnapshots,
  extractProjectAssetIdsFromOperations,
  type HistoryStepBasis,
  type ProjectOperation,
  usedProjectAssets,
} from "@corvane/project-ops";
import { type Connected, statement } from "../statement.ts";

// A file that nothing uses is deleted after a while, here and by the hosted service. What played it can't come back then.

/** The steps as one, without the clips whose recordings are lost, and how many those are. */
export function withoutLostClips<
  Steps extends { readonly bases: readonly HistoryStepBasis[]; direction: "undo" | "redo" },
>(
  connected: Connected,
  live: EngineProjectSnapshot,
  given: Steps,
): { readonly step: Steps; readonly lostCount: number } {
  // A clip that the steps have made and then changed is in the middle of them, and wouldn't come back.
  const whole = mergeHistorySteps(given.bases);
  const [from, to] = given.direction === "undo" ? [whole.after, whole.before] : [whole.before, whole.after];
  const returning = Object.values(to.clips).filter(
    ({ id, asset }) => asset && asset.assetId !== from.clips[id]?.asset?.assetId,
  );
  const lost = findLostAssets(connected, live, new Set(returning.flatMap(({ asset }) => asset?.assetId ?? [])));
  const clipIds = new Set(returning.filter(({ asset }) => asset && lost.has(asset.assetId)).map(({ id }) => id));
  const basis = { ...whole, before: withoutClips(whole.before, clipIds), after: withoutClips(whole.after, clipIds) };
  return { step: { ...given, bases: [clipIds.size > 0 ? basis : whole] }, lostCount: clipIds.size };
}

export function withoutClips(entities: EntitySnapshots, clipIds: ReadonlySet<string>): EntitySnapshots {
  const clips = Object.values(entities.clips).filter(({ id }) => !clipIds.has(id));
  return {
    ...entities,
    clips: Object.fromEntries(clips.map((clip) => [clip.id, withoutCrossfadeInto(clip, clipIds)])),
  };
}

function withoutCrossfadeInto(clip: ClipRecord, clipIds: ReadonlySet<string>): ClipRecord {
  const { crossfadeToNext, ...audioState } = clip.audioState ?? {};
  return crossfadeToNext && clipIds.has(crossfadeToNext.nextClipId)
    ? { ...clip, audioState: audioState as ClipRecord["audioState"] }
    : clip;
}

/** Whether the operations would have the project play a recording that is lost. */
export function playLostSound(
  connected: Connected,
  live: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): boolean {
  return findLostAssets(connected, live, new Set(extractProjectAssetIdsFromOperations(operations))).size > 0;
}

/** What the project goes on playing, or trying to, isn't made worse by any edit. */
function findLostAssets(
  connected: Connected,
  live: EngineProjectSnapshot,
  assetIds: ReadonlySet<string>,
): ReadonlySet<string> {
  if (assetIds.size === 0) return assetIds;
  const query = statement<{ asset_id: string }>(
    connected,
    `SELECT asset_id FROM project_assets
     WHERE project_id = ? AND asset_id IN (SELECT value FROM json_each(?))
       AND local_state <> 'present' AND remote_state <> 'available' AND 'deleted' IN (local_state, remote_state)`,
  );
  const lost = new Set(query.all(live.projectId, JSON.stringify([...assetIds])).map((row) => row.asset_id));
  if (lost.size > 0) for (const { asset } of usedProjectAssets(live)) lost.delete(asset.assetId);
  return lost;
}
