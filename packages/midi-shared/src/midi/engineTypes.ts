/** One grid step, the smallest nudge that the note edits apply. */
export const TIMING_UNIT_BEATS = 0.000001;
export const MIN_NOTE_DURATION_BEATS = 0.000001;
/** Up to here a number of grid steps is exact in a double. */
export const MAX_ENGINE_BEATS = 9e9;
export const DEFAULT_HUMANIZE_SEED = 42;

/** A note that edits can name. Its beats count from the start of the clip's content. */
export interface EngineNote {
  readonly id: string;
  readonly pitch: number;
  readonly startBeats: number;
  readonly durationBeats: number;
  readonly velocity: number;
  /** The line that the note was read from, counted from 0. */
  readonly sourceLine?: number | undefined;
}

/** An absent `noteIds` means every note. */
export type NoteOperation =
  | { readonly kind: "insert"; readonly notes: readonly EngineNote[] }
  | { readonly kind: "update"; readonly noteId: string; readonly patch: NotePatch }
  | { readonly kind: "transpose"; readonly noteIds?: readonly string[] | undefined; readonly semitones: number }
  | {
      readonly kind: "quantize";
      readonly noteIds?: readonly string[] | undefined;
      readonly gridBeats: number;
      readonly strength?: number | undefined;
    }
  | {
      readonly kind: "humanize";
      readonly noteIds?: readonly string[] | undefined;
      readonly seed?: number | undefined;
      readonly timingBeats: number;
      readonly velocityAmount: number;
      /** How near notes of one pitch may come to each other; by itself a quarter beat. */
      readonly closestBeats?: number | undefined;
    }
  | { readonly kind: "duplicate"; readonly items: readonly DuplicateItem[] }
  | { readonly kind: "delete"; readonly noteIds?: readonly string[] | undefined }
  | {
      readonly kind: "replaceRange";
      readonly startBeat: number;
      readonly endBeat: number;
      readonly notes: readonly EngineNote[];
    };

type NotePatch = Partial<Pick<EngineNote, "pitch" | "startBeats" | "durationBeats" | "velocity">>;

interface DuplicateItem {
  readonly sourceId: string;
  readonly newId: string;
  readonly offsetBeats: number;
}

/** Plain code-unit order decides between ids, so that the order is the same on every machine. */
export function compareEngineNotes(one: EngineNote, other: EngineNote): number {
  return (
    one.startBeats - other.startBeats ||
    one.pitch - other.pitch ||
    one.durationBeats - other.durationBeats ||
    one.velocity - other.velocity ||
    (one.id < other.id ? -1 : Number(one.id > other.id))
  );
}

/** Notes as they are handed out: in order, and safe from changes. */
export function frozenNotes(notes: Iterable<EngineNote>): readonly EngineNote[] {
  return Object.freeze(Array.from(notes, (note) => Object.freeze({ ...note })).sort(compareEngineNotes));
}
