import { slideTo, useFrameStep, useLatest } from "@corvane/page/ui";
import { readPlayheadBeats, transportStore } from "@corvane/playback/host";
import { useLayoutEffect, useRef } from "react";
import { playheadPixelX } from "../../timeline/scroll/followPlayback.ts";
import type { ScrollValueStore } from "../layout/scrollValueStore.ts";

interface TimelinePlayheadProps {
  readonly scrollX: ScrollValueStore;
  readonly displayedBeats: number;
  /** A zoom may be ahead of what has been rendered. */
  readonly readDisplayedBeats: () => number;
  readonly navigationLimit: number;
  readonly width: number;
  readonly height: number;
}

/** A line that moves without a render. */
export function TimelinePlayhead(props: TimelinePlayheadProps) {
  const { scrollX, displayedBeats, readDisplayedBeats, navigationLimit, width, height } = props;
  const line = useRef<HTMLElement>(null);
  const isPlaying = transportStore((state) => state.isPlaying);
  function place(displayedLength: number) {
    const state = transportStore.getState();
    const x = playheadPixelX({
      playheadBeats: state.isPlaying ? readPlayheadBeats(state.playheadPosition) : state.playheadPosition,
      scrollX: scrollX.get(),
      displayedLength,
      timelineLength: navigationLimit,
      pianoKeyWidth: 0,
      width,
      followPlayback: state.isPlaying && state.followPlayback,
    });
    // Beside the view it can't be seen. To hide it has the browser put the page's layers together anew.
    slideTo(line.current!, "right", x >= -1 ? Math.min(Math.round(x), width + 1) : width + 1);
  }
  const latestPlace = useLatest(place);
  useLayoutEffect(() => place(displayedBeats));
  useFrameStep(isPlaying, () => place(readDisplayedBeats()));
  // Ends before the line goes: the song may be stopped by what goes with it.
  useLayoutEffect(() => {
    const follow = () => latestPlace.current(readDisplayedBeats());
    const unsubscribes = [transportStore.subscribe(follow), scrollX.subscribe(follow)];
    return () => {
      for (const unsubscribe of unsubscribes) unsubscribe();
    };
  }, [scrollX, readDisplayedBeats, latestPlace]);
  return <i ref={line} className="arrangement-playhead" style={{ height }} aria-hidden />;
}
