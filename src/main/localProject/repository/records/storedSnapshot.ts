import { type EngineProjectSnapshot, requireEntityVersion, sameAsset, usedProjectAssets } from "@corvane/project-ops";
import { type ProjectAssetReference, projectAssetReferenceSchema } from "@corvane/sound-catalog";
import { parseProjectText } from "../../databaseDamage.ts";

/** The bytes of a text column, read with `CAST(… AS BLOB)`, come out of the database several times faster. */
export function parseStoredSnapshot(json: string | Buffer): EngineProjectSnapshot {
  return checkSnapshot(parseProjectText(json.toString()));
}

/**
 * The snapshot with its versions as clocks. Fails on a version or an asset reference that isn't valid, so that nothing is
 * stored that would keep the project from being opened again.
 */
export function storableSnapshot(snapshot: EngineProjectSnapshot): EngineProjectSnapshot {
  if (storable.has(snapshot)) return snapshot;
  const tracks = snapshot.tracks.filter((track) => !storable.has(track));
  const clips = snapshot.clips.filter((clip) => !storable.has(clip));
  const unknown = { ...snapshot, tracks, clips };
  if (checkSnapshot(unknown) !== unknown) return checkSnapshot(snapshot);
  for (const known of [snapshot, ...tracks, ...clips]) storable.add(known);
  return snapshot;
}

/** Snapshots and records that were stored: the next snapshot shares most of its records with the last. */
const storable = new WeakSet<object>();

function checkSnapshot(snapshot: EngineProjectSnapshot): EngineProjectSnapshot {
  assertAssetReferences(snapshot);
  const tracks = withDecodedVersions(snapshot.tracks);
  const clips = withDecodedVersions(snapshot.clips);
  return tracks === snapshot.tracks && clips === snapshot.clips ? snapshot : { ...snapshot, tracks, clips };
}

function withDecodedVersions<Entity extends { readonly version: unknown }>(entities: readonly Entity[]) {
  if (entities.every(({ version }) => version === requireEntityVersion(version))) return entities;
  return entities.map((entity) => ({ ...entity, version: requireEntityVersion(entity.version) }));
}

const REMEMBERED_REFERENCES = 10_000;
/** By asset id: the same ones come again with every snapshot, and the schema takes its time. */
const validReferences = new Map<string, ProjectAssetReference>();

/** What a newer service adds to a reference passes. */
function assertAssetReferences(snapshot: EngineProjectSnapshot): void {
  for (const { asset } of usedProjectAssets(snapshot)) {
    const valid = validReferences.get(asset.assetId);
    if (valid && sameAsset(valid, asset)) continue;
    const { error } = projectAssetReferenceSchema.safeParse(asset);
    if (error?.issues.some(({ code }) => code !== "unrecognized_keys")) throw error;
    if (validReferences.size >= REMEMBERED_REFERENCES) validReferences.clear();
    validReferences.set(asset.assetId, asset);
  }
}
