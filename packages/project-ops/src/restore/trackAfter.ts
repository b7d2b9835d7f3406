import { applyProjectOperations } from "../engine.ts";
import { ProjectOpError } from "../errors.ts";
import type { ProjectOperation } from "../operationForms.ts";
import type { TrackRecord } from "../records.ts";

/** What the operations make of the track, as if it were alone in its project; none when they are refused. */
export function trackAfter(track: TrackRecord, operations: readonly ProjectOperation[]): TrackRecord | undefined {
  if (operations.length === 0) return track;
  const project = { id: track.id, name: "", revision: 0 };
  const alone = { projectId: track.id, revision: 0, project, tracks: [track], clips: [] };
  try {
    return applyProjectOperations(alone, operations).snapshot.tracks[0];
  } catch (error) {
    if (error instanceof ProjectOpError) return undefined;
    throw error;
  }
}
