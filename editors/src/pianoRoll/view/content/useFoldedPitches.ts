import type { NoteValues } from "@corvane/page/project/read";
import { useLayoutEffect, useMemo, useState } from "react";
import type { ShownGesture } from "../../interaction/interactionOptions.ts";
import { uniquePitchesDescending } from "../../model/geometry/pitches.ts";

type Pitches = readonly number[];
type PitchedNotes = readonly Pick<NoteValues, "pitch">[];

const NO_NOTES: PitchedNotes = [];

/** Who renders the gesture hands it over with `keepRowsFor`, once it is known. */
interface FoldedPitches {
  /** The rows that are shown; null shows all. */
  readonly pitches: Pitches | null;
  readonly keepRowsFor: (gesture: ShownGesture) => void;
}

/** While notes are being changed by hand, rows are added and none goes, or they would move away under the pointer. */
export function useFoldedPitches(isFolded: boolean, ...shown: readonly PitchedNotes[]): FoldedPitches {
  const [held, setHeld] = useState<Pitches | null>(null);
  const [notes, recordingNotes] = shown;
  const used = useMemo(() => (isFolded ? pitchesOf(notes, recordingNotes) : null), [isFolded, notes, recordingNotes]);
  const pitches = useMemo(() => (held ? uniquePitchesDescending([...held, ...(used ?? [])]) : used), [held, used]);
  return {
    pitches,
    keepRowsFor(gesture) {
      if (!changesNotes(gesture)) {
        if (held) setHeld(null);
      } else if (pitches) {
        const dragged = gesture.kind === "dragging" ? gesture.dragPreview : NO_NOTES;
        const next = uniquePitchesDescending([...pitches, ...pitchesOf(dragged)]);
        if (next.length !== held?.length) setHeld(next);
      }
    },
  };
}

/** The gesture is known only after the rows, so it counts for the next render, which comes before the next picture. */
export function useKeptRows({ keepRowsFor }: FoldedPitches, gesture: ShownGesture): void {
  useLayoutEffect(() => keepRowsFor(gesture));
}

const pitchesOf = (...lists: readonly (PitchedNotes | undefined)[]): Pitches =>
  uniquePitchesDescending(lists.flatMap((notes = NO_NOTES) => notes.map(({ pitch }) => pitch)));

const changesNotes = ({ kind }: ShownGesture): boolean =>
  kind === "dragging" || kind === "resizing" || kind === "painting" || kind === "erasing";
