import type { PlaybackPlanEnvelope } from "@corvane/agent";
import { currentProjectSession } from "@corvane/page/project/core";
import { type AudioGeneration, nextAudioGeneration, ZERO_AUDIO_GENERATION } from "@corvane/project-ops";

/** Names this load of the page: the numbers of its plans can be compared only with each other. */
export const RENDERER_EPOCH = `renderer-${crypto.randomUUID()}`;

let lastSendGeneration = ZERO_AUDIO_GENERATION;

/** Orders what is sent: of two plans, the one with the higher number counts, whichever arrives first. */
export function nextPlanSendGeneration(): AudioGeneration {
  lastSendGeneration = nextAudioGeneration(lastSendGeneration);
  return lastSendGeneration;
}

export const buildPlaybackPlanEnvelope = (sendGeneration: AudioGeneration): PlaybackPlanEnvelope => ({
  rendererEpoch: RENDERER_EPOCH,
  audioGeneration: sendGeneration,
  sessionId: currentProjectSession()?.sessionId ?? "no-session",
});
