import { LeftmostAtLeast } from "./leftmostAtLeast.ts";
import { channelOfKey } from "./midiEvents.ts";
import type { PartEvents } from "./midiPartTrack.ts";

export interface PairedNote {
  readonly note: number;
  /** In ticks, as the length. */
  readonly start: number;
  readonly length: number;
  readonly velocity: number;
}

/**
 * Each note with the first note-off of its key that no note before it has taken: of two notes that overlap on one key,
 * the one that began first ends first.
 */
export function pairedNotes(part: PartEvents): PairedNote[] {
  const offTicks = new Map<number, number[]>();
  forEachNoteEvent(part, (ticks, key, velocity) => {
    if (velocity > 0) return;
    const ofKey = offTicks.get(key);
    if (ofKey) ofKey.push(ticks);
    else offTicks.set(key, [ticks]);
  });
  const ends = new Map(Array.from(offTicks, ([key, ticks]) => [key, new LeftmostAtLeast(ticks)]));

  const notes: PairedNote[] = [];
  forEachNoteEvent(part, (start, key, velocity) => {
    if (velocity === 0) return;
    const ofKey = ends.get(key);
    const end = ofKey?.values[ofKey.take(start)];
    if (end !== undefined) notes.push({ note: key % 128, start, length: end - start, velocity });
  });
  return notes;
}

function forEachNoteEvent(
  { notes, channel }: PartEvents,
  visit: (ticks: number, key: number, velocity: number) => void,
) {
  for (const { ticks, keys, velocities } of notes) {
    for (let index = 0; index < keys.length; index += 1) {
      const key = keys[index]!;
      if (channel === undefined || channelOfKey(key) === channel) visit(ticks[index]!, key, velocities[index]!);
    }
  }
}
