// Stand-ins for parts of the studio that aren't built yet. Each goes when its part comes; this file goes with the last.

import type { ArrangementLayoutPort } from "@corvane/page/appState";
import { type NavigateToProject, projectStore } from "@corvane/page/project/catalog";
import type { PlatformAdapter } from "@corvane/page/session";

/** The arrangement's layout will keep the selected track of each project. Until then, a project opens on its newest one. */
export const forgetfulArrangementLayout: ArrangementLayoutPort = {
  rememberSelectedTrack: () => {},
  pruneTracks: () => {},
};

/** The chat will ask the user before a project is left in which an agent still works. Until then, none can. */
export const openProjectAtOnce: NavigateToProject = async (projectId, projectName, afterOpen) => {
  projectStore.getState().setProject(projectId, projectName);
  await afterOpen?.();
  return "completed";
};

const nothing = () => null;

/** The settings of the sound, of recording and of the editors come with their parts. */
export const UNBUILT_SECTIONS = { audio: nothing, recording: nothing, editor: nothing, layout: nothing };

export const isSectionBuilt = ({ id }: { readonly id: string }): boolean => !Object.hasOwn(UNBUILT_SECTIONS, id);

export const tellThatInstrumentsCome = (notify: PlatformAdapter["notify"]): void =>
  notify("info", "The page for instruments is still being built.");
