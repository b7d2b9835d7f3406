/*
 * Paints the ground on which the notes lie, from back to front: base colour, bands for black keys,
 * scale tint, row separators, and last the lines across time. Each layer covers or tints what is
 * below it, so the order of the steps is part of the look. Nothing is kept between calls:
 * positions come from the frame, colours and meter from the look.
 */
import type { MeterOrUnits } from "@corvane/midi-shared";
import { withAlpha } from "../../../timeline/colors/colorText.ts";
import { GRID_LINE_LOOKS, type PianoRollPalette } from "../../../timeline/colors/palette.ts";
import { buildGridLines, crispLineX } from "../../../timeline/grid/gridLines.ts";
import { PIANO_KEY_COLUMN_WIDTH } from "../../../timeline/grid/measures.ts";
import { isBlackKey, isPitchInScale, isScaleHighlightActive } from "../../model/geometry/pitches.ts";
import { hasOctaveBelow, visibleRows } from "../../model/geometry/rowLayout.ts";
import { pixelsPerBeat, xOfBeat } from "../../model/gestures/rollView.ts";
import { type Rgb, rgbText } from "../colors/velocityColors.ts";
import { drawInGrid, type RollFrame } from "./rollCanvas.ts";

interface NoteGridLook {
  readonly palette: PianoRollPalette;
  readonly trackColor: Rgb;
  /** In beats; 0 draws no lines across time. */
  readonly quantization: number;
  readonly meter: MeterOrUnits;
  readonly selectedKey: string;
  readonly selectedScale: string;
  readonly highlightsScale: boolean;
}

const SCALE_TINT = { black: 0.28, white: 0.22 };

export function drawNoteGrid(context: CanvasRenderingContext2D, frame: RollFrame, look: NoteGridLook): void {
  const { width, height, rowLayout, displayedLength, scrollX } = frame;
  const { palette, trackColor, quantization, meter, selectedKey, selectedScale } = look;
  const { gridTop, rowHeight } = rowLayout;
  const [left, gridWidth] = [PIANO_KEY_COLUMN_WIDTH, width - PIANO_KEY_COLUMN_WIDTH];
  // Rows that only touch the edge are dropped: with gridTop 24 and rowHeight 12, a row at top 12
  // ends at 24 and goes, while one at 13 stays.
  const rows = visibleRows(rowLayout).filter(({ top }) => top + rowHeight > gridTop && top < height);
  const tinted = isScaleHighlightActive(look.highlightsScale, selectedScale);
  const tints = { black: rgbText(trackColor, SCALE_TINT.black), white: rgbText(trackColor, SCALE_TINT.white) };

  drawInGrid(context, frame, () => {
    context.fillStyle = palette.bg1;
    context.fillRect(left, gridTop, gridWidth, height - gridTop);
    for (const { pitch, top } of rows) {
      const key = isBlackKey(pitch) ? "black" : "white";
      // The tint comes second because it is translucent: on a black key in the scale, the band
      // still shows through it.
      const fills = [
        key === "black" && palette.pianoBlackBand,
        tinted && isPitchInScale(pitch, selectedKey, selectedScale) && tints[key],
      ];
      for (const fill of fills) {
        if (!fill) continue;
        context.fillStyle = fill;
        context.fillRect(left, top, gridWidth, rowHeight);
      }
    }
    for (const { row, top } of rows) {
      context.fillStyle = hasOctaveBelow(rowLayout, row) ? palette.border1 : palette.border3;
      // Rounded to whole pixels so the line stays sharp, and kept at the row's lower end: top 10.4
      // and height 12 give 22.4, so the line fills pixel 21.
      context.fillRect(left, Math.round(top + rowHeight) - 1, gridWidth, 1);
    }
    // This leaves the callback only after rows and separators are painted, so they show without a
    // time grid too.
    if (quantization <= 0) return;
    const lines = buildGridLines({
      scrollX,
      displayedLength,
      pixelsPerBeat: pixelsPerBeat(frame),
      quantization,
      meter,
    });
    const colors = gridLineColors(palette);
    for (const { beat, kind } of lines) {
      context.fillStyle = colors[kind];
      context.fillRect(crispLineX(xOfBeat(beat, frame)) - 0.5, gridTop, 1, height - gridTop);
    }
  });
}

export const gridLineColors = (palette: PianoRollPalette) => ({
  bar: colorOfLine(palette, "bar"),
  beat: colorOfLine(palette, "beat"),
  subdivision: colorOfLine(palette, "subdivision"),
});

function colorOfLine(palette: PianoRollPalette, kind: keyof typeof GRID_LINE_LOOKS): string {
  const { token, alpha } = GRID_LINE_LOOKS[kind];
  return withAlpha(palette[token], alpha);
}
