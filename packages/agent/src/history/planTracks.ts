import {
  type DeviceIdentity,
  normalizeDisplayName,
  playedInstrument,
  readEffects,
  type TrackRecord,
  valuesEqual,
  withTrackDefaults,
} from "@corvane/project-ops";
import { besideOthersSound } from "./besideOthersSound.ts";
import { type Defaults, TRACK_GROUPS, unchangedSince } from "./fieldGroups.ts";
import { planEntities, type RestoreStep, type Wanted } from "./planEntities.ts";
import { restoreEffects } from "./restoreEffects.ts";
import { threeWay } from "./threeWay.ts";

const PLAIN_GROUPS = TRACK_GROUPS.filter(({ isDeep }) => !isDeep);
const PLACE_GROUPS = TRACK_GROUPS.filter(({ fields }) => fields.includes("orderIndex"));

/** How a track is readied for recording is no work that deleting it would lose, and makes no step of its own. */
const RECORDING_FIELDS: readonly string[] = ["recordArmed", "monitorEnabled", "automationMode"];
const WORK_GROUPS = TRACK_GROUPS.filter(({ fields }) => !fields.some((field) => RECORDING_FIELDS.includes(field)));
/** Neither is where it stands. One that only made room for others keeps its version. */
const PLACELESS_GROUPS = WORK_GROUPS.filter(({ isShared }) => !isShared);

interface TrackOptions {
  readonly defaults: Defaults;
  /** Whether a track comes back although another has its name by now. It then gets a number. */
  readonly mayNumberNames: boolean;
}

export function planTracks(
  { live, from, to, tally }: RestoreStep,
  { defaults, mayNumberNames }: TrackOptions,
): Wanted<TrackRecord> {
  const present = new Set(live.tracks.map(({ id }) => id));
  const returning: TrackRecord[] = [];
  const makesRoom = onlyMakesRoom(from.tracks, to.tracks);
  const plainGroups = makesRoom ? PLAIN_GROUPS.filter((group) => !PLACE_GROUPS.includes(group)) : PLAIN_GROUPS;
  const wanted = planEntities<TrackRecord>(
    {
      live: live.tracks,
      from: Object.values(from.tracks),
      to: Object.values(to.tracks),
      isAsRecorded: (current, recorded) => {
        const wasMoved = !present.has(current.id) && current.version !== recorded.version;
        return unchangedSince(readTrack(current), readTrack(recorded), wasMoved ? WORK_GROUPS : PLACELESS_GROUPS);
      },
      merge: (stored, earlier, later) => {
        if (hasOnlyMoved(earlier, later)) {
          return makesRoom ? stored : threeWay(stored, earlier, later, PLACE_GROUPS, tally, defaults);
        }
        const current = readTrack(stored);
        const step = besideOthersSound(current, [readTrack(earlier), readTrack(later)], tally);
        const merged = threeWay(current, ...step, plainGroups, tally, defaults);
        const effects = restoreEffects(stored.effects, earlier.effects, later.effects, tally);
        return { ...merged, ...storedInstrument(merged, stored), effects };
      },
      recreate: ({ id }) => {
        returning.push(to.tracks[id]!);
        return undefined;
      },
    },
    tally,
  );

  if (returning.length === 0) return wanted;
  const standing = live.tracks.filter(({ id }) => wanted.get(id) !== null);
  const names = new Set(standing.map((track) => trackNameKey(wanted.get(track.id) ?? track)));
  const placed = makesRoom ? besideNeighbours(returning, standing, Object.values(to.tracks)) : returning;
  for (const track of placed) {
    const isFree = mayNumberNames || !names.has(trackNameKey(track));
    names.add(trackNameKey(track));
    if (isFree) wanted.set(track.id, track);
    if (isFree) tally.restored += 1;
    else tally.skipped += 1;
  }
  return wanted;
}

type TracksById = Readonly<Record<string, TrackRecord>>;

/**
 * Whether tracks come or go, and the others only make room for that. These do so by themselves: their numbers would mean
 * other places where others have added or deleted tracks since.
 */
function onlyMakesRoom(from: TracksById, to: TracksById): boolean {
  const orderOf = (side: TracksById, other: TracksById) =>
    inOrder(Object.values(side).filter(({ id }) => other[id])).map(({ id }) => id);
  const staying = orderOf(from, to);
  const isComingOrGoing = [from, to].some((side) => Object.keys(side).length > staying.length);
  return isComingOrGoing && valuesEqual(staying, orderOf(to, from));
}

const inOrder = (tracks: readonly TrackRecord[]) => tracks.toSorted((a, b) => a.orderIndex - b.orderIndex);

/** With the numbers that bring each above the first of those that were below it, if there is one left. */
function besideNeighbours(
  returning: readonly TrackRecord[],
  standing: readonly TrackRecord[],
  recorded: readonly TrackRecord[],
): TrackRecord[] {
  const order = standing.map(({ id }) => id);
  for (const { id, orderIndex } of inOrder(returning)) {
    const below = inOrder(recorded).find((other) => other.orderIndex > orderIndex && order.includes(other.id));
    order.splice(below ? order.indexOf(below.id) : orderIndex, 0, id);
  }
  return returning.map((track) => ({ ...track, orderIndex: order.indexOf(track.id) }));
}

/** What removed effects left behind is no change, nor is a default that is written out. */
function readTrack(track: TrackRecord): TrackRecord {
  return { ...withTrackDefaults(track), ...playedInstrument(track), effects: readEffects(track.effects) };
}

/** As all tracks below one that is made or deleted. */
export const hasOnlyMoved = (earlier: TrackRecord | undefined, later: TrackRecord | undefined): boolean =>
  valuesEqual({ ...earlier, version: 0, orderIndex: 0 }, { ...later, version: 0, orderIndex: 0 });

/** A track without an instrument gets none where it keeps playing what it does. */
function storedInstrument({ instrumentId, presetId, deviceKind }: TrackRecord, present: TrackRecord): DeviceIdentity {
  const restored = { instrumentId, presetId, deviceKind };
  if (!valuesEqual(restored, playedInstrument(present))) return restored;
  return { instrumentId: present.instrumentId, presetId: present.presetId, deviceKind: present.deviceKind };
}

export function trackNameKey({ name }: TrackRecord): string {
  return normalizeDisplayName(name)?.key ?? name;
}
