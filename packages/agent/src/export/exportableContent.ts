import { isNonEmptyText } from "@corvane/sound-catalog";

export interface ExportClip {
  trackId: string;
  /** The clip's notes. */
  ravoscript?: string | null;
  assetId?: string | null;
  asset?: { assetId?: string } | null;
  assetRegion?: { assetId?: string } | null;
}

export interface ExportTrack {
  id: string;
  ravoscript?: string | null;
  muted?: boolean;
  solo?: boolean;
}

/** The tracks that are silent in the mix: muted, or outside the solo. It needs neither their instruments nor their sounds. */
export function listUnheardTrackIds(tracks: readonly Pick<ExportTrack, "id" | "muted" | "solo">[]): string[] {
  const hasSolo = tracks.some(({ solo }) => solo);
  return tracks.filter(({ muted, solo }) => muted || (hasSolo && !solo)).map(({ id }) => id);
}

/** The tracks that have something to be a stem of, in their order. */
export function listExportableStemTrackIds({
  tracks,
  clips,
  notesByTrack,
}: {
  tracks: readonly ExportTrack[];
  clips: readonly ExportClip[];
  notesByTrack?: ReadonlyMap<string, readonly unknown[]>;
}): string[] {
  const playing = new Set(clips.filter(clipHasExportableContent).map(({ trackId }) => trackId));
  return tracks
    .filter((track) => hasNotes(track) || playing.has(track.id) || !!notesByTrack?.get(track.id)?.length)
    .map(({ id }) => id);
}

export function clipHasExportableContent(clip: ExportClip): boolean {
  return hasNotes(clip) || assetIdForClip(clip) !== undefined;
}

export function assetIdForClip({ assetId, asset, assetRegion }: ExportClip): string | undefined {
  const id = assetId ?? asset?.assetId ?? assetRegion?.assetId;
  return isWritten(id) ? id : undefined;
}

export function hasNotes({ ravoscript }: { ravoscript?: string | null }): boolean {
  return isWritten(ravoscript);
}

const isWritten = (text: unknown): text is string => isNonEmptyText(text) && text.trim() !== "";
