/** The four colours that make a theme. Most others are the ink mixed into transparency. */
const CORE_TOKEN_NAMES = [
  "--agent-core-sidebar",
  "--agent-core-chrome",
  "--agent-core-canvas",
  "--agent-core-ink",
] as const;

const SURFACE_TOKEN_NAMES = [
  "--agent-surface-window",
  "--agent-surface-sidebar",
  "--agent-surface-chrome",
  "--agent-surface-canvas",
  "--agent-surface-arrangement",
  "--agent-surface-card",
  "--agent-surface-elevated",
  "--agent-surface-bubble",
  "--agent-surface-input",
  "--agent-surface-control",
  "--agent-surface-control-selected",
  "--agent-surface-control-hover",
  "--agent-fill-hover",
  "--agent-fill-selected",
  "--agent-fill-selected-muted",
  "--agent-fill-selected-lane",
  "--agent-surface-module",
  "--agent-surface-graph",
  "--agent-fill-bed",
  "--agent-fill-bed-tabs",
  "--agent-fill-bed-selected",
  "--agent-fill-pill-on",
  "--agent-fill-toggle-on",
  "--agent-fill-muted",
  "--agent-fill-strong",
  "--agent-piano-black-key",
  "--agent-piano-black-band",
  "--agent-piano-white-key",
  "--agent-piano-key-separator",
  "--agent-piano-key-label",
  "--agent-stroke-subtle",
  "--agent-stroke",
  "--agent-stroke-strong",
  "--agent-text-1",
  "--agent-text-2",
  "--agent-text-3",
  "--agent-text-4",
  "--agent-shadow-popup",
  "--agent-shadow-control",
  "--agent-shadow-bed-selected",
  "--agent-shadow-bubble",
  "--agent-shadow-toggle-on",
] as const;

/** Plain colours that each theme sets for itself. */
const FIXED_TOKEN_NAMES = [
  "--agent-accent",
  "--agent-accent-hover",
  "--agent-text-accent",
  "--agent-text-accent-hover",
  "--ravo-button",
  "--ravo-button-hover",
  "--ravo-button-text",
  "--ravo-button-text-hover",
  "--agent-alert-error-bg",
  "--agent-alert-error-border",
  "--agent-alert-error-text",
  "--agent-record-ink",
  "--agent-record-wash",
  "--agent-record-active",
  "--agent-mute-ink",
  "--agent-mute-wash",
  "--agent-solo-ink",
  "--agent-solo-wash",
  "--agent-alert-success-bg",
  "--agent-alert-success-border",
  "--agent-alert-success-text",
  "--agent-line-added-text",
  "--agent-line-added-bg",
  "--agent-line-removed-bg",
  "--agent-scrollbar-thumb",
  "--agent-scrollbar-thumb-hover",
  "--agent-scrollbar-track",
  "--agent-clip-ink",
] as const;

/** Every colour token. Applying a theme and taking it back go over exactly this list. */
export const THEME_TOKEN_NAMES = [...CORE_TOKEN_NAMES, ...SURFACE_TOKEN_NAMES, ...FIXED_TOKEN_NAMES];

export type ThemeTokenName = (typeof THEME_TOKEN_NAMES)[number];
export type ThemeTokens = Readonly<Record<ThemeTokenName, string>>;
export type ThemeLayer = Partial<ThemeTokens>;
export type CoreColors = Pick<ThemeTokens, (typeof CORE_TOKEN_NAMES)[number]>;

/** What the page can show before anything else has loaded: its background and the colour of its text. */
export const SHELL_THEME_TOKENS = ["--agent-core-sidebar", "--agent-core-ink"] as const;
