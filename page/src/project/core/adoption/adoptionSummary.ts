/*
 * Compares two states of a project and sums up which tracks and clips were added, changed or
 * deleted, and whether playback, automation, track order or metadata are affected. Entities come
 * from the accepted states when these are given, otherwise from the shown views, while the track
 * order is taken from the views in both cases. Comparison goes by object identity, so unchanged
 * entities must keep their objects from one state to the next.
 */
import type { ClipRecord, TrackRecord } from "@corvane/project-ops";
import type { AppView } from "../../../appState/appView.ts";
import { createEventChannel } from "../../../store/eventChannel.ts";
import type { AcceptedWorkingState } from "../projection/acceptedWorkingState.ts";
import { sameIfEqual } from "../projection/keepIdentity.ts";
import { idsToCompare } from "../projection/layeredMap.ts";
import { isClipPlaybackChanged } from "./clipPlayback.ts";

/** A whole state from the store, what one change did, or changes on their way that are shown or shown no longer. */
export type AdoptionSource = "authoritative" | "transition" | "intent";

export interface ProjectAdoptionSummary {
  readonly projectId: string;
  readonly source: AdoptionSource;
  /** `"boot"`, `"projection-repair"`, … */
  readonly reason?: string;
  /**
   * Holds added tracks as well as changed ones; the clip list below works the same way.
   */
  readonly upsertedTrackIds: readonly string[];
  readonly deletedTrackIds: readonly string[];
  readonly upsertedClipIds: readonly string[];
  readonly deletedClipIds: readonly string[];
  /** Clips whose change can be heard. */
  readonly playableClipIds: readonly string[];
  readonly automationChanged: boolean;
  readonly trackListChanged: boolean;
  readonly projectMetadataChanged: boolean;
}

export const projectAdoptions = createEventChannel<ProjectAdoptionSummary>("projectAdoption");
/** Tells of every new state of the open project that the store has. */
export const onProjectAdoption = projectAdoptions.on;

export interface AcceptedChange {
  readonly before: AcceptedWorkingState | null;
  readonly after: AcceptedWorkingState;
}

/**
 * The views are needed even when accepted is given, since the track order is read from them.
 */
interface Adoption extends Pick<ProjectAdoptionSummary, "projectId" | "source" | "reason" | "projectMetadataChanged"> {
  readonly before: AppView;
  readonly after: AppView;
  /** Absent when only what is on its way has changed. */
  readonly accepted?: AcceptedChange;
}

export function summarizeAdoption(adoption: Adoption): ProjectAdoptionSummary {
  const { projectId, source, reason, projectMetadataChanged, accepted } = adoption;
  // With an accepted change the stored states are compared, so edits shown but not yet accepted
  // don't count. A first state has no predecessor and is compared with nothing, which makes its
  // tracks and clips upserted.
  const [before, after] = accepted
    ? [accepted.before ?? NOTHING, accepted.after]
    : [adoption.before.entities, adoption.after.entities];
  const tracks = compareEntities<TrackRecord>(before.tracks, after.tracks);
  const clips = compareEntities<ClipRecord>(before.clips, after.clips);
  const [oldOrder, newOrder] = [adoption.before, adoption.after].map((view) => projectTrackIds(view, projectId));
  // Deleted clips are tested for playback too, with undefined as their new record. Automation can
  // change only with an accepted state, and a first one counts as a change. For the track list,
  // sameIfEqual hands back the old array when the order is equal, so another reference means a
  // real change.
  return {
    projectId,
    source,
    ...(reason !== undefined && { reason }),
    upsertedTrackIds: tracks.upserted,
    deletedTrackIds: tracks.deleted,
    upsertedClipIds: clips.upserted,
    deletedClipIds: clips.deleted,
    playableClipIds: [...clips.upserted, ...clips.deleted].filter((id) =>
      isClipPlaybackChanged(before.clips.get(id), after.clips.get(id)),
    ),
    automationChanged:
      accepted !== undefined &&
      (accepted.before?.automationLanes !== accepted.after.automationLanes ||
        accepted.before.masterAutomationLaneIds !== accepted.after.masterAutomationLaneIds),
    trackListChanged: sameIfEqual(oldOrder, newOrder) !== oldOrder,
    projectMetadataChanged,
  };
}

/**
 * A project without a list gives an empty one, so callers needn't handle a missing project.
 */
export const projectTrackIds = ({ lists }: Pick<AppView, "lists">, projectId: string): readonly string[] =>
  lists.tracksByProject.get(projectId) ?? [];

const NOTHING: Pick<AcceptedWorkingState, "tracks" | "clips"> = { tracks: new Map(), clips: new Map() };

function compareEntities<Entity extends object>(
  before: ReadonlyMap<string, Entity>,
  after: ReadonlyMap<string, Entity>,
): { readonly upserted: string[]; readonly deleted: string[] } {
  // The same map can't hold a difference, which spares the walk through its ids.
  if (before === after) return { upserted: [], deleted: [] };
  // From a: A1, b: B to a: A2, c: C, the ids a and c are upserted and b is deleted. A record that
  // was rebuilt with equal content still counts as changed.
  const changed = Array.from(idsToCompare(before, after)).filter((id) => before.get(id) !== after.get(id));
  return { upserted: changed.filter((id) => after.has(id)), deleted: changed.filter((id) => !after.has(id)) };
}
