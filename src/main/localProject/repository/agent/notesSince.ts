import type { NotesSince } from "@corvane/agent";
import type { ProjectOperation } from "@corvane/project-ops";
import { RESOLVED_COMMAND_METADATA_KEY } from "../edits/resolvedCommandTally.ts";
import { type Connected, statement } from "../statement.ts";
import { AGENT_REVERT_METADATA_KEY } from "./agentRevertMetadata.ts";

interface LoggedNotes {
  readonly clipId: string;
  readonly ravoscript: string;
  readonly localSequence: number;
}

/**
 * What was written in clips after the given place in the log, the earlier first: nothing when the meter was changed, too, and
 * nothing before the last undo or redo, of the agent's work or any other. What was undone and done again would count as somebody's
 * new notes.
 */
export function readNotesSince(store: Connected, projectId: string, localSequence: number): readonly LoggedNotes[] {
  const query = statement<{ place: number; ops_json: string; is_undo: number }>(
    store,
    `SELECT local_sequence AS place, ops_json, instr(metadata_json, ?) + instr(metadata_json, ?) > 0 AS is_undo
     FROM project_operation_log
     WHERE project_id = ? AND local_sequence > ? AND status <> 'tombstoned'
       AND (instr(ops_json, '"ravoscript"') > 0 OR instr(ops_json, '"timeSignature"') > 0)
     ORDER BY local_sequence`,
  );
  const entries = query
    .all(`"${AGENT_REVERT_METADATA_KEY}"`, `"${RESOLVED_COMMAND_METADATA_KEY}"`, projectId, localSequence)
    .map(({ place, ops_json, is_undo }) => ({
      place,
      ops: JSON.parse(ops_json) as ProjectOperation[],
      isUndo: is_undo === 1,
    }));
  const isInOtherMeter = entries.some(({ ops }) =>
    ops.some((op) => op.type === "project.update" && op.updates.timeSignature !== undefined),
  );
  if (isInOtherMeter) return [];
  const first = Math.max(
    0,
    entries.findLastIndex(({ isUndo }) => isUndo),
  );
  return entries.slice(first).flatMap(({ place, ops }) =>
    ops.flatMap((op): LoggedNotes[] => {
      if (op.type !== "clip.update" && op.type !== "clip.content.replace") return [];
      const { ravoscript } = op.type === "clip.update" ? op.patch : op;
      return ravoscript === undefined ? [] : [{ clipId: op.clipId, ravoscript, localSequence: place }];
    }),
  );
}

export function notesBetween(written: readonly LoggedNotes[], from: number, to = Number.POSITIVE_INFINITY): NotesSince {
  const later = written.filter(({ localSequence }) => from < localSequence && localSequence < to);
  const byClip = Map.groupBy(later, ({ clipId }) => clipId);
  return new Map(Array.from(byClip, ([id, notes]) => [id, notes.map(({ ravoscript }) => ravoscript)]));
}
