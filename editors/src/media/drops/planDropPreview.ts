/*
 * Works out what is drawn while files hover over the arrangement, without changing anything. The
 * files go through `planImportPlacements`, and each placement is then matched with the band of an
 * existing track or with one reserved for a new track. Vertical values are pixels, taken from the
 * track metrics; beats are passed on as they are.
 */
import type { FileBrowserFileKind } from "@corvane/agent";
import { type ImportTarget, planImportPlacements } from "../import/planImportPlacements.ts";
import type { DraggedFile } from "./draggedFiles.ts";

/** Where a track is drawn, in pixels of what scrolls. */
export interface DropTrackMetrics {
  readonly trackId: string;
  /**
   * From `top` to `bottom` can be more than `clipLaneHeight`: ghosts take the lane's height, but
   * new tracks begin at `bottom`.
   */
  readonly top: number;
  readonly bottom: number;
  /** Without the lanes below the clips. */
  readonly clipLaneHeight: number;
}

interface DropGhost {
  readonly key: string;
  readonly kind: FileBrowserFileKind;
  readonly label: string | null;
  readonly top: number;
  readonly height: number;
  readonly startBeat: number;
  readonly lengthBeats: number;
}

/** What a drag shows of the import that a drop would begin. */
export interface DropPreview {
  readonly highlight: { readonly top: number; readonly height: number } | null;
  /** Where new tracks will be. */
  readonly insertLineTop: number | null;
  readonly ghosts: readonly DropGhost[];
}

interface HoveringFiles {
  readonly files: readonly (DraggedFile & { readonly lengthBeats: number })[];
  readonly target: ImportTarget;
  readonly metrics: readonly DropTrackMetrics[];
  readonly stack: boolean;
}

/**
 * Used only when no track is measured, as new tracks otherwise take the height of the one above
 * them.
 */
const DEFAULT_DROP_LANE_HEIGHT_PX = 64;

export function planDropPreview({ files, target, metrics, stack }: HoveringFiles): DropPreview {
  const bandOf = (trackId: string) => {
    const track = metrics.find((each) => each.trackId === trackId);
    return track && { top: track.top, height: track.clipLaneHeight };
  };
  // With no files to plan for, either the track under the pointer is highlighted or the line goes
  // below the last track, at 0 if there is none.
  if (files.length === 0) {
    const highlight = (target.kind === "track" && bandOf(target.trackId)) || null;
    return { highlight, insertLineTop: highlight ? null : (metrics.at(-1)?.bottom ?? 0), ghosts: [] };
  }

  // The index serves as key, so that two files of the same name stay apart. It is turned back into
  // an index for the ghosts.
  const planned = files.map(({ kind, lengthBeats }, index) => ({
    key: String(index),
    kind,
    partLengths: [lengthBeats],
  }));
  const { insertAfterTrackId, newTracks, placements } = planImportPlacements(planned, target, { stack });
  // Falls back to the last track when the plan names no track to insert after, or one that isn't
  // measured.
  const above = metrics.find(({ trackId }) => trackId === insertAfterTrackId) ?? metrics.at(-1);
  const { bottom, clipLaneHeight: height } = above ?? { bottom: 0, clipLaneHeight: DEFAULT_DROP_LANE_HEIGHT_PX };
  // New tracks are stacked downwards: below a track with bottom 200 and lane height 64, they begin
  // at 200, 264 and so on.
  const newBands = new Map(newTracks.map(({ key }, index) => [key, { top: bottom + index * height, height }]));

  let highlight: DropPreview["highlight"] = null;
  const ghosts = placements.flatMap(({ fileKey, part, track, startBeat, lengthBeats }) => {
    const band = track.kind === "existing" ? bandOf(track.trackId) : newBands.get(track.key);
    // A track without metrics gets no ghost, and the other placements are still shown.
    if (!band) return [];
    // There is one highlight, so the last placement on an existing track decides it.
    if (track.kind === "existing") highlight = band;
    const { kind, name: label } = files[Number(fileKey)]!;
    return [{ key: `${fileKey}:${part}`, kind, label, ...band, startBeat, lengthBeats }];
  });
  return { highlight, insertLineTop: newTracks.length > 0 ? bottom : null, ghosts };
}
