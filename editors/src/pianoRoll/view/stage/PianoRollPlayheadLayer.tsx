import type { MidiClipWindow } from "@corvane/page/project/read";
import { slideTo, useFrameStep } from "@corvane/page/ui";
import { readPlayheadBeats, transportStore } from "@corvane/playback/host";
import { useLayoutEffect, useRef } from "react";
import { PIANO_KEY_COLUMN_WIDTH, RULER_HEIGHT } from "../../../timeline/grid/measures.ts";
import { playheadPixelX } from "../../../timeline/scroll/followPlayback.ts";
import { playheadInClip } from "../../model/geometry/clipBeats.ts";
import type { RollFrame } from "../drawing/rollCanvas.ts";

interface PlayheadLayerProps {
  readonly frame: RollFrame;
  readonly clipWindow: MidiClipWindow | null;
  readonly timelineLength: number;
}

/** Where the clip is being heard. It moves without a render, and nothing is drawn anew for it. */
export function PianoRollPlayheadLayer({ frame, clipWindow, timelineLength }: PlayheadLayerProps) {
  const line = useRef<HTMLElement>(null);
  const isPlaying = transportStore((state) => state.isPlaying);
  function place() {
    const state = transportStore.getState();
    const position = state.playheadPosition ?? 0;
    const beat = playheadInClip(state.isPlaying ? readPlayheadBeats(position) : position, clipWindow);
    const x = beat === null ? -1 : pixelXOf(beat, state.isPlaying && state.followPlayback);
    const isShown = x >= PIANO_KEY_COLUMN_WIDTH - 1 && x <= frame.width + 1;
    // Shown as far as the roll's content is: without a clip, all of that is hidden.
    line.current!.style.visibility = isShown ? "" : "hidden";
    if (isShown) slideTo(line.current!, "right", x);
  }
  const pixelXOf = (playheadBeats: number, followPlayback: boolean) =>
    Math.round(
      playheadPixelX({
        ...frame,
        playheadBeats,
        timelineLength,
        followPlayback,
        pianoKeyWidth: PIANO_KEY_COLUMN_WIDTH,
      }),
    );
  const latestPlace = useRef(place);
  useLayoutEffect(() => {
    latestPlace.current = place;
    place();
  });
  useFrameStep(isPlaying, place);
  // Ends before the line goes: the song may be stopped by what goes with it.
  useLayoutEffect(() => transportStore.subscribe(() => latestPlace.current()), []);
  return (
    <i
      ref={line}
      className="roll-playhead"
      style={{ top: RULER_HEIGHT, height: frame.height - RULER_HEIGHT }}
      aria-hidden
    />
  );
}
