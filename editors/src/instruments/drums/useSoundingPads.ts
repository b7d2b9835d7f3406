import { getAppView } from "@corvane/page/appState";
import { resolveInputTrackIds, trackProjectedNotes, useAppViewSelector } from "@corvane/page/project/read";
import { useFrameStep } from "@corvane/page/ui";
import { readPlayheadBeats, transportStore } from "@corvane/playback/host";
import { useEffect, useMemo, useRef, useState } from "react";
import { midiStore } from "../../recording/index.ts";

const SAMPLE_INTERVAL_MS = 16;
const TOLERANCE_BEATS = 0.05;
/** The eye misses a shorter flash. */
const HOLD_MS = 100;

const SILENT: readonly number[] = Object.freeze([]);

/** The notes that the user holds on the track, and those that the song plays on it. */
export function useSoundingPads(trackId: string): ReadonlySet<number> {
  const played = usePlayedNotes(trackId);
  const held = midiStore.use.activeNotePitches();
  const isLive = useAppViewSelector((view) => resolveInputTrackIds(view).includes(trackId));
  return useMemo(() => new Set([...(isLive ? held : SILENT), ...played]), [isLive, held, played]);
}

function usePlayedNotes(trackId: string): readonly number[] {
  const isPlaying = transportStore.use.isPlaying();
  const [shown, setShown] = useState(SILENT);
  const deadlines = useRef(new Map<number, number>());
  const sampledAt = useRef(Number.NEGATIVE_INFINITY);
  const told = useRef(SILENT);

  useFrameStep(isPlaying, (now) => {
    if (now - sampledAt.current < SAMPLE_INTERVAL_MS) return;
    sampledAt.current = now;
    const sounding = holdSoundingNotes(deadlines.current, notesAt(trackId, readPlayheadBeats()), now);
    // React would hold on to each word that changes nothing, until something does.
    if (sounding.join() === told.current.join()) return;
    told.current = sounding;
    setShown(sounding);
  });
  // What was heard belongs to this track and this playback.
  useEffect(
    () => () => {
      deadlines.current.clear();
      told.current = SILENT;
      setShown(SILENT);
    },
    [isPlaying, trackId],
  );
  return shown;
}

const notesAt = (trackId: string, playhead: number): readonly number[] =>
  trackProjectedNotes(getAppView(), trackId).flatMap(({ startBeats, durationBeats, pitch }) =>
    startBeats <= playhead + TOLERANCE_BEATS && startBeats + durationBeats > playhead - TOLERANCE_BEATS ? [pitch] : [],
  );

/** Keeps a note for a while after it has ended. Answers all that are kept, in order. */
export function holdSoundingNotes(
  deadlines: Map<number, number>,
  sounding: readonly number[],
  now: number,
): readonly number[] {
  for (const note of sounding) deadlines.set(note, now + HOLD_MS);
  for (const [note, deadline] of deadlines) if (deadline <= now) deadlines.delete(note);
  return [...deadlines.keys()].sort((a, b) => a - b);
}
