import { instrumentBaseId } from "@corvane/page/appState";
import type { PresetSourceMetadata } from "./presetSource.ts";

export interface ResolvedPresetSource {
  readonly metadata: PresetSourceMetadata | undefined;
  readonly status: "ready" | "synthetic";
}

/** What the editors have found out about presets, by their display ids. */
const presetSourceMetadataCache = new Map<string, ResolvedPresetSource>();

export const getCachedPresetSourceMetadata = (presetId: string): ResolvedPresetSource | undefined =>
  presetSourceMetadataCache.get(presetId);

export function setCachedPresetSourceMetadata(presetId: string, resolved: ResolvedPresetSource): void {
  presetSourceMetadataCache.set(presetId, resolved);
}

/** Forgets the instrument's presets after an install, which may have changed every one of them. */
export function dropCachedPresetSourceMetadata(instrumentId: string): void {
  for (const presetId of presetSourceMetadataCache.keys()) {
    if (instrumentBaseId(presetId) === instrumentId) presetSourceMetadataCache.delete(presetId);
  }
}
