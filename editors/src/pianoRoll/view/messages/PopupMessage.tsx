/*
 * Shows a short text at a place in the window and takes it away by itself. One hook turns
 * `visible` and `count` into timed phases for `data-phase` and calls `onClose` after a full run.
 * The other keeps the last words for the fade, when the owner may already have emptied the
 * message.
 */
import { ThemedPortal, useLatest } from "@corvane/page/ui";
import { useEffect, useState } from "react";

const [FADE_IN_DELAY_MS, FADE_MS] = [10, 200];
export const POPUP_DURATION_MS = 3000;

interface PopupMessageProps {
  /** In pixels of the window. */
  readonly x: number;
  readonly y: number;
  readonly message: string;
  readonly visible: boolean;
  /** Another one begins the time anew. */
  readonly count: number;
  readonly onClose: () => void;
  readonly duration?: number;
  readonly placement?: "above" | "below";
}

/** A word at a place: what can't be done there, and why. */
export function PopupMessage(props: PopupMessageProps) {
  const { x, y, message, visible, count, onClose, duration = POPUP_DURATION_MS, placement = "above" } = props;
  const phase = usePopupPhase(visible, count, duration, onClose);
  const shown = useLastText(message);
  if (phase === "gone") return null;
  return (
    <ThemedPortal>
      <div
        role="status"
        className="roll-popup"
        data-placement={placement}
        data-phase={phase}
        style={{ left: x, top: y }}
      >
        {shown}
      </div>
    </ThemedPortal>
  );
}

type Phase = "gone" | "hidden" | "shown";

function usePopupPhase(visible: boolean, count: number, duration: number, onClose: () => void): Phase {
  const [phase, setPhase] = useState<Phase>("gone");
  const close = useLatest(onClose);
  useEffect(() => {
    const timers: ReturnType<typeof setTimeout>[] = [];
    const after = (delay: number, step: () => void) => timers.push(setTimeout(step, delay));
    if (visible) {
      // A popup that is already up stays up when `count` rises, instead of starting again from
      // hidden.
      setPhase((current) => (current === "gone" ? "hidden" : current));
      after(FADE_IN_DELAY_MS, () => setPhase("shown"));
      after(duration, () => setPhase("hidden"));
      // With the default duration it turns hidden at 3000 ms and leaves at 3200 ms. Hiding it
      // early goes through the other branch, which doesn't call `onClose`.
      after(duration + FADE_MS, () => {
        setPhase("gone");
        close.current();
      });
    } else {
      setPhase((current) => (current === "gone" ? "gone" : "hidden"));
      after(FADE_MS, () => setPhase("gone"));
    }
    // Without this, the timers of an earlier message would cut the next one short.
    return () => timers.forEach(clearTimeout);
  }, [visible, count, duration, close]);
  return phase;
}

/** A message that fades out is still read. */
function useLastText(text: string): string {
  const [last, setLast] = useState(text);
  // Setting state while rendering is allowed here because the comparison fails on the next pass,
  // which ends the loop.
  if (text && text !== last) setLast(text);
  return text || last;
}
