/*
 * Keeps one full set of editing settings per project, plus a copy of the open project's set for
 * readers that don't care which project it is. Loading, changing and resetting end in
 * withCompositionSettings, which replaces the map entry and, if the session names that project,
 * the active set with it. The session therefore has to hold the new project id before that
 * project's settings are loaded, or the active set stays with the former project. Changes to the
 * piano roll's zoom are also announced on an event channel.
 */
import { sessionStore } from "../session/sessionSlice.ts";
import { createEventChannel } from "../store/eventChannel.ts";
import { defineStoreSlice } from "../store/storeSlice.ts";
import { batchAppViewUpdates } from "./appView.ts";
import {
  type CompositionPatch,
  type CompositionSettings,
  compositionSettingsKey,
  DEFAULT_COMPOSITION_SETTINGS,
  mergeCompositionSettings,
  NO_PROJECT_KEY,
} from "./compositionSettings.ts";
import { detailViewVisibility } from "./detailView.ts";
import { shellStore } from "./shellSlice.ts";

export interface CompositionState {
  /** What a project begins with. */
  compositionDefaults: CompositionSettings;
  /**
   * Each entry is a whole set, not a patch, so later changes to compositionDefaults don't show
   * through in projects that already have one.
   */
  compositionSettingsByProject: ReadonlyMap<string, CompositionSettings>;
  /** Those of the open project. */
  activeCompositionSettings: CompositionSettings;
  /**
   * A project without an entry gets the active settings rather than the defaults. Without an id
   * this looks under NO_PROJECT_KEY, whereas the setters take a left-out id to mean the open
   * project.
   */
  getCompositionSettings(projectId?: string | null): CompositionSettings;
  /** For whenever another project is opened, or none. */
  loadCompositionSettings(projectId: string | null, patch?: CompositionPatch): CompositionSettings;
  /**
   * Null differs from leaving the id out: null writes to the NO_PROJECT_KEY entry, and only
   * undefined stands for the open project.
   */
  setCompositionSettings(patch: CompositionPatch, projectId?: string | null): void;
  /** Back to what the studio was made with, whatever the user's own defaults are. */
  resetCompositionSettings(projectId?: string | null): void;
  setCompositionDefaults(patch: CompositionPatch): void;
}

interface CompositionLayoutZoom {
  readonly projectId: string;
  readonly zoom: { readonly pianoRollDisplayedBars: number; readonly pianoRollNoteZoom: number };
}

const layoutZoom = createEventChannel<CompositionLayoutZoom>("compositionLayoutZoom");
/** For whoever keeps the piano roll's zoom with the project's layout. */
export const onCompositionLayoutZoom = layoutZoom.on;

export const { slice: compositionSlice, store: compositionStore } = defineStoreSlice<CompositionState>(
  "composition",
  (set, get) => ({
    compositionDefaults: DEFAULT_COMPOSITION_SETTINGS,
    compositionSettingsByProject: new Map([[NO_PROJECT_KEY, { ...DEFAULT_COMPOSITION_SETTINGS }]]),
    activeCompositionSettings: { ...DEFAULT_COMPOSITION_SETTINGS },

    getCompositionSettings(projectId) {
      const { compositionSettingsByProject, activeCompositionSettings } = get();
      return compositionSettingsByProject.get(compositionSettingsKey(projectId)) ?? activeCompositionSettings;
    },

    loadCompositionSettings: (projectId, patch = {}) =>
      batchAppViewUpdates(() => {
        // Read before anything is set: activeCompositionSettings still belongs to whatever was
        // active until now, and its model is the one that may be carried over.
        const { compositionDefaults, compositionSettingsByProject, activeCompositionSettings } = get();
        const stored = compositionSettingsByProject.get(compositionSettingsKey(projectId));
        const { selectedModel } = activeCompositionSettings;
        // The model that the user has chosen comes along into a project that is new here.
        const followsModel = !stored && !patch.selectedModel && selectedModel !== "";
        // Later layers win: with a default tempo of 120, a stored 90 and a patch of 100, the
        // result is 100. A key that is present but undefined also overwrites, since object spread
        // copies it.
        const settings = mergeCompositionSettings(compositionDefaults, stored, {
          ...patch,
          ...(followsModel && { selectedModel }),
        });
        set((state) => withCompositionSettings(state, projectId, settings));
        // The merge strips editorMode, so it has to be taken from the patch itself. Loading a
        // project that isn't open leaves the panel alone.
        if (isOpenProject(projectId)) restoreDetailView(patch.editorMode);
        return settings;
      }),

    setCompositionSettings(patch, projectId = sessionStore.getState().projectId) {
      const key = compositionSettingsKey(projectId);
      const { compositionDefaults, compositionSettingsByProject } = get();
      const settings = mergeCompositionSettings(compositionDefaults, compositionSettingsByProject.get(key), patch);
      set((state) => withCompositionSettings(state, projectId, settings));
      // Either zoom member is enough to go on, and 0 counts as given. Without a project there is
      // no layout to tell.
      if (key === NO_PROJECT_KEY || (patch.displayedBars ?? patch.noteZoom ?? null) === null) return;
      // Both values come from the merged settings, so a patch of only noteZoom 2 on a project that
      // shows 4 bars emits 4 and 2.
      layoutZoom.emit({
        projectId: key,
        zoom: { pianoRollDisplayedBars: settings.displayedBars, pianoRollNoteZoom: settings.noteZoom },
      });
    },

    resetCompositionSettings: (projectId = sessionStore.getState().projectId) =>
      set((state) => withCompositionSettings(state, projectId, { ...DEFAULT_COMPOSITION_SETTINGS })),

    setCompositionDefaults: (patch) =>
      set(({ compositionDefaults }) => ({
        compositionDefaults: mergeCompositionSettings(compositionDefaults, undefined, patch),
      })),
  }),
);

/** The change that gives a project its settings, and the studio too while that project is open. */
export function withCompositionSettings(
  { compositionSettingsByProject }: Pick<CompositionState, "compositionSettingsByProject">,
  projectId: string | null,
  settings: CompositionSettings,
): Partial<CompositionState> {
  // Builds a new map instead of changing the old one, so whoever holds the former state keeps it
  // intact. A later pair with the same key replaces the earlier one.
  return {
    compositionSettingsByProject: new Map([
      ...compositionSettingsByProject,
      [compositionSettingsKey(projectId), settings],
    ]),
    ...(isOpenProject(projectId) && { activeCompositionSettings: settings }),
  };
}

/**
 * Compares keys, not raw ids, so null and a blank id both count as "no project".
 */
const isOpenProject = (projectId: string | null): boolean =>
  compositionSettingsKey(projectId) === compositionSettingsKey(sessionStore.getState().projectId);

/** Older projects say with their settings which editor was open. */
function restoreDetailView(editorMode: string | undefined): void {
  // Any other mode, or none, gives null and leaves the panel as it is; "effect-chain" shows the
  // device view and hides clip and mix.
  const view = editorMode === "effect-chain" ? "device" : editorMode === "piano-roll" ? "clip" : null;
  if (view) shellStore.getState().setDetailPanelVisibility(detailViewVisibility(view));
}
