/*
 * Names the colours of the piano roll's canvases and of its keys, and makes a reader for each of
 * the two sets. An entry pairs a theme variable with the colour that stands in when the variable
 * is empty or can't be parsed. A reader takes an element and answers with the colours of the theme
 * around it.
 */
import { createThemeColorReader, type ThemeColors } from "./themeColors.ts";

/**
 * The `token` values in `GRID_LINE_LOOKS` are names from this table, so a border that is renamed
 * here has to be renamed there.
 */
const PALETTE = {
  bg1: ["--agent-surface-canvas", "#1D1C1A"],
  chrome: ["--agent-surface-chrome", "#171615"],
  text1: ["--agent-text-1", "#F4F4F2"],
  text2: ["--agent-text-2", "rgba(244, 244, 242, 0.84)"],
  text3: ["--agent-text-3", "rgba(244, 244, 242, 0.6)"],
  text4: ["--agent-text-4", "rgba(244, 244, 242, 0.4)"],
  border1: ["--agent-stroke", "rgba(244, 244, 242, 0.08)"],
  border2: ["--agent-stroke-strong", "rgba(244, 244, 242, 0.12)"],
  border3: ["--agent-stroke-subtle", "rgba(244, 244, 242, 0.04)"],
  fillMuted: ["--agent-fill-muted", "rgba(244, 244, 242, 0.034)"],
  fillHover: ["--agent-fill-hover", "rgba(244, 244, 242, 0.062)"],
  fillSelected: ["--agent-fill-selected", "rgba(244, 244, 242, 0.077)"],
  fillStrong: ["--agent-fill-strong", "rgba(244, 244, 242, 0.097)"],
  pianoBlackKey: ["--agent-piano-black-key", "#171615"],
  pianoBlackBand: ["--agent-piano-black-band", "#171615"],
  danger: ["--agent-alert-error-text", "#F87171"],
} as const;

/**
 * The names come from the table, so a new entry reaches both the type and the reader.
 */
export type PianoRollPalette = ThemeColors<keyof typeof PALETTE>;

/** What the piano roll's canvases are drawn with. */
export const readPianoRollPalette: (element: Element) => PianoRollPalette = createThemeColorReader(PALETTE);

const KEYS = {
  whiteKey: ["--agent-piano-white-key", "#9A9892"],
  separator: ["--agent-piano-key-separator", "rgba(23, 22, 21, 0.3)"],
  label: ["--agent-piano-key-label", "#171615"],
} as const;

export type PianoKeyColors = ThemeColors<keyof typeof KEYS>;

export const readPianoKeyColors: (element: Element) => PianoKeyColors = createThemeColorReader(KEYS);

/** How each kind of line in the grid looks. */
export const GRID_LINE_LOOKS = {
  bar: { token: "border2", alpha: 0.8 },
  beat: { token: "border1", alpha: 0.58 },
  subdivision: { token: "border3", alpha: 0.3 },
} as const;
