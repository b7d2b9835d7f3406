import { type NotesSince, notesWrittenBy, takeBackFromEach } from "@corvane/agent";
import type { ProjectOperation } from "@corvane/project-ops";
import type { HistoryStepCache } from "../edits/historyStepCache.ts";
import { RESOLVED_COMMAND_METADATA_KEY } from "../edits/resolvedCommandTally.ts";
import { type Connected, statement } from "../statement.ts";
import { wasThereAt } from "./committedAgentChanges.ts";
import type { UndoneReceipt } from "./withoutUndone.ts";

export interface RememberedLog extends Connected {
  readonly historySteps: HistoryStepCache;
}

export interface LoggedNotes {
  readonly clipId: string;
  readonly ravoscript: string;
  /** Others' notes lie half a place behind the entry of this device on which they were written. */
  readonly localSequence: number;
  /** Of an undo or redo by hand: what was undone and done again would count as somebody's new notes. */
  readonly isUndo: boolean;
}

/**
 * What was written in clips after the entry at the given place in the log, and after the last change of the meter, in the order
 * in which the project has it: others' work that came in later may lie under the entry. Edits by hand that follow each other are
 * one entry: as long as the studio runs, each of them is told apart.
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
       instr(metadata_json, ?) > 0 AS is_undo,
       (SELECT json_group_array(key.client_op_id ORDER BY key.rowid) FROM client_operation_keys AS key
        WHERE key.operation_id = log.id) AS requests_json
     FROM project_operation_log AS log
     WHERE project_id = ? AND local_sequence >= ? AND status <> 'tombstoned'
       AND (local_sequence = ? OR instr(ops_json, '"ravoscript"') > 0 OR instr(ops_json, '"timeSignature"') > 0)
     ORDER BY status IN ('pending', 'conflict'), remote_revision, local_sequence`,
  );
  const rows = query.all(`"${RESOLVED_COMMAND_METADATA_KEY}"`, projectId, localSequence, localSequence);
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
  const isMeterChange = (op: ProjectOperation) =>
    op.type === "project.update" && op.updates.timeSignature !== undefined;
  const first = entries.findLastIndex(({ ops }) => ops.some(isMeterChange)) + 1;
  return entries.slice(first).flatMap(({ place, ops, earlierRequests, isUndo }) =>
    ops.flatMap((op): LoggedNotes[] => {
      if (op.type !== "clip.update" && op.type !== "clip.content.replace") return [];
      const { ravoscript } = op.type === "clip.update" ? op.patch : op;
      // What an undo writes before its last text only says what it takes back.
      if (ravoscript === undefined || ops.findLast((each) => notesWrittenBy(each)?.clipId === op.clipId) !== op)
        return [];
      const earlier = earlierRequests.flatMap(
        (request) => store.historySteps.recall(projectId, request)?.after.clips[op.clipId]?.ravoscript ?? [],
      );
      return [...earlier, ravoscript].map((text) => ({
        clipId: op.clipId,
        ravoscript: text,
        localSequence: place,
        isUndo,
      }));
    }),
  );
}

/** Those of each clip that were written behind the one place, and before the place that ends it, but for what doesn't count. */
export function notesBetween(
  written: readonly LoggedNotes[],
  from: number,
  endOf: (clipId: string) => number,
): NotesSince {
  const later = written.filter(({ clipId, localSequence }) => from < localSequence && localSequence < endOf(clipId));
  const byClip = Map.groupBy(later, ({ clipId }) => clipId);
  return new Map(
    Array.from(byClip, ([id, notes]) => {
      const counting = notes.slice(findStarts(notes).at(-1));
      return [id, counting.map(({ ravoscript }) => ravoscript)];
    }),
  );
}

/** Nothing counts that lies before an undo, unless that has led back to what was there before. */
function findStarts(notes: readonly LoggedNotes[]): readonly number[] {
  const texts = notes.map(({ ravoscript }) => ravoscript);
  const undos = notes.flatMap(({ isUndo, ravoscript }, index) =>
    isUndo && index > 0 && texts.indexOf(ravoscript) === index ? index : [],
  );
  return [0, ...undos];
}

/** What would have been written, had a change never been made that was taken back since. */
export function logWithout(
  written: readonly LoggedNotes[],
  undone: UndoneReceipt,
  presentMeter: string,
): readonly LoggedNotes[] {
  const { inverse, localSequence, meter } = undone;
  const { beforeSnapshots: before, afterSnapshots: after } = inverse;
  if (meter && (meter.before !== presentMeter || meter.after !== presentMeter)) return written;
  const under = written.filter(
    (notes) => localSequence <= notes.localSequence && wasThereAt(notes.localSequence, undone),
  );
  const without = new Map<LoggedNotes, string>();
  for (const [id, notes] of Map.groupBy(under, ({ clipId }) => clipId)) {
    const [found, left] = [before.clips[id]?.ravoscript, after.clips[id]?.ravoscript];
    if (found === undefined || left === undefined || found === left) continue;
    const starts = findStarts(notes);
    for (const [index, start] of starts.entries()) {
      const since = notes.slice(start, starts[index + 1]);
      const texts = takeBackFromEach(found, [left, ...since.map(({ ravoscript }) => ravoscript)], presentMeter);
      for (const [place, each] of since.entries()) without.set(each, texts[place + 1]!);
    }
  }
  return written.map((notes) => ({ ...notes, ravoscript: without.get(notes) ?? notes.ravoscript }));
}
