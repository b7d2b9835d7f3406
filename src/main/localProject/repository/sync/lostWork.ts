import {
  type LocalProjectOperation,
  type LostWork,
  mergeNotes,
  normalizeHistoryMeter,
  notesWrittenBy,
  type OperationMetadata,
} from "@corvane/agent";
import {
  type AutomationLaneRecord,
  currentInsertOrder,
  type EngineProjectSnapshot,
  findAutomationLane,
  findClip,
  findLaneByTarget,
  findTrack,
  type ProjectOperation,
  resolveEffectKind,
  type TrackRecord,
  valuesEqual,
} from "@corvane/project-ops";
import { DEFAULT_TRACK_EFFECTS } from "@corvane/sound-catalog";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { takesWorkBack } from "../edits/resolvedCommandTally.ts";
import { statement } from "../statement.ts";
import type { LocalProjectStore } from "../store.ts";
import { readNotesMade } from "./carriedNotes.ts";
import { doesNothing, leaveTrack } from "./idleOperation.ts";
import { deletedIds } from "./keptWork.ts";
import { linesOf } from "./noteLines.ts";
import { withoutBroughtBack } from "./notesBroughtBack.ts";

// Two people have worked on the same, apart from each other, and the later edit counts. Only its maker's device can tell the other one
// what went with it: two operations that do nothing follow it. One alone tells of something else, such as a clip's end.

const isTold = (ops: readonly ProjectOperation[], index: number): boolean =>
  doesNothing(ops[index + 1]) && doesNothing(ops[index + 2]);

/** What an operation writes. The id is the clip's, the lane's, or that of the effect's track. */
interface Place extends Pick<LostWork, "kind" | "id"> {
  readonly effect?: ReturnType<typeof resolveEffectKind>;
}

function placesOf(op: ProjectOperation): readonly Place[] {
  switch (op.type) {
    case "project.update":
      return SETTINGS.flatMap((kind) => (op.updates[kind] === undefined ? [] : { kind, id: kind }));
    case "automation.lane.delete":
    case "automation.points.replace":
      return [{ kind: "automation", id: op.laneId }];
    case "clip.update":
    case "clip.content.replace":
      return notesWrittenBy(op) ? [{ kind: "notes", id: op.clipId }] : [];
    case "effect.remove":
    case "effect.applyPreset":
    case "effect.setParams":
      return [{ kind: "effect", id: op.trackId, effect: resolveEffectKind(op.effectInstanceId) }];
    default:
      return [];
  }
}

const SETTINGS = ["tempo", "timeSignature"] as const;

const isSame = (place: Place) => (other: Place) => valuesEqual(place, other);

/** What is there, and the name by which it is told. */
function look(snapshot: EngineProjectSnapshot, { kind, id, effect }: Place): readonly [unknown, (string | undefined)?] {
  if (kind === "tempo") return [snapshot.project.tempo, `${snapshot.project.tempo} BPM`];
  if (kind === "timeSignature") return [snapshot.project.timeSignature, `${snapshot.project.timeSignature}`];
  const clip = kind === "notes" && findClip(snapshot, id);
  if (clip) return [clip.ravoscript, clip.name];
  const lane = kind === "automation" && findAutomationLane(snapshot, id);
  const track = findTrack(snapshot, lane ? (lane.trackId ?? "") : id);
  if (lane) return [lane.points, track?.name ?? "Master"];
  const isThere = track && effect && currentInsertOrder(track).includes(effect);
  return [
    isThere ? { ...DEFAULT_TRACK_EFFECTS[effect], ...track.effects?.[effect], enabled: true } : undefined,
    track?.name,
  ];
}

/** What a new lane or effect starts from, which others may have made as well. */
const lookNew = ({ kind, effect }: Place): unknown =>
  kind === "automation" ? [] : effect && { ...DEFAULT_TRACK_EFFECTS[effect], enabled: true };

/** Where two work at once, both see it. */
const AT_ONCE_MS = 5000;

/** Whether a waiting entry was made without a connection: it has waited for long, or what others had done long before wasn't here. */
export function isMadeApart(
  store: LocalProjectStore,
  { projectId, baseRevision, createdAt }: Pick<LocalProjectOperation, "projectId" | "baseRevision" | "createdAt">,
): boolean {
  if (Date.now() - createdAt > AT_ONCE_MS) return true;
  const query = statement<{ isMissed: number }>(
    store,
    `SELECT EXISTS (
       SELECT 1 FROM project_operation_log
       WHERE project_id = ? AND remote_revision > ? AND status = 'remote' AND created_at < ?
     ) AS isMissed`,
  );
  return query.get(projectId, baseRevision, createdAt - AT_ONCE_MS)!.isMissed === 1;
}

/** The operations with that word for others. */
export function tellLostWork(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  isApart: () => boolean,
): readonly ProjectOperation[] {
  const isAsked = !takesWorkBack(metadata) && ops.some((op) => placesOf(op).length > 0) && isApart();
  const receipt = isAsked ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return ops;
  const { beforeSnapshots, afterSnapshots } = receipt.revert;
  const sides = [beforeSnapshots, afterSnapshots].map(({ project = live.project, ...side }) => {
    const [tracks, clips, lanes] = [side.tracks, side.clips, side.automationLanes].map(Object.values);
    // What a new lane holds has gone into one that others have made for the same.
    const automationLanes = lanes!.map((lane) => ({ ...lane, id: findLaneByTarget(live, lane)?.id ?? lane.id }));
    return { ...live, project, tracks, clips, automationLanes } as EngineProjectSnapshot;
  });
  const meter = normalizeHistoryMeter(live.project.timeSignature);
  const takesWork = (op: ProjectOperation) => (place: Place) => {
    const [found, mine, theirs] = [...sides, live].map((snapshot) => look(snapshot, place)[0]);
    const was = found ?? lookNew(place);
    if (was === undefined || theirs === undefined || valuesEqual(was, theirs)) return false;
    // Whoever chooses another instrument deletes what others have automated of the former one, also without having seen it.
    const isLaneGone = op.type === "automation.lane.delete";
    if (!isLaneGone && valuesEqual(found, mine)) return false;
    if (isLaneGone || op.type === "automation.points.replace") {
      const written = isLaneGone ? [] : op.points;
      const isIn = (points: Points) => (point: Points[number]) => points.some((other) => valuesEqual(point, other));
      const isKnown = isIn(was as Points);
      const drawn = (theirs as Points).filter((point) => !isKnown(point));
      const isGone = ({ timeBeats: beat }: Points[number]) =>
        !(theirs as Points).some(({ timeBeats }) => timeBeats === beat);
      const isLeft = isIn((mine ?? []) as Points);
      // One that they have recorded over is back in the middle of it, there or at another beat, and breaks it.
      const isBack = (was as Points).some((point) => isGone(point) && !isLeft(point)) && written.some(isGone);
      // A single point is no more than a fader that both have moved.
      return drawn.length > 1 && (!drawn.every(isIn(written)) || isBack);
    }
    if (mine === undefined) return op.type === "effect.remove";
    if (place.kind === "notes") {
      const written = readNotesMade(metadata)?.meter;
      if (written?.before !== meter || written.after !== meter) return false;
      const [before, own, others] = [was, mine, theirs] as [string, string, string];
      const [known, merged] = [before, mergeNotes(before, own, others, meter)].map((text) => new Set(linesOf(text)));
      const changed = new Set(linesOf(others)).difference(known!);
      // What there would be more of, had they been the later ones.
      const lost = new Set(linesOf(mergeNotes(before, others, own, meter))).difference(merged!);
      // A wrong note of a take may be deleted while they quantize all of it.
      const isDeletion = new Set(linesOf(own)).isSubsetOf(known!);
      return lost.size > 0 && (!isDeletion || 4 * lost.size >= changed.size);
    }
    if (op.type === "effect.setParams") {
      const [known, set] = [was, theirs] as [Settings, Settings];
      const isLost = ([name, value]: [string, unknown]) =>
        !valuesEqual(known[name], set[name]) && !valuesEqual(set[name], value);
      // A single one is no more than a knob that both have turned.
      return Object.entries(op.params).filter(isLost).length > 1;
    }
    return true;
  };
  const deleted = deletedIds(ops);
  const staying = live.tracks.filter(({ id }) => !deleted.has(id));
  return ops.flatMap((op, index) => {
    const isLast = (place: Place) => !ops.slice(index + 1).some((later) => placesOf(later).some(isSame(place)));
    const place = isTold(ops, index) ? undefined : placesOf(op).filter(takesWork(op)).find(isLast);
    const isOf = ({ id }: TrackRecord) => id === (findClip(live, place!.id)?.trackId ?? place!.id);
    const track = place && (staying.find(isOf) ?? staying[0]);
    return track ? [op, leaveTrack(track.id), leaveTrack(track.id)] : [op];
  });
}

type Points = AutomationLaneRecord["points"];
type Settings = Readonly<Record<string, unknown>>;

/** By what the log's text shows that an operation writes it, and not something else of the same clip or track. */
const WRITTEN: Readonly<Record<LostWork["kind"], string>> = {
  notes: '"ravoscript"',
  effect: '"effect.',
  automation: '"points"',
  tempo: '"tempo"',
  timeSignature: '"timeSignature"',
};

/** What was done here, and has gone with what others have done since a revision without knowing it. */
export function findLostWork(
  store: LocalProjectStore,
  shown: EngineProjectSnapshot,
  working: EngineProjectSnapshot,
  revision: number,
): readonly LostWork[] {
  const { projectId } = working;
  const query = statement<{ ops_json: string; revision: number; actor: string | null }>(
    store,
    `SELECT ops_json, remote_revision AS revision, metadata_json ->> '$.actorId' AS actor FROM project_operation_log
     WHERE project_id = ? AND remote_revision > ? AND status = 'remote' AND instr(ops_json, '"updates":{}') > 0`,
  );
  // Who has done that may have sent more before it.
  const earlier = statement<{ status: string }>(
    store,
    `SELECT status FROM project_operation_log
     WHERE project_id = ? AND remote_revision < ? AND instr(ops_json, ?) > 0 AND instr(ops_json, ?) > 0
       AND (status = 'confirmed' OR metadata_json ->> '$.actorId' IS NOT ?)
     ORDER BY remote_revision DESC LIMIT 1`,
  );
  return query.all(projectId, revision).flatMap((row) => {
    const ops = withoutBroughtBack(JSON.parse(row.ops_json));
    const told = ops.flatMap((op, index) => (isTold(ops, index) ? placesOf(op) : []));
    return told.flatMap((place) => {
      const [content, name] = look(shown, place);
      if (!name || valuesEqual(content, look(working, place)[0])) return [];
      const latest = earlier.get(projectId, row.revision, place.id, WRITTEN[place.kind], row.actor);
      return latest?.status === "confirmed" ? { kind: place.kind, id: place.id, name } : [];
    });
  });
}
