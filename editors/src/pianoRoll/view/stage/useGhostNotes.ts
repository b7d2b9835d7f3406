/*
 * Gathers the notes of the tracks other than the one being edited, each list with its track's
 * colour, to be drawn behind the roll's own. The tracks are filtered first, their projected notes
 * are then read in the same order, and both are joined by index. While it is off no track passes
 * the filter, so the result is empty.
 */
import { trackProjectedNotes, useAppViewSelector, useProjectTracks } from "@corvane/page/project/read";
import { useMemo } from "react";
import { notesInClipWindow } from "../../model/geometry/clipBeats.ts";
import type { Notes } from "../../model/gestures/rollView.ts";
import type { RollContent } from "../content/useRollContent.ts";

export interface GhostNotes {
  readonly colorIndex: number;
  readonly notes: Notes;
}

const NONE: readonly Notes[] = [];

/** What the other tracks play meanwhile. */
export function useGhostNotes(
  isOn: boolean,
  { trackId, clipWindow }: Pick<RollContent, "trackId" | "clipWindow">,
): readonly GhostNotes[] {
  const tracks = useProjectTracks();
  const others = useMemo(() => tracks.filter(({ id }) => isOn && id !== trackId), [tracks, isOn, trackId]);
  // The selector builds a new array each time, so the lists are compared one by one by identity.
  // Otherwise unchanged notes would count as new and the memo below would run again.
  const notes = useAppViewSelector(
    (view) => (others.length > 0 ? others.map(({ id }) => trackProjectedNotes(view, id)) : NONE),
    (one, other) => one.length === other.length && one.every((list, index) => list === other[index]),
  );
  return useMemo(
    () =>
      others.map(({ colorIndex }, index) => {
        // Without a clip window the whole track's notes are passed on uncut.
        const played = notes[index] ?? [];
        return { colorIndex: colorIndex ?? 0, notes: clipWindow ? notesInClipWindow(played, clipWindow) : played };
      }),
    [others, notes, clipWindow],
  );
}
