import type { InstalledTrackEffects } from "@corvane/sound-catalog";
import type { InstrumentOfTrack } from "../../../appState/instrumentDisplayId.ts";
import { createCurrentValue } from "../../../store/currentValue.ts";
import type { TrackMix } from "../selectors/trackRecords.ts";

/** The player, as far as a hand on a control needs it: what it is told is heard at once. */
export interface ParameterRuntime {
  applyMixerRuntime(trackId: string, mix: TrackMix): void;
  /** The generation tells the audio host which of two sets is the newer one. */
  applyEffectRuntime(trackId: string, effects: InstalledTrackEffects, generation?: number): void;
  /** Ends with true when another instrument had to be loaded. */
  applyDeviceRuntime(trackId: string, device: InstrumentOfTrack): Promise<boolean>;
}

/** There is none until something is to be heard. */
export const parameterRuntime = createCurrentValue<ParameterRuntime>();

/** Asks for the plan that plays to follow a change. */
interface PlaybackRefreshRequest {
  readonly reason: "adoption" | "automation" | "preset-preview";
  /** The tracks that have got another instrument. */
  readonly instrumentTrackIds: readonly string[];
  /** Clips were moved, or the list of tracks or the meter has changed. */
  readonly geometry?: true;
}

export const playbackRefresh =
  createCurrentValue<(request: PlaybackRefreshRequest) => Promise<{ readonly ok: boolean }>>();

/** Where nothing plays, there is nothing to refresh. */
export const requestPlaybackRefresh = async (request: PlaybackRefreshRequest): Promise<{ readonly ok: boolean }> =>
  playbackRefresh.current()?.(request) ?? { ok: true };
