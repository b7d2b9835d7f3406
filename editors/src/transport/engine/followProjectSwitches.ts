/*
 * Clears the engine when another project id appears, with isSwitching set until that is done. Each
 * switch puts its own symbol in latest; an older run finds another there after its waits and
 * leaves the rest to the newest. A teardown, reset or pruning that fails is logged, and the next
 * step still runs.
 */
import { getAppView } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { listProjectTrackIds } from "@corvane/page/project/read";
import type { MultiTrackPlayer } from "@corvane/playback/bridge";
import { beginProjectSwitchReset, requestForcedWire, takeIdlePreloadInFlight } from "@corvane/playback/player";
import { teardownTransportForProjectSwitch } from "../commands/sharedTransport.ts";
import { engineLife, followValues } from "./followValues.ts";

/** Lets nothing of a project be heard in the next one. */
export function followProjectSwitches(player: MultiTrackPlayer, onSwitched: () => void): () => void {
  let latest: symbol | null = null;
  // followValues runs its effect at once, for the project that is already open: that is no switch.
  let isFirst = true;

  async function switchTo(own: symbol): Promise<void> {
    const preload = takeIdlePreloadInFlight();
    requestForcedWire();
    const completeReset = beginProjectSwitchReset();
    await attempt(
      "[initPlaybackEngine] Failed to teardown transport on project switch",
      teardownTransportForProjectSwitch,
    );
    await attempt("[initPlaybackEngine] Project-switch reset failed", completeReset);
    await preload;
    // From A to B to C, the run for B ends here, and isSwitching stays true for the one for C.
    if (latest !== own) return;
    await attempt("[initPlaybackEngine] Failed to prune playback tracks on project switch", () =>
      player.retainOnlyTracks(listProjectTrackIds(getAppView())),
    );
    // At tempo 120, a step from engine 4 to 5 turns the key in followTempo from 4:120 into 5:120,
    // so the tempo is sent again.
    engineLife.setState(({ engineNumber }) => ({ isSwitching: false, engineNumber: engineNumber + 1 }));
    onSwitched();
  }

  const unfollow = followValues(
    () => [getAppView().projectId],
    () => {
      if (!isFirst) {
        latest = Symbol();
        engineLife.setState({ isSwitching: true });
        const own = latest;
        void attempt("[initPlaybackEngine] Project-switch teardown failed", () => switchTo(own));
      }
      isFirst = false;
    },
  );
  return () => {
    unfollow();
    latest = null;
    engineLife.setState({ isSwitching: false });
  };
}

async function attempt(failure: string, step: () => unknown): Promise<void> {
  try {
    await step();
  } catch (error) {
    pageLogger.error(failure, error);
  }
}
