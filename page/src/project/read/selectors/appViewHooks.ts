/*
 * Gives React components values picked from the app's view. The hooks here rest on
 * `useAppViewSelector`, which subscribes to the view, runs a selector on it and holds on to the
 * earlier value while the new one counts as equal. The selectors therefore have to return stable
 * references, or come with an `isEqual` of their own; otherwise each new view renders the
 * component again.
 */
import type {
  AutomationLaneRecord,
  ClipRecord,
  ConfirmedRevision,
  TrackRecord,
  WorkingGeneration,
} from "@corvane/project-ops";
import { type AutomationRecordingMode, DEFAULT_AUTOMATION_RECORDING_MODE } from "@corvane/sound-catalog";
import { useRef, useSyncExternalStore } from "react";
import { type AppView, getAppView, subscribeAppViewChanges } from "../../../appState/appView.ts";
import { hasSameItems, listedEntities } from "../listedEntities.ts";
import { getWorkingGeneration, type ProjectView, selectProjectView } from "./projectView.ts";
import { selectedTrackIdsOf } from "./trackListSelection.ts";

/**
 * Holds the inputs beside the value, so that a selected `undefined` is remembered like any other
 * value.
 */
interface LatestSelection<Selected> {
  readonly view: AppView;
  readonly select: (view: AppView) => Selected;
  readonly value: Selected;
}

/** One value of all that editors read. The component renders again only when that value has changed. */
export function useAppViewSelector<Selected>(
  select: (view: AppView) => Selected,
  isEqual: (one: Selected, other: Selected) => boolean = Object.is,
): Selected {
  const latest = useRef<LatestSelection<Selected> | null>(null);
  // React calls this function more than once for a render and compares the answers with
  // `Object.is`, so the same view must give the same reference. `subscribeAppViewChanges` is
  // passed as it is: a function made on each render would make React subscribe anew each time.
  return useSyncExternalStore(subscribeAppViewChanges, () => {
    const view = getAppView();
    const last = latest.current;
    // An inline selector is a new function on each render and misses here once per render; a
    // selector defined outside the component also hits across renders.
    if (last?.view === view && last.select === select) return last.value;
    const next = select(view);
    // Equal content keeps the old reference, which is what lets React skip the render.
    const value = last && isEqual(last.value, next) ? last.value : next;
    // Stored even when the old value is kept, so that the next call with this view needs no
    // comparison.
    latest.current = { view, select, value };
    return value;
  });
}

/**
 * Without `isEqual`, the default `Object.is` still applies, since a default parameter also stands
 * in for an `undefined` that is passed on.
 */
export const useProjectViewSelector = <Selected>(
  select: (view: ProjectView) => Selected,
  isEqual?: (one: Selected, other: Selected) => boolean,
): Selected => useAppViewSelector((view) => select(selectProjectView(view)), isEqual);

/** What can be seen of the project. */
type ShownProjectView = Omit<ProjectView, "confirmedRevision" | "workingGeneration">;

/** Renders again only when something can be seen to have changed: most answers of the store confirm what is shown. */
export const useProjectView = (): ShownProjectView => useAppViewSelector(selectProjectView, looksTheSame);

function looksTheSame(one: ProjectView, other: ProjectView): boolean {
  // These two parts don't count as a change, so the view that is kept may hold old ones. That is
  // why `ShownProjectView` doesn't offer them; they have hooks of their own below.
  const { confirmedRevision, workingGeneration, ...shown } = one;
  return (Object.keys(shown) as (keyof ShownProjectView)[]).every((part) => one[part] === other[part]);
}

/**
 * One shared array: a fresh `[]` for each call would never be the same as the last one, and would
 * render again with each new view.
 */
const NO_IDS: readonly string[] = Object.freeze([]);

export const useProjectTrackIds = (): readonly string[] => useAppViewSelector(projectTrackIdsOf);

/** False while the open project is still being read: it only looks empty. With none open there is nothing to read. */
export const useIsProjectRead = (): boolean =>
  useAppViewSelector(({ projectId, lists }) => projectId === "" || lists.tracksByProject.has(projectId));

const projectTrackIdsOf = ({ projectId, lists }: AppView): readonly string[] =>
  lists.tracksByProject.get(projectId) ?? NO_IDS;

/**
 * No `isEqual` is given, so whether the component renders again depends on `listedEntities`
 * returning the same array.
 */
export const useProjectTracks = (): readonly TrackRecord[] =>
  useAppViewSelector((view) => listedEntities(view.entities.tracks, projectTrackIdsOf(view)));

export const useTrack = (trackId: string | null | undefined): TrackRecord | undefined =>
  useAppViewSelector(({ entities }) => (trackId ? entities.tracks.get(trackId) : undefined));

export const useClip = (clipId: string | null | undefined): ClipRecord | undefined =>
  useAppViewSelector(({ entities }) => (clipId ? entities.clips.get(clipId) : undefined));

export const useTrackClipIds = (trackId: string): readonly string[] =>
  useAppViewSelector(({ lists }) => lists.clipsByTrack.get(trackId) ?? NO_IDS);

export const useTrackClips = (trackId: string): readonly ClipRecord[] =>
  useAppViewSelector(({ entities, lists }) => listedEntities(entities.clips, lists.clipsByTrack.get(trackId)));

/** The master's, when the track is null. */
export const useAutomationLanes = (trackId: string | null): readonly AutomationLaneRecord[] =>
  useAppViewSelector(({ entities, lists }) => {
    const ids = trackId === null ? lists.masterAutomationLaneIds : lists.automationLanesByTrack.get(trackId);
    return listedEntities(entities.automationLanes, ids);
  });

/**
 * A track that doesn't exist and a track without a mode both get the default.
 */
export const useTrackAutomationMode = (trackId: string): AutomationRecordingMode =>
  useAppViewSelector(
    ({ entities }) => entities.tracks.get(trackId)?.automationMode ?? DEFAULT_AUTOMATION_RECORDING_MODE,
  );

export const useConfirmedRevision = (): ConfirmedRevision =>
  useAppViewSelector(({ confirmedRevision }) => confirmedRevision);

export const useWorkingGeneration = (): WorkingGeneration => useAppViewSelector(getWorkingGeneration);

export const useSelectedTrackIds = (): readonly string[] => useAppViewSelector(selectedTrackIdsOf, hasSameItems);
