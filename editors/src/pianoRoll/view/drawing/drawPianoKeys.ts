/*
 * Paints the column of piano keys left of the grid, row by row, from the layout that also places
 * the notes. One white area goes down first, and each visible row then adds its scale tint,
 * separator, black key, scale mark, highlight and name. That order matters, since later paint
 * covers earlier paint. Canvas state is saved before the clip and restored at the end, so no font,
 * alignment or clip leaks into the next layer.
 */
import type { PianoKeyColors, PianoRollPalette } from "../../../timeline/colors/palette.ts";
import { PIANO_KEY_COLUMN_WIDTH } from "../../../timeline/grid/measures.ts";
import { isBlackKey, isPitchInScale, isScaleHighlightActive, pitchLabel } from "../../model/geometry/pitches.ts";
import { rowsHeight, visibleRows } from "../../model/geometry/rowLayout.ts";
import { type Rgb, rgbText } from "../colors/velocityColors.ts";
import type { RollFrame } from "./rollCanvas.ts";

const BLACK_KEY_WIDTH = Math.round(PIANO_KEY_COLUMN_WIDTH * 0.62);
const SCALE_MARK_WIDTH = 3;
/** Lower rows have no room for a name. */
const LOWEST_NAMED_ROW = 10;
const [SCALE_ALPHA, SCALE_ALPHA_ON_BLACK, HOVER_ALPHA, SOUNDING_ALPHA] = [0.5, 0.72, 0.55, 0.9];

interface PianoKeysLook {
  readonly palette: PianoRollPalette;
  readonly keys: PianoKeyColors;
  readonly trackColor: Rgb;
  readonly selectedKey: string;
  readonly selectedScale: string;
  readonly highlightsScale: boolean;
  readonly hoveredPitches?: ReadonlySet<number>;
  /** Held on an instrument. */
  readonly soundingPitches?: ReadonlySet<number>;
  /** Size and family of the small text. */
  readonly font: string;
}

export function drawPianoKeys(
  context: CanvasRenderingContext2D,
  { rowLayout, height }: Pick<RollFrame, "rowLayout" | "height">,
  look: PianoKeysLook,
): void {
  const { palette, keys, trackColor, selectedKey, selectedScale, hoveredPitches, soundingPitches } = look;
  const { gridTop, rowHeight, scrollY, folded } = rowLayout;
  const marksScale = isScaleHighlightActive(look.highlightsScale, selectedScale);
  const column = PIANO_KEY_COLUMN_WIDTH;
  const fill = (style: string, x: number, y: number, width: number, fillHeight: number) => {
    context.fillStyle = style;
    context.fillRect(x, y, width, fillHeight);
  };

  context.save();
  context.beginPath();
  context.rect(0, gridTop, column, height - gridTop);
  context.clip();
  // The white ends with the last row: with rows 1536 px high in all and scrolled by 500, it is
  // 1036 px high.
  fill(keys.whiteKey, 0, gridTop, column, rowsHeight(rowLayout) - scrollY);
  context.font = look.font;
  context.textAlign = "right";
  context.textBaseline = "middle";
  for (const { pitch, top } of visibleRows(rowLayout)) {
    if (top + rowHeight <= gridTop || top >= height) continue;
    const isBlack = isBlackKey(pitch);
    const isMarked = marksScale && isPitchInScale(pitch, selectedKey, selectedScale);
    // Beside a black key the tint starts right of its black part and runs past the column, where
    // the clip cuts it off.
    if (isMarked) fill(rgbText(trackColor, SCALE_ALPHA), isBlack ? BLACK_KEY_WIDTH : 0, top, column, rowHeight);
    fill(keys.separator, 0, top + rowHeight - 1, column, 1);
    if (isBlack) {
      context.beginPath();
      context.roundRect(0, top, BLACK_KEY_WIDTH, rowHeight - 1, [0, 2, 2, 0]);
      // The path stays current between fills, so a marked key gets the track colour over its black
      // without being traced again.
      for (const style of [palette.pianoBlackKey, isMarked && rgbText(trackColor, SCALE_ALPHA_ON_BLACK)]) {
        if (!style) continue;
        context.fillStyle = style;
        context.fill();
      }
    }
    if (isMarked) fill(rgbText(trackColor), column - SCALE_MARK_WIDTH, top, SCALE_MARK_WIDTH, rowHeight);
    // Sounding wins over hovered when a pitch is both.
    const lit = soundingPitches?.has(pitch) ? SOUNDING_ALPHA : hoveredPitches?.has(pitch) ? HOVER_ALPHA : 0;
    if (lit > 0) fill(rgbText(trackColor, lit), 0, top, column, rowHeight - 1);
    // Folded rows can skip pitches, so each is named if high enough; otherwise only multiples of
    // 12 are, at any row height.
    if (folded ? rowHeight >= LOWEST_NAMED_ROW : pitch % 12 === 0) {
      // Beside the black part, many a typeface has no room for a name like "C#4".
      const isOnBlack = isBlack && !isMarked && lit === 0;
      context.fillStyle = isOnBlack ? keys.whiteKey : keys.label;
      context.fillText(pitchLabel(pitch), isBlack ? BLACK_KEY_WIDTH - 3 : column - 6, top + rowHeight / 2 + 0.5);
    }
  }
  context.restore();
}
