import type { MeterOrUnits } from "@corvane/midi-shared";
import { useCallback } from "react";
import { buildGridLines, crispLineX } from "../../pianoRoll/model/geometry/gridLines.ts";
import { readPianoRollPalette } from "../../pianoRoll/view/colors/palette.ts";
import { useThemeColors } from "../../pianoRoll/view/colors/useThemeColors.ts";
import { CanvasLayer, type DrawLayer } from "../../pianoRoll/view/drawing/CanvasLayer.tsx";
import { gridLineColors } from "../../pianoRoll/view/drawing/drawNoteGrid.ts";
import type { LaneLayers } from "../scroll/laneLayers.ts";
import { layoutPages, useLaneLayout } from "../scroll/useLaneLayout.ts";

export interface LaneGridProps {
  readonly layers: LaneLayers;
  readonly width: number;
  readonly height: number;
  readonly meter: MeterOrUnits;
}

/** The lines of bars and beats behind the clips. */
export function LaneGrid({ layers, width, height, meter }: LaneGridProps) {
  const { layerRef, layout } = useLaneLayout(layers, 0);
  const displayedBeats = layout ? width / layout.pixelsPerBeat : 0;
  return (
    <div ref={layerRef} className="lane-layer">
      {layout &&
        layoutPages(layout, displayedBeats).map((startBeat) => (
          <GridPage key={startBeat} {...{ startBeat, displayedBeats, width, height, meter }} />
        ))}
    </div>
  );
}

interface GridPageProps extends Omit<LaneGridProps, "layers"> {
  readonly startBeat: number;
  readonly displayedBeats: number;
}

function GridPage({ startBeat, displayedBeats, width, height, meter }: GridPageProps) {
  const palette = useThemeColors(readPianoRollPalette);
  const draw = useCallback<DrawLayer>(
    (context) => {
      const view = {
        scrollX: startBeat,
        displayedLength: displayedBeats,
        pixelsPerBeat: width / displayedBeats,
        meter,
      };
      const colors = gridLineColors(palette);
      for (const { beat, kind } of buildGridLines(view)) {
        const x = crispLineX((beat - startBeat) * view.pixelsPerBeat) - 0.5;
        // The last line is the next page's first.
        if (x >= Math.round(width)) continue;
        context.fillStyle = colors[kind];
        context.fillRect(x, 0, 1, height);
      }
    },
    [startBeat, displayedBeats, width, height, meter, palette],
  );
  const left = (startBeat / displayedBeats) * width;
  return <CanvasLayer width={width} height={height} draw={draw} style={{ left }} />;
}
