/*
 * Fits the operations of one waiting entry to a project that others have changed in the meantime,
 * by sending them through a fixed chain of passes. Each pass takes the operations that the one
 * before returned, so a later one sees clips already re-aimed, shortened or brought back.
 * Operations that make room are split off early, checked on their own and put in front again near
 * the end. What was kept, returned or lost on the way is collected beside the operations for the
 * caller.
 */
import type { DroppedOperation, RebasedWork } from "@corvane/agent";
import { type EngineProjectSnapshot, findClip, type ProjectOperation } from "@corvane/project-ops";
import { type CopyOptions, withCopiesOfTheirOwn } from "./carriedCopies.ts";
import { withMovedCuts } from "./carriedCuts.ts";
import { fitEffects } from "./carriedEffects.ts";
import { carryEndsOver, endAtCuts, endAtKeptPieces, leaveCoveredEnds } from "./carriedEnds.ts";
import { carryInstrumentsOver, type InstrumentOptions } from "./carriedInstruments.ts";
import { carryLanesOver } from "./carriedLanes.ts";
import { carryMovesOver } from "./carriedMoves.ts";
import {
  carryNotesOver,
  type FoundClips,
  findWrittenClips,
  inMeterOfToday,
  type TakeNotesBack,
  type WaitingEntry,
} from "./carriedNotes.ts";
import { leaveMovedClips } from "./carriedRoom.ts";
import { carrySettingsOver, leaveFadesOfJoined, setOwnEnds, setPiecesOfOthers } from "./carriedSettings.ts";
import { carryTrimsOver } from "./carriedTrims.ts";
import { findDeletedPieces } from "./deletedPieces.ts";
import { asHeard, type HeardOptions, withoutTurns } from "./heardSounds.ts";
import { joinNotesOfOthers } from "./joinedNotes.ts";
import { deletedIds, keepWorkOfOthers } from "./keptWork.ts";
import { type LostCutOptions, leaveLostCuts } from "./lostCuts.ts";
import { tellLostEnds } from "./lostEnds.ts";
import { tellLostWork } from "./lostWork.ts";
import { type OwnMoves, withoutOwnMoves } from "./ownMoves.ts";
import { type ReturnOptions, returnClipsFor } from "./returnedClips.ts";
import { besideSameTracks, onLaterTracks, returnTracksFor, withoutStandingTracks } from "./returnedTracks.ts";
import { leaveTrimsOfJoined, type UncutPiece } from "./samePieces.ts";

/**
 * Several passes get this object whole, which is why it extends their option types; others are
 * handed single callbacks from it.
 */
export interface CarryOptions
  extends ReturnOptions,
    CopyOptions,
    LostCutOptions,
    HeardOptions,
    Pick<InstrumentOptions, "met"> {
  /** An entry that insists on its versions ("strict") loses no part without the user being asked. */
  readonly policy: "strict" | "latest";
  /** Those of waiting entries that an earlier one needs already, for a clip that comes back where it was moved later. */
  readonly newTracks: ReadonlySet<string>;
  /** The pieces that others have joined to the clip again, or to the one that it was cut off here. */
  readonly joinedTo: (clipId: string) => readonly UncutPiece[];
  readonly takeBack: TakeNotesBack;
  /** Whether later waiting entries have to do with a clip. */
  readonly isUsed: (clipId: string) => boolean;
  /** Whether this entry or a later one makes it. */
  readonly isMadeLater: (id: string) => boolean;
  /** See `readOwnMoves`. */
  readonly ownMoves: () => OwnMoves;
  /** See `isMadeApart`. */
  readonly isApart: () => boolean;
}

/** What is back, or stays, because somebody else has worked in it. */
export type SavedWork = Required<
  Omit<
    RebasedWork,
    | "droppedOperations"
    | "undoneClientOpIds"
    | "hiddenNotes"
    | "hiddenNotesOfOthers"
    | "lostTrims"
    | "coveredMoves"
    | "shiftedMoves"
    | "lostEnds"
    | "lostInstruments"
    | "lostWork"
  >
>;

export interface CarriedEntry {
  /**
   * An operation with nothing left to do may stand here as the idle one from `leaveTrack`.
   */
  readonly ops: readonly ProjectOperation[];
  readonly saved: SavedWork;
  /**
   * Looked up in the snapshot that the notes were written against, which holds clips that come
   * back here and that the live project lacks.
   */
  readonly foundClips: FoundClips | undefined;
  /** See `carryInstrumentsOver`. */
  readonly lostSounds: DroppedOperation["parts"];
}

/** A waiting entry as it is to be applied to a project that others have changed since it was made. */
export function carryEntryOver(
  present: EngineProjectSnapshot,
  entry: WaitingEntry,
  options: CarryOptions,
): CarriedEntry {
  // Goes first, since every later pass reads the metadata returned here and not the entry's own.
  const { ops: waiting, metadata } = inMeterOfToday(present, entry);
  // `live` is what most passes compare with, while `present` stays the project as stored. `asItIs`
  // belongs to this same call and is applied to the finished operations below.
  const { heard: live, asItIs } = asHeard(present, metadata, options);
  const placedHere = withoutOwnMoves(live, metadata, options.ownMoves);
  const { isUsed, piecesOf } = options;
  // A clip found in just one of the two snapshots counts as elsewhere too; one missing from both
  // doesn't.
  const isElsewhere = (id: string) => findClip(live, id)?.trackId !== findClip(placedHere, id)?.trackId;
  const { room, ops } = leaveMovedClips(placedHere, withoutTurns(waiting), metadata, isUsed, piecesOf, isElsewhere);
  const cut = leaveLostCuts(live, withMovedCuts(live, ops, metadata, options), options);
  const copied = withCopiesOfTheirOwn(present, cut.ops, metadata, options);
  const moved = carryMovesOver(live, copied, metadata, options.piecesOf);
  const seen = leaveTrimsOfJoined(live, moved, metadata, options.joinedTo);
  // A clip of 8 beats is shortened here to 6 and others have cut it at 4: the resize goes to their
  // piece, with 6 - 4 = 2 beats, and the clip keeps its 4.
  const shaped = carryEndsOver(live, seen, metadata, options.piecesOf);
  const standing = withoutStandingTracks(live, shaped, metadata, options.deletedHere.union(options.newTracks));
  const deleted = findDeletedPieces(live, standing, metadata, options.piecesOf);
  const joinedNotes = joinNotesOfOthers(live, deleted.ops, metadata);
  // Takes the `piecesOf` that came with the deleted pieces, not the one from the options, and the
  // snapshot with the joined notes.
  const kept = keepWorkOfOthers(joinedNotes.live, joinedNotes.ops, metadata, deleted.piecesOf);
  const inTheWay = keepWorkOfOthers(live, room, metadata);
  // Compares by identity: an operation that `keepWorkOfOthers` dropped or replaced by a new object
  // makes no room any more.
  const making = room.filter((op) => inTheWay.ops.includes(op));
  const keptIds = kept.clips.map(({ id }) => id);
  const clips = returnClipsFor(live, endAtKeptPieces(live, kept.ops, metadata, keptIds), metadata, options);
  const shown = options.former?.workingSnapshot;
  const placed = onLaterTracks(clips.ops, live, shown);
  // Follows the return of the clips, so that it also sees the operations which that has added.
  const back = returnTracksFor({ ops: placed, metadata }, live, options.former, options.isMadeLater);
  // Under "strict" a single lost part is enough: no track comes back, and the operations from
  // before the return go on. Under "latest" the partial return stands.
  const tracks = options.policy === "strict" && back.lostCount > 0 ? { ops: placed, tracks: [] } : back;
  // What comes back has its former notes already when the entry's own are written, and what makes room is gone.
  const written = joinedNotes.live;
  const cleared = deletedIds(making);
  const staying = cleared.size > 0 ? written.clips.filter(({ id }) => !cleared.has(id)) : written.clips;
  // Returned clips are added after the cleared ones are taken out. With A and B there, A cleared
  // and C coming back, this holds B and C.
  const found = { ...written, clips: clips.clips.length > 0 ? [...staying, ...clips.clips] : staying };
  const ordered = besideSameTracks(tracks.ops, live, shown);
  const notes = carryNotesOver(found, { metadata, ops: ordered }, options.piecesOf, options.takeBack);
  const set = carrySettingsOver(live, { metadata, ops: notes });
  const trimmed = carryTrimsOver(live, set, metadata, options.piecesOf);
  const faded = leaveFadesOfJoined(live, trimmed, metadata, options.joinedTo, options.former?.confirmedSnapshot.clips);
  const levelled = setPiecesOfOthers(live, faded, metadata, options.piecesOf);
  const ended = endAtCuts(live, levelled, metadata, options.piecesOf);
  // Must see the lengths that `endAtCuts` has set. If 8 beats were trimmed here to 6, others have
  // left 4 and put a clip 5 beats in, the trim would run over that clip, so an idle operation
  // replaces it.
  const settings = leaveCoveredEnds(live, ended, metadata);
  const lanes = carryLanesOver(live, { metadata, ops: settings }, options.deletedHere);
  const { policy, met } = options;
  const instrumentOptions = { policy, shown, met };
  const instruments = carryInstrumentsOver(live, { metadata, ops: lanes.ops }, instrumentOptions);
  // Follows each chain from one operation to the next, so the order has to be settled by now. A
  // track that isn't in `live` has no chain, and its operations pass unchanged.
  const fitting = fitEffects(live, instruments.ops, metadata);
  // What makes room is put in front, to be applied before whatever needs that room.
  const whole = setOwnEnds(present, asItIs([...making, ...fitting]), metadata, piecesOf);
  // A lane reported as gone with its instrument mustn't be reported as kept as well.
  const goneIds = new Set(instruments.goneLanes.map(({ id }) => id));
  // Clips that the former working snapshot still has are left out of `goneClips`; without a former
  // state all of them are told. `lostUndos` is always empty here.
  return {
    ops: tellLostWork(live, tellLostEnds(present, whole, metadata, options.piecesOf), metadata, options.isApart),
    foundClips: findWrittenClips(found, notes, metadata),
    lostSounds: instruments.lostSounds,
    saved: {
      returnedTracks: tracks.tracks,
      returnedClips: clips.news,
      returnedLanes: lanes.returned,
      keptTracks: kept.tracks,
      keptClips: [...inTheWay.clips, ...kept.clips],
      keptLanes: kept.lanes.filter(({ id }) => !goneIds.has(id)),
      keptEffects: kept.effects,
      goneLanes: instruments.goneLanes,
      goneClips: deleted.deletedWithPieces(kept.ops).filter(({ id }) => !shown || !findClip(shown, id)),
      ownTracks: instruments.ownTracks,
      replacedInstruments: instruments.replacedInstruments,
      lostCuts: cut.lostCuts,
      lostUndos: [],
    },
  };
}
