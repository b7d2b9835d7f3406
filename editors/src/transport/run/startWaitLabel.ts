/*
 * Gives each phase of a playback start its label; a phase without one fails the type check.
 */
import type { PlaybackStartPhase } from "@corvane/playback/host";

const LABELS: Readonly<Record<PlaybackStartPhase, string>> = {
  warming: "Preparing audio…",
  "loading-instruments": "Loading instruments…",
  "building-plan": "Building playback plan…",
  starting: "Starting playback…",
};

export const playbackStartWaitLabel = (phase: PlaybackStartPhase): string => LABELS[phase];
