import { getAppView } from "@corvane/page/appState";
import { transportStore } from "@corvane/playback/host";
import { getPlaybackBridge } from "@corvane/playback/player";
import { runTransportCommand } from "../commands/sharedTransport.ts";
import { engineLife, followValues } from "./followValues.ts";

/** Other commands may come in between, but hardly that often. */
const MAX_ATTEMPTS = 3;

/** Lets the transport keep the project's tempo. */
export function followTempo(): () => void {
  let appliedKey = "";
  /** Refused while the song played: its plan couldn't be changed. */
  let refusedKey = "";
  let reportedTempo = getAppView().activeCompositionSettings.tempo;

  return followValues(
    () => {
      const { isSwitching, engineNumber } = engineLife.getState();
      return [
        getAppView().activeCompositionSettings.tempo,
        engineNumber,
        isSwitching,
        transportStore.getState().isPlaying,
      ];
    },
    ([tempo, engineNumber, isSwitching, isPlaying]) => {
      const key = `${engineNumber}:${tempo}`;
      if (isSwitching || key === appliedKey || (key === refusedKey && isPlaying)) return;
      let isWanted = true;
      void (async () => {
        for (let attempt = 1; attempt <= MAX_ATTEMPTS && isWanted; attempt += 1) {
          const result = await runTransportCommand({ action: "tempo", tempo });
          if (!isWanted) return;
          const code = result.error?.code;
          if (code === "CANCELLED" || code === "DISPOSED") continue;
          if (code) {
            refusedKey = key;
            return;
          }
          appliedKey = key;
          // It may lie outside of what the transport can play.
          if (result.tempo !== tempo || tempo === reportedTempo) return;
          reportedTempo = tempo;
          getPlaybackBridge()?.resyncDelaySyncEffects(tempo);
          return;
        }
      })();
      return () => {
        isWanted = false;
      };
    },
  );
}
