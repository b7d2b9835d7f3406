import {
  mergeNotes,
  normalizeHistoryMeter,
  notesBroughtBack,
  notesWrittenBy,
  type OperationMetadata,
  planMeterChangeOps,
  readHistoryMeter,
  reencodeNotes,
  takeBackBesideOthers,
  withNotes,
} from "@corvane/agent";
import { normalizeRavoScript } from "@corvane/midi-shared";
import {
  type ClipRecord,
  createdIds,
  type EngineProjectSnapshot,
  type EntitySnapshots,
  findClip,
  type HistoryMeter,
  indexById,
  type ProjectOperation,
  selectById,
  targetsOf,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { takesWorkBack } from "../edits/resolvedCommandTally.ts";
import { piecesIn, showSamePart } from "./cutPieces.ts";
import { linesOf, shownLines } from "./noteLines.ts";
import { tellBroughtBack, withoutBroughtBack } from "./notesBroughtBack.ts";

/**
 * Where an entry that others may be merged into keeps the meter of its notes, within its metadata. All others have that in
 * their history meter.
 */
export const NOTES_METER_METADATA_KEY = "__notesMeter";

/**
 * Where an entry that was carried over keeps the clips that it writes in, as it found them then, within its metadata. When
 * others delete such a clip, nothing else knows what they had written in it.
 */
export const FOUND_CLIPS_METADATA_KEY = "__foundClips";

export interface FoundClips {
  readonly meter: string;
  readonly clips: Readonly<Record<string, ClipRecord>>;
}

export interface WaitingEntry {
  readonly ops: readonly ProjectOperation[];
  readonly metadata?: OperationMetadata;
}

/** The notes that it writes in others' pieces have the meter in which it was carried over the last time. */
export function inMeterOfToday(live: EngineProjectSnapshot, entry: WaitingEntry): WaitingEntry {
  const { ops, metadata } = entry;
  const meter = metadata && (metadata[FOUND_CLIPS_METADATA_KEY] as FoundClips | undefined)?.meter;
  const own = meter && readNotesMade(metadata)?.after;
  const today = normalizeHistoryMeter(live.project.timeSignature);
  if (!own || meter === today) return entry;
  const written = ops.map((op) => {
    const notes = notesWrittenBy(op);
    return notes?.clipId && !own[notes.clipId] ? withNotes(op, reencodeNotes(notes.text, meter, today)) : op;
  });
  return { ops: written, metadata: { ...metadata, [FOUND_CLIPS_METADATA_KEY]: foundBefore(live, metadata) } };
}

/** What the entry has found the last time, in the meter of today. */
function foundBefore({ project }: EngineProjectSnapshot, metadata: OperationMetadata | undefined): FoundClips {
  const meter = normalizeHistoryMeter(project.timeSignature);
  const found = (metadata?.[FOUND_CLIPS_METADATA_KEY] as FoundClips | undefined) ?? { meter, clips: {} };
  if (found.meter === meter) return found;
  const clips = Object.values(found.clips).map((clip) => {
    return { ...clip, ravoscript: reencodeNotes(clip.ravoscript, found.meter, meter) };
  });
  return { meter, clips: Object.fromEntries(indexById(clips)) };
}

/**
 * The entry's operations as they are to be applied to the project as it is now. An operation writes a clip's whole text, in
 * the meter of its time: others may have written in the clip since, changed the meter, or cut the clip. `piecesOf` tells the
 * pieces that the entry's maker hadn't seen: what was written or taken away in the clip goes into them as well, as if it had
 * been so before the cut.
 */
export function carryNotesOver(
  live: EngineProjectSnapshot,
  { ops: told, metadata }: WaitingEntry,
  piecesOf: (clipId: string) => readonly string[] = () => [],
  takeBack: TakeNotesBack = () => undefined,
): readonly ProjectOperation[] {
  const ops = withoutBroughtBack(told);
  if (!ops.some((op) => notesWrittenBy(op) || setsMeter(op))) return ops;
  const made = readNotesMade(metadata);
  if (!made) return ops;
  const { before, after } = made.meter;
  const changesMeter = before !== after;

  const liveMeter = normalizeHistoryMeter(live.project.timeSignature);
  const meter = changesMeter ? after : liveMeter;
  // Each waiting entry comes by here: a table of all clips would take most of the time.
  const written = new Set(ops.flatMap((op) => notesWrittenBy(op)?.clipId ?? []));
  const liveClips = new Map(selectById(live.clips, [...written]).map((clip) => [clip.id, clip]));
  const found = metadata?.[FOUND_CLIPS_METADATA_KEY] as FoundClips | undefined;
  const cutHere = new Map(piecesIn(ops).map(({ id, sourceId }) => [id, sourceId]));
  const merge = mergerFor(metadata);
  const merged = (base: string, mine: string, theirs: ClipRecord) =>
    merge(base, mine, reencodeNotes(theirs.ravoscript, liveMeter, meter), meter);
  const carried = (clipId: string, op: ProjectOperation) => {
    const [base, mine] = [made.before[clipId], made.after[clipId]];
    const theirs = liveClips.get(clipId);
    if (!mine) {
      // Others' piece, into which the notes went the last time.
      const earlier = found?.clips[clipId];
      return earlier && theirs && merged(earlier.ravoscript, notesWrittenBy(op)!.text, theirs);
    }
    const sourceId = theirs ? undefined : cutHere.get(clipId);
    const [source, cut] = sourceId ? [made.before[sourceId], findClip(live, sourceId)] : [];
    const text = reencodeNotes(mine.ravoscript, after, meter);
    if (source && cut) return merged(reencodeNotes(source.ravoscript, before, meter), text, cut);
    if (!theirs) return text;
    const baseText = base
      ? reencodeNotes(base.ravoscript, before, meter)
      : commonLines(text, reencodeNotes(theirs.ravoscript, liveMeter, meter));
    const own = base && { ...base, lengthBeats: Math.max(base.lengthBeats, mine.lengthBeats) };
    const isGrown = own && theirs.lengthBeats > own.lengthBeats;
    return merged(baseText, isGrown ? withNotesBeside(own, baseText, text, meter) : text, theirs);
  };
  const broughtBackIn = (theirs: ClipRecord, text: string) => {
    const [base, mine] = [made.before[theirs.id], made.after[theirs.id]];
    if (!base || !mine || before !== meter || takesWorkBack(metadata)) return [];
    return tellBroughtBack(theirs, notesBroughtBack(base.ravoscript, mine.ravoscript, theirs.ravoscript, text, meter));
  };
  const inPieces = changesMeter ? [] : writeInPieces(live, made, written, piecesOf, merge);
  const relabelled = changesMeter ? planMeterChangeOps(live, meter) : [];
  // An earlier plan may have added texts of clips that the entry didn't have when it was made: those are planned anew.
  const own = written.intersection(new Set(Object.keys(made.after)));
  const returning = new Set(ops.flatMap(createdIds));
  const carriedOps = ops.flatMap((op): readonly ProjectOperation[] => {
    if (changesMeter && setsMeter(op)) return [withPlannedLoop(op, relabelled), ...relabelled.filter(isOfOther(own))];
    const notes = notesWrittenBy(op);
    if (changesMeter && notes?.clipId && !own.has(notes.clipId)) return [];
    // Nothing is lost where others have deleted a clip whose notes were only to be in the new meter.
    if (changesMeter && notes?.clipId && !liveClips.has(notes.clipId) && isOnlyInOtherMeter(op, made)) return [];
    // Others' piece that is gone, unless it has come back for the notes.
    const isGone = (id: string) => !own.has(id) && !liveClips.has(id) && !returning.has(id);
    if (notes?.clipId && isGone(notes.clipId) && found?.clips[notes.clipId]) return [];
    const theirs = changesMeter ? undefined : liveClips.get(notes?.clipId ?? "");
    const takenBack = theirs && takeBack(theirs, op);
    // What it writes before that only says what it takes back.
    const isLast = ops.findLast((each) => notesWrittenBy(each)?.clipId === notes?.clipId) === op;
    if (takenBack) return isLast ? takenBack : [];
    const text = notes?.clipId ? carried(notes.clipId, op) : undefined;
    const sized = withLengthOfOthers(op, made);
    const written = text === undefined || text === notes?.text ? sized : withNotes(sized, text);
    return theirs && isLast && text !== undefined ? [...broughtBackIn(theirs, text), written] : [written];
  });
  // First, since the entry itself may cut or replace them.
  return inPieces.length > 0 ? [...inPieces, ...carriedOps] : carriedOps;
}

/** The operation with the notes that the clip would have without the edits that it takes back, where that is known. */
export type TakeNotesBack = (clip: ClipRecord, op: ProjectOperation) => readonly ProjectOperation[] | undefined;

type Merge = (base: string, mine: string, theirs: string, meter: string) => string;

/** For an undo of which nobody knows all that was done since, as after a restart, and one of the agent's work. */
const mergerFor = (metadata: OperationMetadata | undefined): Merge =>
  takesWorkBack(metadata)
    ? (left, found, present, meter) => takeBackBesideOthers(found, left, present, meter)
    : mergeNotes;

/** Who writes notes may name the clip's length along with them: as it was then, it would undo others' cuts. */
function withLengthOfOthers(op: ProjectOperation, { before, after }: NotesMade): ProjectOperation {
  const earlier = op.type === "clip.content.replace" ? before[op.clipId] : undefined;
  if (op.type !== "clip.content.replace" || !earlier || earlier.lengthBeats !== after[op.clipId]?.lengthBeats)
    return op;
  const { lengthBeats, ...notes } = op;
  return notes;
}

/** Where another meter comes along, the notes of each clip are written anew, wherever it lies. */
export const saysMoreThanNotes = (op: ProjectOperation): boolean =>
  op.type !== "clip.update" ||
  Object.keys(op.patch).some((field) => field !== "ravoscript" && field !== "expectedVersion");

function isOnlyInOtherMeter(op: ProjectOperation, { before, after, meter }: NotesMade): boolean {
  const clipId = notesWrittenBy(op)?.clipId ?? "";
  const [base, mine] = [before[clipId], after[clipId]];
  if (!base || !mine || saysMoreThanNotes(op)) return false;
  const [was, is] = [reencodeNotes(base.ravoscript, meter.before, meter.after), mine.ravoscript];
  return normalizeRavoScript(was, meter.after) === normalizeRavoScript(is, meter.after);
}

/** What the entry has changed in clips that others have cut since, written into their pieces of these. */
function writeInPieces(
  live: EngineProjectSnapshot,
  made: NotesMade,
  written: ReadonlySet<string>,
  piecesOf: (clipId: string) => readonly string[],
  merge: Merge,
): readonly ProjectOperation[] {
  const meter = normalizeHistoryMeter(live.project.timeSignature);
  return [...written].flatMap((clipId) => {
    const [base, mine, theirs] = [made.before[clipId], made.after[clipId], findClip(live, clipId)];
    if (!base || !mine || !theirs || showSamePart(base, theirs)) return [];
    const baseText = reencodeNotes(base.ravoscript, made.meter.before, meter);
    const text = reencodeNotes(mine.ravoscript, made.meter.after, meter);
    const pieces = selectById(live.clips, piecesOf(clipId)).filter(({ id }) => !written.has(id));
    return pieces.flatMap((piece): readonly ProjectOperation[] => {
      const ravoscript = merge(baseText, text, piece.ravoscript, meter);
      return ravoscript === piece.ravoscript ? [] : [{ type: "clip.content.replace", clipId: piece.id, ravoscript }];
    });
  });
}

/**
 * Others have joined the rest of its clip to the part again, or made it longer. Each part has all of the notes: who deletes or
 * transposes all in one means only what is heard there.
 */
export function withNotesBeside(part: ClipRecord, before: string, after: string, meter: string): string {
  const heardIn = (ravoscript: string) => shownLines({ ...part, ravoscript }, meter);
  const beside = new Set(linesOf(before)).difference(new Set(heardIn(before)));
  return beside.isSubsetOf(new Set(linesOf(after))) ? after : [...beside, ...heardIn(after)].join("\n");
}

/** What two people have who both made the same clip again, where nobody knows what it was before. */
function commonLines(text: string, other: string): string {
  const lines = new Set(linesOf(other));
  return linesOf(text)
    .filter((line) => lines.has(line))
    .join("\n");
}

/** The clips that the operations write in or delete, as they are without them, or were the last time. */
export function findWrittenClips(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  metadata: OperationMetadata | undefined,
): FoundClips | undefined {
  const ids = ops.flatMap((op) => (op.type === "clip.delete" ? op.clipId : (notesWrittenBy(op)?.clipId ?? [])));
  if (ids.length === 0) return undefined;
  const { meter, clips } = foundBefore(live, metadata);
  return { meter, clips: { ...clips, ...Object.fromEntries(indexById(selectById(live.clips, ids))) } };
}

/** Whether the waiting operations can't be applied to the new project just as they are. */
export function mustCarryNotesOver(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): boolean {
  const written = new Set(operations.flatMap((op) => notesWrittenBy(op)?.clipId ?? []));
  const areRelabelled = operations.some(setsMeter);
  if (written.size === 0 && !areRelabelled) return false;
  // A copy that isn't sent yet is made anew of its original, with what others have written there or taken back.
  for (const { id, sourceId } of piecesIn(operations).toReversed()) if (written.has(id)) written.add(sourceId);
  for (const op of operations.toReversed()) {
    if (!createdIds(op).some((id) => written.has(id))) continue;
    for (const { kind, id } of targetsOf(op)) if (kind === "clip") written.add(id);
  }
  if (normalizeHistoryMeter(before.project.timeSignature) !== normalizeHistoryMeter(after.project.timeSignature))
    return true;
  const known = new Map(before.clips.map((clip) => [clip.id, clip]));
  return after.clips.some((clip) => {
    const earlier = known.get(clip.id);
    if (earlier === clip || !(areRelabelled || written.has(clip.id))) return false;
    return (earlier?.ravoscript ?? "") !== clip.ravoscript || (earlier !== undefined && !showSamePart(earlier, clip));
  });
}

interface NotesMade {
  readonly meter: HistoryMeter;
  readonly before: Readonly<Record<string, ClipRecord>>;
  readonly after: Readonly<Record<string, ClipRecord>>;
}

/** The texts on either side of the entry, as its receipt has them; nothing for an entry without one. */
export function readNotesMade(metadata: OperationMetadata | undefined): NotesMade | undefined {
  const receipt = readLocalMutationReceipt(metadata);
  if (!receipt) return undefined;
  const { beforeSnapshots: before, afterSnapshots: after } = receipt.revert;
  const meter = meterOfSides(before, after) ?? readHistoryMeter(metadata) ?? readNotesMeter(metadata);
  return meter && { meter, before: before.clips, after: after.clips };
}

function meterOfSides(
  { project: before }: EntitySnapshots,
  { project: after }: EntitySnapshots,
): HistoryMeter | undefined {
  if (!before || !after) return undefined;
  return { before: normalizeHistoryMeter(before.timeSignature), after: normalizeHistoryMeter(after.timeSignature) };
}

function readNotesMeter(metadata: OperationMetadata | undefined): HistoryMeter | undefined {
  const meter = metadata?.[NOTES_METER_METADATA_KEY];
  return typeof meter === "string" ? { before: meter, after: meter } : undefined;
}

type ProjectUpdate = Extract<ProjectOperation, { type: "project.update" }>;

export function setsMeter(op: ProjectOperation): op is ProjectUpdate {
  return op.type === "project.update" && op.updates.timeSignature !== undefined;
}

/** The loop keeps its bars, whichever they are by now. */
function withPlannedLoop(op: ProjectUpdate, planned: readonly ProjectOperation[]): ProjectUpdate {
  const { loopStart, loopEnd, ...updates } = op.updates;
  const [update] = planned;
  return { ...op, updates: { ...updates, ...(update?.type === "project.update" && update.updates) } };
}

function isOfOther(clipIds: ReadonlySet<string>) {
  return (op: ProjectOperation) => op.type === "clip.update" && !clipIds.has(op.clipId);
}
