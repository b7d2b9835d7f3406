import { AUDIO_ENGINE_ABI_VERSION, type AudioEngineCommandBatch, type PlaybackPlan } from "@corvane/agent";
import { type DeepReadonly, masterVolumeDbToGain } from "@corvane/project-ops";
import type { TrackInstrumentSource } from "@corvane/sound-catalog";
import { buildSamplerParamCommands } from "../../host/commands/samplerParams.ts";
import { masterOutputLimiterDescriptor } from "../../host/effects/effectDescriptors.ts";

interface OfflineSetup {
  readonly masterVolumeDb?: number | null;
  /** False for a stem: its level is that of its track in the mix. */
  readonly masterOutputLimiter: boolean;
  readonly playbackPlan: PlaybackPlan;
  readonly instrumentSourceByTrack: Readonly<Record<string, DeepReadonly<TrackInstrumentSource> | undefined>>;
}

/** What an engine is told before it renders a plan: all that the plan doesn't hold. */
export const buildOfflineSetupBatch = ({
  masterVolumeDb,
  masterOutputLimiter,
  playbackPlan,
  instrumentSourceByTrack,
}: OfflineSetup): AudioEngineCommandBatch => ({
  version: AUDIO_ENGINE_ABI_VERSION,
  sequence: 1,
  commands: [
    { type: "set_master", gain: masterVolumeDbToGain(masterVolumeDb) },
    ...(masterOutputLimiter
      ? [{ type: "set_output_effect" as const, slot: 0, effect: masterOutputLimiterDescriptor() }]
      : []),
    ...playbackPlan.tracks
      .filter(({ instrument }) => instrument.kind === "sampler")
      .flatMap(({ engineTrackId, trackId }) =>
        buildSamplerParamCommands(engineTrackId, instrumentSourceByTrack[trackId], 0),
      ),
    { type: "set_transport", playing: true, positionSeconds: 0, clearScheduledCommands: false },
  ],
});
