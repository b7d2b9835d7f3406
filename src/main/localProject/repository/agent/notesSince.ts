import { type NotesSince, notesWrittenBy } from "@corvane/agent";
import type { ProjectOperation } from "@corvane/project-ops";
import type { HistoryStepCache } from "../edits/historyStepCache.ts";
import { RESOLVED_COMMAND_METADATA_KEY } from "../edits/resolvedCommandTally.ts";
import { type Connected, statement } from "../statement.ts";
import { AGENT_REVERT_METADATA_KEY } from "./agentRevertMetadata.ts";

interface RememberedLog extends Connected {
  readonly historySteps: HistoryStepCache;
}

interface LoggedNotes {
  readonly clipId: string;
  readonly ravoscript: string;
  /** Others' notes lie half a place behind the entry of this device on which they were written. */
  readonly localSequence: number;
}

/**
 * What was written in clips after the entry at the given place in the log, in the order in which the project has it: others'
 * work that came in later may lie under the entry. It is nothing when the meter was changed, too, and nothing before the last
 * undo or redo, of the agent's work or any other. What was undone and done again would count as somebody's new notes. Edits by
 * hand that follow each other are one entry: as long as the studio runs, each of them is told apart.
 */
export function readNotesSince(store: RememberedLog, projectId: string, localSequence: number): readonly LoggedNotes[] {
  const query = statement<{
    place: number;
    is_remote: number;
    ops_json: string;
    is_undo: number;
    requests_json: string;
  }>(
    store,
    `SELECT local_sequence AS place, status = 'remote' AS is_remote, ops_json,
       instr(metadata_json, ?) + instr(metadata_json, ?) > 0 AS is_undo,
       (SELECT json_group_array(key.client_op_id ORDER BY key.rowid) FROM client_operation_keys AS key
        WHERE key.operation_id = log.id) AS requests_json
     FROM project_operation_log AS log
     WHERE project_id = ? AND local_sequence >= ? AND status <> 'tombstoned'
       AND (local_sequence = ? OR instr(ops_json, '"ravoscript"') > 0 OR instr(ops_json, '"timeSignature"') > 0)
     ORDER BY status IN ('pending', 'conflict'), remote_revision, local_sequence`,
  );
  const keys = [AGENT_REVERT_METADATA_KEY, RESOLVED_COMMAND_METADATA_KEY].map((key) => `"${key}"`);
  const rows = query.all(...keys, projectId, localSequence, localSequence);
  const later = rows.slice(rows.findIndex(({ place }) => place === localSequence) + 1);
  let own = localSequence;
  const entries = later.map(({ place, is_remote, ops_json, is_undo, requests_json }) => {
    if (!is_remote) own = place;
    return {
      place: is_remote ? own + 0.5 : own,
      // What the last one has left is what the entry writes.
      earlierRequests: (JSON.parse(requests_json) as string[]).slice(0, -1),
      ops: JSON.parse(ops_json) as ProjectOperation[],
      isUndo: is_undo === 1,
    };
  });
  const isInOtherMeter = entries.some(({ ops }) =>
    ops.some((op) => op.type === "project.update" && op.updates.timeSignature !== undefined),
  );
  if (isInOtherMeter) return [];
  const first = Math.max(
    0,
    entries.findLastIndex(({ isUndo }) => isUndo),
  );
  return entries.slice(first).flatMap(({ place, ops, earlierRequests }) =>
    ops.flatMap((op): LoggedNotes[] => {
      if (op.type !== "clip.update" && op.type !== "clip.content.replace") return [];
      const { ravoscript } = op.type === "clip.update" ? op.patch : op;
      // What an undo writes before its last text only says what it takes back.
      if (ravoscript === undefined || ops.findLast((each) => notesWrittenBy(each)?.clipId === op.clipId) !== op)
        return [];
      const earlier = earlierRequests.flatMap(
        (request) => store.historySteps.recall(projectId, request)?.after.clips[op.clipId]?.ravoscript ?? [],
      );
      return [...earlier, ravoscript].map((text) => ({ clipId: op.clipId, ravoscript: text, localSequence: place }));
    }),
  );
}

/** Those of each clip that were written behind the one place, and before the place that ends it. */
export function notesBetween(
  written: readonly LoggedNotes[],
  from: number,
  endOf: (clipId: string) => number,
): NotesSince {
  const later = written.filter(({ clipId, localSequence }) => from < localSequence && localSequence < endOf(clipId));
  const byClip = Map.groupBy(later, ({ clipId }) => clipId);
  return new Map(Array.from(byClip, ([id, notes]) => [id, notes.map(({ ravoscript }) => ravoscript)]));
}
