import {
  type DroppedOperation,
  type LocalProjectOperation,
  notesWrittenBy,
  type ProjectState,
  type RebasedWork,
  type SavedEntity,
} from "@corvane/agent";
import {
  areAtSlowestTempo,
  type ClipRecord,
  createdIds,
  type EngineProjectSnapshot,
  exists,
  findAutomationLane,
  findClip,
  findTrack,
  isDeletion,
  locallyCreatedIds,
  operationRefusal,
  type ProjectOperation,
  type ProjectTempo,
  type RebaseOutcome,
  rebasePendingEntries,
  TARGET_KIND_ORDER,
  targetsOf,
  valuesEqual,
  withRetimedGuard,
  withSameTrackGuard,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import { type GuardPolicy, readEntryGuardPolicy } from "../edits/guardPolicy.ts";
import { isResolvedCommand, readTakenBack } from "../edits/resolvedCommandTally.ts";
import { loadPendingOperations } from "../operationLog.ts";
import { readProjectState } from "../projectStateRows.ts";
import { applyOpsToSnapshot, tryReplayPendingOps } from "../replay.ts";
import { readReplayBasis } from "../replayBasis.ts";
import type { LocalProjectStore } from "../store.ts";
import { confirmedClipEditsSince, idsMadeByOthersSince, soundsSlippedSince } from "./acceptedOperations.ts";
import { undecidedClips } from "./carriedCopies.ts";
import { placedIds } from "./carriedCuts.ts";
import { type CarriedEntry, carryEntryOver, type SavedWork } from "./carriedEntry.ts";
import type { MetInstrument } from "./carriedInstruments.ts";
import { readNotesMade, type WaitingEntry } from "./carriedNotes.ts";
import {
  type ConfirmedPiece,
  type CutPiece,
  piecesIn,
  piecesOf,
  piecesOfOthersSince,
  withSourcesIn,
} from "./cutPieces.ts";
import { asHeard, soundsSlippedHere, withoutTurns } from "./heardSounds.ts";
import { deletedIds, takesClipBack } from "./keptWork.ts";
import { usedClips } from "./lostCuts.ts";
import { isMadeApart } from "./lostWork.ts";
import { takeNotesBack, writeTakenBack } from "./notesHistory.ts";
import { type OwnMoves, readOwnMoves } from "./ownMoves.ts";
import { findRemadeParts, piecesMadeBy } from "./remadeParts.ts";
import { rememberReplacedInstruments } from "./replacedInstruments.ts";
import { waitingUndoReplayer } from "./replayedUndo.ts";
import { findCoveredMoves, findLostClips, withWholeClips, writtenClips } from "./returnedClips.ts";
import { withReturnedPartsAlong } from "./returnedParts.ts";
import { giveUpEntry, rewriteEntry } from "./rewrittenEntries.ts";
import { assertRoomBesideNews } from "./roomBesideNews.ts";
import {
  findUncutPieces,
  goOnInRecutPieces,
  goOnInUncutClips,
  keepJoinedFronts,
  shareSamePieces,
  type UncutPiece,
} from "./samePieces.ts";
import { leaveShownPieces } from "./shownPieces.ts";
import { goOnInTrimmedClips } from "./trimmedFronts.ts";
import { goOnInTurnedFronts, turnedSources } from "./turnedFronts.ts";
import { findUndoneEntries, leaveEntries, unansweredEntries } from "./undoneEntries.ts";
import { unsettledOps } from "./unsettledOps.ts";
import { withOtherWorkSeen } from "./workSeen.ts";

/** What the user is to be told of a rebase. */
export type RebaseNews = Required<RebasedWork>;

const NOTHING_SAVED: SavedWork = {
  returnedTracks: [],
  returnedClips: [],
  returnedLanes: [],
  keptTracks: [],
  keptClips: [],
  keptLanes: [],
  keptEffects: [],
  goneLanes: [],
  goneClips: [],
  ownTracks: [],
  replacedInstruments: [],
  lostCuts: [],
  lostUndos: [],
};

export const NO_REBASE_NEWS: RebaseNews = {
  droppedOperations: [],
  undoneClientOpIds: [],
  hiddenNotes: [],
  hiddenNotesOfOthers: [],
  lostTrims: [],
  coveredMoves: [],
  shiftedMoves: [],
  lostEnds: [],
  lostInstruments: [],
  lostWork: [],
  ...NOTHING_SAVED,
};

export interface RebasedPendingOperations extends Pick<RebaseOutcome<LocalProjectOperation>, "conflict" | "halt"> {
  readonly news: RebaseNews;
  /** The project as the last entry found it that was tried. */
  readonly reached: EngineProjectSnapshot;
  /** What the user is to be told of the entry that stopped it, should that go on after all. */
  readonly savedByStopped: SavedWork;
}

export interface PendingRebaseOptions {
  /** See `RebaseOptions`. */
  readonly previousConfirmed?: EngineProjectSnapshot;
  readonly allowDrops?: boolean;
  /** The project as the user saw it until now, for what others have deleted and a waiting entry can't do without. */
  readonly former?: Pick<ProjectState, "confirmedSnapshot" | "workingSnapshot">;
  /** What the waiting entries were made on, if that is no longer the former confirmed snapshot: some were confirmed since. */
  readonly madeOn?: EngineProjectSnapshot | undefined;
  /** The former confirmed snapshot, with what others have deleted since as they had it last. */
  readonly lastSeen?: EngineProjectSnapshot | undefined;
}

/**
 * Carries the pending entries over to a new confirmed snapshot, within the caller's transaction. What it came to before
 * an entry that stopped it is written too.
 */
export function rebasePendingOperations(
  store: LocalProjectStore,
  projectId: string,
  confirmed: EngineProjectSnapshot,
  options: PendingRebaseOptions = {},
): RebasedPendingOperations {
  const { former } = options;
  const waiting = loadPendingOperations(store, projectId);
  // Who has undone a cut here and done it again goes on with both parts.
  const cutAgain = locallyCreatedIds(waiting.flatMap(({ ops }) => ops));
  const earlier = former && withoutOwnDeletions(store, former.confirmedSnapshot);
  const joined = earlier ? findUncutPieces(confirmed, earlier) : [];
  const uncut = new Map([...joined].filter(([id]) => !cutAgain.has(id)));
  const madeOn = options.madeOn ?? former?.confirmedSnapshot ?? confirmed;
  const undone = former
    ? findUndoneEntries(
        waiting,
        confirmed,
        former.confirmedSnapshot,
        unansweredEntries(store, confirmed),
        uncut,
        madeOn,
      )
    : new Set<string>();
  let pending = leaveEntries(store, waiting, undone, madeOn);
  if (earlier && goOnInRecutPieces(store, confirmed, earlier, pending)) {
    pending = loadPendingOperations(store, projectId);
  }
  if (earlier && keepJoinedFronts(store, confirmed, earlier, pending)) {
    pending = loadPendingOperations(store, projectId);
  }
  const isJoined = goOnInUncutClips(store, confirmed, uncut, pending);
  if (leaveShownPieces(store, confirmed, pending) || isJoined) pending = loadPendingOperations(store, projectId);
  const laterClipsOf = clipsMadeSince(store);
  const piecesUnseenBy = piecesCutSince(store, confirmed, pending, former);
  const slippedSince = onceForEachRevision((entry) => soundsSlippedSince(store, entry));
  const slippedHere = soundsSlippedHere(pending);
  /** What is made of a piece that was cut off here goes on from how its clip was heard at the cut. */
  const heardAt = new Map<number, EngineProjectSnapshot>();
  const heardBy = (entry: LocalProjectOperation): EngineProjectSnapshot => {
    const slippedSounds = new Set([...slippedSince(entry), ...slippedHere]);
    const options = { piecesOf: piecesUnseenBy(entry), slippedSounds };
    const { heard } = asHeard(heardAt.get(entry.baseRevision) ?? confirmed, entry.metadata, options);
    heardAt.set(entry.baseRevision, heard);
    return heard;
  };
  pending = goOnInTurnedFronts(store, confirmed, pending, piecesUnseenBy, heardBy);
  const isShared = shareSamePieces(
    store,
    confirmed,
    pending.filter((entry) => readEntryGuardPolicy(entry) === "latest"),
    (entry) => ({ former, laterClips: laterClipsOf(entry), piecesOf: piecesUnseenBy(entry) }),
    heardBy,
  );
  if (isShared) pending = loadPendingOperations(store, projectId);
  const shown = former?.confirmedSnapshot ?? confirmed;
  pending = goOnInTrimmedClips(store, confirmed, pending, shown, piecesUnseenBy, heardBy);
  const undoneClientOpIds = waiting.filter(({ id }) => undone.has(id)).map(idOf);
  const attempt = tryPending(store, projectId, confirmed, pending, laterClipsOf, uncut, options);
  const { outcome, carried, appliedOps, met, reached, conflictedOps, newTracks } = attempt;
  const { dropped, conflict, halt } = outcome;
  if (former) rememberReplacedInstruments(store, confirmed, former.workingSnapshot, met);
  const gone = entriesGone(outcome);
  for (const { id } of gone) giveUpEntry(store, id);

  const stoppedAt = (conflict ?? halt)?.entry.id;
  const saved: SavedWork[] = [];
  const lostSounds: DroppedOperation[] = [];
  for (const entry of pending) {
    if (entry.id === stoppedAt) break;
    const [own, ops] = [carried.get(entry.id), appliedOps.get(entry.id)];
    if (!own || !ops || gone.has(entry)) continue;
    if (valuesEqual(ops, entry.ops)) {
      // A deleted track takes them along as it is.
      saved.push({ ...NOTHING_SAVED, goneClips: own.saved.goneClips });
      continue;
    }
    rewriteEntry(store, entry.id, ops, own.foundClips);
    saved.push(own.saved);
    if (own.lostSounds.length > 0) {
      lostSounds.push({ clientOpId: idOf(entry), entityKinds: ["instrument"], parts: own.lostSounds });
    }
  }
  // Nobody has deleted a track that the service hasn't got yet.
  const undecided = new Set([...locallyCreatedIds(conflictedOps), ...newTracks]);
  const isTold = ({ id }: SavedEntity) => !undecided.has(id);
  const isLost = ({ entry: { ops } }: { readonly entry: LocalProjectOperation }) =>
    !isBackWith(saved, ops, former?.workingSnapshot ?? confirmed) &&
    ops.flatMap(targetsOf).some((target) => {
      // What the user has deleted since is missed by nobody, unless it is back in another clip.
      const isMissed = !former || exists(former.workingSnapshot, target) || uncut.has(target.id);
      return isMissed && !exists(confirmed, target);
    });
  const { kept = [], lost = [] } = Object.groupBy(dropped, (each) => (isLost(each) ? "lost" : "kept"));
  const news: RebaseNews = {
    ...NO_REBASE_NEWS,
    ...allSaved(saved, isTold),
    droppedOperations: [
      ...lost.map(({ entry, entityKinds }) => ({
        ...droppedOperation(entry, confirmed, former?.workingSnapshot),
        entityKinds,
      })),
      ...lostSounds,
    ],
    undoneClientOpIds: [...undoneClientOpIds, ...kept.flatMap(({ entry }) => (gone.has(entry) ? idOf(entry) : []))],
  };
  const savedByStopped = allSaved([carried.get(stoppedAt ?? "")?.saved ?? NOTHING_SAVED], isTold);
  return { news, reached, savedByStopped, ...(conflict && { conflict }), ...(halt && { halt }) };
}

/** What was undone here, and the service has got since, is no cut that others have undone. */
function withoutOwnDeletions(store: LocalProjectStore, former: EngineProjectSnapshot): EngineProjectSnapshot {
  const settled = confirmedClipEditsSince(store, former.projectId, former.revision);
  const deleted = deletedIds(settled.flatMap(({ ops }) => ops));
  return { ...former, clips: former.clips.filter(({ id }) => !deleted.has(id)) };
}

const idOf = ({ id, clientOpId = id }: LocalProjectOperation): string => clientOpId;

/** A track comes back as it was last seen here: armed for the take that it comes back for, with its new effects and automation. */
function isBackWith(
  saved: readonly SavedWork[],
  ops: readonly ProjectOperation[],
  former: EngineProjectSnapshot,
): boolean {
  const returned = new Set(saved.flatMap(({ returnedTracks }) => returnedTracks.map(({ id }) => id)));
  return ops.every((op) => {
    if ("laneId" in op) return returned.has(findAutomationLane(former, op.laneId)?.trackId ?? "");
    if (op.type === "automation.lane.create") return returned.has(op.lane.trackId ?? "");
    return SETTINGS_OF_TRACKS.test(op.type) && "trackId" in op && returned.has(op.trackId ?? "");
  });
}

const SETTINGS_OF_TRACKS = /^(track\.update|effect\..+|device\..+)$/;

/** The clips that others have made since an entry was that cuts some. */
function clipsMadeSince(store: LocalProjectStore): (entry: LocalProjectOperation) => ReadonlySet<string> {
  const laterIds = onceForEachRevision((entry) => idsMadeByOthersSince(store, entry));
  return (entry) => (entry.ops.some(({ type }) => type === "clip.split") ? laterIds(entry) : new Set());
}

/** Without a connection, all entries are made at the same revision: the log is read once for them. */
function onceForEachRevision(read: (entry: LocalProjectOperation) => ReadonlySet<string>) {
  const found = new Map<number, ReadonlySet<string>>();
  return (entry: LocalProjectOperation): ReadonlySet<string> => {
    const ids = found.get(entry.baseRevision) ?? read(entry);
    found.set(entry.baseRevision, ids);
    return ids;
  };
}

/**
 * The pieces of a clip that others have cut since an entry was made, also off those that an undo before it joins again, and those
 * of which nothing tells but what they hold.
 */
function piecesCutSince(
  store: LocalProjectStore,
  confirmed: EngineProjectSnapshot,
  pending: readonly LocalProjectOperation[],
  former: PendingRebaseOptions["former"],
): (entry: LocalProjectOperation) => (clipId: string) => readonly string[] {
  const { projectId } = confirmed;
  let pieces: readonly ConfirmedPiece[] | undefined;
  let ownPieces: readonly CutPiece[] = [];
  let joinedPieces: readonly CutPiece[] = [];
  const undoing = pending.filter(({ metadata }) => isResolvedCommand(metadata));
  const undoneAt = new Map(
    undoing.flatMap(({ ops, localSequence }) => [...deletedIds(ops)].map((id) => [id, localSequence])),
  );
  let returning: ReadonlyMap<string, ClipRecord> = new Map();
  return ({ baseRevision, localSequence, metadata }) =>
    (clipId) => {
      if (!pieces) {
        const revision = Math.min(...pending.map((entry) => entry.baseRevision));
        pieces = piecesOfOthersSince(store, projectId, revision);
        const settled = confirmedClipEditsSince(store, projectId, revision);
        ownPieces = [...settled, ...pending].flatMap(piecesMadeBy);
        const undone = settled.filter(({ metadata }) => isResolvedCommand(metadata));
        // What the service has was undone before all that waits.
        for (const id of undone.flatMap(({ ops }) => [...deletedIds(ops)])) undoneAt.set(id, undoneAt.get(id) ?? 0);
        joinedPieces = ownPieces.filter(({ id }) => undoneAt.has(id));
        returning = returnedClips([...undone, ...undoing]);
      }
      const isUnseen = ({ id, revision }: ConfirmedPiece) =>
        revision > baseRevision || (former !== undefined && !findClip(former.workingSnapshot, id));
      const unseen = pieces.filter(isUnseen);
      const joined = joinedPieces.filter(({ id }) => undoneAt.get(id)! < localSequence);
      // Others have cut a piece that was made here in the clip that it comes from.
      const sources = [...withSourcesIn([clipId], ownPieces)];
      const found = sources.flatMap((id) => piecesOf(id, [...joined, ...unseen]));
      const back = returning.get(clipId);
      const remade = back ? findRemadeParts(store, confirmed, back, baseRevision) : [];
      const chain = withSourcesIn([clipId], [...unseen, ...ownPieces]);
      const cutOff = unseen.filter(({ sourceId }) => chain.has(sourceId));
      const turned = turnedSources(confirmed, metadata, clipId, cutOff);
      return [...new Set([...found, ...remade, ...turned])];
    };
}

/** The clips that undos bring back, all that they had. */
function returnedClips(undos: readonly WaitingEntry[]): ReadonlyMap<string, ClipRecord> {
  return new Map(
    undos.flatMap(({ ops, metadata }) => {
      const creations = ops.filter((op) => op.type === "clip.create");
      const receipt = creations.length > 0 ? readLocalMutationReceipt(metadata) : null;
      return creations.flatMap(({ clip: { id } }) => {
        const whole = receipt?.revert.afterSnapshots.clips[id];
        return whole ? [[id, whole] as const] : [];
      });
    }),
  );
}

/** Writes nothing. */
function tryPending(
  store: LocalProjectStore,
  projectId: string,
  confirmed: EngineProjectSnapshot,
  pending: readonly LocalProjectOperation[],
  laterClipsOf: ReturnType<typeof clipsMadeSince>,
  uncut: ReadonlyMap<string, UncutPiece>,
  {
    previousConfirmed,
    allowDrops = true,
    former,
    lastSeen,
    madeOn = former?.confirmedSnapshot ?? confirmed,
  }: PendingRebaseOptions,
) {
  const standsForItself = readReplayBasis(store, projectId) === "stored_snapshot";
  const carried = new Map<string, CarriedEntry>();
  const appliedOps = new Map<string, readonly ProjectOperation[]>();
  const met = new Map<string, MetInstrument>();
  const replayUndo = waitingUndoReplayer(store, confirmed, pending);
  let knownMoves: OwnMoves | undefined;
  const ownMoves = () => (knownMoves ??= readOwnMoves(store, projectId, pending));
  const conflictedOps = unsettledOps(store, projectId, ["conflict"]);
  const piecesUnseenBy = piecesCutSince(store, confirmed, pending, former);
  const slippedSince = onceForEachRevision((entry) => soundsSlippedSince(store, entry));
  const cutSince = (clipId: string) => pending.flatMap((entry) => piecesUnseenBy(entry)(clipId));
  const ownCuts = piecesIn(pending.flatMap(({ ops }) => ops));
  const ownPieces = new Set(ownCuts.map(({ id }) => id));
  const deletedHere = deletedIds(pending.flatMap(({ ops }) => ops));
  // What others have joined to its clip again sounds there.
  const coveredMoves = former ? findCoveredMoves(confirmed, former, pending).filter(({ id }) => !uncut.has(id)) : [];
  const newTracks = new Set(coveredMoves.map(({ trackId }) => trackId)).difference(
    new Set(confirmed.tracks.map(({ id }) => id)),
  );
  const lostClips = new Set([
    ...(former ? findLostClips(confirmed, former.workingSnapshot, pending, conflictedOps, cutSince) : []),
    ...coveredMoves.map(({ id }) => id),
  ]);
  const seen = former && lastSeen;
  const insisting = pending.filter((entry) => readEntryGuardPolicy(entry) === "strict");
  const carryOptions = {
    former: seen
      ? {
          ...former,
          confirmedSnapshot: withWholeClips(seen, former.confirmedSnapshot, confirmed, lostClips, cutSince),
        }
      : former,
    lostClips,
    coveredMoves,
    newTracks,
    deletedHere,
    uncut,
    joinedTo(clipId: string) {
      const sources = withSourcesIn([clipId], ownCuts);
      return [...uncut].flatMap(([id, piece]) => (sources.has(piece.clipId) && !deletedHere.has(id) ? piece : []));
    },
    undecided: undecidedClips(conflictedOps),
    written: writtenClips([...pending, { ops: conflictedOps }]),
    used: usedClips(
      pending.flatMap(({ ops }) => withoutTurns(ops)),
      [...insisting.flatMap(({ ops }) => ops), ...conflictedOps],
    ),
    lostFronts: new Set<string>(),
    lostPieces: new Set<string>(),
    placedClips: placedIds(
      confirmed,
      pending.flatMap(({ ops }) => ops),
    ),
    isOwnPiece: (clipId: string) => ownPieces.has(clipId) || pending.some(hasWorkedWith(clipId)),
    met,
  };
  const deletedUndecided = deletedIds(conflictedOps);
  let reached = confirmed;
  const isRetimed = former && former.confirmedSnapshot.project.tempo !== confirmed.project.tempo;
  /** The project as each entry found it when it was made, where sounds have other versions by another tempo now. */
  let found: EngineProjectSnapshot | undefined;
  const options = {
    policyOf: readEntryGuardPolicy,
    carryOver(snapshot: EngineProjectSnapshot, entry: LocalProjectOperation, policy: GuardPolicy) {
      reached = snapshot;
      if (entry === pending[0]) found = isRetimed ? former.confirmedSnapshot : undefined;
      const before = found;
      found = before && tryReplayPendingOps(before, [entry]).workingSnapshot;
      // Until the user has decided about a deletion, what it was to delete stands. Its undo has to stay as it is until then.
      if (entry.ops.flatMap(createdIds).some((id) => deletedUndecided.has(id))) return entry.ops;
      const planned = replayUndo(snapshot, entry, appliedOps);
      if (planned) {
        const { ops, lostUndos } = planned;
        carried.set(entry.id, { ops, foundClips: undefined, lostSounds: [], saved: { ...NOTHING_SAVED, lostUndos } });
        return ops;
      }
      const fitting = carryEntryOver(snapshot, entry, {
        ...carryOptions,
        policy,
        takeBack(clip, op) {
          const undone = readTakenBack(entry.metadata);
          if (undone.length === 0) return undefined;
          const earlier = pending.slice(0, pending.indexOf(entry));
          const waiting = earlier.map(({ id, ops, metadata }) => {
            return { id, ops: carried.get(id)?.ops ?? ops, takesBack: readTakenBack(metadata) };
          });
          const taken = takeNotesBack(store, confirmed, waiting, undone, clip);
          return taken && writeTakenBack(taken, op);
        },
        laterClips: laterClipsOf(entry),
        piecesOf: piecesUnseenBy(entry),
        slippedSounds: slippedSince(entry),
        ownMoves,
        isApart: () => isMadeApart(store, entry),
        isMadeLater: (id) =>
          pending.slice(pending.indexOf(entry)).some(({ ops }) => ops.flatMap(createdIds).includes(id)),
        isUsed: (clipId) =>
          pending.slice(pending.indexOf(entry) + 1).some(({ ops }) => JSON.stringify(ops).includes(clipId)),
      });
      const own = { ...fitting, ops: withReturnedPartsAlong(store, snapshot, entry, fitting.ops) };
      carried.set(entry.id, own);
      const ops = before ? own.ops.map((op) => withRetimedGuard(before, snapshot, op)) : own.ops;
      if (policy !== "strict") return ops;
      const known = ops.map((op) => withSameTrackGuard(madeOn, confirmed, op));
      return withOtherWorkSeen(snapshot, known, entry.metadata);
    },
    apply(snapshot: EngineProjectSnapshot, { id, ops, operationTime }: LocalProjectOperation, policy: GuardPolicy) {
      const applied = applyAtFormerTempo(snapshot, ops, former?.workingSnapshot.project.tempo, (reached, list) =>
        applyOpsToSnapshot(reached, list, operationTime, policy === "latest" ? policy : undefined),
      );
      if (former && areAtSlowestTempo(ops)) {
        const later = pending.slice(pending.findIndex((entry) => entry.id === id) + 1).flatMap((entry) => entry.ops);
        const sides = { seen: former.workingSnapshot, found: snapshot, reached: applied.snapshot };
        assertRoomBesideNews(sides, placedIds(confirmed, later));
      }
      appliedOps.set(id, applied.appliedOps);
      return applied;
    },
    deletesAnyway: (entry: LocalProjectOperation, op: ProjectOperation) => takesClipBack(entry, op, reached),
    conflictedOps,
    storedWorking: standsForItself ? readProjectState(store, projectId)?.workingSnapshot : undefined,
    previousConfirmed,
  };
  // Whoever wanted something deleted that others have deleted as well loses nothing.
  const canDrop = ({ ops }: LocalProjectOperation) => allowDrops || ops.every(isDeletion);
  let outcome = rebasePendingEntries(confirmed, pending, { ...options, canDrop });
  // A recording exists nowhere else: when others have taken its place, the user decides.
  // So do notes whose clip would have to come back there.
  const makesClip = makesClipOn(
    confirmed,
    [...carried.values()].flatMap(({ ops }) => ops),
  );
  // And what only lacks a clip that both have deleted: all else that it is about is there, and doesn't fit.
  const gone = entriesGone(outcome);
  const hasAll = (entry: LocalProjectOperation) => {
    const edits = entry.ops.filter((op) => !isDeletion(op));
    const earlier = pending.slice(0, pending.indexOf(entry)).filter((each) => !gone.has(each));
    // A part that has stayed in its clip's former place isn't made where others have put something there.
    const opsOf = ({ id, ops }: LocalProjectOperation) => (coveredMoves.length > 0 && carried.get(id)?.ops) || ops;
    const made = locallyCreatedIds(earlier.flatMap(opsOf));
    const targets = edits.flatMap(targetsOf);
    return edits.length > 0 && targets.every((target) => made.has(target.id) || exists(confirmed, target));
  };
  const displaced = new Set(
    [...gone].filter((entry) => (carried.get(entry.id)?.ops ?? entry.ops).some(makesClip) || hasAll(entry)),
  );
  if (displaced.size > 0) {
    outcome = rebasePendingEntries(confirmed, pending, {
      ...options,
      canDrop: (entry) => !displaced.has(entry) && canDrop(entry),
    });
  }
  return { outcome, carried, appliedOps, met, reached, conflictedOps, newTracks };
}

const hasWorkedWith =
  (clipId: string) =>
  ({ metadata }: LocalProjectOperation) => {
    const made = readNotesMade(metadata);
    return made !== undefined && (clipId in made.before || clipId in made.after);
  };

/**
 * A faster tempo that others have chosen makes sounds longer, and lays them over one another. What was placed among them
 * before still has its room at the former tempo, so it takes its place there at that.
 */
function applyAtFormerTempo<Applied extends { readonly snapshot: EngineProjectSnapshot }>(
  live: EngineProjectSnapshot,
  ops: readonly ProjectOperation[],
  formerTempo: ProjectTempo,
  apply: (snapshot: EngineProjectSnapshot, ops: readonly ProjectOperation[]) => Applied,
): Applied {
  try {
    return apply(live, ops);
  } catch (error) {
    const { tempo } = live.project;
    const setsTempo = ops.some((op) => op.type === "project.update" && op.updates.tempo !== undefined);
    if (!formerTempo || !tempo || formerTempo === tempo || setsTempo || !operationRefusal(error)) throw error;
    const setTempo = (to: number): ProjectOperation => ({ type: "project.update", updates: { tempo: to } });
    // An older project can have a tempo that no operation may set. A slower one leaves more room.
    const toFormer = setTempo(Math.floor(formerTempo));
    try {
      const { snapshot } = apply(live, [toFormer]);
      const placed = ops.map((op) => withRetimedGuard(live, snapshot, op));
      return apply(live, [toFormer, ...placed, setTempo(tempo)]);
    } catch {
      throw error;
    }
  }
}

/** All of it in one, each entity once. */
export function allSaved(
  works: readonly SavedWork[],
  isTold: (entity: SavedEntity) => boolean = () => true,
): SavedWork {
  const entries = Object.keys(NOTHING_SAVED).map((kind) => {
    const entities = works.flatMap((work) => work[kind as keyof SavedWork]).filter(isTold);
    // An effect's id tells only its kind.
    return [kind, [...new Map(entities.map((entity) => [`${entity.id} ${entity.name}`, entity])).values()]] as const;
  });
  return Object.fromEntries(entries) as unknown as SavedWork;
}

/** The news as outcomes have them: what there is none of is absent. */
export function presentNews(news: RebaseNews): RebasedWork {
  return Object.fromEntries(Object.entries(news).filter(([, list]) => list.length > 0));
}

/** Those of which nothing is left. */
function entriesGone({ rewritten, dropped }: RebaseOutcome<LocalProjectOperation>): ReadonlySet<LocalProjectOperation> {
  const goingOn = new Set(rewritten.map(({ entry }) => entry));
  return new Set(dropped.map(({ entry }) => entry)).difference(goingOn);
}

/**
 * Whether an operation makes a clip that isn't there yet, on a track that is, or that is among what the `waiting` ones make.
 * A piece of another clip is nothing new until somebody writes in it.
 */
function makesClipOn(snapshot: EngineProjectSnapshot, waiting: readonly ProjectOperation[]) {
  const made = locallyCreatedIds(waiting);
  const written = new Set(waiting.flatMap((op) => notesWrittenBy(op)?.clipId ?? [])).difference(deletedIds(waiting));
  const isClipThere = (id: string) => findClip(snapshot, id) !== undefined;
  const isPresent = (trackId: string) => made.has(trackId) || findTrack(snapshot, trackId) !== undefined;
  const isSourcePresent = (clipId: string) => made.has(clipId) || isClipThere(clipId);
  return (op: ProjectOperation): boolean => {
    switch (op.type) {
      case "clip.create":
        return isPresent(op.clip.trackId) && !isClipThere(op.clip.id);
      case "clip.duplicate":
        return (op.trackId ? isPresent(op.trackId) : isSourcePresent(op.sourceClipId)) && !isClipThere(op.newClipId);
      case "clip.split":
        return written.has(op.createdClipId) && isSourcePresent(op.clipId) && !isClipThere(op.createdClipId);
      default:
        return false;
    }
  };
}

/** What the user is told of an entry that can't be applied. Whatever is gone has its name from the project as they have `seen` it. */
export function droppedOperation(
  { id, clientOpId = id, ops }: LocalProjectOperation,
  live: EngineProjectSnapshot,
  seen = live,
): DroppedOperation {
  const targets = ops.flatMap(targetsOf);
  const kinds = new Set(targets.map(({ kind }) => kind));
  const parts = targets.flatMap((target) => {
    const [clip, track] = [findClip(seen, target.id), findTrack(seen, target.id)];
    if (clip && !findClip(live, clip.id)) return { name: clip.name, trackName: findTrack(seen, clip.trackId)?.name };
    return track && !findTrack(live, track.id) ? { name: track.name } : [];
  });
  return { clientOpId, entityKinds: TARGET_KIND_ORDER.filter((kind) => kinds.has(kind)), parts };
}
