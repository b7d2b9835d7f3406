/**
 * Draws pictures on a canvas, as sharp as the screen: everybody draws in CSS pixels. They are drawn on a canvas outside
 * the page first, because for each text on one inside it the browser works out all styles and places that have changed.
 */
export function createSharpCanvas(canvas: HTMLCanvasElement) {
  const shown = canvas.getContext("2d");
  const context = document.createElement("canvas").getContext("2d");
  return (width: number, height: number, draw: (context: CanvasRenderingContext2D) => void): void => {
    if (!shown || !context) return;
    const ratio = globalThis.devicePixelRatio || 1;
    const [pixelWidth, pixelHeight] = [width, height].map((size) => Math.max(1, Math.round(size * ratio)));
    for (const { canvas } of [shown, context]) {
      if (canvas.width === pixelWidth && canvas.height === pixelHeight) continue;
      canvas.width = pixelWidth!;
      canvas.height = pixelHeight!;
    }
    // On a screen of another sharpness, the same pixels are another size.
    canvas.style.width = `${width}px`;
    canvas.style.height = `${height}px`;
    context.setTransform(ratio, 0, 0, ratio, 0, 0);
    context.clearRect(0, 0, width, height);
    draw(context);
    shown.globalCompositeOperation = "copy";
    shown.drawImage(context.canvas, 0, 0);
  };
}
