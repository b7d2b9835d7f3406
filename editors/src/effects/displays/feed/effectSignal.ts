/**
 * Turns a display's two flags into one state and its label; bypass wins, so a disabled effect
 * reads "Bypassed" even with signal.
 */
type EffectSignalState = "bypassed" | "idle" | "live";

export function effectSignalState(isEnabled: boolean, isLive: boolean): EffectSignalState {
  if (!isEnabled) return "bypassed";
  return isLive ? "live" : "idle";
}

const LABELS: Readonly<Record<EffectSignalState, string>> = { bypassed: "Bypassed", idle: "No signal", live: "Live" };

export const effectSignalLabel = (state: EffectSignalState): string => LABELS[state];
