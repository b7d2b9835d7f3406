import { randomUUID } from "node:crypto";
import type { DroppedOperation, InstrumentReplacement, SavedEntity } from "@corvane/agent";
import {
  buildTrackCreateOps,
  carryChange,
  deviceChangeOrphansAutomationTarget,
  type EngineProjectSnapshot,
  findTrack,
  firstAvailableDisplayName,
  guardOf,
  hasSameSound,
  isSameDevice,
  macrosOf,
  type ProjectOperation,
  playedInstrument,
  playsSame,
  type TrackRecord,
  trackNames,
  withMacros,
} from "@corvane/project-ops";
import { readLocalMutationReceipt } from "../../mutationReceipt.ts";
import type { WaitingEntry } from "./carriedNotes.ts";
import { doesNothing, leaveTrack } from "./idleOperation.ts";
import { hasNewSample, newSamples } from "./newSample.ts";

/** What became of a track's instrument while entries wait that are about it. */
export interface MetInstrument {
  /** As the first of them found it. */
  readonly known: TrackRecord;
  /** As the first that chooses another one found it, and as others have left it by now. */
  readonly replaced?: { readonly known: TrackRecord; readonly theirs: TrackRecord } | undefined;
}

export interface InstrumentOptions {
  readonly policy: "strict" | "latest";
  /** The project as the user has seen it until now. */
  readonly shown: EngineProjectSnapshot | undefined;
  /** By track, of the entries before this one. */
  readonly met: Map<string, MetInstrument>;
}

interface WithCarriedInstruments {
  readonly ops: readonly ProjectOperation[];
  /** The tracks where the user loses what was turned at an instrument that others have replaced. */
  readonly lostSounds: DroppedOperation["parts"];
  /** What others have automated of an instrument that was replaced here, each under its track's name. */
  readonly goneLanes: readonly SavedEntity[];
  /** Made for a sample that was put here into an instrument in whose place others have put one of theirs. */
  readonly ownTracks: readonly SavedEntity[];
  /** Of others, and lost to one that was chosen here. */
  readonly replacedInstruments: readonly InstrumentReplacement[];
}

/**
 * The entry's operations for the instruments that the tracks have by now. Name and sound belong together: when two people
 * choose at once, the track gets the later one's instrument with all that was set of it, and what was turned at one that
 * others have replaced goes with that. Only a sample of somebody's own isn't as quickly there again: it keeps its instrument,
 * whoever chooses another one. Level and tone are the track's, whatever it plays.
 */
export function carryInstrumentsOver(
  live: EngineProjectSnapshot,
  { ops, metadata }: WaitingEntry,
  { policy, shown, met }: InstrumentOptions,
): WithCarriedInstruments {
  const trackIds = new Set(ops.flatMap((op) => (isOfInstrument(op) ? op.trackId : [])));
  const receipt = trackIds.size > 0 ? readLocalMutationReceipt(metadata) : null;
  if (!receipt) return { ...withoutOrphanedLanes(live, ops), lostSounds: [], ownTracks: [], replacedInstruments: [] };
  const { beforeSnapshots, afterSnapshots } = receipt.revert;
  const carried = new Map<string, readonly ProjectOperation[]>();
  const ownTracks: SavedEntity[] = [];
  const replacedInstruments: InstrumentReplacement[] = [];
  const lostSounds: { readonly name: string }[] = [];
  for (const id of trackIds) {
    const [earlier, mine, theirs] = [beforeSnapshots.tracks[id], afterSnapshots.tracks[id], findTrack(live, id)];
    if (!earlier || !mine || !theirs) continue;
    const isChosen = !isSameDevice(earlier, mine);
    const { known, replaced } = met.get(id) ?? { known: earlier };
    met.set(id, { known, replaced: replaced ?? (isChosen ? { known: earlier, theirs } : undefined) });
    const isDisplaced = displacesSample(ops, { earlier, mine, theirs });
    if (!isChosen && ((isSameDevice(mine, theirs) && !isDisplaced) || (policy === "strict" && isGuarded(ops, id))))
      continue;
    const seen = (shown && findTrack(shown, id)) ?? mine;
    const macros = carryChange(macrosOf(earlier), macrosOf(mine), macrosOf(theirs));
    const isFilled = hasNewSample(earlier, mine);
    if (!isFilled && (!isChosen || hasNewSample(earlier, theirs))) {
      const sound = withMacros(theirs.instrumentSource, macros);
      carried.set(id, [sound === theirs.instrumentSource ? leaveTrack(id) : setSound(id, sound)]);
      if (isSameDevice(seen, mine) && !soundsLike(seen, known)) lostSounds.push({ name: theirs.name });
    } else if (!hasSameSound(earlier, theirs) || orphanedLanes(live, mine).length > 0) {
      // A choice that was taken back since, or replaced in its turn, costs nobody anything.
      const isTakenBack = isChosen
        ? !isSameDevice(seen, mine) || isSameDevice(seen, known)
        : (isDisplaced || isSameDevice(playedInstrument(seen), playedInstrument(mine))) && !hasNewSample(known, seen);
      const sound = withMacros(mine.instrumentSource, macros);
      carried.set(id, isTakenBack ? [leaveTrack(id)] : [setDevice(mine), setSound(id, sound)]);
      if (isTakenBack) continue;
      const areBothFilled = isFilled && hasNewSample(earlier, theirs) && hasNewSample(mine, theirs);
      if (areBothFilled) {
        const own = trackOfItsOwn(live, { ...mine, instrumentSource: sound });
        carried.set(id, buildTrackCreateOps(own));
        ownTracks.push({ id: own.id, name: own.name });
      } else if (isChosen && !soundsLike(theirs, known) && !soundsLike(theirs, mine)) {
        replacedInstruments.push(replacedInstrument(theirs, theirs, mine));
      }
    }
  }
  return { ...withoutOrphanedLanes(live, withInstruments(ops, carried)), lostSounds, ownTracks, replacedInstruments };
}

export const replacedInstrument = (
  { id, name }: TrackRecord,
  former: TrackRecord,
  present: TrackRecord,
): InstrumentReplacement => ({
  id,
  name,
  former: soundNameOf(former),
  present: soundNameOf(present),
});

const soundNameOf = (track: TrackRecord): string =>
  track.instrumentSource?.samplerSample?.label ?? playedInstrument(track).presetId ?? track.deviceKind ?? "";

/** Whatever level and tone the track has by now. */
function soundsLike(track: TrackRecord, other: TrackRecord): boolean {
  const sound = withMacros(other.instrumentSource, macrosOf(track));
  return isSameDevice(track, other) && playsSame(track, track.instrumentSource, sound);
}

/** Whether others have put a sample into the same instrument since, of which the operations leave nothing. */
function displacesSample(
  ops: readonly ProjectOperation[],
  { earlier, mine, theirs }: Readonly<Record<"earlier" | "mine" | "theirs", TrackRecord>>,
): boolean {
  if (!isSameDevice(mine, theirs) || !hasNewSample(earlier, mine)) return false;
  const written = ops.findLast((op) => op.type === "track.update" && op.trackId === mine.id);
  const sound = written?.type === "track.update" ? written.updates.instrumentSource : undefined;
  if (!sound) return false;
  const gone = new Set(newSamples({ ...mine, instrumentSource: sound }, theirs));
  return newSamples(earlier, theirs).some((assetId) => gone.has(assetId));
}

function trackOfItsOwn(live: EngineProjectSnapshot, track: TrackRecord): TrackRecord {
  const name = firstAvailableDisplayName(track.name, trackNames(live));
  const orderIndex = (track.orderIndex ?? 0) + 1;
  return { ...track, id: randomUUID(), name, orderIndex, recordArmed: false, monitorEnabled: false };
}

/** Whether a version of the track stands with what is done to its instrument: then a later one refuses that. */
const isGuarded = (ops: readonly ProjectOperation[], trackId: string): boolean =>
  ops.some((op) => isOfInstrument(op) && op.trackId === trackId && guardOf(op) !== null);

/** The operations with others, by track, for all that they do to its instrument. */
function withInstruments(
  ops: readonly ProjectOperation[],
  carried: ReadonlyMap<string, readonly ProjectOperation[]>,
): readonly ProjectOperation[] {
  const placed = new Set<string>();
  return ops.flatMap((op) => {
    const own = isOfInstrument(op) && carried.get(op.trackId);
    if (!own) return [op];
    const rest = withoutInstrument(op);
    if (placed.has(op.trackId)) return rest;
    placed.add(op.trackId);
    return [...rest, ...own];
  });
}

type OfInstrument = Extract<ProjectOperation, { type: `device.${string}` | "track.update" }>;

/** Also what was left of one that came to nothing. */
function isOfInstrument(op: ProjectOperation): op is OfInstrument {
  if (op.type !== "track.update") return op.type.startsWith("device.");
  return choosesInstrument(op) || "instrumentSource" in op.updates || doesNothing(op);
}

export function choosesInstrument(op: ProjectOperation): boolean {
  if (op.type !== "track.update") return op.type === "device.assign";
  return ["presetId", "instrumentId", "deviceKind"].some((field) => field in op.updates);
}

function withoutInstrument(op: OfInstrument): ProjectOperation[] {
  if (op.type !== "track.update") return [];
  const { presetId, instrumentId, deviceKind, instrumentSource, ...updates } = op.updates;
  return Object.keys(updates).length > 0 ? [{ ...op, updates }] : [];
}

/** Another kit takes the pads along, so its sound comes after it. */
function setDevice(track: TrackRecord): ProjectOperation {
  const { presetId, instrumentId } = track;
  const deviceKind = track.deviceKind ?? playedInstrument(track).deviceKind;
  const updates = { presetId: presetId || null, instrumentId: instrumentId || null, ...(deviceKind && { deviceKind }) };
  return { type: "track.update", trackId: track.id, updates };
}

function setSound(trackId: string, instrumentSource: TrackRecord["instrumentSource"] = {}): ProjectOperation {
  return { type: "track.update", trackId, updates: { instrumentSource } };
}

/** Whether others have changed an instrument that the waiting operations choose or set. */
export function mustCarryInstrumentsOver(
  before: EngineProjectSnapshot,
  after: EngineProjectSnapshot,
  operations: readonly ProjectOperation[],
): boolean {
  const ofInstruments = operations.filter(isOfInstrument);
  const trackIds = new Set(ofInstruments.map(({ trackId }) => trackId));
  const chosen = new Set(ofInstruments.filter(choosesInstrument).map(({ trackId }) => trackId));
  return [...trackIds].some((id) => {
    const [earlier, later] = [findTrack(before, id), findTrack(after, id)];
    if (!earlier || !later || earlier === later) return false;
    return chosen.has(id) ? !hasSameSound(earlier, later) : !isSameDevice(earlier, later);
  });
}

/**
 * The operations with the lanes deleted first that would move nothing at an instrument which they choose: the choice holds,
 * whatever others have automated of the former one.
 */
function withoutOrphanedLanes(live: EngineProjectSnapshot, ops: readonly ProjectOperation[]) {
  const deletedIds = new Set(ops.flatMap((op) => (op.type === "automation.lane.delete" ? op.laneId : [])));
  const goneLanes: SavedEntity[] = [];
  const fitting = ops.flatMap((op): readonly ProjectOperation[] => {
    if (op.type !== "device.assign" && op.type !== "track.update") return [op];
    const { deviceKind } = op.type === "device.assign" ? op : op.updates;
    const track = findTrack(live, op.trackId);
    if (!deviceKind || !track) return [op];
    const orphaned = orphanedLanes(live, { ...track, deviceKind }).filter(({ id }) => !deletedIds.has(id));
    for (const { id } of orphaned) {
      deletedIds.add(id);
      goneLanes.push({ id, name: track.name });
    }
    return [...orphaned.map(({ id }) => ({ type: "automation.lane.delete", laneId: id }) as const), op];
  });
  return { ops: fitting, goneLanes };
}

/** Those of the track that would move nothing if it had this instrument. */
export function orphanedLanes(
  { automationLanes = [] }: EngineProjectSnapshot,
  { id, deviceKind, trackKind }: TrackRecord,
) {
  return automationLanes.filter(
    ({ trackId, target }) => trackId === id && deviceChangeOrphansAutomationTarget(target, deviceKind, trackKind),
  );
}
