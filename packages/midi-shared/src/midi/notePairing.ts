import { LeftmostAtLeast } from "./leftmostAtLeast.ts";
import { channelOfKey } from "./midiEvents.ts";
import type { PartEvents } from "./midiPartTrack.ts";

/** Before every note. */
const ENDS_NOTHING = -1;

export interface PairedNote {
  readonly note: number;
  /** In ticks, as the length. */
  readonly start: number;
  readonly length: number;
  readonly velocity: number;
}

/**
 * Each note with the first note-off of its key that no note before it has taken: of two notes that overlap on one key,
 * the one that began first ends first. Some programs strike a key again and again, and let go of it once: there, a
 * note-off ends all notes of its key. A note that nothing ends sounds until its key is struck again or the track is over; a
 * drum is only hit. Many programs end every track where the project ends, so it is over `tailTicks` after its last note.
 */
export function pairedNotes(part: PartEvents, shortestTicks: number, tailTicks: number): PairedNote[] {
  const keys = new Map<number, KeyEvents>();
  let lastTicks = 0;
  forEachNoteEvent(part, (ticks, key, velocity) => {
    lastTicks = Math.max(lastTicks, ticks);
    let events = keys.get(key);
    if (!events) {
      events = {
        strikeTicks: [],
        passedStrikes: 0,
        offTicks: [],
        passedOffs: 0,
        heldCount: 0,
        idleOffs: 0,
        offsBeforeStrike: [],
        spareOffs: [],
      };
      keys.set(key, events);
    }
    if (velocity > 0) strike(events, ticks);
    else release(events, ticks);
  });

  const overTicks = Math.min(part.endTicks, lastTicks + tailTicks);
  const notes: PairedNote[] = [];
  forEachNoteEvent(part, (start, key, velocity) => {
    const events = keys.get(key)!;
    if (velocity === 0) {
      events.passedOffs += 1;
      return;
    }
    events.passedStrikes += 1;
    const unended = part.percussion ? start : (events.strikeTicks[events.passedStrikes] ?? overTicks);
    const length = (endTick(events, start) ?? unended) - start;
    notes.push({ note: key % 128, start, length: Math.max(length, shortestTicks), velocity });
  });
  return notes;
}

/** Of one key in one channel. */
interface KeyEvents {
  readonly strikeTicks: number[];
  passedStrikes: number;
  readonly offTicks: number[];
  passedOffs: number;
  /** Notes that are struck and not yet let go, while the events are collected. */
  heldCount: number;
  /** Note-offs since then that had nothing to end. */
  idleOffs: number;
  /** The places of those that stand right before the latest note, in its own tick. */
  readonly offsBeforeStrike: number[];
  /** The same of all notes whose key was let go of before it was struck again. */
  readonly spareOffs: number[];
  /** Those that no note has taken. */
  offsLeft?: LeftmostAtLeast;
}

function strike(events: KeyEvents, ticks: number) {
  const { offTicks, offsBeforeStrike } = events;
  offsBeforeStrike.length = 0;
  for (let place = offTicks.length - events.idleOffs; place < offTicks.length; place += 1) {
    if (offTicks[place] === ticks) offsBeforeStrike.push(place);
  }
  events.idleOffs = 0;
  events.heldCount += 1;
  events.strikeTicks.push(ticks);
}

function release(events: KeyEvents, ticks: number) {
  if (events.heldCount > 0) events.heldCount -= 1;
  else events.idleOffs += 1;
  for (const place of events.offsBeforeStrike) events.spareOffs.push(place);
  events.offsBeforeStrike.length = 0;
  events.offTicks.push(ticks);
}

function endTick(events: KeyEvents, start: number): number | undefined {
  const { strikeTicks, offTicks, passedOffs } = events;
  if (strikeTicks.length > offTicks.length) return offTicks[passedOffs];
  events.offsLeft ??= new LeftmostAtLeast(usefulOffs(events));
  return offTicks[events.offsLeft.take(start)];
}

/**
 * Some programs let go of a key right before they strike it, whether it was held or not. Such a note-off would end the note
 * as it begins. But where no note-off is left over, or the key is struck again before another one, it belongs to a note without
 * length: many programs write the note-offs of a tick first.
 */
function usefulOffs({ strikeTicks, offTicks, spareOffs }: KeyEvents): readonly number[] {
  for (const place of spareOffs.slice(0, offTicks.length - strikeTicks.length)) offTicks[place] = ENDS_NOTHING;
  return offTicks;
}

function forEachNoteEvent(
  { notes, channels }: PartEvents,
  visit: (ticks: number, key: number, velocity: number) => void,
) {
  for (const { ticks, keys, velocities } of notes) {
    for (let index = 0; index < keys.length; index += 1) {
      const key = keys[index]!;
      if (channels.has(channelOfKey(key))) visit(ticks[index]!, key, velocities[index]!);
    }
  }
}
