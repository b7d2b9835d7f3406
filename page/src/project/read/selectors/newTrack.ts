import type { ProjectOperation, TrackRecord } from "@corvane/project-ops";
import { batchAppViewUpdates, getAppView } from "../../../appState/appView.ts";
import { projectMetadataPublisher } from "../../../appState/projectMetadataPublisher.ts";
import { restoreTrackSelection, selectSingleTrack, snapshotTrackSelection } from "../../../appState/selectionRepair.ts";
import { focusTrackAndClip } from "../../../appState/selectionSlice.ts";
import type { IntentPatch } from "../../core/changeIntent.ts";
import { requireAcceptedChange } from "../../core/mutations/mutationOutcome.ts";
import { submitProjectOps } from "../../core/mutations/submitProjectMutation.ts";
import { projectTrackWithInstrument } from "../../core/projection/projectedTrack.ts";
import type { TracksView } from "./projectMembership.ts";

/** Names that are counted: `{ base: "Track", pattern: /^Track(?:\s+(\d+))?$/ }`. */
export interface NameFamily {
  readonly base: string;
  readonly pattern: RegExp;
}

/** "Bass 2" beside "Bass" and "Bass 1"; a name of the family gets the number after the highest. */
export function allocateTrackName(
  { entities }: Pick<TracksView, "entities">,
  projectId: string,
  requested: string,
  { base, pattern }: NameFamily,
): string {
  const names = Array.from(entities.tracks.values()).flatMap((track) =>
    track.projectId === projectId ? [track.name] : [],
  );
  if (pattern.test(requested)) {
    const numbers = names.flatMap((name) => {
      const match = pattern.exec(name);
      return match ? [Number(match[1] ?? 1)] : [];
    });
    return `${base} ${numbers.reduce((highest, number) => Math.max(highest, number), 0) + 1}`;
  }
  if (!names.includes(requested)) return requested;
  let number = 1;
  while (names.includes(`${requested} ${number}`)) number += 1;
  return `${requested} ${number}`;
}

export interface NewTrack {
  readonly ops: readonly ProjectOperation[];
  readonly intent: IntentPatch;
  readonly track: TrackRecord;
  readonly initialClipId: string | null;
}

/** Creates a track and selects it at once. When it is refused, what was selected before is selected again. */
export async function commitNewTrack({ ops, intent, track, initialClipId }: NewTrack): Promise<TrackRecord> {
  const { projectId, trackId, activeClipId } = getAppView();
  const selection = snapshotTrackSelection();
  const isStillOpen = () => getAppView().projectId === projectId;

  projectMetadataPublisher.setProjectLoading(true);
  try {
    const submission = submitProjectOps(projectId, ops, intent);
    showTrack(track.id, initialClipId);
    requireAcceptedChange(await submission);
  } catch (error) {
    if (isStillOpen()) {
      batchAppViewUpdates(() => {
        focusTrackAndClip(getAppView(), { trackId, activeClipId });
        restoreTrackSelection(selection);
      });
    }
    throw error;
  } finally {
    if (isStillOpen()) projectMetadataPublisher.setProjectLoading(false);
  }
  const { entities, lists } = getAppView();
  if (isStillOpen()) showTrack(track.id, lists.clipsByTrack.get(track.id)?.[0] ?? initialClipId);
  return entities.tracks.get(track.id) ?? projectTrackWithInstrument(projectId, track);
}

function showTrack(trackId: string, activeClipId: string | null): void {
  batchAppViewUpdates(() => {
    focusTrackAndClip(getAppView(), { trackId, activeClipId });
    selectSingleTrack(trackId);
  });
}
