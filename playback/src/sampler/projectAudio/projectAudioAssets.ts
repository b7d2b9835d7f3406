/*
 * Finds the recordings that audio tracks play and gives each a buffer number. One way in reads the
 * page's own state, the other a playback snapshot with a numbering passed in by the caller. Both
 * reduce their clips to distinct assets before numbering them.
 */
import type { AppView } from "@corvane/page/appState";
import { isAudioTrack } from "@corvane/project-ops";
import type { ProjectAssetReference } from "@corvane/sound-catalog";
import type { PlaybackProjectSnapshot } from "../../plans/playbackProjectSnapshot.ts";

/** A recording that clips play, and its buffer in the host. */
export interface ProjectAudioAsset {
  readonly assetId: string;
  readonly asset: ProjectAssetReference;
  readonly bufferId: number;
}

type BufferIdOf = (projectId: string, assetId: string, contentHash: string, asset: ProjectAssetReference) => number;

/**
 * Entries are never removed. The next number comes from the size of the map, so removing one would
 * hand out a number twice.
 */
const bufferIds = new Map<string, number>();
const FIRST_BUFFER_ID = 200_001;

/** The same for as long as the page lives, so that plans and registrations find each other. */
export function projectAudioBufferId(projectId: string, assetId: string, contentHash: string): number {
  // The separator keeps the parts apart: "a" and "bc" would otherwise make the same key as "ab"
  // and "c".
  const key = [projectId, assetId, contentHash].join("\0");
  const bufferId = bufferIds.get(key) ?? FIRST_BUFFER_ID + bufferIds.size;
  bufferIds.set(key, bufferId);
  return bufferId;
}

/** What the audio tracks of the open project play. */
export function collectProjectAudioAssets({
  projectId,
  entities,
  lists,
}: Pick<AppView, "projectId" | "entities" | "lists">): readonly ProjectAudioAsset[] {
  // An id without an entity turns into an empty list and drops out.
  const tracks = (lists.tracksByProject.get(projectId) ?? []).flatMap((id) => entities.tracks.get(id) ?? []);
  const clips = tracks
    .filter(isAudioTrack)
    .flatMap(({ id }) => lists.clipsByTrack.get(id) ?? [])
    .flatMap((id) => entities.clips.get(id) ?? []);
  return distinctAssets(projectId || "local", clips, projectAudioBufferId);
}

export function collectPlaybackAudioAssets(
  { projectId, trackIds, tracksById, clipsByTrack }: PlaybackProjectSnapshot,
  bufferIdOf: BufferIdOf,
): readonly ProjectAudioAsset[] {
  const clips = trackIds.filter((id) => tracksById[id]?.isAudioTrack).flatMap((id) => clipsByTrack[id] ?? []);
  return distinctAssets(projectId, clips, bufferIdOf);
}

function distinctAssets(
  projectId: string,
  clips: readonly { readonly asset?: ProjectAssetReference | null }[],
  bufferIdOf: BufferIdOf,
): readonly ProjectAudioAsset[] {
  // Without both an id and a content hash a clip has no recording to play and is passed over.
  const assets = clips.flatMap(({ asset }) => (asset?.assetId && asset.contentHash ? asset : []));
  // Clips that share a recording give one entry, in the place of the first but with the asset of
  // the last. The same id with another hash stays separate.
  const distinct = new Map(assets.map((asset) => [`${asset.assetId}\0${asset.contentHash}`, asset]));
  return [...distinct.values()].map((asset) => {
    const { assetId, contentHash } = asset;
    return { assetId, asset, bufferId: bufferIdOf(projectId, assetId, contentHash, asset) };
  });
}
