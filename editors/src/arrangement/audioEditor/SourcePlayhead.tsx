/*
 * Draws the playhead's line over a waveform and moves it by writing the element's style. The place
 * is worked out anew after a render, on frame steps while the song plays, and whenever the
 * transport store changes. That last listener is subscribed only once, so it reaches the newest
 * clip and scale through a ref.
 */
import type { PlacedAudio } from "@corvane/page/appState";
import { slideTo, useFrameStep } from "@corvane/page/ui";
import { transportStore } from "@corvane/playback/host";
import { useLayoutEffect, useRef } from "react";
import { audioClipPlayheadSeconds } from "./audioClipPlayhead.ts";

interface SourcePlayheadProps {
  readonly clip: PlacedAudio;
  readonly label?: string;
  readonly width: number;
  readonly toPixels: (seconds: number) => number;
}

/** Where the file is being heard. It moves without a render. */
export function SourcePlayhead({ clip, label, width, toPixels }: SourcePlayheadProps) {
  const line = useRef<HTMLElement>(null);
  const isPlaying = transportStore((state) => state.isPlaying);
  function place() {
    const seconds = audioClipPlayheadSeconds(clip);
    // Outside the clip there is no second, and -1 fails the test below. The same test hides a
    // playhead that is scrolled out of the detail view.
    const x = seconds === null ? -1 : toPixels(seconds);
    const isShown = x >= 0 && x <= width;
    line.current!.style.visibility = isShown ? "visible" : "hidden";
    if (isShown) slideTo(line.current!, "right", x);
  }
  const latestPlace = useRef(place);
  useLayoutEffect(() => {
    // Without this, a change in the transport would place the line by the props of the first
    // render.
    latestPlace.current = place;
    place();
  });
  useFrameStep(isPlaying, place);
  // Ends before the line goes: the song may be stopped by what goes with it.
  useLayoutEffect(() => transportStore.subscribe(() => latestPlace.current()), []);
  const name = label ? { role: "img", "aria-label": label } : { "aria-hidden": true };
  return <i ref={line} className="source-playhead" {...name} />;
}
