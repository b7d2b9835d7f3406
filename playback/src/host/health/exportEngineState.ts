import {
  DROPOUTS_TITLE,
  ENGINE_FAULTS_TITLE,
  type EngineHealth,
  OVER_BUDGET_TITLE,
  PLAYBACK_START_FAILED_TITLE,
} from "./engineHealth.ts";

/** What goes wrong only where the song is played live. The engine's faults stay counted until another project opens. */
const LIVE_FAILURES: readonly string[] = [
  PLAYBACK_START_FAILED_TITLE,
  DROPOUTS_TITLE,
  OVER_BUDGET_TITLE,
  ENGINE_FAULTS_TITLE,
];

/**
 * Whether there is an engine that can export. One that couldn't play the song is there all the same, also once a stop has
 * taken that failure from its health: a stem of the song may be small enough, and what can't be exported says so itself.
 * Nor does an export, which has an engine of its own, need to keep time, or the song to be loaded for playing.
 */
export function exportEngineState(readiness?: string, health?: EngineHealth | null) {
  const hasBegun = readiness !== undefined && readiness !== "idle";
  const canExport = health?.tone !== "error" || LIVE_FAILURES.includes(health.title);
  // Of an engine that is still starting, its good health is no reason why it can't export.
  const tellsHealth = health && (health.tone === "error" || readiness === "ready");
  return {
    engineReady: hasBegun && canExport,
    engineDetail: tellsHealth ? `${health.title}: ${health.detail}` : readiness && `playbackReadiness=${readiness}`,
  };
}
