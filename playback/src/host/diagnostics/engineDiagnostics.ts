import { SIDECAR_DEFAULT_SAMPLE_RATE, type SidecarDiagnostics } from "@corvane/agent";
import { createCurrentValue } from "@corvane/page/store";
import { useSyncExternalStore } from "react";

const RATE_CHECK_MS = 250;

const source = createCurrentValue<() => SidecarDiagnostics | null>();

/** For whoever holds the live engine. Answers the operation that takes the reader away. */
export const bindEngineDiagnostics = source.bind;

/** The live engine's latest, or null without one. */
export const getEngineDiagnostics = (): SidecarDiagnostics | null => source.current()?.() ?? null;

/** The rate at which the engine runs, in Hz. */
export const useEngineSampleRate = (): number => useSyncExternalStore(checkRegularly, readEngineSampleRate);

function readEngineSampleRate(): number {
  const diagnostics = getEngineDiagnostics();
  const rate = diagnostics?.engineSampleRate ?? diagnostics?.sampleRate;
  return Number.isFinite(rate) && rate! > 0 ? rate! : SIDECAR_DEFAULT_SAMPLE_RATE;
}

function checkRegularly(check: () => void): () => void {
  const timer = setInterval(check, RATE_CHECK_MS);
  return () => clearInterval(timer);
}
