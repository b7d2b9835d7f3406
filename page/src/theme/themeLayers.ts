/*
 * Builds the token layers that turn a few core colours into the look of a dark or a light theme.
 * The values are CSS strings, many of which name other tokens through `var()`, so the browser
 * works them out, and a theme with another ink or canvas shifts what derives from it. The base
 * layer links tokens in the way both modes share. Each mode spreads it first and then adds its own
 * strengths, so a mode's entry would win over a base entry of the same name. Core, fixed and piano
 * tokens are set by none of these layers, and the partial type lets that pass.
 */
import type { ThemeLayer, ThemeTokenName } from "./themeTokens.ts";

/**
 * Keys of `THEME_MODE_LAYERS`: its `Record` type demands a layer for each member, so a third base
 * wouldn't compile until it had one. The two differ in more than strength. A dark card is the ink
 * at 5.2% over whatever lies behind it, while a light card is opaque white and hides it.
 */
export type ThemeBase = "dark" | "light";

/** The ink at this strength, over whatever lies behind it. */
export const inkMix = (percent: number) => `color-mix(in srgb, var(--agent-core-ink) ${percent}%, transparent)`;

/** The ink mixed into a surface. */
export const inkOver = (percent: number, surface: ThemeTokenName) =>
  `color-mix(in srgb, var(--agent-core-ink) ${percent}%, var(${surface}))`;

/** What all themes have in common. */
export const THEME_BASE_LAYER: ThemeLayer = {
  "--agent-surface-window": "var(--agent-core-sidebar)",
  "--agent-surface-sidebar": "var(--agent-core-sidebar)",
  "--agent-surface-chrome": "var(--agent-core-chrome)",
  "--agent-surface-canvas": "var(--agent-core-canvas)",
  "--agent-surface-arrangement": "var(--agent-surface-canvas)",
  "--agent-fill-selected-lane": "var(--agent-fill-selected-muted)",
  "--agent-surface-module": "var(--agent-fill-muted)",
  "--agent-fill-bed": "var(--agent-fill-muted)",
  "--agent-surface-graph": "transparent",
  "--agent-fill-bed-tabs": "transparent",
  "--agent-fill-bed-selected": "var(--agent-fill-selected)",
  "--agent-fill-pill-on": "var(--agent-fill-selected)",
  "--agent-fill-toggle-on": "var(--agent-surface-control-selected)",
  "--agent-shadow-bed-selected": "none",
  "--agent-shadow-bubble": "none",
  "--agent-shadow-toggle-on": "var(--agent-shadow-control)",
  "--agent-text-1": "var(--agent-core-ink)",
};

/** Each mode with the contrast of its standard theme. */
export const THEME_MODE_LAYERS: Readonly<Record<ThemeBase, ThemeLayer>> = {
  dark: {
    ...THEME_BASE_LAYER,
    "--agent-fill-hover": inkMix(6.2),
    "--agent-fill-selected": inkMix(7.7),
    "--agent-fill-selected-muted": inkMix(4.7),
    "--agent-fill-muted": inkMix(3.4),
    "--agent-fill-strong": inkMix(9.7),
    "--agent-stroke-subtle": inkMix(4),
    "--agent-stroke": inkMix(8),
    "--agent-stroke-strong": inkMix(12),
    "--agent-text-2": inkMix(70),
    "--agent-text-3": inkMix(52),
    "--agent-text-4": inkMix(34),
    "--agent-surface-card": inkMix(5.2),
    "--agent-surface-control": inkMix(5.7),
    "--agent-surface-control-selected": inkMix(11),
    "--agent-surface-control-hover": inkMix(7.7),
    "--agent-surface-elevated": "color-mix(in srgb, #FFFFFF 4.2%, var(--agent-core-canvas))",
    "--agent-surface-bubble": "color-mix(in srgb, #FFFFFF 4.2%, var(--agent-core-canvas))",
    "--agent-surface-input": inkOver(3.7, "--agent-core-canvas"),
    "--agent-shadow-popup": "0 3px 8px rgb(0 0 0 / 0.35), 0 2px 5px rgb(0 0 0 / 0.35), 0 1px 1px rgb(0 0 0 / 0.35)",
    "--agent-shadow-control": "none",
  },
  light: {
    ...THEME_BASE_LAYER,
    "--agent-fill-hover": inkMix(6),
    "--agent-fill-selected": inkMix(8),
    "--agent-fill-selected-muted": inkMix(4.5),
    "--agent-fill-muted": inkMix(3),
    "--agent-fill-strong": inkMix(12),
    "--agent-stroke-subtle": inkMix(5),
    "--agent-stroke": inkMix(9),
    "--agent-stroke-strong": inkMix(14),
    "--agent-text-2": inkMix(80),
    "--agent-text-3": inkMix(68),
    "--agent-text-4": inkMix(50),
    "--agent-surface-card": "#FFFFFF",
    "--agent-surface-elevated": "#FFFFFF",
    "--agent-surface-input": "#FFFFFF",
    "--agent-surface-control": "#FFFFFF",
    "--agent-surface-control-selected": "#FFFFFF",
    "--agent-surface-control-hover": "color-mix(in srgb, var(--agent-core-ink) 4%, #FFFFFF)",
    "--agent-surface-bubble": inkOver(5, "--agent-core-chrome"),
    "--agent-shadow-popup": "0 3px 8px rgb(0 0 0 / 0.08), 0 2px 5px rgb(0 0 0 / 0.06), 0 1px 1px rgb(0 0 0 / 0.05)",
    "--agent-shadow-control": "0 1px 2px rgb(0 0 0 / 0.06)",
  },
};
