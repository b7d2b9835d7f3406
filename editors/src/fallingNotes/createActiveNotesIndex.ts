/*
 * Tells which notes sound at a beat, using two sorted copies of the notes, by start and by end,
 * with a cursor into each. The cursors and the map of active notes last from call to call. While
 * the beat moves on, the cursors advance past the notes that began or ended since; a larger step
 * back finds both places anew by binary search.
 */
import { endBeatsOf, type FallingNote } from "./collectFallingNotes.ts";

/** A note that is over between two frames still lights its key. */
export const ACTIVE_NOTE_TOLERANCE_BEATS = 0.05;

interface ActiveNotesIndex {
  /** The notes that sound at a beat. Fast while the beat moves on. */
  activeAt(beat: number): readonly FallingNote[];
}

export function createActiveNotesIndex(
  notes: readonly FallingNote[],
  tolerance = ACTIVE_NOTE_TOLERANCE_BEATS,
): ActiveNotesIndex {
  const byStart = [...notes].sort(
    (one, other) =>
      one.startBeats - other.startBeats || endBeatsOf(one) - endBeatsOf(other) || compareText(one.id, other.id),
  );
  const byEnd = [...notes].sort(
    (one, other) =>
      endBeatsOf(one) - endBeatsOf(other) || one.startBeats - other.startBeats || compareText(one.id, other.id),
  );
  const active = new Map<string, FallingNote>();
  let started = 0;
  let ended = 0;
  // Every finite beat lies below this, so the first call jumps.
  let lastBeat = Number.POSITIVE_INFINITY;

  function jumpTo(beat: number) {
    started = countWhile(byStart, ({ startBeats }) => startBeats <= beat + tolerance);
    ended = countWhile(byEnd, (note) => endBeatsOf(note) <= beat - tolerance);
    active.clear();
    for (const note of byStart.slice(0, started)) {
      if (endBeatsOf(note) > beat - tolerance) active.set(note.id, note);
    }
  }
  // Starts must be handled before ends. A note that a long step passes whole is then added and
  // deleted again; the other way round, the end cursor would already be past it and it would stay
  // active.
  function moveTo(beat: number) {
    for (; started < byStart.length && byStart[started]!.startBeats <= beat + tolerance; started += 1) {
      active.set(byStart[started]!.id, byStart[started]!);
    }
    for (; ended < byEnd.length && endBeatsOf(byEnd[ended]!) <= beat - tolerance; ended += 1) {
      active.delete(byEnd[ended]!.id);
    }
  }
  return {
    activeAt(beat) {
      // Returns before any state is touched, so the next finite beat goes on from the last one.
      if (!Number.isFinite(beat)) return [];
      // A step back within the tolerance doesn't rebuild: from 2.06 to 2.03, a note that ended at
      // 2 stays dark instead of lighting up again.
      if (beat < lastBeat - tolerance) jumpTo(beat);
      else moveTo(beat);
      lastBeat = beat;
      return [...active.values()];
    },
  };
}

const compareText = (one: string, other: string) => (one < other ? -1 : Number(one > other));

/** How many at the beginning of a sorted list fulfil what none after them does. */
function countWhile<Item>(items: readonly Item[], holds: (item: Item) => boolean): number {
  let [low, high] = [0, items.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (holds(items[middle]!)) low = middle + 1;
    else high = middle;
  }
  return low;
}
