// The notes of a take as they are written down: on the grid when that is wanted, and none on top of another.
import { LOWEST_WRITTEN_NOTE, SHORTEST_EDITED_PIECE_BEATS } from "@corvane/midi-shared";
import type { BeatSpan, NoteValues } from "@corvane/page/project/read";
import { quantizeNoteLength, snapStartToGrid } from "../../timeline/grid/gridSnapping.ts";

/** In beats of the timeline, unless it is said otherwise. */
export interface MidiTakeNote extends NoteValues {
  /** How long the key was down, for a note that was cut at the loop's end. */
  readonly heldBeats?: number;
  /** On the page's clock. */
  readonly struckMs?: number;
  /** In which it was struck. */
  readonly loop?: BeatSpan | null;
}

export interface TakeLoop {
  readonly enabled: boolean;
  readonly startBeats: number;
  readonly endBeats: number;
}

export const MIN_RECORDED_NOTE_BEATS = 0.125;
const TOLERANCE = 1e-6;
/** A note that ends so little too early passes for whole. */
export const UNHEARD_REST_BEATS = 0.25;

interface TakeNoteOptions {
  readonly quantize?: boolean;
  /** A step of the grid, in beats. */
  readonly quantization?: number;
  readonly startBeatOffset?: number;
}

export const takeGrid = ({ quantize, quantization = 0 }: TakeNoteOptions): number =>
  quantize === true && quantization > 0 ? quantization : 0;

/** Written an octave higher, for no clip can hold it as it was played. */
export const isBelowClips = ({ pitch }: Pick<NoteValues, "pitch">): boolean => pitch < LOWEST_WRITTEN_NOTE;

export const RAISED_NOTES = "No clip can hold a note below C0. Those of your take are an octave higher.";

export function finalizeTakeNotes(
  notes: readonly MidiTakeNote[],
  options: TakeNoteOptions = {},
): readonly NoteValues[] {
  const { startBeatOffset = 0 } = options;
  const grid = takeGrid(options);
  const offset = Number.isFinite(startBeatOffset) ? Math.max(0, startBeatOffset) : 0;
  const lengthOf = (beats: number) => Math.max(quantizeNoteLength(beats, grid), grid || MIN_RECORDED_NOTE_BEATS);
  const finalized = notes.map((note) => {
    const { velocity, startBeats, durationBeats, heldBeats = durationBeats, loop } = note;
    const pitch = isBelowClips(note) ? note.pitch + 12 : note.pitch;
    const start = snapStartToGrid(startBeats + offset, grid);
    // A song that is on its way to the loop has notes before it.
    const isInLoop = loop && start >= loop.startBeats - MIN_RECORDED_NOTE_BEATS && startBeats + offset < loop.endBeats;
    if (!isInLoop) return { pitch, velocity, startBeats: start, durationBeats: lengthOf(durationBeats) };
    // The loop's end is never played: who meets it, or comes a touch before it, means the next first beat.
    const isNextPass = start > loop.endBeats - MIN_RECORDED_NOTE_BEATS / 2;
    const loopedStart = isNextPass ? loop.startBeats : Math.max(loop.startBeats, start);
    const room = Math.max(MIN_RECORDED_NOTE_BEATS, loop.endBeats - loopedStart);
    const length = lengthOf(isNextPass ? heldBeats : durationBeats);
    return { pitch, velocity, startBeats: loopedStart, durationBeats: Math.min(length, room) };
  });
  return resolveSamePitchOverlaps(finalized);
}

export function resolveSamePitchOverlaps(notes: readonly NoteValues[]): readonly NoteValues[] {
  const nextStarts = new Map<number, number>();
  const fromTheEnd = notes.toSorted((a, b) => a.startBeats - b.startBeats).reverse();
  return fromTheEnd
    .flatMap((note) => {
      const gap = (nextStarts.get(note.pitch) ?? Number.POSITIVE_INFINITY) - note.startBeats;
      nextStarts.set(note.pitch, note.startBeats);
      if (note.durationBeats <= gap + TOLERANCE) return [note];
      return gap >= SHORTEST_EDITED_PIECE_BEATS ? [{ ...note, durationBeats: gap }] : [];
    })
    .reverse();
}

/** Whether held notes fall silent behind another one of their pitch: only one can sound at a time, and the later one ends them. */
export function endsHeldNotes(played: readonly NoteValues[], written: readonly NoteValues[]): boolean {
  const inOrder = (notes: readonly NoteValues[]) =>
    Map.groupBy(
      notes.toSorted((a, b) => a.startBeats - b.startBeats),
      ({ pitch }) => pitch,
    );
  const playedByPitch = inOrder(played);
  return [...inOrder(written)].some(([pitch, notes]) => {
    const held = playedByPitch.get(pitch) ?? [];
    let next = 0;
    let heldUntil = 0;
    return notes.some(({ startBeats, durationBeats }, index) => {
      for (; next < held.length && held[next]!.startBeats <= startBeats + TOLERANCE; next++) {
        heldUntil = Math.max(heldUntil, held[next]!.startBeats + held[next]!.durationBeats);
      }
      const silentUntil = Math.min(heldUntil, notes[index + 1]?.startBeats ?? Number.POSITIVE_INFINITY);
      return silentUntil - startBeats - durationBeats > UNHEARD_REST_BEATS;
    });
  });
}
