import type { HistoryRestoreRequest } from "@corvane/agent";
import {
  type ClipRecord,
  clampAudioClipState,
  contentKey,
  createdIds,
  type EngineProjectSnapshot,
  findClip,
  type HistoryStepBasis,
  type OperationOf,
  type ProjectOperation,
  type ProjectTempo,
  splitWindow,
  valuesEqual,
} from "@corvane/project-ops";
import { readCutsSince } from "../agent/notesInPieces.ts";
import { findOperationByClientOpId } from "../operationLog.ts";
import { applyOpsToSnapshot } from "../replay.ts";
import type { LocalProjectStore } from "../store.ts";
import { contentEnd, contentStart, isAt, originOf, playSamePart, soundSettings } from "../sync/carriedCuts.ts";
import { areOfOneClip } from "../sync/cutPieces.ts";
import { type SoundSettings, turned, withSound } from "../sync/heardSounds.ts";
import { isEndOf } from "../sync/ownTrack.ts";
import { changedClips } from "../sync/sharedChanges.ts";

/**
 * Operations that make a clip shorter, or delete it, and make its end anew, as when a cut is done again, are that cut: so other
 * devices know which clip the pieces belong to. Where something comes between the pieces again, the whole window tells them.
 */
export function asCuts(live: EngineProjectSnapshot, ops: readonly ProjectOperation[]): readonly ProjectOperation[] {
  const pieces = ops.filter(makesClip).sort((one, other) => startOf(one) - startOf(other));
  const cuts = new Map<ProjectOperation, readonly ProjectOperation[]>();
  const windows = new Map<ProjectOperation, ProjectOperation>();
  for (const op of pieces.length > 0 ? ops : []) {
    const isDeletion = op.type === "clip.delete";
    const isShorter = op.type === "clip.update" && op.patch.lengthBeats !== undefined;
    const clip = isDeletion || isShorter ? findClip(live, op.clipId) : undefined;
    const ends = clip ? pieces.filter((piece) => isIn(clip, piece)) : [];
    if (!clip || ends.length === 0) continue;
    cuts.set(op, [...cutsFor(clip.id, ends), ...(isDeletion ? [op] : [])]);
    if (isShorter) windows.set(op, withWholeWindow(clip, op));
  }
  if (cuts.size === 0) return ops;
  const made = new Set([...cuts.values()].flat().flatMap(createdIds));
  const others = ops.filter((op) => !makesClip(op) || !made.has(op.clip.id));
  const asked = others.flatMap((op) => cuts.get(op) ?? [op]);
  return leadToTheSame(live, ops, asked) ? asked : ops.map((op) => windows.get(op) ?? op);
}

function withWholeWindow(clip: ClipRecord, op: OperationOf<"clip.update">): ProjectOperation {
  const { startBeat, contentOffsetBeats, audioState } = clip;
  return { ...op, patch: { startBeat, ...(!audioState && { contentOffsetBeats }), ...op.patch } };
}

/**
 * Others have changed a clip since a cut of it was undone here: done again, the cut is made in what has that place of the notes or
 * the sound now. Also tells how many cuts others have made as well, and of how many the place is gone.
 */
export function withCutsInPlace<Request extends HistoryRestoreRequest>(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  request: Request,
) {
  const { tempo } = live.project;
  let [madeCount, lostCount] = [0, 0];
  const bases = request.bases.map((basis, index) => {
    const isAsItWas = ({ clip }: RecordedCut) => {
      // Steps that are done again before this one may lead there.
      const reached = request.bases.slice(0, index).findLast(({ after }) => after.clips[clip.id])?.after;
      const present = reached?.clips[clip.id] ?? findClip(live, clip.id);
      return present && isAsCut(present, clip, tempo) && present.ravoscript === clip.ravoscript;
    };
    const cuts = cutsIn(basis, tempo);
    if (request.direction === "undo") {
      const isOnlyStep = request.bases.length === 1;
      const undone = withJoinedParts(store, live, basis, cuts, isOnlyStep);
      lostCount += undone.lostCount;
      if (!isOnlyStep) return undone.basis;
      const sent = findOperationByClientOpId(store, live.projectId, request.clientOpIds?.[0] ?? "")?.ops ?? [];
      return withLastEnds(live, undone.basis, changedClips(sent));
    }
    if (cuts.every(isAsItWas)) return basis;
    const [found, parts] = [new Map<string, ClipRecord>(), new Map<string, ClipRecord>()];
    for (const { clip, pieces } of cuts) {
      const present = findClip(live, clip.id) ?? clip;
      const origin = originOf(present, tempo);
      const isOfClip = (part: ClipRecord) =>
        part.trackId === present.trackId &&
        part.asset?.assetId === clip.asset?.assetId &&
        isAt(originOf(part, tempo), origin);
      for (const part of live.clips) {
        if (!isOfClip(part) || !wasCutOff(store, live, clip.id, part.id)) continue;
        if (!found.has(part.id)) parts.set(part.id, part);
        found.set(part.id, part);
      }
      for (const piece of pieces) {
        const { id, name } = piece;
        const position = contentStart(piece, tempo);
        const ofClip = [...parts.values()].filter(isOfClip);
        const holder = ofClip.find(
          (part) => contentStart(part, tempo) < position && position < contentEnd(part, tempo),
        );
        const split = holder && splitWindow(holder, origin + position, tempo, { minimumPieceBeats: 0 });
        if (split?.ok) {
          parts.set(holder!.id, { ...holder!, ...split.left });
          parts.set(id, { ...holder!, ...split.right, id, name });
        } else if (ofClip.some((part) => isAt(contentStart(part, tempo), position))) madeCount += 1;
        else lostCount += 1;
      }
    }
    const [before, after] = [found, parts].map((clips) => Object.fromEntries(clips));
    return { ...basis, before: { ...basis.before, clips: before! }, after: { ...basis.after, clips: after! } };
  });
  return { step: { ...request, bases }, madeCount, lostCount };
}

/**
 * Others have trimmed parts of a clip since it was cut here, or moved, turned or set all of them alike: undone, the cut joins them
 * as they are. Where something is missing in between, they stay: only one of them would be left of the clip.
 */
function withJoinedParts(
  store: LocalProjectStore,
  live: EngineProjectSnapshot,
  basis: HistoryStepBasis,
  cuts: readonly RecordedCut[],
  isOnlyStep: boolean,
) {
  const { tempo } = live.project;
  const [before, after] = [{ ...basis.before.clips }, { ...basis.after.clips }];
  let lostCount = 0;
  for (const { clip, pieces } of cuts.length > 0 ? cuts : cutsIn(basis, tempo, turned)) {
    const recorded = [clip, ...pieces].map(({ id }) => after[id]!);
    const present = recorded.flatMap(({ id }) => findClip(live, id) ?? []);
    // Turned around, each of them has stayed in its place, or they have changed places with the whole.
    const asCut = (part: ClipRecord) => withSound(part, { reversed: clip.audioState?.reversed });
    const read = [asCut, (part: ClipRecord) => part].find((each) =>
      present.every((part) => isBeside(each(part), each(present[0]!), tempo)),
    );
    if (!read || present.length === 0) continue;
    const isNext = (part: ClipRecord, previous: ClipRecord | undefined) =>
      !previous || isAt(contentStart(read(part), tempo), contentEnd(read(previous), tempo));
    const frontOf = (end: ClipRecord) =>
      live.clips.find(
        (part) =>
          part.asset?.assetId === clip.asset?.assetId &&
          isBeside(read(part), read(end), tempo) &&
          isNext(end, part) &&
          wasCutOff(store, live, clip.id, part.id),
      );
    const leave = (parts: readonly ClipRecord[]) => {
      for (const { id } of parts) {
        delete before[id];
        delete after[id];
      }
      lostCount += pieces.length;
    };
    if (present.length < recorded.length) {
      // Where they have deleted the clip itself, nothing would get back what was cut off it: that stays. But a later step that is
      // undone along may have deleted it, and brings it back.
      if (isOnlyStep && !findClip(live, clip.id) && !frontOf(present[0]!)) leave(recorded);
      continue;
    }
    if (present.every((part, index) => isAsCut(part, recorded[index]!, tempo))) continue;
    // They may have cut it before this cut as well: then that lies between two other parts.
    const [, end] = present;
    const front = present.length === 2 && !isNext(end!, present[0]) ? frontOf(end!) : undefined;
    if (front) {
      delete before[clip.id];
      delete after[clip.id];
      before[front.id] = front;
      after[front.id] = front;
    }
    const parts = front ? [front, end!] : present;
    const [first, last] = [parts[0]!, parts.at(-1)!];
    if (parts.every((part, index) => isNext(part, parts[index - 1]))) {
      const settings = soundSettings(first);
      const common = parts.every((part) => valuesEqual(soundSettings(part), settings)) ? settings : {};
      const fadeIn = { fadeInSeconds: first.audioState?.fadeInSeconds };
      const fadeOut = { fadeOutSeconds: last.audioState?.fadeOutSeconds };
      before[first.id] = showing(before[first.id]!, parts, { ...common, ...fadeIn, ...fadeOut });
      for (const part of parts) {
        const fades = { ...(part === first && fadeIn), ...(part === last && fadeOut) };
        after[part.id] = showing(after[part.id]!, [part], { ...common, ...fades });
      }
    } else leave(parts);
  }
  const joined = { ...basis, before: { ...basis.before, clips: before }, after: { ...basis.after, clips: after } };
  return { basis: joined, lostCount };
}

/**
 * Others have deleted what lay before something that was put over a clip's middle here: undone, that leaves the clip's end, which
 * nothing would get back. Where they had deleted all of the clip before the edit was sent, that has not `cut` it any more, and
 * they get all of it back themselves.
 */
function withLastEnds(
  live: EngineProjectSnapshot,
  basis: HistoryStepBasis,
  cut: ReadonlySet<string>,
): HistoryStepBasis {
  const [before, after] = [basis.before.clips, basis.after.clips];
  const gone = Object.values(before).filter(({ id }) => after[id] && cut.has(id) && !findClip(live, id));
  const isLast = (end: ClipRecord) => !before[end.id] && gone.some((clip) => isEndOf(end, clip, after[clip.id]));
  const left = Object.entries(after).filter(([, clip]) => !isLast(clip));
  return { ...basis, after: { ...basis.after, clips: Object.fromEntries(left) } };
}

/** Something else may have been put in the place of either, and looks like a part of it. */
function wasCutOff(store: LocalProjectStore, { projectId }: EngineProjectSnapshot, one: string, other: string) {
  return one === other || areOfOneClip(one, other, readCutsSince(store, projectId, 0));
}

const isBeside = (part: ClipRecord, other: ClipRecord, tempo: ProjectTempo): boolean =>
  part.trackId === other.trackId && isAt(originOf(part, tempo), originOf(other, tempo));

const isAsCut = (part: ClipRecord, recorded: ClipRecord, tempo: ProjectTempo): boolean =>
  playSamePart(part, recorded, tempo) &&
  part.trackId === recorded.trackId &&
  isAt(part.startBeat, recorded.startBeat) &&
  valuesEqual(part.audioState, recorded.audioState);

/** The clip with the place of the parts, and all that they show. */
function showing(clip: ClipRecord, parts: readonly ClipRecord[], settings: SoundSettings): ClipRecord {
  const [{ trackId, startBeat, contentOffsetBeats }] = parts as [ClipRecord];
  const lengthBeats = parts.reduce((beats, part) => beats + part.lengthBeats, 0);
  const sounds = parts.flatMap(({ audioState }) => audioState ?? []);
  const { audioState } = withSound(clip, {
    ...settings,
    sourceStartSeconds: Math.min(...sounds.map(({ sourceStartSeconds }) => sourceStartSeconds)),
    sourceDurationSeconds: sounds.reduce((seconds, sound) => seconds + sound.sourceDurationSeconds, 0),
  });
  // A fade is never longer than its sound.
  const sound = audioState && { audioState: clampAudioClipState(audioState, clip.asset) };
  return { ...clip, trackId, startBeat, contentOffsetBeats, lengthBeats, ...sound };
}

interface RecordedCut {
  readonly clip: ClipRecord;
  /** What was cut off it. */
  readonly pieces: readonly ClipRecord[];
}

/**
 * The cuts that a step makes; none when it does anything else. A recording that others had turned around by then is cut as it was
 * `heard` here, and each part is turned by itself.
 */
function cutsIn(
  { before, after }: HistoryStepBasis,
  tempo: ProjectTempo,
  heard = (clip: ClipRecord) => clip,
): readonly RecordedCut[] {
  const [clips, made] = [before, after].map((side) => Object.values(side.clips).map(heard)) as [
    ClipRecord[],
    ClipRecord[],
  ];
  if (made.length < 2 * clips.length) return [];
  const onTracks = Map.groupBy(made, ({ trackId }) => trackId);
  const cuts = clips.flatMap((clip): readonly RecordedCut[] => {
    const isPart = (part: ClipRecord) =>
      part.asset?.assetId === clip.asset?.assetId &&
      isAt(originOf(part, tempo), originOf(clip, tempo)) &&
      contentStart(part, tempo) < contentEnd(clip, tempo) &&
      contentEnd(part, tempo) > contentStart(clip, tempo);
    const parts = onTracks.get(clip.trackId)?.filter(isPart) ?? [];
    parts.sort((one, other) => contentStart(one, tempo) - contentStart(other, tempo));
    const isNext = (part: ClipRecord, index: number) =>
      isAt(contentStart(part, tempo), index === 0 ? contentStart(clip, tempo) : contentEnd(parts[index - 1]!, tempo));
    const isWhole =
      parts.length > 1 && parts.every(isNext) && isAt(contentEnd(parts.at(-1)!, tempo), contentEnd(clip, tempo));
    return isWhole && parts[0]!.id === clip.id ? [{ clip, pieces: parts.slice(1) }] : [];
  });
  const partCount = cuts.reduce((count, { pieces }) => count + 1 + pieces.length, 0);
  return cuts.length === clips.length && partCount === made.length ? cuts : [];
}

type ClipCreate = OperationOf<"clip.create">;

const makesClip = (op: ProjectOperation): op is ClipCreate => op.type === "clip.create";
const startOf = ({ clip }: ClipCreate): number => clip.startBeat ?? 0;

const isIn = ({ trackId, startBeat, lengthBeats }: ClipRecord, piece: ClipCreate): boolean =>
  piece.clip.trackId === trackId && startOf(piece) > startBeat && startOf(piece) < startBeat + lengthBeats;

/** From the left to the right: each piece is cut off the one before it. */
function cutsFor(clipId: string, pieces: readonly ClipCreate[]): ProjectOperation[] {
  return pieces.map((piece, index) => ({
    type: "clip.split",
    clipId: pieces[index - 1]?.clip.id ?? clipId,
    splitBeat: startOf(piece),
    createdClipId: piece.clip.id,
    rightClipName: piece.clip.name,
  }));
}

function leadToTheSame(live: EngineProjectSnapshot, ...ways: (readonly ProjectOperation[])[]): boolean {
  const known = new Set(live.clips);
  try {
    const [one, other] = ways.map((ops) => {
      const changed = applyOpsToSnapshot(live, ops, 0, "latest").snapshot.clips.filter((clip) => !known.has(clip));
      return changed.map((clip) => `${clip.id} ${contentKey("clip", clip)}`).sort();
    });
    return one!.length === other!.length && one!.every((clip, index) => clip === other![index]);
  } catch {
    return false;
  }
}
