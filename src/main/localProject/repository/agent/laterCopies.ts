import { editsTakenBackBy } from "@corvane/agent";
import { beatsToBarBeatParts } from "@corvane/midi-shared";
import {
  type ClipRecord,
  createdIds,
  type EngineProjectSnapshot,
  findTrack,
  type ProjectOperation,
  valuesEqual,
} from "@corvane/project-ops";
import { RESOLVED_COMMAND_METADATA_KEY } from "../edits/resolvedCommandTally.ts";
import { type Connected, statement } from "../statement.ts";
import { AGENT_REVERT_METADATA_KEY } from "./agentRevertMetadata.ts";
import type { LoggedReceipt } from "./withoutUndone.ts";

/**
 * Where clips lie that were copied since from what the changes had made, and still play that once the changes are taken back:
 * bars in another key, say, in the middle of the song.
 */
export function findLaterCopies(
  store: Connected,
  changes: readonly LoggedReceipt[],
  reached: EngineProjectSnapshot,
): readonly string[] {
  const { projectId, project, clips } = reached;
  const changed = changes.flatMap(({ inverse: { beforeSnapshots: before, afterSnapshots: after } }) =>
    Object.values(after.clips)
      .map((clip) => ({ clip, former: before.clips[clip.id] }))
      .filter(({ clip, former }) => (clip.asset || clip.ravoscript.trim()) && !(former && playTheSame(former, clip))),
  );
  if (changed.length === 0) return [];
  // An undo creates clips, too, but only such as had been there.
  const query = statement<{ ops_json: string; client_op_id: string | null }>(
    store,
    `SELECT ops_json, client_op_id FROM project_operation_log
     WHERE project_id = ? AND local_sequence > ? AND status <> 'tombstoned'
       AND coalesce(instr(metadata_json, ?) + instr(metadata_json, ?), 0) = 0
       AND (instr(ops_json, '"clip.create"') > 0 OR instr(ops_json, '"clip.split"') > 0
         OR instr(ops_json, '.duplicate"') > 0)`,
  );
  const first = Math.min(...changes.map(({ localSequence }) => localSequence));
  const since = query.all(projectId, first, `"${RESOLVED_COMMAND_METADATA_KEY}"`, `"${AGENT_REVERT_METADATA_KEY}"`);
  const made = new Set(
    since
      .filter(({ client_op_id }) => !client_op_id || !isUndoOfKnown(store, projectId, client_op_id))
      .flatMap(({ ops_json }) => (JSON.parse(ops_json) as ProjectOperation[]).flatMap(createdIds)),
  );
  // What the changes had only copied, or brought back, was in the song without them.
  const { later = [], own = [] } = Object.groupBy(clips, ({ id }) => (made.has(id) ? "later" : "own"));
  const stays = (copy: ClipRecord, areSame: typeof playTheSame) =>
    changed.some(({ clip, former }) => areSame(clip, copy) && !(former && areSame(former, clip))) &&
    !own.some((clip) => areSame(clip, copy));
  return later
    .filter((copy) => stays(copy, playTheSame) || stays(copy, soundAlike))
    .map(({ name, trackId, startBeat }) => {
      const { bar } = beatsToBarBeatParts(startBeat, project.timeSignature ?? undefined);
      return `"${name}" in bar ${bar} of "${findTrack(reached, trackId)?.name}"`;
    });
}

/** Another person's undo says so in its id alone. Where what it names was never sent, it makes a copy that is new here. */
function isUndoOfKnown(store: Connected, projectId: string, clientOpId: string): boolean {
  if (editsTakenBackBy(clientOpId, []).length === 0) return false;
  const query = statement<{ id: string }>(
    store,
    "SELECT client_op_id AS id FROM project_operation_log WHERE project_id = ? AND client_op_id IS NOT NULL",
  );
  const known = query.all(projectId).map(({ id }) => id);
  return editsTakenBackBy(clientOpId, known).some((id) => known.includes(id));
}

/** Whether both play the same notes, or the same recording as loud and in the same direction: one may have been cut since. */
const soundAlike = (one: ClipRecord, other: ClipRecord): boolean =>
  one.ravoscript === other.ravoscript &&
  one.asset?.assetId === other.asset?.assetId &&
  one.audioState?.gainDb === other.audioState?.gainDb &&
  one.audioState?.reversed === other.audioState?.reversed;

const playTheSame = (one: ClipRecord, other: ClipRecord): boolean =>
  soundAlike(one, other) && valuesEqual(one.audioState ?? null, other.audioState ?? null);
