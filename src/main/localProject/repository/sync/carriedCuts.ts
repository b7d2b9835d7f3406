import {
  mergeNotes,
  normalizeHistoryMeter,
  notesWrittenBy,
  type OperationMetadata,
  type ProjectState,
  reencodeNotes,
} from "@corvane/agent";
import {
  AUDIO_CLIP_BEAT_EPSILON,
  audioWindowLengthBeats,
  type ClipRecord,
  type ClipWindow,
  type EngineProjectSnapshot,
  findClip,
  type OperationOf,
  type ProjectOperation,
  type ProjectTempo,
  recreateMissingOps,
  secondsToAudioBeats,
  selectById,
  sourceWindowEnd,
  splitWindow,
  targetsOf,
  valuesEqual,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { applyOpsToSnapshot } from "../replay.ts";
import { FOUND_CLIPS_METADATA_KEY, type FoundClips, linesOf, readNotesMade } from "./carriedNotes.ts";
import { leaveTrack } from "./keptWork.ts";

interface Cut {
  readonly op: OperationOf<"clip.split">;
  /** The clip that is cut, or the one of which that is a piece or a copy. */
  readonly sourceId: string;
}

export interface CutOptions {
  readonly policy: "strict" | "latest";
  /** The clips with which waiting entries do something. */
  readonly usedClips: ReadonlySet<string>;
  /** Those that they place, copy or delete, or of which they show another part. */
  readonly placedClips: ReadonlySet<string>;
  /** The project as the user saw it until now. */
  readonly former: Pick<ProjectState, "confirmedSnapshot" | "workingSnapshot"> | undefined;
  /** The clips that others have made since the entry was. No other one can be a piece that they have cut off. */
  readonly laterClips: ReadonlySet<string>;
}

/**
 * A clip that others have moved since is cut at the same notes or sounds, unless the entry has placed it itself. Where they
 * have cut it before those, that is a cut in their piece. The same cut made by both is one.
 */
export function withMovedCuts(
  live: EngineProjectSnapshot,
  given: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  options: CutOptions,
): readonly ProjectOperation[] {
  const ops = withPiecesAsTheyAre(live, given, metadata);
  const receipt = ops.some(isSplit) ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return ops;
  const { tempo } = live.project;
  const { beforeSnapshots, afterSnapshots } = receipt.revert;
  const cuts = listCuts(ops);
  const known = cuts.flatMap((cut) => {
    const position = positionOf(cut.op, ops, afterSnapshots.clips, tempo);
    return position === undefined ? [] : { ...cut, position };
  });
  /** With the earlier operations of the entry: a later cut may be one of what they have made. */
  let reached = live;
  return ops.flatMap((op) => {
    const cut = cuts.find((each) => each.op === op);
    // Where nothing is left of a piece, the others of the clip say where it was cut.
    const nearest = known.find((each) => each.op === op) ?? known.find(({ sourceId }) => sourceId === cut?.sourceId);
    const position = cut && nearest && nearest.position + cut.op.splitBeat - nearest.op.splitBeat;
    const carried =
      position === undefined
        ? [op]
        : carryCut(reached, { ...cut!, position }, metadata, beforeSnapshots.clips, afterSnapshots.clips, options, ops);
    if (ops.length > 1) reached = afterOps(reached, carried);
    return carried;
  });
}

function afterOps(snapshot: EngineProjectSnapshot, ops: readonly ProjectOperation[]): EngineProjectSnapshot {
  try {
    return applyOpsToSnapshot(snapshot, ops, 0, "latest").snapshot;
  } catch {
    return snapshot;
  }
}

type Clips = Readonly<Record<string, ClipRecord>>;

function carryCut(
  live: EngineProjectSnapshot,
  { op, sourceId, position }: Cut & { readonly position: number },
  metadata: OperationMetadata | undefined,
  before: Clips,
  after: Clips,
  { policy, usedClips, placedClips, ...others }: CutOptions,
  ops: readonly ProjectOperation[],
): readonly ProjectOperation[] {
  const { tempo } = live.project;
  const whole = findClip(live, op.clipId);
  const clip = whole ?? findClip(live, sourceId);
  if (!clip) return [op];
  const piece = whole && policy === "latest" ? pieceAt(live, clip, position, others) : clip;
  const splitBeat = originOf(piece, tempo) + position;
  if (piece === clip) return [isAt(splitBeat, op.splitBeat) ? op : { ...op, splitBeat }];
  const { createdClipId } = op;
  const own = after[createdClipId];
  const isWrittenIn = ops.some((each) => notesWrittenBy(each)?.clipId === createdClipId);
  const ravoscript =
    own && !isWrittenIn ? withWaitingNotes(live, piece, own, metadata, others.former, clip.id) : piece.ravoscript;
  const hasMoreNotes = ravoscript !== piece.ravoscript;
  if (splitBeat - piece.startBeat >= AUDIO_CLIP_BEAT_EPSILON) {
    const notes: ProjectOperation = { type: "clip.content.replace", clipId: createdClipId, ravoscript };
    return [{ ...op, clipId: piece.id, splitBeat }, ...(hasMoreNotes ? [notes] : [])];
  }
  // They may have cut the rest again. Who has put all of it elsewhere here didn't mean only its beginning.
  const earlier = before[clip.id];
  const isPlaced = placedClips.has(createdClipId);
  const end =
    earlier && isPlaced ? joinedEnd(live, piece, cutOff(earlier, position, tempo), others) : { piece, rest: [] };
  if (!end || (isWrittenIn && piece.ravoscript !== earlier?.ravoscript)) return [op];
  // Nothing is left to do, unless the user has gone on with the piece.
  if (!hasMoreNotes && !usedClips.has(createdClipId)) return [leaveTrack(piece.trackId)];
  const deletions = end.rest.map(({ id }): ProjectOperation => ({ type: "clip.delete", clipId: id }));
  return [...deletions, ...takeOver({ ...end.piece, ravoscript }, createdClipId, op.rightClipName)];
}

/** The clip itself, or the piece of it in which others have left that place of its content. */
function pieceAt(
  live: EngineProjectSnapshot,
  clip: ClipRecord,
  position: number,
  others: Pick<CutOptions, "former" | "laterClips">,
): ClipRecord {
  const { tempo } = live.project;
  let piece = clip;
  for (;;) {
    const end = piece.startBeat + piece.lengthBeats;
    if (originOf(piece, tempo) + position < end - AUDIO_CLIP_BEAT_EPSILON) return piece;
    const next = nextPiece(live, piece, clip.ravoscript, others);
    if (!next) return clip;
    piece = next;
  }
}

/** What others have cut off the piece. */
function nextPiece(
  live: EngineProjectSnapshot,
  piece: ClipRecord,
  ravoscript: string,
  { former, laterClips }: Pick<CutOptions, "former" | "laterClips">,
): ClipRecord | undefined {
  const { tempo } = live.project;
  const isNew = ({ id }: ClipRecord) =>
    former !== undefined && !findClip(former.confirmedSnapshot, id) && !findClip(former.workingSnapshot, id);
  const end = piece.startBeat + piece.lengthBeats;
  const contentEnd = end - originOf(piece, tempo);
  // One without a length would go on from itself.
  const goesOn = (each: ClipRecord) =>
    each.asset?.assetId === piece.asset?.assetId &&
    isAt(contentStart(each, tempo), contentEnd) &&
    each.lengthBeats > AUDIO_CLIP_BEAT_EPSILON;
  const isBehind = (each: ClipRecord) => each.trackId === piece.trackId && isAt(each.startBeat, end);
  // They may have moved it since.
  return (
    live.clips.find((each) => goesOn(each) && isBehind(each) && (laterClips.has(each.id) || isNew(each))) ??
    live.clips.find((each) => goesOn(each) && isNew(each) && each.ravoscript === ravoscript)
  );
}

/**
 * Others' piece as long as the entry's own one, wherever the clip lies by now, and the `rest` that they have cut off it again.
 * Nothing where they have made something else of it.
 */
function joinedEnd(
  live: EngineProjectSnapshot,
  piece: ClipRecord,
  own: ClipWindow | undefined,
  others: Pick<CutOptions, "former" | "laterClips">,
): { readonly piece: ClipRecord; readonly rest: readonly ClipRecord[] } | undefined {
  const { tempo } = live.project;
  if (!own || !isAt(contentStart({ ...piece, ...own }, tempo), contentStart(piece, tempo))) return undefined;
  const rest: ClipRecord[] = [];
  let [last, lengthBeats] = [piece, piece.lengthBeats];
  while (!isAt(lengthBeats, own.lengthBeats)) {
    const next = nextPiece(live, last, piece.ravoscript, others);
    if (!next || next.ravoscript !== piece.ravoscript || !valuesEqual(soundSettings(next), soundSettings(piece))) {
      return undefined;
    }
    rest.push(next);
    last = next;
    lengthBeats += next.lengthBeats;
  }
  if (rest.length === 0) return valuesEqual(soundSettings(own), soundSettings(piece)) ? { piece, rest } : undefined;
  const { startBeat } = piece;
  return { piece: { ...piece, ...own, startBeat, audioState: own.audioState ?? undefined }, rest };
}

/**
 * The notes of others' piece, with those that were written in the clip here before it was cut, and still wait: others have cut
 * it without them.
 */
function withWaitingNotes(
  { project }: EngineProjectSnapshot,
  { ravoscript: theirs }: ClipRecord,
  own: ClipRecord,
  metadata: OperationMetadata | undefined,
  former: CutOptions["former"],
  sourceId: string,
): string {
  const meter = normalizeHistoryMeter(project.timeSignature);
  const mine = reencodeNotes(own.ravoscript, readNotesMade(metadata)?.meter.after ?? meter, meter);
  const shared = former && findClip(former.confirmedSnapshot, sourceId);
  const sharedMeter = normalizeHistoryMeter(former?.confirmedSnapshot.project.timeSignature);
  const known = new Set([theirs, reencodeNotes(shared?.ravoscript ?? "", sharedMeter, meter)].flatMap(linesOf));
  const base = linesOf(mine).filter((line) => known.has(line));
  return base.length === linesOf(mine).length ? theirs : mergeNotes(base.join("\n"), mine, theirs, meter);
}

/** The end of a clip that is cut at a place of its content. */
function cutOff(clip: ClipRecord, position: number, tempo: ProjectTempo): ClipWindow | undefined {
  const window = { ...clip, lengthBeats: lengthOf(clip, tempo) };
  const split = splitWindow(window, originOf(clip, tempo) + position, tempo, { minimumPieceBeats: 0 });
  return split.ok ? split.right : undefined;
}

/** What is set of its sound besides the window, and the fades at its ends. */
const soundSettings = ({ audioState }: Pick<ClipWindow, "audioState"> | ClipRecord) =>
  audioState ? { gainDb: audioState.gainDb, reversed: audioState.reversed } : null;

/** Others' piece becomes the entry's own one. */
function takeOver(piece: ClipRecord, id: string, name = piece.name): readonly ProjectOperation[] {
  const ids = { tracks: [], clips: [id], automationLanes: [] };
  return [
    { type: "clip.delete", clipId: piece.id },
    ...recreateMissingOps({ tracks: [], clips: [{ ...piece, id, name }] }, ids),
  ];
}

/** Pieces that the entry has taken over before, with what others have made of them since. */
function withPiecesAsTheyAre(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
): readonly ProjectOperation[] {
  const found = metadata?.[FOUND_CLIPS_METADATA_KEY] as FoundClips | undefined;
  const made = found && ops.some(({ type }) => type === "clip.delete") ? readNotesMade(metadata) : undefined;
  if (!found || !made) return ops;
  const meter = normalizeHistoryMeter(live.project.timeSignature);
  return ops.flatMap((op, index) => {
    const [deletion, creation] = op.type === "clip.create" ? [ops[index - 1], op] : [op, ops[index + 1]];
    if (deletion?.type !== "clip.delete" || creation?.type !== "clip.create") return [op];
    const [earlier, piece] = [found.clips[deletion.clipId], findClip(live, deletion.clipId)];
    const isTakenOver = !made.before[deletion.clipId] && made.after[creation.clip.id];
    const isWhole = earlier?.lengthBeats === creation.clip.lengthBeats;
    if (!isTakenOver || !earlier || !isWhole || !piece || valuesEqual(earlier, piece)) return [op];
    if (op === creation) return [];
    const { id, name, ravoscript = "" } = creation.clip;
    const inMeter = (text: string) => reencodeNotes(text, found.meter, meter);
    const notes = mergeNotes(inMeter(earlier.ravoscript), inMeter(ravoscript), piece.ravoscript, meter);
    return takeOver({ ...piece, ravoscript: notes }, id, name);
  });
}

/**
 * Whether others have moved a clip that is cut by the waiting operations, or a sound there lasts for other beats, or whether
 * they have changed a piece that was taken over.
 */
export function mustMoveCuts(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): boolean {
  const cutIds = new Set(listCuts(operations).map(({ sourceId }) => sourceId));
  const deleted = operations.flatMap((op) => (op.type === "clip.delete" ? op.clipId : []));
  const isReplaced = operations.some(({ type }) => type === "clip.create");
  if (
    isReplaced &&
    deleted.length > 0 &&
    !valuesEqual(selectById(before.clips, deleted), selectById(after.clips, deleted))
  )
    return true;
  return [...cutIds].some((id) => {
    const [earlier, clip] = [findClip(before, id), findClip(after, id)];
    if (!earlier || !clip) return false;
    const [formerTempo, tempo] = [before.project.tempo, after.project.tempo];
    return (clip.audioState && formerTempo !== tempo) || originOf(earlier, formerTempo) !== originOf(clip, tempo);
  });
}

function isSplit(op: ProjectOperation): op is OperationOf<"clip.split"> {
  return op.type === "clip.split";
}

/** Those of clips that lie where others have left them. */
function listCuts(ops: readonly ProjectOperation[]): Cut[] {
  const cuts: Cut[] = [];
  const placed = new Set<string>();
  const sources = new Map<string, string>();
  const derive = (clipId: string, from: string) => {
    if (placed.has(from)) placed.add(clipId);
    sources.set(clipId, sources.get(from) ?? from);
  };
  for (const op of ops) {
    if (isSplit(op)) {
      if (!placed.has(op.clipId)) cuts.push({ op, sourceId: sources.get(op.clipId) ?? op.clipId });
      derive(op.createdClipId, op.clipId);
    } else if (op.type === "clip.duplicate") {
      derive(op.newClipId, op.sourceClipId);
      if (op.startBeat !== undefined) placed.add(op.newClipId);
    } else if (op.type === "track.duplicate") {
      for (const [from, clipId] of Object.entries(op.clipIds)) derive(clipId, from);
    } else if (setsAny(op, PLACE_FIELDS)) {
      for (const { id } of targetsOf(op)) placed.add(id);
    }
  }
  return cuts;
}

const CONTENT_FIELDS = ["contentOffsetBeats", "asset", "audioState"] as const;
const PLACE_FIELDS = ["startBeat", ...CONTENT_FIELDS] as const;

/** The clips that the operations place, copy or delete, or of which they show another part. */
export function placedIds(ops: readonly ProjectOperation[]): ReadonlySet<string> {
  const placing = ops.filter((op) => setsWindow(op) || PLACING.has(op.type));
  return new Set(placing.flatMap(targetsOf).map(({ id }) => id));
}

const PLACING: ReadonlySet<ProjectOperation["type"]> = new Set(["clip.transfer", "clip.duplicate", "clip.delete"]);

/** Whether the operation places a clip that is there, or says what it shows of its notes or its sound. */
export const setsWindow = (op: ProjectOperation): boolean =>
  op.type !== "clip.duplicate" && setsAny(op, ["lengthBeats", ...PLACE_FIELDS]);

function setsAny(op: ProjectOperation, fields: readonly string[]): boolean {
  const values: object = op.type === "clip.update" ? op.patch : op;
  return fields.some((field) => field in values && values[field as keyof typeof values] !== undefined);
}

/** Where in its content a clip was cut, as the pieces tell that are left. */
function positionOf(
  op: OperationOf<"clip.split">,
  ops: readonly ProjectOperation[],
  pieces: Readonly<Record<string, ClipRecord>>,
  tempo: ProjectTempo,
): number | undefined {
  const isAsCut = (clipId: string, fields: readonly string[]) =>
    !ops.some((each) => setsAny(each, fields) && targetsOf(each).some(({ id }) => id === clipId));
  const right = pieces[op.createdClipId];
  if (right && isAsCut(right.id, CONTENT_FIELDS)) return contentStart(right, tempo);
  const left = pieces[op.clipId];
  const isLast = op === ops.findLast((each) => isSplit(each) && each.clipId === op.clipId);
  if (!left || !isLast || !isAsCut(left.id, ["lengthBeats", ...CONTENT_FIELDS])) return undefined;
  return contentStart(left, tempo) + lengthOf(left, tempo);
}

const isAt = (beat: number, other: number) => Math.abs(beat - other) < AUDIO_CLIP_BEAT_EPSILON;

/** A sound that was placed at another tempo has other beats now. */
const lengthOf = ({ audioState, lengthBeats }: ClipRecord, tempo: ProjectTempo) =>
  audioState ? audioWindowLengthBeats(audioState, tempo) : lengthBeats;

/** The beat at which its content would begin. */
const originOf = (clip: ClipRecord, tempo: ProjectTempo) => clip.startBeat - contentStart(clip, tempo);

/** How far into its notes or its sound a clip begins, in beats. A reversed sound is counted from its end, below zero. */
function contentStart({ audioState, contentOffsetBeats }: ClipRecord, tempo: ProjectTempo): number {
  if (!audioState) return contentOffsetBeats;
  return audioState.reversed
    ? -secondsToAudioBeats(sourceWindowEnd(audioState), tempo)
    : secondsToAudioBeats(audioState.sourceStartSeconds, tempo);
}
