/*
 * Declares a store port that hands out two things together: the desktop's port for audio analysis
 * and the session cache that keeps results by key.
 */
import { defineStorePort } from "@corvane/page/store";
import type { DesktopAudioAnalysisPort } from "../../host/analysis/desktopAudioAnalysisPort.ts";
import type { AudioAnalysisSessionCache } from "./audioAnalysisSessionCache.ts";

export interface AudioAnalysisServices {
  readonly audioAnalysisPort: DesktopAudioAnalysisPort;
  readonly audioAnalysisSessionCache: AudioAnalysisSessionCache;
}

/** Bound once, by the page's root store. */
export const audioAnalysisServicesPort = defineStorePort<AudioAnalysisServices>(
  "audioAnalysisServices",
  "the page's root store",
);
