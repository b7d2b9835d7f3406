import type { MeterOrUnits } from "@corvane/midi-shared";
import { memo, useMemo } from "react";
import { gridLineColors } from "../../pianoRoll/view/drawing/drawNoteGrid.ts";
import { readPianoRollPalette } from "../../timeline/colors/palette.ts";
import { useThemeColors } from "../../timeline/colors/useThemeColors.ts";
import { buildGridLines } from "../../timeline/grid/gridLines.ts";
import { LayerPicture } from "../scroll/LayerPicture.tsx";
import type { LaneLayers, LaneLayout } from "../scroll/laneLayers.ts";
import { layoutPages, useLaneLayout } from "../scroll/useLaneLayout.ts";

interface LaneGridProps {
  readonly layers: LaneLayers;
  readonly width: number;
  readonly height: number;
  readonly meter: MeterOrUnits;
}

/**
 * The lines of bars and beats behind the clips. A canvas as large as the view would take the page longer to hand over
 * than all else in a frame.
 */
export const LaneGrid = memo(function LaneGrid({ layers, width, height, meter }: LaneGridProps) {
  const { layerRef, layout } = useLaneLayout(layers, 0);
  const colors = gridLineColors(useThemeColors(readPianoRollPalette));
  const paths = useMemo(
    () => (layout ? linePaths(layout, { width, height, meter }) : []),
    [layout, width, height, meter],
  );
  return (
    <div ref={layerRef} className="lane-layer">
      <LayerPicture className="lane-grid">
        {paths.map(([kind, path]) => (
          <path key={kind} fill={colors[kind]} d={path} />
        ))}
      </LayerPicture>
    </div>
  );
});

/** One for each kind of line. */
function linePaths(layout: LaneLayout, { width, height, meter }: Omit<LaneGridProps, "layers">) {
  const { pixelsPerBeat } = layout;
  const lines = layoutPages(layout, width).flatMap(({ startBeat, lengthBeats }) =>
    buildGridLines({ scrollX: startBeat, displayedLength: lengthBeats, pixelsPerBeat, meter }).filter(
      // The last line is the next page's first.
      ({ beat }) => beat > startBeat - TOLERANCE && beat < startBeat + lengthBeats - TOLERANCE,
    ),
  );
  return [...Map.groupBy(lines, ({ kind }) => kind)].map(([kind, ofKind]) => {
    const path = ofKind.map(({ beat }) => `M${Math.round(beat * pixelsPerBeat)} 0h1v${height}h-1z`).join("");
    return [kind, path] as const;
  });
}

const TOLERANCE = 1e-6;
