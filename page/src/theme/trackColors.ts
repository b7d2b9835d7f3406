import { PALETTE_COLOR_INDEX_MAX } from "@corvane/agent";
import type { CSSProperties } from "react";
import { getTrackPalette } from "./activeTheme.ts";
import type { RgbColor } from "./agentThemes.ts";
import type { ThemeBase } from "./themeLayers.ts";

export const TRACK_PALETTE_SIZE = PALETTE_COLOR_INDEX_MAX + 1;

/** Any number as an index of the palette: it counts round, and what isn't a number counts as 0. */
export function wrapPaletteIndex(index: unknown): number {
  if (!Number.isFinite(index)) return 0;
  return ((Math.round(index as number) % TRACK_PALETTE_SIZE) + TRACK_PALETTE_SIZE) % TRACK_PALETTE_SIZE;
}

export function getTrackColor(index: number, base?: ThemeBase): RgbColor {
  return getTrackPalette(base)[wrapPaletteIndex(index)]!;
}

export function trackColorRgba(index: number, alpha = 1, base?: ThemeBase): string {
  return `rgba(${getTrackColor(index, base).join(", ")}, ${alpha})`;
}

export function trackColorHex(index: number, base?: ThemeBase): string {
  const digits = getTrackColor(index, base).map((component) => component.toString(16).padStart(2, "0"));
  return `#${digits.join("")}`;
}

/**
 * The style that brings a track's colour into a view, once, on its root. The rules below it use
 * `rgb(var(--track) / 0.34)` for fills and `var(--accent)` for lines and controls. It follows the theme without a new
 * render.
 */
export function trackStyle(index: number): CSSProperties {
  return { "--track": trackVariable(index), "--accent": accentOf("var(--track)") } as CSSProperties;
}

/** The `--accent` of a track, for what has to know when it becomes another. */
export const trackAccent = (index: number): string => accentOf(trackVariable(index));

/** What fills a track's gauge. */
export const trackFill = (index: number): string => `rgb(${trackVariable(index)} / var(--gauge-alpha))`;

const trackVariable = (index: number): string => `var(--track-${wrapPaletteIndex(index)})`;

const accentOf = (track: string): string =>
  `color-mix(in srgb, rgb(${track}) var(--track-strength), var(--agent-core-ink))`;

/** A project's first track is grey. Later ones take a colour that isn't used yet, while there is one. */
export function pickTrackColorIndex(existingTrackCount: number, usedIndexes: readonly number[]): number {
  if (existingTrackCount === 0) return 0;
  const colors = Array.from({ length: PALETTE_COLOR_INDEX_MAX }, (_, offset) => offset + 1);
  const free = colors.filter((index) => !usedIndexes.includes(index));
  const choices = free.length > 0 ? free : colors;
  return choices[Math.floor(Math.random() * choices.length)]!;
}
