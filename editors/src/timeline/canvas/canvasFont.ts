/** The page's own face, which a canvas doesn't inherit. */
export const canvasFont = (sizePx: number): string => `${sizePx}px ${getComputedStyle(document.body).fontFamily}`;
