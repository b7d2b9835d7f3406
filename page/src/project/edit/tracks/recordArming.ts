import { getAppView } from "../../../appState/appView.ts";
import { requireAcceptedChange } from "../../core/mutations/mutationOutcome.ts";
import { submitProjectOps } from "../../core/mutations/submitProjectMutation.ts";
import { listRecordArmedTrackIds } from "../../read/selectors/inputTracks.ts";

export async function setTrackRecordArmed(trackId: string | null | undefined, recordArmed: boolean): Promise<void> {
  const { projectId } = getAppView();
  if (trackId && projectId && isArmed(trackId) !== recordArmed) {
    await writeRecordArmed(projectId, [trackId], recordArmed, `track:${trackId}:recordArmed`);
  }
}

export const toggleTrackRecordArm = (trackId: string): Promise<void> => setTrackRecordArmed(trackId, !isArmed(trackId));

export async function clearRecordArms(): Promise<void> {
  const view = getAppView();
  const armed = listRecordArmedTrackIds(view);
  if (armed.length > 0) await writeRecordArmed(view.projectId, armed, false, `project:${view.projectId}:clearArmed`);
}

const isArmed = (trackId: string): boolean => getAppView().entities.tracks.get(trackId)?.recordArmed === true;

async function writeRecordArmed(
  projectId: string,
  trackIds: readonly string[],
  recordArmed: boolean,
  coalesceKey: string,
): Promise<void> {
  const ops = trackIds.map((trackId) => ({ type: "track.update", trackId, updates: { recordArmed } }) as const);
  const tracks = Object.fromEntries(trackIds.map((id) => [id, { recordArmed }]));
  requireAcceptedChange(await submitProjectOps(projectId, ops, { tracks }, { coalesceKey }));
}
