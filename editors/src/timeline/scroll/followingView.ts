import type { Gesture } from "@corvane/page/ui";
import { transportStore } from "@corvane/playback/host";
import { heldViewStore } from "./heldView.ts";

let isHeld = false;

/** The view goes with the playhead, and is placed by it. */
export function isFollowingPlayback(): boolean {
  const { followPlayback, isPlaying } = transportStore.getState();
  return followPlayback && isPlaying;
}

/** The user looks elsewhere: the playhead no longer moves the view. */
export function stopFollowingPlayback(): void {
  const { isPlaying, followPlayback, setFollowPlayback } = transportStore.getState();
  if (!isPlaying) return;
  isHeld = false;
  if (followPlayback) setFollowPlayback(false);
}

/**
 * The view stands still until what this gives is called: what is dragged would go on with the song under a hand that doesn't
 * move.
 */
export function holdView(): () => void {
  const { followPlayback, setFollowPlayback } = transportStore.getState();
  // The song may start while the button is held.
  if (followPlayback) {
    setFollowPlayback(false);
    isHeld = true;
  }
  heldViewStore.setState({ isHeld: true });
  return () => {
    heldViewStore.setState({ isHeld: false });
    if (isHeld) setFollowPlayback(true);
    isHeld = false;
  };
}

export function holdViewDuring(gesture: Gesture): Gesture {
  const goOn = holdView();
  return {
    ...gesture,
    end(point) {
      goOn();
      gesture.end(point);
    },
    cancel() {
      goOn();
      gesture.cancel();
    },
  };
}
