import type { NoteValues } from "@corvane/page/project/read";
import { useMemo } from "react";
import { useStillWhileHeld } from "../../../timeline/scroll/heldView.ts";
import { uniquePitchesDescending } from "../../model/geometry/pitches.ts";
import type { RollContent } from "./useRollContent.ts";

/**
 * The rows that are shown; null shows all. While the user drags or draws something, they stay: notes that are added or
 * deleted meanwhile would bring another pitch under the hand.
 */
export function useFoldedPitches(
  isFolded: boolean,
  { trackId, clipId, notes, recordingNotes }: RollContent,
): readonly number[] | null {
  const used = useMemo(
    () => (isFolded ? uniquePitchesDescending([...pitchesOf(notes), ...pitchesOf(recordingNotes)]) : null),
    [isFolded, notes, recordingNotes],
  );
  return useStillWhileHeld(used, clipId ?? trackId);
}

const pitchesOf = (notes: readonly Pick<NoteValues, "pitch">[]): readonly number[] => notes.map(({ pitch }) => pitch);
