/*
 * Turns a pointer position into a row index and a beat snapped to the grid, from measurements that
 * the caller passes in.
 */
import { type ArrangementDropPoint, snapBeatToGrid } from "../../media/import/importTargets.ts";
import { laneBeatAtClientX } from "../clips/drag/clipDrag.ts";
import { findRowIndexAt, type TrackRow } from "./trackRows.ts";

interface DropPlace {
  readonly clientX: number;
  readonly clientY: number;
  readonly lanesLeft: number;
  readonly bodyTop: number;
  readonly bodyScrollTop: number;
  readonly scrollX: number;
  readonly pixelsPerBeat: number;
  readonly quantization: number;
  readonly rows: readonly TrackRow[];
}

/** The track and the beat under the pointer; no track below the last one. */
export function locateArrangementDropPoint(place: DropPlace): ArrangementDropPoint {
  const { clientX, clientY, lanesLeft, bodyTop, bodyScrollTop, scrollX, pixelsPerBeat, quantization, rows } = place;
  // From window to row coordinates: what has been scrolled away above counts too.
  const y = clientY - bodyTop + bodyScrollTop;
  // Without rows the fallback makes every `y` lie below the last one, so the index is null and
  // never the -1 of `findRowIndexAt`.
  return {
    trackIndex: y >= (rows.at(-1)?.bottom ?? Number.NEGATIVE_INFINITY) ? null : findRowIndexAt(rows, y),
    beat: snapBeatToGrid(laneBeatAtClientX(clientX, lanesLeft, scrollX, pixelsPerBeat), quantization),
  };
}
