import type { LocalProjectOperation, OperationMetadata, ProjectState } from "@corvane/agent";
import {
  AUDIO_CLIP_BEAT_EPSILON,
  applyWithFreeNames,
  audioWindowLengthBeats,
  type ClipRecord,
  type ClipWindow,
  type EngineProjectSnapshot,
  findClip,
  indexById,
  type OperationOf,
  type ProjectOperation,
  type ProjectTempo,
  secondsToAudioBeats,
  selectById,
  sourceWindowEnd,
  splitWindow,
  targetsOf,
  valuesEqual,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { applyOpsToSnapshot } from "../replay.ts";
import { withSources } from "./cutPieces.ts";
import { leaveTrack } from "./idleOperation.ts";
import { deletedIds, deletionsOf } from "./keptWork.ts";
import { linesOf } from "./noteLines.ts";

interface Cut {
  readonly op: OperationOf<"clip.split">;
  /** The clip that is cut, or the one of which that is a piece or a copy. */
  readonly sourceId: string;
}

/** What tells the pieces that others have cut off a clip since an entry was made. */
export interface OthersCuts {
  /** The project as the user saw it until now. */
  readonly former: Pick<ProjectState, "confirmedSnapshot" | "workingSnapshot"> | undefined;
  /** The clips that others have made since the entry was. No other one can be a piece that they have cut off. */
  readonly laterClips: ReadonlySet<string>;
  /** As far as the log tells: a whole snapshot leaves no cuts there. */
  readonly piecesOf: (clipId: string) => readonly string[];
}

export interface CutOptions extends OthersCuts {
  readonly policy: "strict" | "latest";
  /** The clips that waiting entries place, copy or delete, or of which they show another part. */
  readonly placedClips: ReadonlySet<string>;
  /** Whether it is one that they cut off, or in which they go on since others have made the same. */
  readonly isOwnPiece: (clipId: string) => boolean;
}

/**
 * A clip that others have moved since is cut at the same notes or sounds, unless the entry has placed it itself. Where they
 * have cut it before those, that is a cut in their piece. The same cut made by both is one: see `findSamePieces`.
 */
export function withMovedCuts(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
  options: CutOptions,
): readonly ProjectOperation[] {
  const receipt = ops.some(isSplit) ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return ops;
  const { beforeSnapshots, afterSnapshots } = receipt.revert;
  // A cut that others had undone was added to the deletion of its front: only what the user saw tells where it was.
  const seen = selectById(
    options.former?.workingSnapshot.clips,
    ops.filter(isSplit).map((op) => op.createdClipId),
  );
  const pieces = { ...Object.fromEntries(indexById(seen)), ...afterSnapshots.clips };
  const cuts = withPositions(listCuts(ops), ops, pieces, live.project.tempo);
  /** With the earlier operations of the entry: a later cut may be one of what they have made. */
  let reached = live;
  return ops.flatMap((op) => {
    const piece = isSplit(op) && options.policy === "latest" ? findClip(live, op.createdClipId) : undefined;
    const cut = cuts.find((each) => each.op === op);
    const carried = piece
      ? goOnIn(live, piece, beforeSnapshots.clips, cut, options)
      : [cut ? carryCut(reached, cut, options) : op];
    if (ops.length > 1) reached = afterOps(reached, carried);
    return carried;
  });
}

/**
 * The pieces that others have made by the same cuts as the waiting entries, by the ids of the entries' own ones: whoever works
 * with those goes on in the others'.
 */
export function findSamePieces(
  confirmed: EngineProjectSnapshot,
  entries: readonly LocalProjectOperation[],
  othersOf: (entry: LocalProjectOperation) => OthersCuts,
  heardBy: (entry: LocalProjectOperation) => EngineProjectSnapshot,
): ReadonlyMap<string, string> {
  const { tempo } = confirmed.project;
  const same = new Map<string, string>();
  const sources = new Map<string, string>();
  /** Whoever cuts again after an undo makes new pieces. */
  const gone = new Set<string>();
  const present = (id: string, project = confirmed): ClipRecord | undefined => {
    const source = sources.get(id);
    return findClip(project, id) ?? (source === undefined ? undefined : present(source, project));
  };
  for (const entry of entries) {
    const { ops, metadata } = entry;
    // What is joined to a clip that others have deleted stays.
    const isJoined = !ops.some((op) => op.type === "clip.update" && !present(op.clipId));
    for (const id of isJoined ? deletedIds(ops) : []) gone.add(id);
    for (const op of ops) {
      const piece = op.type === "clip.create" && !findClip(confirmed, op.clip.id) && findAgain(confirmed, op.clip);
      if (piece && !gone.has(piece.id)) same.set(op.clip.id, piece.id);
    }
    const receipt = ops.some(isSplit) ? readLocalMutationReceipt(metadata) : null;
    if (!receipt) continue;
    const heard = heardBy(entry);
    const cuts = ops.filter(isSplit).map((op) => ({ op, sourceId: op.clipId }));
    for (const { op, sourceId } of cuts) sources.set(op.createdClipId, sourceId);
    for (const { op, position } of withPositions(cuts, ops, receipt.revert.afterSnapshots.clips, tempo)) {
      if (findClip(confirmed, op.createdClipId)) continue;
      const clip = present(op.clipId, heard);
      const others = othersOf(entry);
      // They may have deleted what lay before the cut.
      const piece = clip
        ? pieceAt(heard, clip, position, others)
        : selectById(heard.clips, others.piecesOf(op.clipId)).find((each) => isAt(contentStart(each, tempo), position));
      const isSame = piece && piece !== clip && !gone.has(piece.id) && isAt(contentStart(piece, tempo), position);
      if (isSame) same.set(op.createdClipId, piece.id);
    }
  }
  return same;
}

/**
 * A piece is made of what it held when others have deleted the same one. They may have taken that back since.
 */
function findAgain({ clips }: EngineProjectSnapshot, made: OperationOf<"clip.create">["clip"]): ClipRecord | undefined {
  if (!made.contentOffsetBeats || made.asset) return undefined;
  const lines = new Set(linesOf(made.ravoscript ?? ""));
  return clips.find(
    (clip) =>
      clip.trackId === made.trackId &&
      clip.startBeat === made.startBeat &&
      clip.lengthBeats === made.lengthBeats &&
      clip.contentOffsetBeats === made.contentOffsetBeats &&
      new Set(linesOf(clip.ravoscript)).isSubsetOf(lines),
  );
}

type Positioned = Cut & { readonly position: number };

function withPositions(
  cuts: readonly Cut[],
  ops: readonly ProjectOperation[],
  pieces: Clips,
  tempo: ProjectTempo,
): readonly Positioned[] {
  const known = cuts.flatMap((cut) => {
    const position = positionOf(cut.op, ops, pieces, tempo);
    return position === undefined ? [] : { ...cut, position };
  });
  return cuts.flatMap((cut) => {
    // Where nothing is left of a piece, the others of the clip say where it was cut.
    const nearest = known.find(({ op }) => op === cut.op) ?? known.find(({ sourceId }) => sourceId === cut.sourceId);
    return nearest ? { ...cut, position: nearest.position + cut.op.splitBeat - nearest.op.splitBeat } : [];
  });
}

/** The parts that an entry's cut has made of a clip, where that lies by now. The `pieces` are as the entry left them. */
export function splitAsRecorded(
  clip: ClipRecord,
  op: OperationOf<"clip.split">,
  ops: readonly ProjectOperation[],
  pieces: Clips,
  tempo: ProjectTempo,
): { readonly left: ClipRecord; readonly right: ClipRecord } | undefined {
  const [cut] = withPositions([{ op, sourceId: op.clipId }], ops, pieces, tempo);
  if (!cut) return undefined;
  const startBeat = op.splitBeat - cut.position + contentStart(clip, tempo);
  const whole = { ...clip, startBeat, lengthBeats: lengthOf(clip, tempo) };
  const split = splitWindow(whole, op.splitBeat, tempo, { minimumPieceBeats: 0 });
  return split.ok ? { left: { ...whole, ...split.left }, right: { ...whole, ...split.right } } : undefined;
}

/** Where they don't apply, the project as it is. Others may have given a name away that is made here. */
export function afterOps(snapshot: EngineProjectSnapshot, ops: readonly ProjectOperation[]): EngineProjectSnapshot {
  try {
    return applyWithFreeNames(snapshot, ops, (found, each) => applyOpsToSnapshot(found, each, 0, "latest")).snapshot;
  } catch {
    return snapshot;
  }
}

type Clips = Readonly<Record<string, ClipRecord>>;

function carryCut(
  live: EngineProjectSnapshot,
  { op, sourceId, position }: Positioned,
  { policy, ...others }: CutOptions,
): ProjectOperation {
  const { tempo } = live.project;
  const whole = findClip(live, op.clipId);
  const clip = whole ?? findClip(live, sourceId);
  if (!clip) {
    // They may have cut it before that place, and deleted what lay there.
    const isInside = (each: ClipRecord) => {
      const behind = position - contentStart(each, tempo);
      return behind > AUDIO_CLIP_BEAT_EPSILON && behind < lengthOf(each, tempo) - AUDIO_CLIP_BEAT_EPSILON;
    };
    const holder = policy === "latest" && selectById(live.clips, others.piecesOf(sourceId)).find(isInside);
    return holder ? { ...op, clipId: holder.id, splitBeat: originOf(holder, tempo) + position } : op;
  }
  const piece = whole && policy === "latest" ? pieceAt(live, clip, position, others) : clip;
  const splitBeat = originOf(piece, tempo) + position;
  const clipId = piece === clip ? op.clipId : piece.id;
  return clipId === op.clipId && isAt(splitBeat, op.splitBeat) ? op : { ...op, clipId, splitBeat };
}

/**
 * Others have made the same cut. They may have cut the rest again: who has put all of it elsewhere here didn't mean only its
 * beginning.
 */
function goOnIn(
  live: EngineProjectSnapshot,
  piece: ClipRecord,
  before: Clips,
  cut: Positioned | undefined,
  { placedClips, ...others }: CutOptions,
): readonly ProjectOperation[] {
  const earlier = cut && placedClips.has(piece.id) ? before[cut.sourceId] : undefined;
  const own = earlier && cutOff(earlier, cut!.position, live.project.tempo);
  const end = own && joinedEnd(live, piece, own, others);
  if (!end || end.rest.length === 0) return [leaveTrack(piece.trackId)];
  const { lengthBeats, audioState } = end.window;
  const patch = { lengthBeats, ...(audioState && { audioState }) };
  return [...deletionsOf(end.rest), { type: "clip.update", clipId: piece.id, patch }];
}

/** The clip itself, or the piece of it in which others have left that place of its content. */
function pieceAt(live: EngineProjectSnapshot, clip: ClipRecord, position: number, others: OthersCuts): ClipRecord {
  const { tempo } = live.project;
  const endsBehind = (piece: ClipRecord) =>
    originOf(piece, tempo) + position < piece.startBeat + piece.lengthBeats - AUDIO_CLIP_BEAT_EPSILON;
  // They may have shortened those before it since, or have turned the clip around before they cut it.
  const holds = (piece: ClipRecord) =>
    endsBehind(piece) && contentStart(piece, tempo) < position + AUDIO_CLIP_BEAT_EPSILON;
  const holder = [clip, ...selectById(live.clips, others.piecesOf(clip.id))].find(holds);
  if (holder) return holder;
  let piece = clip;
  for (;;) {
    if (endsBehind(piece)) return piece;
    const next = nextPiece(live, piece, clip, others);
    if (!next) return clip;
    piece = next;
  }
}

/** What others have cut off the piece of the clip. */
function nextPiece(
  live: EngineProjectSnapshot,
  piece: ClipRecord,
  clip: ClipRecord,
  { former, laterClips, piecesOf }: OthersCuts,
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
  // They may have moved it since, and written in it. Only where the log doesn't tell of what they made it does its text.
  return (
    live.clips.find((each) => goesOn(each) && isBehind(each) && (laterClips.has(each.id) || isNew(each))) ??
    selectById(live.clips, piecesOf(clip.id)).find(goesOn) ??
    live.clips.find(
      (each) => goesOn(each) && isNew(each) && !laterClips.has(each.id) && each.ravoscript === clip.ravoscript,
    )
  );
}

/**
 * What others have cut off their piece again, and the whole of it, as it was here before it was cut again here, too. Nothing
 * where they have made something else of it.
 */
function joinedEnd(
  live: EngineProjectSnapshot,
  piece: ClipRecord,
  own: ClipWindow,
  { isOwnPiece, ...others }: Omit<CutOptions, "policy" | "placedClips">,
): { readonly window: ClipWindow; readonly rest: readonly ClipRecord[] } | undefined {
  const { tempo } = live.project;
  if (!isAt(contentStart({ ...piece, ...own }, tempo), contentStart(piece, tempo))) return undefined;
  const rest: ClipRecord[] = [];
  let [last, lengthBeats] = [piece, piece.lengthBeats];
  while (!isAt(lengthBeats, own.lengthBeats)) {
    const next = nextPiece(live, last, piece, others);
    // Whoever has seen it as a clip of its own has left it out.
    const isSeen = next && others.former && findClip(others.former.workingSnapshot, next.id);
    if (next && (isSeen || isOwnPiece(next.id))) {
      const split = splitWindow(own, own.startBeat + lengthBeats, tempo, { minimumPieceBeats: 0 });
      return split.ok ? { window: split.left, rest } : undefined;
    }
    if (!next || next.ravoscript !== piece.ravoscript || !valuesEqual(soundSettings(next), soundSettings(piece))) {
      return undefined;
    }
    rest.push(next);
    last = next;
    lengthBeats += next.lengthBeats;
  }
  return { window: own, rest };
}

/** The end of a clip that is cut at a place of its content. */
function cutOff(clip: ClipRecord, position: number, tempo: ProjectTempo): ClipWindow | undefined {
  const window = { ...clip, lengthBeats: lengthOf(clip, tempo) };
  const split = splitWindow(window, originOf(clip, tempo) + position, tempo, { minimumPieceBeats: 0 });
  return split.ok ? split.right : undefined;
}

/** What is set of its sound besides the window, and the fades at its ends. */
export const soundSettings = ({ audioState }: Pick<ClipWindow, "audioState"> | ClipRecord) =>
  audioState ? { gainDb: audioState.gainDb, reversed: audioState.reversed } : null;

/**
 * Whether others have moved, cut or trimmed a clip that the waiting operations place, cut, trim, copy or delete, or one that
 * they cut it off. A sound may last for other beats, too.
 */
export function mustCarryWindowsOver(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): boolean {
  const placing = operations.filter((op) => setsWindow(op) || PLACING.has(op.type) || CUTTING_OR_COPYING.has(op.type));
  const clipIds = placing.flatMap(targetsOf).flatMap(({ kind, id }) => (kind === "clip" ? id : []));
  const [formerTempo, tempo] = [before.project.tempo, after.project.tempo];
  return [...withSources(clipIds, operations)].some((id) => {
    const [earlier, clip] = [findClip(before, id), findClip(after, id)];
    if (!earlier || !clip || earlier === clip) return false;
    const isMoved = !isAt(originOf(earlier, formerTempo), originOf(clip, tempo));
    return isMoved || (clip.audioState && formerTempo !== tempo) || !playSamePart(earlier, clip, tempo);
  });
}

const CUTTING_OR_COPYING: ReadonlySet<ProjectOperation["type"]> = new Set(["clip.split", "track.duplicate"]);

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

/**
 * The clips that the operations place, copy or delete, or of which they show another part. Another end of a clip with notes is
 * carried over by itself: see `carryEndsOver`.
 */
export function placedIds(live: EngineProjectSnapshot, ops: readonly ProjectOperation[]): ReadonlySet<string> {
  const movesOnlyEnd = (op: ProjectOperation) => op.type === "clip.resize" && !findClip(live, op.clipId)?.asset;
  const placing = ops.filter((op) => (setsWindow(op) && !movesOnlyEnd(op)) || PLACING.has(op.type));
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
  const [left, right] = [pieces[op.clipId], pieces[op.createdClipId]];
  // Where only the levels of both were set, they still meet where it was cut.
  const isMet = left && right && isAt(contentEnd(left, tempo), contentStart(right, tempo));
  if (right && (isMet || isAsCut(right.id, CONTENT_FIELDS))) return contentStart(right, tempo);
  const isLast = op === ops.findLast((each) => isSplit(each) && each.clipId === op.clipId);
  if (!left || !isLast || !isAsCut(left.id, ["lengthBeats", ...CONTENT_FIELDS])) return undefined;
  return contentEnd(left, tempo);
}

export const isAt = (beat: number, other: number) => Math.abs(beat - other) < AUDIO_CLIP_BEAT_EPSILON;
export const isUpTo = (beat: number, other: number) => beat < other || isAt(beat, other);

/** A sound that was placed at another tempo has other beats now. */
export const lengthOf = (
  { audioState, lengthBeats }: Pick<ClipRecord, "audioState" | "lengthBeats">,
  tempo: ProjectTempo,
) => (audioState ? audioWindowLengthBeats(audioState, tempo) : lengthBeats);

/** Whether both play the same part of their notes or their sound. */
export const playSamePart = (clip: ClipRecord, other: ClipRecord, tempo: ProjectTempo): boolean =>
  isAt(contentStart(clip, tempo), contentStart(other, tempo)) && isAt(lengthOf(clip, tempo), lengthOf(other, tempo));

/** The beat at which its content would begin. */
export const originOf = (clip: ClipRecord, tempo: ProjectTempo) => clip.startBeat - contentStart(clip, tempo);

/** How far into its notes or its sound a clip begins, in beats. A reversed sound is counted from its end, below zero. */
export function contentStart(
  { audioState, contentOffsetBeats }: Pick<ClipRecord, "audioState" | "contentOffsetBeats">,
  tempo: ProjectTempo,
): number {
  if (!audioState) return contentOffsetBeats;
  return audioState.reversed
    ? -secondsToAudioBeats(sourceWindowEnd(audioState), tempo)
    : secondsToAudioBeats(audioState.sourceStartSeconds, tempo);
}

/** Where in its notes or its sound a clip ends, in the same beats. */
export const contentEnd = (clip: ClipRecord, tempo: ProjectTempo): number =>
  contentStart(clip, tempo) + lengthOf(clip, tempo);
