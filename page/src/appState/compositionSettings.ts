import { FALLBACK_MODEL } from "../models/chatModels.ts";

/** How a project is edited, and what of it is musical. Members that this studio doesn't know are kept. */
export interface CompositionSettings {
  readonly selectedKey: string;
  readonly selectedScale: string;
  /** In bars. */
  readonly compositionLength: number;
  /** The editing grid's step in beats. */
  readonly quantization: number;
  readonly pianoRollTool: "select" | "pencil";
  readonly pianoRollDisplayMode: "clip" | "track";
  readonly selectedModel: string;
  readonly defaultEmptyClipBars: number;
  /** How many bars the piano roll shows at once. */
  readonly displayedBars: number;
  readonly noteZoom: number;
  readonly scrollX: number;
  readonly tempo: number;
  readonly timeSignature: string;
}

export const DEFAULT_COMPOSITION_SETTINGS: CompositionSettings = Object.freeze({
  selectedKey: "Any",
  selectedScale: "Any",
  compositionLength: 4,
  quantization: 1,
  pianoRollTool: "select",
  pianoRollDisplayMode: "clip",
  selectedModel: FALLBACK_MODEL,
  defaultEmptyClipBars: 4,
  displayedBars: 4,
  noteZoom: 1,
  scrollX: 0,
  tempo: 120,
  timeSignature: "4/4",
});

/** What older studios kept among these settings, and this one keeps elsewhere. */
interface LegacyCompositionSettings {
  readonly editorMode?: string;
  readonly pianoRollSettingsPanelVisible?: unknown;
  readonly velocityLaneHeight?: unknown;
  readonly velocityLaneStyle?: unknown;
}

export type CompositionPatch = Partial<CompositionSettings> & LegacyCompositionSettings;

export function stripLegacyCompositionKeys<Settings extends object>(
  settings: Settings,
): Omit<Settings, keyof LegacyCompositionSettings> {
  const { editorMode, pianoRollSettingsPanelVisible, velocityLaneHeight, velocityLaneStyle, ...kept } =
    settings as Settings & LegacyCompositionSettings;
  return kept;
}

export function mergeCompositionSettings(
  base: CompositionSettings,
  stored: CompositionPatch | undefined,
  patch: CompositionPatch,
): CompositionSettings {
  return {
    ...stripLegacyCompositionKeys(base),
    ...stripLegacyCompositionKeys(stored ?? {}),
    ...stripLegacyCompositionKeys(patch),
  };
}

/** Settings that are changed while no project is open belong to none. */
export const NO_PROJECT_KEY = "__default__";

export const compositionSettingsKey = (projectId: string | null | undefined): string =>
  projectId?.trim() ? projectId : NO_PROJECT_KEY;
