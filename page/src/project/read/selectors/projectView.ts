/*
 * Narrows the state of the whole page to the open project. A view is built once, kept with the
 * parts it was made of, and handed out again while those parts are the same objects, so a reader
 * can tell by identity whether anything changed. The two getters at the end differ only in the app
 * view they start from.
 */
import { type ConfirmedRevision, type WorkingGeneration, ZERO_WORKING_GENERATION } from "@corvane/project-ops";
import { type AppView, getAppView } from "../../../appState/appView.ts";
import type { ProjectEntities, ProjectLists } from "../../../appState/projectView.ts";
import { getWorkingAppView } from "../../core/projection/workingAppView.ts";

/** The open project alone: it changes only when the project does. */
export interface ProjectView extends ProjectEntities, Omit<ProjectLists, "tracksByProject"> {
  readonly projectId: string;
  readonly trackOrder: readonly string[];
  readonly trackIdsByProject: ProjectLists["tracksByProject"];
  readonly confirmedRevision: ConfirmedRevision;
  readonly workingGeneration: WorkingGeneration;
}

const NO_TRACKS: readonly string[] = Object.freeze([]);

interface BuiltView {
  readonly from: readonly unknown[];
  readonly view: ProjectView;
}

/**
 * The clip lists are the key, so they need no place among the compared parts, and an entry goes
 * when its lists do. Each map of lists holds one view, the last one built for it.
 */
const built = new WeakMap<AppView["lists"]["clipsByTrack"], BuiltView>();

/** The same object for as long as nothing of the project has changed, whatever else the page does. */
export function selectProjectView(view: AppView): ProjectView {
  const { projectId, entities, lists, confirmedRevision, workingGenerationByProject } = view;
  // Whatever the view carries must be compared here or be the key; otherwise a change to it would
  // return the old view. The order is the same in each call, since parts are matched by index.
  const from = [
    projectId,
    ...[entities.tracks, entities.clips, entities.automationLanes],
    ...[lists.tracksByProject, lists.automationLanesByTrack, lists.masterAutomationLaneIds],
    ...[confirmedRevision, workingGenerationByProject],
  ];
  const known = built.get(lists.clipsByTrack);
  if (known?.from.every((part, index) => part === from[index])) return known.view;
  const { tracksByProject, ...ownLists } = lists;
  const projectView: ProjectView = {
    projectId,
    ...entities,
    ...ownLists,
    trackOrder: tracksByProject.get(projectId) ?? NO_TRACKS,
    trackIdsByProject: tracksByProject,
    confirmedRevision,
    workingGeneration: getWorkingGeneration(view),
  };
  built.set(lists.clipsByTrack, { from, view: projectView });
  return projectView;
}

export const getWorkingGeneration = ({
  projectId,
  workingGenerationByProject,
}: Pick<AppView, "projectId" | "workingGenerationByProject">): WorkingGeneration =>
  workingGenerationByProject.get(projectId) ?? ZERO_WORKING_GENERATION;

export const getProjectView = (): ProjectView => selectProjectView(getAppView());

/** Without what is still on its way to the store. */
export const getAcceptedProjectView = (): ProjectView => selectProjectView(getWorkingAppView());
