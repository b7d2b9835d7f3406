import { PIANO_KEY_COLUMN_WIDTH } from "../../../timeline/grid/measures.ts";
import type { RowLayout } from "../../model/geometry/rowLayout.ts";

/** What each layer of the piano roll is drawn for. The height ends where the velocity lane begins. */
export interface RollFrame {
  readonly width: number;
  readonly height: number;
  /** In beats. */
  readonly displayedLength: number;
  readonly scrollX: number;
  readonly rowLayout: RowLayout;
}

/** Right of the keys and below the header. */
export function drawInGrid(
  context: CanvasRenderingContext2D,
  { width, height, rowLayout }: RollFrame,
  draw: () => void,
) {
  const { gridTop } = rowLayout;
  context.save();
  context.beginPath();
  context.rect(PIANO_KEY_COLUMN_WIDTH, gridTop, width - PIANO_KEY_COLUMN_WIDTH, height - gridTop);
  context.clip();
  draw();
  context.restore();
}
