import type { InstrumentReplacement } from "@corvane/agent";
import {
  type EngineProjectSnapshot,
  findTrack,
  isSameDevice,
  type ProjectOperation,
  type TrackRecord,
} from "@corvane/project-ops";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { choosesInstrument, replacedInstrument } from "./carriedInstruments.ts";

/** What was chosen longer ago is more likely to have been replaced on purpose, perhaps by the same person. */
const RECENT_MS = 60 * 60 * 1000;

/** The instruments that were chosen here, and in whose place others have just put theirs. */
export function findLostInstruments(
  store: LocalProjectStore,
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
): readonly InstrumentReplacement[] {
  const known = new Set(before.tracks);
  return after.tracks.flatMap((track) => {
    const former = known.has(track) ? undefined : findTrack(before, track.id);
    const isLost = former && !isSameDevice(former, track) && wasChosenHere(store, before.projectId, former);
    return isLost ? replacedInstrument(track, former, track) : [];
  });
}

function wasChosenHere(
  store: LocalProjectStore,
  projectId: string,
  { id, presetId, instrumentId }: TrackRecord,
): boolean {
  const query = statement<{ ops_json: string }>(
    store,
    `SELECT ops_json FROM project_operation_log
     WHERE project_id = ? AND status = 'confirmed' AND created_at > ? AND instr(ops_json, ?) > 0`,
  );
  const isThisChoice = (op: ProjectOperation) => {
    if (!choosesInstrument(op) || !("trackId" in op) || op.trackId !== id) return false;
    const chosen = op.type === "track.update" ? op.updates : op;
    return "presetId" in chosen
      ? chosen.presetId === presetId
      : "instrumentId" in chosen && chosen.instrumentId === instrumentId;
  };
  return query
    .all(projectId, Date.now() - RECENT_MS, id)
    .some(({ ops_json: text }) => (JSON.parse(text) as ProjectOperation[]).some(isThisChoice));
}
