/*
 * Arms and disarms tracks for recording, and keeps note of those armed on this page. Changes made
 * here pass through submitRecordArmed, which notes them and then submits one update per track.
 * Arms set by the agent arrive as operations, so they are only noted and not submitted again.
 */
import type { ProjectOperation } from "@corvane/project-ops";
import { getAppView } from "../../../appState/appView.ts";
import { selectionStore } from "../../../appState/selectionSlice.ts";
import { tellIfUnsaved } from "../../core/commands/tellUnsavedSetting.ts";
import { type ProjectMutationOutcome, requireAcceptedChange } from "../../core/mutations/mutationOutcome.ts";
import { submitProjectOps } from "../../core/mutations/submitProjectMutation.ts";
import { armedHere, listArmedHere, listRecordArmedTrackIds } from "../../read/selectors/inputTracks.ts";

export async function setTrackRecordArmed(trackId: string | null | undefined, recordArmed: boolean): Promise<void> {
  // Asking for the state a track already has submits nothing and notes nothing.
  if (trackId && getAppView().projectId && isArmed(trackId) !== recordArmed) {
    requireAcceptedChange(await submitTrackArm(trackId, recordArmed));
  }
}

/** For a button, which nobody waits for: it says by itself when that couldn't be saved. */
export async function toggleTrackRecordArm(trackId: string): Promise<void> {
  if (getAppView().projectId) await tellIfUnsaved(submitTrackArm(trackId, !isArmed(trackId)));
}

export async function clearRecordArms(): Promise<void> {
  const view = getAppView();
  const armed = listRecordArmedTrackIds(view);
  if (armed.length === 0) return;
  // All tracks are disarmed in one submission, under a key of the project's own, apart from the
  // keys of single tracks.
  requireAcceptedChange(await submitRecordArmed(view.projectId, armed, false, `project:${view.projectId}:clearArmed`));
}

/** The agent arms a track for the user beside it. */
export function noteAgentArms(projectId: string, ops: readonly ProjectOperation[]): void {
  for (const op of ops) {
    // An update that leaves recordArmed out says nothing about arming, while false does count and
    // makes the track forgotten.
    if (op.type !== "track.update" || op.updates.recordArmed === undefined) continue;
    noteArms(projectId, [op.trackId], op.updates.recordArmed);
  }
}

function noteArms(projectId: string, trackIds: readonly string[], recordArmed: boolean): void {
  for (const trackId of trackIds) {
    if (!recordArmed) {
      armedHere.forget(trackId);
      continue;
    }
    const [last] = listArmedHere(projectId);
    // Places go on counting from the first entry listed: after place 4 comes 5, and with none
    // listed the first is 1. The list is read again for each track, so that several armed together
    // get different places.
    armedHere.keep(trackId, { projectId, trackId, place: 1 + (last?.place ?? 0) });
    // When several are armed at once, the last of them is the one to play.
    selectionStore.setState({ trackToPlay: trackId });
  }
}

const isArmed = (trackId: string): boolean => getAppView().entities.tracks.get(trackId)?.recordArmed === true;

const submitTrackArm = (trackId: string, recordArmed: boolean): Promise<ProjectMutationOutcome> =>
  submitRecordArmed(getAppView().projectId, [trackId], recordArmed, `track:${trackId}:recordArmed`);

function submitRecordArmed(
  projectId: string,
  trackIds: readonly string[],
  recordArmed: boolean,
  coalesceKey: string,
): Promise<ProjectMutationOutcome> {
  noteArms(projectId, trackIds, recordArmed);
  const ops = trackIds.map((trackId) => ({ type: "track.update", trackId, updates: { recordArmed } }) as const);
  const tracks = Object.fromEntries(trackIds.map((id) => [id, { recordArmed }]));
  return submitProjectOps(projectId, ops, { tracks }, { coalesceKey });
}
