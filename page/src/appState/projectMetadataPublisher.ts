// The one place where a project's record reaches the project list, the session, the settings and the transport.

import { getDefaultLoopEndBeats } from "@corvane/agent";
import { exactGridBeats } from "@corvane/midi-shared";
import { clampLoopRange, clampMasterVolumeDb, type ProjectMetadataRecord } from "@corvane/project-ops";
import { batchAppViewUpdates } from "./appView.ts";
import { compositionSettingsKey, mergeCompositionSettings } from "./compositionSettings.ts";
import { withCompositionSettings } from "./compositionSlice.ts";
import { type AppState, appStorePort, transportPort } from "./ports.ts";
import type { ListedProject } from "./projectList.ts";

/** What the project list shows of a project. A null name leaves the one that is there. */
interface ProjectCatalogView extends Partial<Omit<ListedProject, "id" | "name">> {
  readonly name?: string | null;
}

/**
 * The store and the transport are read from their ports inside each call, so the ports need to be
 * filled before the first call, not when this module loads.
 */
export const projectMetadataPublisher = {
  publishActiveProject(projectId: string): void {
    const store = appStorePort.read();
    if (store.getState().projectId !== projectId) store.setState({ projectId });
  },

  setProjectLoading: (projectLoading: boolean): void => appStorePort.read().setState({ projectLoading }),

  applyProjectCatalogView(projectId: string, { name, ...view }: ProjectCatalogView): void {
    batchAppViewUpdates(() => {
      const store = appStorePort.read();
      const { projectId: openProjectId, catalog, upsertCatalogProject } = store.getState();
      // An undefined name touches no name at all. Null leaves the list's name but clears
      // projectName if the project is open, and "Song" sets both.
      store.setState(({ projects }) => ({
        projects: withListedProject(projects, projectId, { ...view, ...(name && { name }) }),
        ...(name !== undefined && projectId === openProjectId && { projectName: name ?? "" }),
      }));
      // Only renames what the catalog already holds; a project that it lacks isn't added here.
      if (name && catalog.projects.has(projectId)) upsertCatalogProject({ id: projectId, name });
    });
  },

  /** "keepsLoop": the transport goes on with the loop that it has. */
  publishProjectMetadata(projectId: string, record: ProjectMetadataRecord, { keepsLoop = false } = {}): void {
    batchAppViewUpdates(() => {
      const store = appStorePort.read();
      const isOpen = store.getState().projectId === projectId;
      // Worked out once, before the store changes, because the transport below needs the same
      // tempo and time signature that the store is given.
      const settings = settingsOf(record, projectId, store.getState());
      store.setState((state) => ({
        ...withCompositionSettings(state, projectId, settings),
        projects: withListedProject(state.projects, projectId, listedFields(record)),
        ...(isOpen && record.name && { projectName: record.name }),
      }));
      // The transport belongs to the open project, so a record of another one stops at the list
      // and the settings.
      if (!isOpen) return;
      // With keepsLoop, the loop's range and its on/off state are left out of the change, while
      // tempo and volume still apply. Otherwise a record without loop values gets a loop from 0 to
      // the default end for its time signature, switched off.
      transportPort.read().apply({
        tempo: settings.tempo,
        ...(!keepsLoop && {
          ...clampLoopRange(record.loopStart ?? 0, record.loopEnd ?? getDefaultLoopEndBeats(settings.timeSignature)),
          isLooping: record.loopEnabled ?? false,
        }),
        masterVolumeDb: clampMasterVolumeDb(record.masterVolumeDb ?? 0),
      });
    });
  },

  /** For when the open project is let go. */
  forgetProjectMetadata(): void {
    // Takes the user's defaults, not the settings of the project that is let go. Only the
    // transport changes; the project's entry in the settings map stays.
    const { tempo, timeSignature } = appStorePort.read().getState().compositionDefaults;
    transportPort.read().apply({
      tempo,
      ...clampLoopRange(0, getDefaultLoopEndBeats(timeSignature)),
      isLooping: false,
      masterVolumeDb: 0,
    });
  },
};

function settingsOf(
  record: ProjectMetadataRecord,
  projectId: string,
  { compositionDefaults, compositionSettingsByProject }: AppState,
) {
  const stored = compositionSettingsByProject.get(compositionSettingsKey(projectId));
  // These five are always given, so what was stored for them never survives: with a stored tempo
  // of 90, a default of 120 and a record without a tempo, the result is 120. Stored values hold
  // for the rest, such as noteZoom and selectedModel.
  return mergeCompositionSettings(compositionDefaults, stored, {
    tempo: record.tempo ?? compositionDefaults.tempo,
    selectedKey: record.key ?? compositionDefaults.selectedKey,
    selectedScale: record.scale ?? compositionDefaults.selectedScale,
    timeSignature: record.timeSignature ?? compositionDefaults.timeSignature,
    quantization: exactGridBeats(record.quantization ?? compositionDefaults.quantization),
  });
}

/** A record that doesn't say when it was changed leaves the list's time as it is. */
function listedFields({ updatedAt, masterVolumeDb, ...record }: ProjectMetadataRecord): Partial<ListedProject> {
  // Both fields are taken out of the record first, so that a missing one can't overwrite the
  // list's value with undefined. The typeof check lets a volume of 0 through, which a truthiness
  // check would drop.
  return {
    ...record,
    ...(updatedAt && { updatedAt }),
    ...(typeof masterVolumeDb === "number" && { masterVolumeDb: clampMasterVolumeDb(masterVolumeDb) }),
  };
}

/**
 * Changes only a project that is already listed; for an unknown id the entries stay the same,
 * though the array is a new one.
 */
const withListedProject = (
  projects: readonly ListedProject[],
  projectId: string,
  fields: Partial<ListedProject>,
): readonly ListedProject[] =>
  projects.map((project) => (project.id === projectId ? { ...project, ...fields } : project));
