import type { SynthModulationDiagnostics } from "@corvane/agent";
import { useFrameStep } from "@corvane/page/ui";
import { getPlaybackBridge } from "@corvane/playback/player";
import { useRef, useState } from "react";
import { createSynthModulationTicker } from "./synthModulationTicker.ts";

/** What modulation does to the track's sound at this moment. Renders only when the engine has reported anew. */
export function useSynthModulationTelemetry(trackId: string | null): SynthModulationDiagnostics | null {
  const [ticker] = useState(createSynthModulationTicker);
  const [live, setLive] = useState<SynthModulationDiagnostics | null>(null);
  const told = useRef(live);
  useFrameStep(Boolean(trackId), () => {
    const next = ticker.tick(getPlaybackBridge(), trackId);
    // React would hold on to each word that changes nothing, until something does.
    if (next !== told.current) setLive(next);
    told.current = next;
  });
  return trackId ? live : null;
}
