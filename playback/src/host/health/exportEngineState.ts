import { DROPOUTS_TITLE, type EngineHealth, OVER_BUDGET_TITLE, PLAYBACK_START_FAILED_TITLE } from "./engineHealth.ts";

/**
 * Whether there is an engine that can export. One that couldn't play the song is there all the same: a stem of it may be
 * small enough, and what can't be exported says so itself. Nor needs an export to keep time, so dropouts don't count.
 */
export function exportEngineState(readiness?: string, health?: EngineHealth | null) {
  const hasRefusedSong = health?.title === PLAYBACK_START_FAILED_TITLE;
  const isTooSlow = health?.title === DROPOUTS_TITLE || health?.title === OVER_BUDGET_TITLE;
  const detail = readiness && `playbackReadiness=${readiness}`;
  return {
    engineReady: hasRefusedSong || (readiness === "ready" && (isTooSlow || health?.tone !== "error")),
    engineDetail: health ? `${health.title}: ${health.detail}` : detail,
  };
}
