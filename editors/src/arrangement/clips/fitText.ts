// Cuts clip names by hand. With `text-overflow`, each name needs a clipped box, which the browser composites by itself.

const MOST_TEXTS = 10_000;
const widths = new Map<string, number>();
let context: CanvasRenderingContext2D | null = null;

/** The text, or as much of it as there is room for: at last nothing. */
export function fitText(text: string, width: number, font: string): string {
  if (textWidth(text, font) <= width) return text;
  let [fits, tooLong] = [0, text.length];
  while (tooLong - fits > 1) {
    const length = (fits + tooLong) >> 1;
    if (textWidth(`${text.slice(0, length)}…`, font) <= width) fits = length;
    else tooLong = length;
  }
  if (fits === 0 && textWidth("…", font) > width) return "";
  // Half of an emoji would be shown as a question mark.
  return `${text.slice(0, fits).replace(/\p{Surrogate}$/u, "")}…`;
}

export function textWidth(text: string, font: string): number {
  const key = `${font}|${text}`;
  const known = widths.get(key);
  if (known !== undefined) return known;
  context ??= document.createElement("canvas").getContext("2d");
  if (!context) return 0;
  if (context.font !== font) context.font = font;
  if (widths.size >= MOST_TEXTS) widths.clear();
  const { width } = context.measureText(text);
  widths.set(key, width);
  return width;
}

const baselines = new Map<string, number>();

/** From the top of a line of that height, as the browser places it. */
export function textBaseline(font: string, lineHeight: number): number {
  const key = `${lineHeight}|${font}`;
  let baseline = baselines.get(key);
  if (baseline !== undefined) return baseline;
  context ??= document.createElement("canvas").getContext("2d");
  if (!context) return lineHeight;
  context.font = font;
  const { fontBoundingBoxAscent: above, fontBoundingBoxDescent: below } = context.measureText("");
  baseline = Math.round((lineHeight - above - below) / 2 + above);
  baselines.set(key, baseline);
  return baseline;
}
