/*
 * Turns a project snapshot into what the host needs for one measurement: engine config, plan,
 * setup batch and the list of samples behind them. The samples are captured first, and the plan is
 * then built on the logical buffer ids that the capture gave out, so plan and manifest agree on
 * their numbers. The host can't use these ids until `leaseAnalysisResources` has swapped them for
 * its own.
 */
import type { AudioEngineCommandBatch, AudioEngineConfig, PlaybackPlan } from "@corvane/agent";
import { buildAudioEngineConfig } from "../../host/commands/engineConfig.ts";
import { buildPlaybackPlanFromProject } from "../build/buildPlaybackPlanFromProject.ts";
import { collectNotesByTrack } from "../notes/collectNotesByTrack.ts";
import { ExportRoutingBuilder } from "../offline/exportRoutingBuilder.ts";
import { buildOfflineSetupBatch } from "../offline/offlineSetupBatch.ts";
import type { PlaybackProjectSnapshot } from "../playbackProjectSnapshot.ts";
import { snapshotInstrumentSourcesByTrack } from "../project/trackProjections.ts";
import { type AnalysisResource, AnalysisResourceCapture } from "./analysisResourceCapture.ts";
import {
  type AnalysisPlayer,
  assertAnalysisCurrent,
  captureAnalysisProjectAudio,
  captureAnalysisSamplers,
  captureAnalysisSynthSamples,
  type IsCurrent,
} from "./captureAnalysisResources.ts";

const ANALYSIS_SAMPLE_RATE = 48_000;

/** What is measured, and of which samples it is made: `leaseAnalysisResources` gives them to the host. */
export interface AnalysisRenderRequest {
  readonly config: AudioEngineConfig;
  readonly playbackPlan: PlaybackPlan;
  readonly setupBatch: AudioEngineCommandBatch;
  readonly resourceManifest: readonly AnalysisResource[];
}

export async function buildAnalysisRenderRequest({
  project,
  player,
  isCurrent = () => true,
}: {
  readonly project: PlaybackProjectSnapshot;
  readonly player: AnalysisPlayer;
  readonly isCurrent?: IsCurrent;
}): Promise<AnalysisRenderRequest> {
  // One capture serves the whole request: the three collectors below number their buffers in it,
  // and its values become the manifest at the end.
  const capture = new AnalysisResourceCapture();
  // The properties are evaluated from top to bottom, so the samplers are awaited before the synth
  // samples are begun.
  const capturedAnalysisResources = {
    projectAudioBufferIds: captureAnalysisProjectAudio(project, capture),
    samplerByTrack: await captureAnalysisSamplers(project, player, capture, isCurrent),
    synthSampleBufferIdsByTrack: await captureAnalysisSynthSamples(project, capture),
  };
  assertAnalysisCurrent(isCurrent);
  const { plan: playbackPlan } = await buildPlaybackPlanFromProject({
    project,
    player,
    capturedAnalysisResources,
    sampleRate: ANALYSIS_SAMPLE_RATE,
    routingBuilder: new ExportRoutingBuilder(),
    notesByTrackFallback: collectNotesByTrack(project),
  });
  // Building the plan waits too, so a request that was dropped meanwhile ends here as canceled.
  assertAnalysisCurrent(isCurrent);
  return {
    config: buildAudioEngineConfig(ANALYSIS_SAMPLE_RATE),
    playbackPlan,
    setupBatch: buildOfflineSetupBatch({
      masterVolumeDb: project.masterVolumeDb,
      masterOutputLimiter: true,
      playbackPlan,
      instrumentSourceByTrack: snapshotInstrumentSourcesByTrack(project),
    }),
    resourceManifest: capture.values(),
  };
}
