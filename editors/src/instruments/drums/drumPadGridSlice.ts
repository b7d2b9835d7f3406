/*
 * Remembers for each track which rows of pads are in view and which pad is selected. It lives in a
 * store because the drum editor and `loadSamplesOntoDrumPads` both need the same place. Both
 * actions go through `move` and replace the entry of their own track.
 */
import { defineStoreSlice } from "@corvane/page/store";
import { snapWindowStart, windowStartShowing } from "./drumPadWindow.ts";

interface DrumPadGridPlace {
  /** The lowest note in view. */
  readonly windowStart: number;
  readonly selectedNote: number | null;
}

interface DrumPadGridState {
  drumPadGridByTrack: Readonly<Record<string, DrumPadGridPlace>>;
  scrollDrumPadGrid(trackId: string, start: number): void;
  selectDrumPad(trackId: string, note: number | null): void;
}

/**
 * Notes 36 to 51. One object serves all tracks without an entry, so a selector gets the same
 * reference each time and sees no change.
 */
const FIRST_PLACE: DrumPadGridPlace = Object.freeze({ windowStart: 36, selectedNote: null });

export const drumPadGridPlace = ({ drumPadGridByTrack }: DrumPadGridState, trackId: string): DrumPadGridPlace =>
  drumPadGridByTrack[trackId] ?? FIRST_PLACE;

/** Which pads of each drum kit are in view, and which one is selected. */
export const { slice: drumPadGridSlice, store: drumPadGridStore } = defineStoreSlice<DrumPadGridState>(
  "drumPadGrid",
  (set, get) => {
    // Writes only a real change, so that scrolling on at either end, or a wheel turn of 0 rows,
    // doesn't disturb the subscribers.
    function move(trackId: string, next: DrumPadGridPlace) {
      const { windowStart, selectedNote } = drumPadGridPlace(get(), trackId);
      if (windowStart === next.windowStart && selectedNote === next.selectedNote) return;
      set({ drumPadGridByTrack: { ...get().drumPadGridByTrack, [trackId]: next } });
    }
    return {
      drumPadGridByTrack: {},
      // Takes a start off the rows or out of range: 30, from a press on row 36 in the overview,
      // becomes 32, and 130 becomes 112.
      scrollDrumPadGrid(trackId, start) {
        move(trackId, { ...drumPadGridPlace(get(), trackId), windowStart: snapWindowStart(start) });
      },
      // Selecting 52 with 36 to 51 in view moves the start to 40. Null clears the selection and
      // leaves the window.
      selectDrumPad(trackId, note) {
        const { windowStart } = drumPadGridPlace(get(), trackId);
        move(trackId, {
          windowStart: note === null ? windowStart : windowStartShowing(note, windowStart),
          selectedNote: note,
        });
      },
    };
  },
);
