/** The page's own face, which a canvas doesn't inherit. */
export const canvasFont = (sizePx: number): string => `${sizePx}px ${getComputedStyle(document.body).fontFamily}`;

/** Of a ruler and its like. Read them once for each theme: the browser has to work out what an edit has changed. */
export const readRulerFonts = () => ({ barFont: canvasFont(12), beatFont: canvasFont(10) });
