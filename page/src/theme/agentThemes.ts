/*
 * Holds the built-in themes as plain data and looks them up by id. Each definition is put together
 * once, when the module loads: buildThemeTokens merges its core colours, the layer shared by its
 * mode, its own layers and its fixed values into one flat map of CSS custom properties. The
 * functions in applyTheme.ts fetch a definition through getAgentTheme and write that map onto the
 * root element. Several values are CSS expressions such as var(...), so the browser resolves them
 * on the page and they follow the tokens they name.
 */
import type { ThemePreference } from "@corvane/agent";
import { inkMix, THEME_MODE_LAYERS, type ThemeBase } from "./themeLayers.ts";
import type { CoreColors, ThemeLayer, ThemeTokens } from "./themeTokens.ts";

/**
 * "system" and "custom" are left out because neither has a definition: the first is turned into an
 * id from the system's colour scheme, the second shows Studio. A value added to ThemePreference
 * joins this type by itself, but it needs an entry in AGENT_THEMES, or getAgentTheme answers
 * Studio for it.
 */
export type AgentThemeId = Exclude<ThemePreference, "system" | "custom">;

/** Red, green and blue from 0 to 255. */
export type RgbColor = readonly [red: number, green: number, blue: number];

/**
 * Joins with commas, so [201, 203, 207] becomes "rgb(201, 203, 207)". The --track- properties hold
 * the same numbers separated by spaces and without the rgb() around them, so the two forms can't
 * be swapped.
 */
export const rgbText = (color: RgbColor): string => `rgb(${color.join(", ")})`;

/**
 * Definitions are shared by everyone who looks them up, hence the readonly fields.
 */
export interface AgentThemeDefinition {
  /**
   * Has to be unique, because the lookup stops at the first match. It is also written to the root
   * as data-agent-theme-id, and the first-paint script has a key of the same spelling for its
   * copied colours.
   */
  readonly id: AgentThemeId;
  readonly name: string;
  /**
   * Decides the root's color-scheme and data-agent-theme. It is given apart from the mode passed
   * to buildThemeTokens, and both must agree, or the browser would draw its own controls dark
   * beside light tokens.
   */
  readonly base: ThemeBase;
  /**
   * Needs a value for every name in THEME_TOKEN_NAMES, since applyThemeTokens goes through that
   * list and not through the keys found here.
   */
  readonly tokens: ThemeTokens;
  /** A track stores only an index, so that its colour follows the theme. */
  readonly trackColors: readonly RgbColor[];
}

/** What a theme is made of; what stands further down in this list holds over what stands above it. */
export interface ThemePalette {
  /**
   * Picks the shared layer from THEME_MODE_LAYERS, which fills in whatever the theme doesn't set
   * for itself.
   */
  readonly mode: ThemeBase;
  /**
   * The first-paint script repeats the sidebar and ink colours of each theme, so a change to
   * either has to be made there too.
   */
  readonly core: CoreColors;
  /**
   * Needs to name just the tokens in which the theme departs from its mode.
   */
  readonly layers: ThemeLayer;
  /**
   * Merged last, so a token named both here and in layers takes the value from here.
   */
  readonly fixed: ThemeLayer;
}

/**
 * Later spreads win: the high-contrast dark theme's inkMix(76) for --agent-text-3 stands even
 * where the dark mode layer has a value for that token. Changing the order of the spreads would
 * let the mode undo a theme's own choices. The cast claims that the merged map is complete, which
 * the compiler doesn't prove; theme.test.ts compares the keys of each theme with the full list of
 * names.
 */
export function buildThemeTokens({ mode, core, layers, fixed }: ThemePalette): ThemeTokens {
  return { ...core, ...THEME_MODE_LAYERS[mode], ...layers, ...fixed } as ThemeTokens;
}

/** Both high-contrast themes have one red for all that is serious. */
const RECORD_IS_ERROR: ThemeLayer = {
  "--agent-record-ink": "var(--agent-alert-error-text)",
  "--agent-record-wash": "var(--agent-alert-error-bg)",
  "--agent-record-active": "var(--agent-alert-error-text)",
};

/**
 * Also the fallback of getAgentTheme, and the theme for a dark system without raised contrast. The
 * backgrounds of added and removed lines repeat other colours as numbers: 111 208 140 is the solo
 * ink #6FD08C and 255 121 121 is the record ink #FF7979, each at 12%. They are copies and not
 * var() references, so they have to be changed along with those inks.
 */
const STUDIO: AgentThemeDefinition = {
  id: "studio",
  name: "Studio",
  base: "dark",
  tokens: buildThemeTokens({
    mode: "dark",
    core: {
      "--agent-core-sidebar": "#11100F",
      "--agent-core-chrome": "#171615",
      "--agent-core-canvas": "#1D1C1A",
      "--agent-core-ink": "#F4F4F2",
    },
    layers: {
      "--agent-surface-arrangement": "var(--agent-surface-chrome)",
      "--agent-piano-black-key": "#171615",
      "--agent-piano-black-band": "#191817",
      "--agent-piano-white-key": "#A3A19C",
      "--agent-piano-key-separator": "#85837F",
      "--agent-piano-key-label": "#11100F",
    },
    fixed: {
      "--agent-accent": "#E6E6E3",
      "--agent-accent-hover": "#FFFFFF",
      "--agent-text-accent": "#11100F",
      "--agent-text-accent-hover": "#11100F",
      "--ravo-button": "#E6E6E3",
      "--ravo-button-hover": "#FFFFFF",
      "--ravo-button-text": "#11100F",
      "--ravo-button-text-hover": "#11100F",
      "--agent-alert-error-bg": "#341E1D",
      "--agent-alert-error-border": "#6A3835",
      "--agent-alert-error-text": "#FF8F87",
      "--agent-record-ink": "#FF7979",
      "--agent-record-wash": "#392020",
      "--agent-record-active": "#D94A4A",
      "--agent-mute-ink": "#F2B54A",
      "--agent-mute-wash": "#382A14",
      "--agent-solo-ink": "#6FD08C",
      "--agent-solo-wash": "#1D3324",
      "--agent-alert-success-bg": "#1B2C21",
      "--agent-alert-success-border": "#35563F",
      "--agent-alert-success-text": "#7CD798",
      "--agent-line-added-text": "#7CD798",
      "--agent-line-added-bg": "rgb(111 208 140 / 0.12)",
      "--agent-line-removed-bg": "rgb(255 121 121 / 0.12)",
      "--agent-scrollbar-thumb": inkMix(20),
      "--agent-scrollbar-thumb-hover": inkMix(34),
      "--agent-scrollbar-track": "transparent",
      "--agent-clip-ink": "#11100F",
    },
  }),
  trackColors: [
    [201, 203, 207],
    [243, 125, 148],
    [250, 179, 135],
    [249, 226, 175],
    [148, 226, 213],
    [137, 180, 250],
    [203, 166, 247],
    [166, 227, 161],
  ],
};

/**
 * Canvas, modules, bubbles and the selected bed are all #FFFFFF, so a bubble and a selected bed
 * stand out by the control shadow they borrow, while a switched-on toggle has no shadow and a
 * darker fill. The track colours keep Studio's order in deeper tones, so index 3 stays yellow:
 * [249, 226, 175] there, [210, 175, 75] here. A track that stores 3 therefore keeps its character
 * when the theme changes.
 */
const PAPER: AgentThemeDefinition = {
  id: "paper",
  name: "Paper",
  base: "light",
  tokens: buildThemeTokens({
    mode: "light",
    core: {
      "--agent-core-sidebar": "#ECECEA",
      "--agent-core-chrome": "#F7F7F5",
      "--agent-core-canvas": "#FFFFFF",
      "--agent-core-ink": "#1B1B1B",
    },
    layers: {
      "--agent-surface-arrangement": "var(--agent-surface-chrome)",
      "--agent-surface-module": "#FFFFFF",
      "--agent-surface-bubble": "#FFFFFF",
      "--agent-fill-bed-selected": "#FFFFFF",
      "--agent-surface-graph": "#F0F0EE",
      "--agent-fill-bed": "#F0F0EE",
      "--agent-fill-bed-tabs": "#F0F0EE",
      "--agent-fill-pill-on": "#E2E2DF",
      "--agent-fill-toggle-on": "#E2E2DF",
      "--agent-shadow-toggle-on": "none",
      "--agent-shadow-bed-selected": "var(--agent-shadow-control)",
      "--agent-shadow-bubble": "var(--agent-shadow-control)",
      "--agent-piano-black-key": "#3A3A39",
      "--agent-piano-black-band": "#F6F6F4",
      "--agent-piano-white-key": "#FFFFFF",
      "--agent-piano-key-separator": "#DEDEDB",
      "--agent-piano-key-label": "#5C5C5A",
    },
    fixed: {
      "--agent-accent": "#2A2A2A",
      "--agent-accent-hover": "#000000",
      "--agent-text-accent": "#FFFFFF",
      "--agent-text-accent-hover": "#FFFFFF",
      "--ravo-button": "#2A2A2A",
      "--ravo-button-hover": "#000000",
      "--ravo-button-text": "#FFFFFF",
      "--ravo-button-text-hover": "#FFFFFF",
      "--agent-alert-error-bg": "#FBE9E7",
      "--agent-alert-error-border": "#E3ABA5",
      "--agent-alert-error-text": "#A82A20",
      "--agent-record-ink": "#B42B2B",
      "--agent-record-wash": "#F9E3E3",
      "--agent-record-active": "#C73535",
      "--agent-mute-ink": "#8A5200",
      "--agent-mute-wash": "#FBEBCF",
      "--agent-solo-ink": "#1A6E3C",
      "--agent-solo-wash": "#DDF1E3",
      "--agent-alert-success-bg": "#E3F3E8",
      "--agent-alert-success-border": "#A5CFB3",
      "--agent-alert-success-text": "#1A6E3C",
      "--agent-line-added-text": "#1A6E3C",
      "--agent-line-added-bg": "rgb(26 110 60 / 0.10)",
      "--agent-line-removed-bg": "rgb(180 43 43 / 0.09)",
      "--agent-scrollbar-thumb": inkMix(24),
      "--agent-scrollbar-thumb-hover": inkMix(40),
      "--agent-scrollbar-track": "transparent",
      "--agent-clip-ink": "#FFFFFF",
    },
  }),
  trackColors: [
    [150, 152, 156],
    [236, 118, 140],
    [236, 165, 115],
    [210, 175, 75],
    [105, 184, 172],
    [125, 165, 236],
    [192, 160, 242],
    [138, 198, 138],
  ],
};

/**
 * Sidebar, chrome and canvas are all #000000, so strokes, cards, controls and raised surfaces must
 * mark where one area ends; that is why this theme sets those mixes itself. Accents turn darker on
 * hover, from #FFFFFF to #E0E0E0, as white can't get lighter. The record tokens come from
 * RECORD_IS_ERROR and resolve to #FF8A8A on #3D0F0F. Naming them under fixed as well would
 * override that link.
 */
const HIGH_CONTRAST_DARK: AgentThemeDefinition = {
  id: "high-contrast-dark",
  name: "High Contrast Dark",
  base: "dark",
  tokens: buildThemeTokens({
    mode: "dark",
    core: {
      "--agent-core-sidebar": "#000000",
      "--agent-core-chrome": "#000000",
      "--agent-core-canvas": "#000000",
      "--agent-core-ink": "#F4F4F4",
    },
    layers: {
      "--agent-fill-hover": inkMix(12),
      "--agent-fill-selected": inkMix(18),
      "--agent-fill-selected-muted": inkMix(10),
      "--agent-fill-muted": inkMix(8),
      "--agent-fill-strong": inkMix(24),
      "--agent-stroke-subtle": inkMix(10),
      "--agent-stroke": inkMix(18),
      "--agent-stroke-strong": inkMix(30),
      "--agent-text-2": inkMix(90),
      "--agent-text-3": inkMix(76),
      "--agent-text-4": inkMix(58),
      "--agent-surface-card": inkMix(8),
      "--agent-surface-control": inkMix(10),
      "--agent-surface-control-selected": inkMix(20),
      "--agent-surface-elevated": "#1F1F1F",
      "--agent-surface-bubble": "#212121",
      "--agent-surface-input": "#141414",
      "--agent-piano-black-key": "#000000",
      "--agent-piano-black-band": "#0C0C0C",
      "--agent-piano-white-key": "#E8E8E8",
      "--agent-piano-key-separator": "#8C8C8C",
      "--agent-piano-key-label": "#000000",
      ...RECORD_IS_ERROR,
    },
    fixed: {
      "--agent-accent": "#FFFFFF",
      "--agent-accent-hover": "#E0E0E0",
      "--agent-text-accent": "#000000",
      "--agent-text-accent-hover": "#000000",
      "--ravo-button": "#FFFFFF",
      "--ravo-button-hover": "#E0E0E0",
      "--ravo-button-text": "#000000",
      "--ravo-button-text-hover": "#000000",
      "--agent-alert-error-bg": "#3D0F0F",
      "--agent-alert-error-border": "#FF8A8A",
      "--agent-alert-error-text": "#FF8A8A",
      "--agent-mute-ink": "#FFC04D",
      "--agent-mute-wash": "#3D2900",
      "--agent-solo-ink": "#7BF0A0",
      "--agent-solo-wash": "#053A1A",
      "--agent-alert-success-bg": "#053A1A",
      "--agent-alert-success-border": "#7BF0A0",
      "--agent-alert-success-text": "#7BF0A0",
      "--agent-line-added-text": "#7BF0A0",
      "--agent-line-added-bg": "rgb(123 240 160 / 0.18)",
      "--agent-line-removed-bg": "rgb(255 138 138 / 0.20)",
      "--agent-scrollbar-thumb": inkMix(50),
      "--agent-scrollbar-thumb-hover": inkMix(80),
      "--agent-scrollbar-track": "transparent",
      "--agent-clip-ink": "#000000",
    },
  }),
  trackColors: [
    [200, 203, 208],
    [255, 104, 137],
    [255, 175, 112],
    [255, 230, 157],
    [127, 239, 221],
    [114, 176, 255],
    [202, 149, 255],
    [158, 246, 151],
  ],
};

/**
 * The three core surfaces are all #FFFFFF, and the strokes are mixed stronger than in the dark
 * counterpart, 12, 22 and 36 against 10, 18 and 30. Cards, controls, inputs and raised surfaces
 * are not set here, so they come from the light mode layer and change with it. Accents turn
 * lighter on hover, from #000000 to #333333. The record tokens resolve to #9B1208 on #FFE4E1
 * through the error colours.
 */
const HIGH_CONTRAST_LIGHT: AgentThemeDefinition = {
  id: "high-contrast-light",
  name: "High Contrast Light",
  base: "light",
  tokens: buildThemeTokens({
    mode: "light",
    core: {
      "--agent-core-sidebar": "#FFFFFF",
      "--agent-core-chrome": "#FFFFFF",
      "--agent-core-canvas": "#FFFFFF",
      "--agent-core-ink": "#050505",
    },
    layers: {
      "--agent-fill-hover": inkMix(8),
      "--agent-fill-selected": inkMix(14),
      "--agent-fill-selected-muted": inkMix(8),
      "--agent-fill-muted": inkMix(6),
      "--agent-fill-strong": inkMix(20),
      "--agent-stroke-subtle": inkMix(12),
      "--agent-stroke": inkMix(22),
      "--agent-stroke-strong": inkMix(36),
      "--agent-text-2": inkMix(90),
      "--agent-text-3": inkMix(74),
      "--agent-text-4": inkMix(56),
      "--agent-surface-bubble": "#F2F2F2",
      "--agent-piano-black-key": "#000000",
      "--agent-piano-black-band": "#F0F0F0",
      "--agent-piano-white-key": "#FFFFFF",
      "--agent-piano-key-separator": "#8C8C8C",
      "--agent-piano-key-label": "#050505",
      ...RECORD_IS_ERROR,
    },
    fixed: {
      "--agent-accent": "#000000",
      "--agent-accent-hover": "#333333",
      "--agent-text-accent": "#FFFFFF",
      "--agent-text-accent-hover": "#FFFFFF",
      "--ravo-button": "#000000",
      "--ravo-button-hover": "#333333",
      "--ravo-button-text": "#FFFFFF",
      "--ravo-button-text-hover": "#FFFFFF",
      "--agent-alert-error-bg": "#FFE4E1",
      "--agent-alert-error-border": "#9B1208",
      "--agent-alert-error-text": "#9B1208",
      "--agent-mute-ink": "#6B3D00",
      "--agent-mute-wash": "#FFE7BD",
      "--agent-solo-ink": "#00521F",
      "--agent-solo-wash": "#CFF3DB",
      "--agent-alert-success-bg": "#CFF3DB",
      "--agent-alert-success-border": "#00521F",
      "--agent-alert-success-text": "#00521F",
      "--agent-line-added-text": "#00521F",
      "--agent-line-added-bg": "rgb(0 82 31 / 0.12)",
      "--agent-line-removed-bg": "rgb(155 18 8 / 0.12)",
      "--agent-scrollbar-thumb": inkMix(50),
      "--agent-scrollbar-thumb-hover": inkMix(80),
      "--agent-scrollbar-track": "transparent",
      "--agent-clip-ink": "#FFFFFF",
    },
  }),
  trackColors: [
    [140, 143, 148],
    [254, 90, 120],
    [251, 152, 82],
    [223, 174, 35],
    [77, 187, 170],
    [95, 150, 249],
    [178, 133, 247],
    [121, 204, 121],
  ],
};

/** In the order in which they are offered. */
export const AGENT_THEMES = [STUDIO, PAPER, HIGH_CONTRAST_DARK, HIGH_CONTRAST_LIGHT] as const;

/** "custom" has no theme of its own and shows Studio. */
export function getAgentTheme(id: AgentThemeId | "custom"): AgentThemeDefinition {
  // The fallback serves "custom", which matches no entry, and also any id that has no definition,
  // so callers never have to handle undefined.
  return AGENT_THEMES.find((theme) => theme.id === id) ?? STUDIO;
}
