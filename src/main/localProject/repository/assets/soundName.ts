import { type EngineProjectSnapshot, type ProjectOperation, usedProjectAssets } from "@corvane/project-ops";

/** How the user knows an asset: by the clip or the track that plays it, or that one of the operations would make. */
export function soundName(
  snapshot: EngineProjectSnapshot,
  assetId: string,
  operations: readonly ProjectOperation[] = [],
): string {
  for (const { asset, usage } of usedProjectAssets(snapshot)) {
    if (asset.assetId !== assetId) continue;
    const clip = usage.kind === "clip" ? snapshot.clips.find(({ id }) => id === usage.clipId) : undefined;
    return (clip ?? snapshot.tracks.find(({ id }) => id === usage.trackId))?.name ?? assetId;
  }
  const created = operations.flatMap((op) => (op.type === "clip.create" ? op.clip : []));
  return created.find(({ asset }) => asset?.assetId === assetId)?.name ?? assetId;
}
