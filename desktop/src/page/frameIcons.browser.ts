/** Drawn by the Lucide project, as the icons of the page are, on a square of 24. */
const SHAPES = {
  "arrow-up": "M5 12l7-7 7 7M12 19V5",
  "chevron-down": "M6 9l6 6 6-6",
  "chevron-right": "M9 18l6-6-6-6",
  "chevron-up": "M18 15l-6-6-6 6",
  download: "M12 15V3M21 15v4a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2v-4M7 10l5 5 5-5",
  file: "M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.7.7l3.6 3.6A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2zM14 2v5a1 1 0 0 0 1 1h5",
  "file-audio":
    "M4 6.8V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.7.7l3.6 3.6A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2h-.3M14 2v5a1 1 0 0 0 1 1h5M2 19a2 2 0 0 1 4 0v1a2 2 0 0 1-4 0v-4a6 6 0 0 1 12 0v4a2 2 0 0 1-4 0v-1a2 2 0 0 1 4 0",
  "file-text":
    "M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.7.7l3.6 3.6A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2zM14 2v5a1 1 0 0 0 1 1h5M10 9H8M16 13H8M16 17H8",
  folder:
    "M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.7-.9L9.6 3.9A2 2 0 0 0 7.9 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2Z",
  house:
    "M15 21v-8a1 1 0 0 0-1-1h-4a1 1 0 0 0-1 1v8M3 10a2 2 0 0 1 .7-1.5l7-6a2 2 0 0 1 2.6 0l7 6A2 2 0 0 1 21 10v9a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z",
  monitor: "M4 3h16a2 2 0 0 1 2 2v10a2 2 0 0 1-2 2H4a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2zM8 21h8M12 17v4",
  music:
    "M21 16V3a1 1 0 0 0-1.3-1L9.7 5A1 1 0 0 0 9 5.9V19M15 16a3 3 0 1 0 6 0a3 3 0 1 0-6 0M3 19a3 3 0 1 0 6 0a3 3 0 1 0-6 0",
  plus: "M5 12h14M12 5v14",
};

/**
 * Taken from the keys of SHAPES, so a new shape can be asked for as soon as it stands in the
 * table, and a removed or renamed one fails type checking wherever its old name is still written.
 * This works because SHAPES has no annotation: as a Record<string, string> it would widen this
 * type to any string. frameIcon relies on it, for it looks the path up without a check, and a name
 * forced past the types would be drawn as the path "undefined".
 */
export type FrameIcon = keyof typeof SHAPES;

/** Markup, for a place where no name from outside can get to. */
export const frameIcon = (name: FrameIcon, size: 12 | 14 | 16 = 14): string =>
  `<svg class="icon" width="${size}" height="${size}" viewBox="0 0 24 24" stroke-width="${size === 16 ? 1.75 : 2}"
    aria-hidden="true"><path d="${SHAPES[name]}"/></svg>`;

/** As on the page's own screens of this kind. */
export const BRAND_MARK = `<svg width="30" height="40" viewBox="0 0 63 84" fill="currentColor" aria-hidden="true">
  <path d="M51.5 18.5a30 30 0 1 0 0 47a4.8 4.8 0 0 0 -6 -7.6a20.4 20.4 0 1 1 0 -31.8a4.8 4.8 0 0 0 6 -7.6z"/>
  <circle cx="52.7" cy="42" r="7.6"/></svg>`;
