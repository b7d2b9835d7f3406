/*
 * Changes the automation mode of tracks, either for one track on request or for several when the
 * transport stops. Both paths end in writeModes, which submits one operation per track together
 * with a matching patch, all in a single submission. A refusal reaches the caller of the first,
 * while the second logs it and resolves.
 */
import type { AutomationRecordingMode } from "@corvane/sound-catalog";
import { getAppView } from "../../../appState/appView.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { type ProjectMutationOutcome, requireAcceptedChange } from "../../core/mutations/mutationOutcome.ts";
import { submitProjectOps } from "../../core/mutations/submitProjectMutation.ts";
import { listProjectTracks } from "../../read/selectors/projectMembership.ts";

export async function setTrackAutomationMode(
  trackId: string | null | undefined,
  mode: AutomationRecordingMode,
): Promise<void> {
  const { projectId, entities } = getAppView();
  // A track that isn't in the view has no mode to compare, so it passes this check and is still
  // submitted.
  if (!trackId || !projectId || entities.tracks.get(trackId)?.automationMode === mode) return;
  requireAcceptedChange(await writeModes(projectId, [{ trackId, mode }], `track:${trackId}:automationMode`));
}

/** Modes that write all the time would go on overwriting at the next start: they end with the transport. */
export async function persistTransportStopModes(): Promise<void> {
  const view = getAppView();
  const modes = listProjectTracks(view)
    .filter(({ automationMode }) => automationMode === "write" || automationMode === "latch")
    .map(({ id }) => ({ trackId: id, mode: "touch" as const }));
  // After a stop all such tracks are on "touch", so a second stop in a row submits nothing.
  if (modes.length === 0) return;
  try {
    requireAcceptedChange(await writeModes(view.projectId, modes));
  } catch (error) {
    pageLogger.error("[AutomationRecording] Failed to persist transport-stop mode transitions:", error);
  }
}

function writeModes(
  projectId: string,
  modes: readonly { readonly trackId: string; readonly mode: AutomationRecordingMode }[],
  coalesceKey?: string,
): Promise<ProjectMutationOutcome> {
  // One operation for each entry, in the order given.
  const ops = modes.map((each) => ({ type: "automation.mode.set", ...each }) as const);
  const tracks = Object.fromEntries(modes.map(({ trackId, mode }) => [trackId, { automationMode: mode }]));
  return submitProjectOps(projectId, ops, { tracks }, { coalesceKey });
}
