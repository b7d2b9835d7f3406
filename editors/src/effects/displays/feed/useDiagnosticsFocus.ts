import { getPlaybackBridge } from "@corvane/playback/player";
import { useEffect } from "react";
import { engineTrackIdOf } from "../../readings/engineReadings.ts";

/** The engine may have been started anew since, or may have got the track only now. */
const REPEAT_MS = 1000;
const NO_TRACK = 0;

/** Lets the engine measure the track in detail for as long as it is shown. */
export function useDiagnosticsFocus(trackId: string | null | undefined): void {
  useEffect(() => {
    if (!trackId) return undefined;
    const focus = () => sendFocus(engineTrackIdOf(trackId) ?? NO_TRACK);
    focus();
    const timer = setInterval(focus, REPEAT_MS);
    return () => {
      clearInterval(timer);
      sendFocus(NO_TRACK);
    };
  }, [trackId]);
}

function sendFocus(engineTrackId: number) {
  getPlaybackBridge()?.sendCommands([{ type: "set_diagnostics_focus", trackId: engineTrackId }]);
}
