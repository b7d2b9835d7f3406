interface CanvasArea {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

let sheet: HTMLCanvasElement | null = null;

/**
 * Writes on a canvas of the page, within the area. Were the font set on that canvas itself, the browser would bring the
 * styles of the whole page up to date for it, in the middle of an edit. So the text is written beside the page.
 */
export function writeOnCanvas(
  context: CanvasRenderingContext2D,
  { x, y, width, height }: CanvasArea,
  write: (context: CanvasRenderingContext2D) => void,
): void {
  const ratio = context.getTransform().a;
  const [left, top] = [Math.floor(x * ratio), Math.floor(y * ratio)];
  const [right, bottom] = [Math.ceil((x + width) * ratio), Math.ceil((y + height) * ratio)];
  if (right <= left || bottom <= top) return;
  sheet ??= document.createElement("canvas");
  // This also clears it.
  sheet.width = right - left;
  sheet.height = bottom - top;
  const writing = sheet.getContext("2d");
  if (!writing) return;
  writing.setTransform(ratio, 0, 0, ratio, -left, -top);
  write(writing);
  context.save();
  context.resetTransform();
  context.drawImage(sheet, left, top);
  context.restore();
}
