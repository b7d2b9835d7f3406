import type { SynthModulationDiagnostics } from "@corvane/agent";
import { useFrameStep } from "@corvane/page/ui";
import { getPlaybackBridge } from "@corvane/playback/player";
import { useState } from "react";
import { createSynthModulationTicker } from "./synthModulationTicker.ts";

/** What modulation does to the track's sound at this moment. Renders only when the engine has reported anew. */
export function useSynthModulationTelemetry(trackId: string | null): SynthModulationDiagnostics | null {
  const [ticker] = useState(createSynthModulationTicker);
  const [live, setLive] = useState<SynthModulationDiagnostics | null>(null);
  useFrameStep(Boolean(trackId), () => setLive(ticker.tick(getPlaybackBridge(), trackId)));
  return trackId ? live : null;
}
