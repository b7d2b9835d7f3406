/*
 * Shows a small status popup centred below the play button once a start has lasted 180 ms. A timer
 * set on mount makes it due, a layout effect then measures the button, and until a place has been
 * measured nothing renders. Unmounting clears the timer, so a start that ends sooner leaves no
 * trace.
 */
import { Spinner, ThemedPortal } from "@corvane/page/ui";
import type { PlaybackStartPhase } from "@corvane/playback/host";
import { type RefObject, useEffect, useLayoutEffect, useState } from "react";
import { playbackStartWaitLabel } from "../run/startWaitLabel.ts";

export const PLAYBACK_START_WAIT_DELAY_MS = 180;
const GAP_PX = 6;

/** Says under the play button what a start still waits for. A quick start shows nothing. */
export function StartWaitIndicator({
  phase,
  playButton,
}: {
  readonly phase: PlaybackStartPhase;
  readonly playButton: RefObject<HTMLElement | null>;
}) {
  const [isDue, setDue] = useState(false);
  const [place, setPlace] = useState<{ left: number; top: number } | null>(null);
  useEffect(() => {
    const timer = setTimeout(() => setDue(true), PLAYBACK_START_WAIT_DELAY_MS);
    return () => clearTimeout(timer);
  }, []);
  useLayoutEffect(() => {
    if (!isDue) return undefined;
    const measure = () => {
      const button = playButton.current?.getBoundingClientRect();
      // In viewport pixels: a button 32 wide at left 100 with its bottom at 40 gives left 116, top
      // 46.
      if (button) setPlace({ left: button.left + button.width / 2, top: button.bottom + GAP_PX });
    };
    measure();
    window.addEventListener("resize", measure);
    return () => window.removeEventListener("resize", measure);
  }, [isDue, playButton]);
  if (!place) return null;
  return (
    <ThemedPortal>
      <div role="status" aria-live="polite" className="float tip popup start-wait" style={place}>
        <Spinner />
        {playbackStartWaitLabel(phase)}
      </div>
    </ThemedPortal>
  );
}
