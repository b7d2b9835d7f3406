/*
 * Checks to which length a MIDI clip grows for its notes, and whether the next clip has held it
 * back. Each row gives the clip, the notes, the options, the length and whether it was clamped.
 */
import { expect, it } from "vitest";
import { fitClipLengthToNotes } from "./clipLengthFit.ts";

/**
 * It ends at beat 12. A next clip at 14 leaves room for 6 beats; one at 9 would leave a single
 * beat, but the present 4 are kept.
 */
const window = { startBeat: 8, lengthBeats: 4, contentOffsetBeats: 0 };
const note = (startBeats: number, durationBeats: number) => ({ startBeats, durationBeats });
const take = (...notes: ReturnType<typeof note>[]) => ({ kind: "take", notes }) as const;

it.each([
  ["grows to whole bars", window, take(note(5, 0.5)), {}, 8, false],
  ["stops at the next clip", window, take(note(5, 0.5)), { nextClipStartBeat: 14 }, 6, true],
  ["never shrinks", window, take(note(5, 0.5)), { nextClipStartBeat: 9 }, 4, true],
  ["keeps a length that holds the notes", { ...window, lengthBeats: 5 }, take(note(1, 1)), {}, 5, false],
  // In doubles the note ends at 4.000000000000001 beats of the window.
  ["doesn't grow for a rounding error", { ...window, contentOffsetBeats: 0.3 }, take(note(1.1, 3.2)), {}, 4, false],
  [
    "keeps a clip cropped whose notes went on after its end",
    window,
    { kind: "source-edit", before: [note(0, 6)], after: [note(0, 7)] } as const,
    {},
    4,
    false,
  ],
  // The last eighth of a 6/8 bar is written as 2.667.
  [
    "adds no bar for a place that text has rounded up",
    { ...window, lengthBeats: 1 },
    take(note(3.5005, 0.5)),
    {},
    4,
    false,
  ],
  [
    "follows an edit of a clip whose last note is rounded past its end",
    window,
    { kind: "source-edit", before: [note(3.5005, 0.5)], after: [note(0, 7)] } as const,
    {},
    8,
    false,
  ],
  [
    "follows an edit of a clip that showed all its notes",
    window,
    { kind: "source-edit", before: [note(0, 4)], after: [note(0, 7)] } as const,
    {},
    8,
    false,
  ],
])("%s", (_rule, clip, selection, options, lengthBeats, clamped) => {
  // With four beats to a bar, a note that ends at 5.5 needs two bars, so 8 beats. The options come
  // last and add the next clip where a row has one.
  expect(fitClipLengthToNotes(clip, selection, { unitsPerBar: 4, ...options })).toEqual({ lengthBeats, clamped });
});
