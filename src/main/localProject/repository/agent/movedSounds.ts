import {
  type ClipRecord,
  type EngineProjectSnapshot,
  findClip,
  type ProjectOperation,
  type ProjectTempo,
  secondsToAudioBeats,
  selectById,
} from "@corvane/project-ops";
import { type Connected, statement } from "../statement.ts";
import { afterOps, isAt, originOf } from "../sync/carriedCuts.ts";
import { isSoundSet } from "../sync/heardSounds.ts";
import type { LoggedReceipt } from "./withoutUndone.ts";

/** Where a recording, or a part that was cut off it, lies by now, and by how much it was moved to come there. */
interface MovedSound {
  readonly clip: ClipRecord;
  readonly beats: number;
}

export type MovedSounds = ReadonlyMap<string, MovedSound>;

type Step = readonly [from: ClipRecord, to: ClipRecord];

/**
 * What became of the recordings of which a change has set the sound. The log has to tell: one that was trimmed and moved by as
 * much looks like one that was slipped, and plays something else the other way round.
 */
export function readMovedSounds(
  store: Connected,
  live: EngineProjectSnapshot,
  { inverse, localSequence }: LoggedReceipt,
): MovedSounds {
  const { beforeSnapshots: before, afterSnapshots: after } = inverse;
  const sounds = Object.values(after.clips).filter((clip) => {
    const found = before.clips[clip.id];
    return found?.audioState && clip.audioState && found.startBeat === clip.startBeat && isSoundSet(found, clip);
  });
  if (sounds.length === 0) return new Map();
  const query = statement<{ ops_json: string }>(
    store,
    `SELECT ops_json FROM project_operation_log
     WHERE project_id = ? AND local_sequence > ? AND status <> 'tombstoned'
       AND (instr(ops_json, '"clipId"') > 0 OR instr(ops_json, '"clip.create"') > 0 OR instr(ops_json, '"tempo"') > 0)
     ORDER BY local_sequence`,
  );
  const ops = query
    .all(live.projectId, localSequence)
    .flatMap(({ ops_json }) => JSON.parse(ops_json) as ProjectOperation[]);
  const { tempo } = live.project;
  if (ops.some((op) => op.type === "project.update" && op.updates.tempo !== undefined)) return new Map();

  const moved = new Map(sounds.map(({ id }) => [id, 0]));
  let snapshot: EngineProjectSnapshot = { ...live, clips: sounds };
  for (const op of ops) {
    // A deleted one may have come back.
    const clipId = (op.type === "clip.create" ? op.clip.id : "clipId" in op && op.clipId) || "";
    const beats = moved.get(clipId);
    if (beats === undefined) continue;
    const reached = afterOps(snapshot, [op]);
    const [earlier, later] = [snapshot, reached].map((project) => findClip(project, clipId));
    moved.set(clipId, beats + (earlier && later ? movedBy([earlier, later], tempo) : 0));
    if (op.type === "clip.split") moved.set(op.createdClipId, beats);
    snapshot = reached;
  }
  const isThere = ({ id, startBeat }: ClipRecord) => isAt(findClip(snapshot, id)?.startBeat ?? -1, startBeat);
  const present = selectById(live.clips, [...moved.keys()]).filter(isThere);
  return new Map(present.map((clip) => [clip.id, { clip, beats: moved.get(clip.id)! }]));
}

/** Who slips the sound of a clip, or trims its end, leaves its start. Who trims its front leaves the sound behind that where it is. */
const movedBy = ([from, to]: Step, tempo: ProjectTempo): number =>
  isAt(from.startBeat, to.startBeat) ? 0 : originOf(to, tempo) - originOf(from, tempo);

/** The change of a recording's sound as if it had been made where the given part of that lies by now, and plays what it does there. */
export function asMadeThere(part: ClipRecord, step: Step, moved: MovedSounds, tempo: ProjectTempo): Step {
  const known = moved.get(part.id);
  const [from] = step;
  if (!known || !from.audioState || from.audioState.reversed !== part.audioState?.reversed) return step;
  // Of a whole turn, the newer changes are taken back already: a trim and a slip together would look like a move.
  const isInPlace = isAt(from.startBeat, part.startBeat) && isAt(originOf(from, tempo), originOf(part, tempo));
  const beats = isInPlace ? 0 : known.beats + movedBy([known.clip, part], tempo);
  const slippedBeats = originOf(from, tempo) + beats - originOf(part, tempo);
  const seconds = (from.audioState.reversed ? -slippedBeats : slippedBeats) / secondsToAudioBeats(1, tempo);
  const taken = (side: ClipRecord): ClipRecord => {
    const { audioState, startBeat } = side;
    const sourceStartSeconds = audioState!.sourceStartSeconds + seconds;
    return { ...side, startBeat: startBeat + beats, audioState: { ...audioState!, sourceStartSeconds } };
  };
  return [taken(from), taken(step[1])];
}
