import { normalizeHistoryMeter, notesWrittenBy, type ShownContent } from "@corvane/agent";
import { type ProjectOperation, settingsWrittenBy, sharedSettingsOf } from "@corvane/project-ops";
import { getProjectReplica } from "../../../appState/projectReplica.ts";
import { sessionMetadata } from "../adoption/projectMetadata.ts";
import { acceptedSessionState, type ProjectSession } from "../projectSession.ts";

/**
 * What the user has before them of the notes, points and settings that the operations write whole. By the time of their turn
 * the store may have others. Undefined when they write none.
 */
export function rememberShownContent(
  session: ProjectSession,
  operations: readonly ProjectOperation[],
): ShownContent | undefined {
  const accepted = acceptedSessionState(session);
  const metadata = sessionMetadata(session);
  const written = operations.flatMap((operation) => notesWrittenBy(operation) ?? []);
  const laneIds = operations.flatMap((op) => (op.type === "automation.points.replace" ? op.laneId : []));
  const set = operations.flatMap((operation) => settingsWrittenBy(operation) ?? []);
  const writesAny = written.length + laneIds.length + set.length > 0;
  // Whoever sets the meter has written the notes in the new one.
  if (!accepted || !metadata || !writesAny || operations.some(setsMeter)) return undefined;
  const { tracks, clips, automationLanes } = getProjectReplica().entities;
  const notes = written.flatMap(({ clipId }): [string, string][] => {
    const clip = clipId === undefined ? undefined : clips.get(clipId);
    return clip ? [[clip.id, clip.ravoscript]] : [];
  });
  const points = laneIds.flatMap((id) => {
    const lane = automationLanes.get(id);
    return lane ? [[id, lane.points] as const] : [];
  });
  const settings = set.flatMap(({ id }) => {
    const entity = tracks.get(id) ?? clips.get(id);
    return entity ? [[id, sharedSettingsOf(entity)] as const] : [];
  });
  return {
    revision: accepted.confirmedRevision,
    meter: normalizeHistoryMeter(metadata.timeSignature),
    notes: Object.fromEntries(notes),
    points: Object.fromEntries(points),
    settings: Object.fromEntries(settings),
  };
}

const setsMeter = (operation: ProjectOperation): boolean =>
  operation.type === "project.update" && operation.updates.timeSignature !== undefined;
