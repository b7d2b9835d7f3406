// What the audio engine reports of its signals. Nothing here asks the engine for anything.
import type { SidecarDiagnostics } from "@corvane/agent";
import { getPlaybackControls } from "@corvane/playback/host";
import { getPlaybackBridge } from "@corvane/playback/player";

type TrackEngineDiagnostics = NonNullable<SidecarDiagnostics["tracks"]>[number];

/** Stands for a reading that there isn't. */
export const NO_SIGNAL_LEVEL_DB = -120;
export const SIGNAL_PRESENCE_THRESHOLD_DB = -90;
/** Of a dynamics effect that is at work. */
const ACTIVITY_THRESHOLD_DB = 0.05;

export const readEngineDiagnostics = (): SidecarDiagnostics | null =>
  getPlaybackBridge()?.getDiagnostics() ?? getPlaybackControls()?.debug.getAudioEngineDiagnostics() ?? null;

/** The number under which the engine knows the project's track. */
export const engineTrackIdOf = (trackId: string): number | undefined =>
  getPlaybackBridge()?.getRoutingForTrack(trackId)?.engineTrackId;

export function getTrackEngineDiagnostics(trackId: string): TrackEngineDiagnostics | undefined {
  const engineTrackId = engineTrackIdOf(trackId);
  if (engineTrackId === undefined) return undefined;
  return readEngineDiagnostics()?.tracks?.find((track) => track.trackId === engineTrackId);
}

/** Linear; 1 is full scale. */
export interface MixerOutputLevels {
  readonly tracks: readonly Pick<TrackEngineDiagnostics, "trackId" | "peak" | "rms">[];
  readonly peakOutput: number;
  readonly rmsOutput: number;
}

const NO_OUTPUT: MixerOutputLevels = Object.freeze({ tracks: Object.freeze([]), peakOutput: 0, rmsOutput: 0 });

export function readMixerOutputLevels(): MixerOutputLevels {
  const diagnostics = readEngineDiagnostics();
  if (!diagnostics) return NO_OUTPUT;
  const { tracks = NO_OUTPUT.tracks, peakOutput, rmsOutput } = diagnostics;
  return { tracks, peakOutput: finiteOrSilent(peakOutput), rmsOutput: finiteOrSilent(rmsOutput) };
}

export const finiteOrSilent = (level: number): number => (Number.isFinite(level) ? level : 0);

/** `activity` is what a dynamics effect takes away, in decibels. */
export const hasSignal = (levelDb: number | null | undefined, activity = 0): boolean =>
  (Number.isFinite(levelDb) && levelDb! > SIGNAL_PRESENCE_THRESHOLD_DB) || activity > ACTIVITY_THRESHOLD_DB;
