// What the buttons of the inspector do to notes. A grid of 0 is none.

import { createSeededRandom, TEXT_ROUNDING_BEATS } from "@corvane/midi-shared";
import type { NoteValues } from "@corvane/page/project/read";
import { roundToGrid } from "../../timeline/grid/gridSnapping.ts";
import type { CreateNoteOperation, UpdateNoteOperation } from "../model/edit/operationPipeline.ts";
import type { Notes } from "../model/gestures/rollView.ts";

type Updates = readonly UpdateNoteOperation[];

/** Lengths that a command makes aren't shorter. */
const SHORTEST_BEATS = 0.125;
/** Legato ends just before the next note: one that touches it would be cut by it. */
const LEGATO_GAP_BEATS = 0.001;
const TIME_TOLERANCE = 1e-9;

export const buildQuantizeOperations = (notes: Notes, grid: number): Updates =>
  notes.flatMap(({ id, startBeats }) => {
    const snapped = roundToGrid(startBeats, grid);
    return Math.abs(snapped - startBeats) < TIME_TOLERANCE ? [] : [move(id, { startBeats: snapped })];
  });

export const buildDoubleLengthOperations = (notes: Notes): Updates =>
  notes.map(({ id, durationBeats }) => resize(id, Math.max(SHORTEST_BEATS, 2 * durationBeats)));

/** Down to one step of the grid; a note that is shorter already stays as it is. */
export function buildHalveLengthOperations(notes: Notes, grid: number): Updates {
  const shortest = grid > 0 ? grid : SHORTEST_BEATS;
  return notes.map(({ id, durationBeats }) =>
    resize(id, Math.max(Math.min(shortest, durationBeats), durationBeats / 2)),
  );
}

/** Each note lasts until the next one of its pitch. None becomes shorter. */
export function buildLegatoOperations(notes: Notes, allNotes: Notes): Updates {
  const startsByPitch = new Map<number, number[]>();
  for (const { pitch, startBeats } of allNotes) {
    const starts = startsByPitch.get(Math.round(pitch));
    if (starts) starts.push(startBeats);
    else startsByPitch.set(Math.round(pitch), [startBeats]);
  }
  for (const starts of startsByPitch.values()) starts.sort((a, b) => a - b);
  return notes.flatMap(({ id, pitch, startBeats, durationBeats }) => {
    const next = startsByPitch.get(Math.round(pitch))?.find((start) => start > startBeats + TIME_TOLERANCE);
    if (next === undefined) return [];
    const length = Math.max(startBeats + SHORTEST_BEATS, next - LEGATO_GAP_BEATS) - startBeats;
    return length > durationBeats + TIME_TOLERANCE ? [resize(id, length)] : [];
  });
}

/** How much later copies stand: behind the last note, on the grid. */
export function duplicateStep(notes: readonly NoteValues[], grid: number): number {
  if (notes.length === 0) return 0;
  let [start, end] = [Number.POSITIVE_INFINITY, 0];
  for (const { startBeats, durationBeats } of notes) {
    start = Math.min(start, startBeats);
    end = Math.max(end, startBeats + durationBeats);
  }
  return grid > 0 ? Math.max(1, Math.ceil((end - start - TEXT_ROUNDING_BEATS) / grid)) * grid : end - start;
}

export function buildDuplicateOperations(
  notes: Notes,
  offset: number,
  allNotes: Notes,
): readonly CreateNoteOperation[] {
  if (offset <= 0) return [];
  const copies = notes.map((note) => copyOfNote(note, offset));
  return placeBehindEqual(copies, allNotes, offset).map((note) => ({ type: "createNote", note }));
}

export const copyOfNote = (note: NoteValues, offset: number): NoteValues => ({
  pitch: note.pitch,
  startBeats: Math.max(0, meantStart(note.startBeats) + offset),
  durationBeats: note.durationBeats,
  velocity: note.velocity,
});

/** Every grid, straight or in triplets, lies on these. */
const FINEST_STEP_BEATS = 1 / 24;

/** Places are written with three decimals. Were each copy to start from that, a phrase would drift from copy to copy. */
function meantStart(startBeats: number): number {
  const onStep = roundToGrid(startBeats, FINEST_STEP_BEATS);
  return Math.abs(onStep - startBeats) < TEXT_ROUNDING_BEATS / 2 ? onStep : startBeats;
}

/**
 * Where the very same notes are already, copies would be lost in them, as in a copied clip or a bar that is repeated. They
 * go behind them, to the first place where they take nothing away: nobody has asked for that one.
 */
export function placeBehindEqual(notes: readonly NoteValues[], there: Notes, step: number): readonly NoteValues[] {
  const taken = new Set(there.map(valuesOf));
  if (step <= 0 || !notes.every((note) => taken.has(valuesOf(note)))) return notes;
  const byPitch = Map.groupBy(there, ({ pitch }) => pitch);
  let placed = notes;
  do placed = placed.map((note) => copyOfNote(note, step));
  while (placed.some((note) => byPitch.get(note.pitch)?.some((other) => overlap(note, other))));
  return placed;
}

const valuesOf = ({ pitch, startBeats, durationBeats, velocity }: NoteValues): string =>
  [pitch, startBeats.toFixed(2), durationBeats.toFixed(2), velocity].join();

/** By more than the notation rounds. */
const overlap = (one: NoteValues, other: NoteValues): boolean =>
  Math.min(one.startBeats + one.durationBeats, other.startBeats + other.durationBeats) -
    Math.max(one.startBeats, other.startBeats) >
  0.01;

interface HumanizeAmounts {
  readonly timingBeats: number;
  readonly velocity: number;
  readonly seed: number;
}

export const humanizeDefaults = (grid: number): HumanizeAmounts => ({
  timingBeats: 0.15 * (grid > 0 ? grid : 0.25),
  velocity: 8,
  seed: Date.now() % 2_147_483_647,
});

export function buildHumanizeOperations(notes: Notes, amounts: HumanizeAmounts): Updates {
  const random = createSeededRandom(amounts.seed);
  const offset = (amount: number) => (random() * 2 - 1) * amount;
  return notes.flatMap(({ id, startBeats, velocity }) => {
    const [later, louder] = [offset(amounts.timingBeats), offset(amounts.velocity)];
    const operations: UpdateNoteOperation[] = [];
    if (Math.abs(later) > TIME_TOLERANCE) operations.push(move(id, { startBeats: Math.max(0, startBeats + later) }));
    if (Math.abs(louder) > 0.5) {
      const changed = Math.min(127, Math.max(1, Math.round(velocity + louder)));
      operations.push({ type: "setVelocity", noteId: id, changes: { velocity: changed } });
    }
    return operations;
  });
}

const move = (noteId: string, changes: Partial<NoteValues>): UpdateNoteOperation => ({
  type: "moveNote",
  noteId,
  changes,
});
const resize = (noteId: string, durationBeats: number): UpdateNoteOperation => ({
  type: "resizeNote",
  noteId,
  changes: { durationBeats },
});
