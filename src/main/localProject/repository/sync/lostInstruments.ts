import { editsTakenBackBy, type InstrumentReplacement } from "@corvane/agent";
import {
  type EngineProjectSnapshot,
  findTrack,
  isSameDevice,
  type ProjectOperation,
  playsSame,
  type TrackRecord,
  trackAfter,
} from "@corvane/project-ops";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { choosesInstrument, replacedInstrument } from "./carriedInstruments.ts";

/** What was chosen longer ago is more likely to have been replaced on purpose, perhaps by the same person. */
const RECENT_MS = 60 * 60 * 1000;

/** The instruments that were chosen or set up here, and in whose place others have just put theirs. */
export function findLostInstruments(
  store: LocalProjectStore,
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
): readonly InstrumentReplacement[] {
  const known = new Set(before.tracks);
  return after.tracks.flatMap((track) => {
    const former = known.has(track) ? undefined : findTrack(before, track.id);
    if (!former || isSameDevice(former, track)) return [];
    const edits = ownEdits(store, before.projectId, former.id);
    const isSetUp = edits.some(({ ops, isTurn }) => isTurn && ops.some((op) => isHeardIn(former, op)));
    const isLost = isSetUp || edits.some(({ ops }) => ops.some((op) => isChoiceOf(former, op)));
    return isLost ? { ...replacedInstrument(track, former, track), ...(isSetUp && { isSetUp }) } : [];
  });
}

function ownEdits(store: LocalProjectStore, projectId: string, trackId: string) {
  const query = statement<{ client_op_id: string; ops_json: string }>(
    store,
    `SELECT client_op_id, ops_json FROM project_operation_log
     WHERE project_id = ? AND status = 'confirmed' AND created_at > ? AND instr(ops_json, ?) > 0`,
  );
  return query.all(projectId, Date.now() - RECENT_MS, trackId).map(({ client_op_id: id, ops_json: text }) => {
    const ops = (JSON.parse(text) as ProjectOperation[]).filter((op) => "trackId" in op && op.trackId === trackId);
    // A choice brings the preset's own settings along.
    return { ops, isTurn: editsTakenBackBy(id, []).length === 0 && !ops.some(choosesInstrument) };
  });
}

function isChoiceOf({ presetId, instrumentId }: TrackRecord, op: ProjectOperation): boolean {
  if (!choosesInstrument(op)) return false;
  const chosen = op.type === "track.update" ? op.updates : op;
  return "presetId" in chosen
    ? chosen.presetId === presetId
    : "instrumentId" in chosen && chosen.instrumentId === instrumentId;
}

/** Whether it turned something at the synth that still stands so. What samplers and kits have to turn stays with the track. */
function isHeardIn(track: TrackRecord, op: ProjectOperation): boolean {
  if (track.deviceKind !== "synth" || !TURNS.has(op.type)) return false;
  const turned = trackAfter(track, [op]);
  return turned !== undefined && playsSame(track, track.instrumentSource, turned.instrumentSource);
}

const TURNS: ReadonlySet<string> = new Set(["device.setParam", "device.setParams", "device.applyPatch"]);
