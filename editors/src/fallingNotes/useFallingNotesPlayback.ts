/*
 * Joins the project's notes with the playhead and gives the beat, the notes and those that sound.
 * While playing, frame steps spaced by a minimum interval cause renders, and each render reads the
 * playhead anew. When stopped, the position comes from the transport store instead.
 */
import { useAppViewSelector } from "@corvane/page/project/read";
import { useFrameStep } from "@corvane/page/ui";
import { readPlayheadBeats, transportStore } from "@corvane/playback/host";
import { useMemo, useReducer, useRef } from "react";
import { collectFallingNotes, type FallingNote } from "./collectFallingNotes.ts";
import { createActiveNotesIndex } from "./createActiveNotesIndex.ts";

/** In milliseconds. */
const FRAME_SPACING = 16;

interface FallingNotesPlayback {
  readonly currentBeat: number;
  readonly notes: readonly FallingNote[];
  /** The same list for as long as the same notes sound. */
  readonly activeNotes: readonly FallingNote[];
}

/** Follows the project and the playhead. */
export function useFallingNotesPlayback(): FallingNotesPlayback {
  const notes = useAppViewSelector(collectFallingNotes);
  const isPlaying = transportStore.use.isPlaying();
  // Stays null during playback, so that a moving position in the store causes no renders of its
  // own.
  const stoppedAt = transportStore((transport) => (transport.isPlaying ? null : transport.playheadPosition));
  const [, showNextFrame] = useReducer((frame: number) => frame + 1, 0);
  const lastFrame = useRef(0);
  useFrameStep(isPlaying, (now) => {
    if (now - lastFrame.current < FRAME_SPACING) return;
    lastFrame.current = now;
    showNextFrame();
  });
  // A playhead stopped at 0 must count, which is why only null falls through to the live reading.
  const currentBeat = stoppedAt ?? readPlayheadBeats();
  // The index keeps its cursors between renders and is made anew only with a new list of notes.
  const index = useMemo(() => createActiveNotesIndex(notes), [notes]);
  return { currentBeat, notes, activeNotes: useSameWhileEqual(index.activeAt(currentBeat)) };
}

function useSameWhileEqual(list: readonly FallingNote[]): readonly FallingNote[] {
  const held = useRef(list);
  // Notes are compared by identity. A change of notes or colours makes new objects, so a
  // recolouring gets through as well.
  const isEqual = held.current.length === list.length && list.every((note, place) => note === held.current[place]);
  if (!isEqual) held.current = list;
  return held.current;
}
