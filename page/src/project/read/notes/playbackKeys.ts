// By its key, the audio engine knows that a note is the same one as before, also when the plan that it stands in is new.

import type { NoteValues } from "../projectedNote.ts";
import { clipToTimelineBeat, type MidiClipWindow } from "./clipWindow.ts";

export const PLAYBACK_KEY_BEAT_SCALE = 1e6;

const NOTE_KEY = /^n\d+_b-?\d+$/;
const STABLE_KEY = /^[a-zA-Z0-9][a-zA-Z0-9_-]{0,127}$/;

interface NoteSource<Note> {
  readonly id: string;
  readonly window: MidiClipWindow;
  /** Not yet cut to the window: what is cut keeps its key. */
  readonly notes: readonly Note[];
}

export type KeyedNote<Note> = Note & {
  /** `"n60_b2500000"`: the pitch, and the beat on the timeline. */
  readonly playbackKey: string;
  /** Tells notes with the same key apart. */
  readonly playbackOrdinal: number;
};

/** Gives each source's notes their keys; the sources may lie over each other. */
export function assignPlaybackKeys<Note extends NoteValues>(
  sources: readonly NoteSource<Note>[],
): readonly (readonly KeyedNote<Note>[])[] {
  const counts = new Map<string, number>();
  const keyed = new Map<NoteSource<Note>, readonly KeyedNote<Note>[]>();
  for (const source of sources.toSorted(compareSources)) {
    const notes = source.notes.map((note) => {
      const beat = clipToTimelineBeat(source.window, note.startBeats);
      const playbackKey = `n${note.pitch}_b${Math.round(beat * PLAYBACK_KEY_BEAT_SCALE)}`;
      const playbackOrdinal = counts.get(playbackKey) ?? 0;
      counts.set(playbackKey, playbackOrdinal + 1);
      return { ...note, playbackKey, playbackOrdinal };
    });
    keyed.set(source, notes);
  }
  return sources.map((source) => keyed.get(source)!);
}

function compareSources(one: NoteSource<unknown>, other: NoteSource<unknown>): number {
  if (one.window.startBeat !== other.window.startBeat) return one.window.startBeat - other.window.startBeat;
  if (one.id === other.id) return 0;
  return one.id < other.id ? -1 : 1;
}

/** For events that aren't notes. */
export function requireStablePlaybackKey(key: string): string {
  if (STABLE_KEY.test(key) && !NOTE_KEY.test(key)) return key;
  throw new Error(`playback event key needs a stable non-note ID, got "${key}"`);
}
