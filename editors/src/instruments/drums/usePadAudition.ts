import { getPlaybackControls } from "@corvane/playback/host";
import { useRef, useState } from "react";
import { useInstrumentAudition } from "../library/audition/useInstrumentAudition.ts";

const USER_PAD_HOLD_MS = 400;

export type PadSource = "user" | "kit" | "empty";

/** Plays a pad: a sample of the user's on the track itself, one of the kit's beside it. */
export function usePadAudition(trackId: string, presetId: string) {
  const { auditionPreset, auditionPresetId } = useInstrumentAudition();
  const [heldCount, setHeldCount] = useState(0);
  const releases = useRef(new Map<string, () => void>());

  function holdNote(note: number) {
    const key = `${trackId}:${note}`;
    // Otherwise the end of the first stroke would cut off the second.
    releases.current.get(key)?.();
    getPlaybackControls()?.noteOn(trackId, note);
    setHeldCount((count) => count + 1);
    const timer = setTimeout(release, USER_PAD_HOLD_MS);
    function release() {
      clearTimeout(timer);
      releases.current.delete(key);
      getPlaybackControls()?.noteOff(trackId, note);
      setHeldCount((count) => count - 1);
    }
    releases.current.set(key, release);
  }
  return {
    isPlaying: heldCount > 0 || auditionPresetId !== null,
    audition(note: number, source: PadSource) {
      if (source === "user") holdNote(note);
      else if (source === "kit") void auditionPreset(presetId, { pitch: note });
    },
  };
}
