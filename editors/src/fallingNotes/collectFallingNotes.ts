/*
 * Flattens the project's notes from lists by track into one list sorted by start, each note with
 * its track's id and colour. The latest result is kept in the module together with the inputs it
 * was made from. While those are unchanged the same list is returned, so callers can compare it by
 * identity.
 */
import type { AppView } from "@corvane/page/appState";
import { type ProjectedNote, selectNotesByTrack } from "@corvane/page/project/read";

export interface FallingNote extends Pick<ProjectedNote, "id" | "pitch" | "startBeats" | "durationBeats"> {
  readonly trackId: string;
  readonly colorIndex: number;
}

export const endBeatsOf = ({ startBeats, durationBeats }: FallingNote): number => startBeats + durationBeats;

interface Collected {
  readonly notesByTrack: ReturnType<typeof selectNotesByTrack>;
  readonly colors: string;
  readonly notes: readonly FallingNote[];
}

let latest: Collected | null = null;

/** All notes of the open project, the earliest first. The same list for as long as no note and no colour has changed. */
export function collectFallingNotes(view: AppView): readonly FallingNote[] {
  const notesByTrack = selectNotesByTrack(view);
  const colorOf = (trackId: string) => view.entities.tracks.get(trackId)?.colorIndex ?? 0;
  // Colours belong to the tracks and not to the note lists, so they are compared on their own, as
  // a text such as "2,5" for two tracks.
  const colors = Object.keys(notesByTrack).map(colorOf).join();
  if (latest?.notesByTrack !== notesByTrack || latest.colors !== colors) {
    const notes = Object.entries(notesByTrack).flatMap(([trackId, ofTrack]) => {
      const colorIndex = colorOf(trackId);
      return ofTrack.map(
        ({ id, pitch, startBeats, durationBeats }): FallingNote => ({
          id,
          pitch,
          startBeats,
          durationBeats,
          trackId,
          colorIndex,
        }),
      );
    });
    // Sorting in place is fine here because flatMap has just made this list.
    latest = { notesByTrack, colors, notes: notes.sort((one, other) => one.startBeats - other.startBeats) };
  }
  return latest.notes;
}
