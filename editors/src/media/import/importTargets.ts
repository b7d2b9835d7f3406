import { getAppView } from "@corvane/page/appState";
import { readPlayheadBeats } from "@corvane/playback/host";
import { isAudioTrack, type TrackKind, type TrackRecord } from "@corvane/project-ops";
import type { ImportTarget } from "./planImportPlacements.ts";

interface SelectedImportTrack {
  readonly id: string;
  readonly kind: TrackKind;
}

/** The selected track takes files of its own kind; others get new tracks below it. */
export const importTargetFromSelection = (
  track: SelectedImportTrack | null,
  fileKinds: readonly TrackKind[],
  startBeat: number,
): ImportTarget =>
  track && fileKinds.includes(track.kind)
    ? { kind: "track", trackId: track.id, trackKind: track.kind, startBeat }
    : { kind: "newTrack", insertAfterTrackId: track?.id ?? null, startBeat };

/** What lies under the pointer. */
export interface ArrangementDropPoint {
  /** Null below the last track. */
  readonly trackIndex: number | null;
  /** On the arrangement's grid. */
  readonly beat: number;
}

export type DropTrack = Pick<TrackRecord, "id" | "trackKind">;

export function importTargetFromDropPoint(
  tracks: readonly DropTrack[],
  { trackIndex, beat }: ArrangementDropPoint,
): ImportTarget {
  const track = trackIndex === null ? undefined : tracks[trackIndex];
  return track
    ? { kind: "track", trackId: track.id, trackKind: trackKindOf(track), startBeat: beat }
    : { kind: "newTrack", insertAfterTrackId: tracks.at(-1)?.id ?? null, startBeat: beat };
}

/** Time has passed since the target was chosen. */
export function resolveImportTarget(
  { tracks }: { readonly tracks: ReadonlyMap<string, DropTrack> },
  target: ImportTarget,
): ImportTarget {
  if (target.kind === "newTrack") return target;
  const track = tracks.get(target.trackId);
  return track
    ? { ...target, trackKind: trackKindOf(track) }
    : { kind: "newTrack", insertAfterTrackId: null, startBeat: target.startBeat };
}

export const trackKindOf = (track: DropTrack): TrackKind => (isAudioTrack(track) ? "audio" : "midi");

/** Where the playhead is, on the editing grid. */
export const importStartBeat = (): number =>
  snapBeatToGrid(readPlayheadBeats(), getAppView().activeCompositionSettings.quantization);

/** Without a grid, to whole beats; a grid that is no length switches snapping off. */
export function snapBeatToGrid(beat: number, grid: number | undefined): number {
  const step = grid || 1;
  const isLength = Number.isFinite(step) && step > 0;
  return Math.max(0, isLength ? Math.round(beat / step) * step : beat);
}
