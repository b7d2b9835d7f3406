import { RAVOSCRIPT_MIN_OVERLAP_TRIM_BEATS } from "../ravoscript/overlaps.ts";
import { normalizeEngineTimingBeats } from "../ravoscript/timingGrid.ts";
import { compareEngineNotes, DEFAULT_HUMANIZE_SEED, type EngineNote, TIMING_UNIT_BEATS } from "./engineTypes.ts";

interface HumanizeAmounts {
  readonly seed?: number | undefined;
  readonly timingBeats: number;
  readonly velocityAmount: number;
  readonly closestBeats?: number | undefined;
}

/** Moves the selected notes' starts and velocities by chance; the same seed always moves them the same way. */
export function humanizeNotes(
  notes: readonly EngineNote[],
  selectedIds: ReadonlySet<string>,
  { seed = DEFAULT_HUMANIZE_SEED, timingBeats, velocityAmount, closestBeats }: HumanizeAmounts,
): EngineNote[] {
  const random = createSeededRandom(seed);
  // Each note draws both numbers whatever the amounts: one amount then never changes what the other does.
  const offset = (amount: number) => (2 * random() - 1) * amount;
  const candidates = notes
    .filter((note) => selectedIds.has(note.id))
    .sort(compareEngineNotes)
    .map((note) => ({
      ...note,
      startBeats: normalizeEngineTimingBeats(Math.max(0, note.startBeats + offset(timingBeats))),
      velocity: clampVelocity(note.velocity + offset(velocityAmount)),
    }));
  return keepSamePitchSpacing(notes, candidates, closestBeats);
}

/**
 * Moves the candidates so that notes of one pitch which were apart stay apart: what comes too close to the next one
 * would be dropped when the clip's text is normalised.
 */
export function keepSamePitchSpacing(
  notes: readonly EngineNote[],
  candidates: readonly EngineNote[],
  closestBeats = RAVOSCRIPT_MIN_OVERLAP_TRIM_BEATS,
): EngineNote[] {
  const planned = new Map(notes.map((note) => [note.id, note.startBeats]));
  for (const { id, startBeats } of candidates) planned.set(id, startBeats);
  const selected = new Set(candidates.map((note) => note.id));

  for (const group of Map.groupBy(notes.toSorted(compareEngineNotes), (note) => note.pitch).values()) {
    const pairs = group.slice(1).map((next, index) => spacedPair(group[index]!, next, closestBeats));
    for (const pair of pairs) {
      if (!pair || !selected.has(pair.next.id)) continue;
      const floor = earliestNext(planned.get(pair.note.id)!, pair);
      planned.set(pair.next.id, Math.max(floor, planned.get(pair.next.id)!));
    }
    for (const pair of pairs.reverse()) {
      if (!pair || !selected.has(pair.note.id)) continue;
      const ceiling = latestStart(planned.get(pair.next.id)!, pair);
      planned.set(pair.note.id, Math.min(ceiling, planned.get(pair.note.id)!));
    }
  }
  return candidates.map((note) => ({ ...note, startBeats: planned.get(note.id)! }));
}

interface SpacedPair {
  readonly note: EngineNote;
  readonly next: EngineNote;
  readonly gap: number;
  /** The next note may begin before this one ends, which is cut there. */
  readonly mayOverlap: boolean;
}

/** Null for notes that were closer together already: those are left alone. */
function spacedPair(note: EngineNote, next: EngineNote, closestBeats: number): SpacedPair | null {
  const gap = Math.min(note.durationBeats, closestBeats);
  const mayOverlap = gap >= closestBeats;
  return normalizeEngineTimingBeats(next.startBeats - note.startBeats) >= gap ? { note, next, gap, mayOverlap } : null;
}

function earliestNext(start: number, pair: SpacedPair): number {
  const floor = normalizeEngineTimingBeats(start + pair.gap);
  return endsBy(floor, start, pair) ? floor : normalizeEngineTimingBeats(floor + TIMING_UNIT_BEATS);
}

function latestStart(nextStart: number, pair: SpacedPair): number {
  const ceiling = normalizeEngineTimingBeats(nextStart - pair.gap);
  const start = endsBy(nextStart, ceiling, pair) ? ceiling : normalizeEngineTimingBeats(ceiling - TIMING_UNIT_BEATS);
  // The grid steps of a chain of notes add up, and the first of them may stand at the clip's start.
  return Math.max(0, start);
}

/** In plain doubles, as a player adds them up: 0.1 + 0.2 ends after 0.3. */
function endsBy(nextStart: number, start: number, { note, mayOverlap }: SpacedPair): boolean {
  return mayOverlap || start + note.durationBeats <= nextStart;
}

export function clampVelocity(velocity: number): number {
  return Math.min(127, Math.max(0, Math.round(velocity)));
}

/** The Mulberry32 generator: doubles in [0, 1). */
export function createSeededRandom(seed: number): () => number {
  let state = seed >>> 0;
  return () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}
