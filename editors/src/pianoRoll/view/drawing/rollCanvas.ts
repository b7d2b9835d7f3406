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

/**
 * Clears a canvas and makes it as sharp as the screen. Everybody draws in CSS pixels. Null where there is no canvas to
 * draw on.
 */
export function prepareHiDpiCanvas(
  canvas: HTMLCanvasElement,
  width: number,
  height: number,
): CanvasRenderingContext2D | null {
  const ratio = globalThis.devicePixelRatio || 1;
  const [pixelWidth, pixelHeight] = [width, height].map((size) => Math.max(1, Math.round(size * ratio)));
  if (canvas.width !== pixelWidth || canvas.height !== pixelHeight) {
    canvas.width = pixelWidth!;
    canvas.height = pixelHeight!;
  }
  // On a screen of another sharpness, the same pixels are another size.
  canvas.style.width = `${width}px`;
  canvas.style.height = `${height}px`;
  const context = canvas.getContext("2d");
  context?.setTransform(ratio, 0, 0, ratio, 0, 0);
  context?.clearRect(0, 0, width, height);
  return context;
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
