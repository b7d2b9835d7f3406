import type { SynthModulationDiagnostics } from "@corvane/agent";
import type { PlaybackBridge } from "@corvane/playback/bridge";

/** Another view may want the focus too: they take turns instead of answering each other on every frame. */
const FOCUS_AGAIN_MS = 500;

type Bridge = Pick<PlaybackBridge, "getRoutingForTrack" | "getDiagnostics" | "sendCommands">;

/** Keeps the engine reporting the modulation of one track. The clock counts milliseconds. */
export function createSynthModulationTicker(clock: () => number = () => performance.now()) {
  let focused: { readonly bridge: Bridge; readonly engineTrackId: number } | null = null;
  let focusedAt = Number.NEGATIVE_INFINITY;
  return {
    /** What the engine last reported of the track. */
    tick(bridge: Bridge | null, trackId: string | null): SynthModulationDiagnostics | null {
      const engineTrackId = (trackId && bridge?.getRoutingForTrack(trackId)?.engineTrackId) || 0;
      if (!bridge || engineTrackId === 0) return null;
      const diagnostics = bridge.getDiagnostics();
      const now = clock();
      const isNew = focused?.bridge !== bridge || focused.engineTrackId !== engineTrackId;
      const reported = diagnostics?.diagnosticsFocusTrackId;
      const isElsewhere = reported !== undefined && reported !== engineTrackId;
      if (isNew || (isElsewhere && now - focusedAt >= FOCUS_AGAIN_MS)) {
        bridge.sendCommands([{ type: "set_diagnostics_focus", trackId: engineTrackId }]);
        focused = { bridge, engineTrackId };
        focusedAt = now;
      }
      const live = diagnostics?.synthModulation;
      return live?.trackId === engineTrackId ? live : null;
    },
  };
}
