import type { AudioEngineCommand, SidecarDiagnostics } from "@corvane/agent";
import type { reportPlaybackAssets } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import {
  CommandBatchQueue,
  DropoutWindow,
  type OutputIoPreferences,
  PlanApplyLagTracker,
  type PlaybackAudioRequest,
  SidecarClient,
  type SidecarTransport,
} from "../host/index.ts";
import type {
  DesiredPlaybackRuntime,
  OscillatorBufferIds,
  PlaybackProjectSnapshot,
  PlaybackProjectState,
  RoutingBuilder,
} from "../plans/index.ts";
import { isProjectSampleKey, type PlaybackRefreshResult, type ResolveSamplePath } from "../sampler/index.ts";
import { BridgeState } from "./bridgeState.ts";
import { UtilityTonePlayer } from "./clicks/utilityTonePlayer.ts";
import { DeviceBootstrap } from "./device/deviceBootstrap.ts";
import { EngineReadiness } from "./device/engineReadiness.ts";
import { LiveControls } from "./live/liveControls.ts";
import { LiveEffects } from "./live/liveEffects.ts";
import { MonitorInput } from "./live/monitorInput.ts";
import { PlanFollowUp } from "./overlays/planFollowUp.ts";
import { SynthPatches } from "./overlays/synthPatches.ts";
import { PlaybackPlanInstaller } from "./plan/playbackPlanInstaller.ts";
import type { MultiTrackPlayer } from "./player/multiTrackPlayer.ts";
import { ScheduleAnchors } from "./start/scheduleAnchors.ts";
import { PlaybackStopController } from "./stop/playbackStopController.ts";
import { SidecarSynthSampleSession } from "./synth/sidecarSynthSampleSession.ts";
import { SynthPatchSidecarSync } from "./synth/synthPatchSidecarSync.ts";
import { type BlockedSynthNote, SynthVoiceSession } from "./synth/synthVoiceSession.ts";
import { GraphQuiet } from "./teardown/graphQuiet.ts";
import type { EngineEffectOptions } from "./tracks/engineEffects.ts";
import { EngineTrackIds } from "./tracks/engineTrackIds.ts";
import { ProjectTrackSync } from "./tracks/projectTrackSync.ts";
import { TrackWirePrep } from "./tracks/trackWirePrep.ts";

export interface SidecarPlaybackBridgeOptions extends EngineEffectOptions {
  readonly transport: SidecarTransport;
  readonly resolveSamplePath: ResolveSamplePath;
  readonly resolveOutputIo?: () => Promise<OutputIoPreferences | null>;
  /** In place of the one that the user prefers. */
  readonly sampleRate?: number;
  readonly readDesiredRuntime: () => DesiredPlaybackRuntime;
  /** In place of the project that is open in the page. */
  readonly readProjectState?: () => PlaybackProjectState;
  readonly isAssetLocallyPresent?: (projectId: string, assetId: string) => Promise<boolean>;
  readonly reportAssets?: typeof reportPlaybackAssets;
  /** Plans are built in turn with whatever else changes the engine's tracks. */
  readonly serializePlanBuilds?: <Result>(build: () => Promise<Result>) => Promise<Result>;
  /** Null when nothing plays. */
  readonly adoptWhilePlaying?: () => Promise<PlaybackRefreshResult> | null;
  /** The engine has told of itself, or a plan has failed or no longer does. */
  readonly onDiagnostics?: () => void;
  /** Not called while the host starts anew by itself: the page says so already. */
  readonly onFatalError?: (error: Error) => void;
  readonly onSynthSampleNoteOnBlocked?: (
    note: BlockedSynthNote & { readonly reason?: "loading" | "unavailable" },
  ) => void;
}

/**
 * All parts of the bridge, by which they know each other. A part takes `Pick<BridgeParts, …>` of those that it uses. They
 * are made one after the other, so a part reads the others only when it needs them, and never in its constructor.
 */
export class BridgeParts {
  readonly options: SidecarPlaybackBridgeOptions;
  readonly state = new BridgeState();
  readonly dropouts = new DropoutWindow();
  readonly planLag = new PlanApplyLagTracker();
  readonly client: SidecarClient;
  readonly sampleSession: SidecarSynthSampleSession;
  readonly commandBatch: CommandBatchQueue;
  readonly patchSync: SynthPatchSidecarSync;
  readonly patches: SynthPatches;
  readonly voices: SynthVoiceSession;
  readonly monitorInput: MonitorInput;
  readonly controls: LiveControls;
  readonly effects: LiveEffects;
  readonly engineTrackIds: EngineTrackIds;
  readonly trackSync: ProjectTrackSync;
  readonly playbackStop: PlaybackStopController;
  readonly quiet: GraphQuiet;
  readonly anchors: ScheduleAnchors;
  readonly utilityTone: UtilityTonePlayer;
  readonly wirePrep: TrackWirePrep;
  readonly planFollowUp: PlanFollowUp;
  readonly planInstaller: PlaybackPlanInstaller;
  readonly bootstrap: DeviceBootstrap;
  readonly readiness: EngineReadiness;

  constructor(options: SidecarPlaybackBridgeOptions, routingBuilder: RoutingBuilder<MultiTrackPlayer>) {
    this.options = options;
    const { state } = this;
    const { wiredTracks } = state;
    this.client = new SidecarClient({
      transport: options.transport,
      onDiagnostics: (diagnostics) => this.#hearDiagnostics(diagnostics),
      onHostRestarted: () => {
        this.effects.clear();
        this.planLag.reset();
      },
    });
    this.sampleSession = new SidecarSynthSampleSession(this);
    this.commandBatch = new CommandBatchQueue({
      client: this.client,
      isDisposed: () => this.state.isDisposed,
      isSampleSessionCurrent: (generation) => this.sampleSession.isSessionCurrent(generation),
      getScheduleTimes: () => this.anchors.times,
      onBatchFailure: (label, message) => this.readiness.reportCommandBatchFailure(label, message),
    });
    this.patchSync = new SynthPatchSidecarSync(this);
    this.patches = new SynthPatches(this);
    this.voices = new SynthVoiceSession(this);
    this.monitorInput = new MonitorInput(this);
    this.controls = new LiveControls(this);
    this.effects = new LiveEffects(this);

    const shared = {
      state,
      client: this.client,
      commandBatch: this.commandBatch,
      sampleSession: this.sampleSession,
      isDisposed: () => state.isDisposed,
      sendCommands: (commands: readonly AudioEngineCommand[]) => this.commandBatch.send(commands),
      requestPlaybackAudio: (request: PlaybackAudioRequest) => void this.planInstaller.request(request),
    };
    this.engineTrackIds = new EngineTrackIds(this);
    const getHeldTrackIds = () => this.monitorInput.heldTrackIds;
    const tracks = { ...shared, wiredTracks, engineTrackIds: this.engineTrackIds, getHeldTrackIds };
    this.trackSync = new ProjectTrackSync(this);
    this.playbackStop = new PlaybackStopController(this);
    this.quiet = new GraphQuiet({
      ...shared,
      playbackStop: this.playbackStop,
      buildSilenceSyntheticSourceCommands: () => this.utilityTone.buildSilenceSyntheticSourceCommands(),
      clearScheduleAnchors: () => this.anchors.clear(),
      isSampleSessionCurrent: (generation) => this.sampleSession.isSessionCurrent(generation),
      clearHostPlaybackPlan: () => this.clearHostPlaybackPlan(),
      isInUse: () =>
        this.sampleSession.registeredAssetCount > 0 || this.voices.trackedCount > 0 || getHeldTrackIds().size > 0,
      clearVoiceTracking: () => this.monitorInput.clearVoiceTracking(),
    });
    this.anchors = new ScheduleAnchors(this);
    this.utilityTone = new UtilityTonePlayer(this);
    this.wirePrep = new TrackWirePrep({
      ...options,
      ...tracks,
      isProjectTrack: (trackId) => this.engineTrackIds.isProjectTrack(trackId),
      isProcessorRecentlyVerified: () => this.readiness.isProcessorRecentlyVerified(),
      waitForProcessorRunning: () => this.readiness.waitForProcessorRunning(),
      needsGraphMutationQuiesce: () => this.quiet.needsGraphMutationQuiesce(),
      quiesceForGraphMutation: (label, session) => this.quiet.quiesceForGraphMutation(label, session),
      syncProjectTracks: (request) => this.trackSync.syncProjectTracks(request),
      getCurrentMasterGain: () => state.masterGain,
      getTempoBpm: () => state.tempoBpm,
      setPlayer: (player) => {
        state.player = player;
      },
    });
    this.planFollowUp = new PlanFollowUp({
      ...options,
      ...shared,
      controls: this.controls,
      patches: this.patches,
      syncTrackInstrument: (routing) => this.controls.syncTrackInstrument(routing),
    });
    this.planInstaller = new PlaybackPlanInstaller({
      ...shared,
      routingBuilder,
      getPlayer: () => state.player,
      getSampleRate: () => this.readiness.sampleRate,
      routeSamplerTracks: (player) => this.wirePrep.routeUnroutedSamplerTracks(player),
      createRegisterSampleAssetHandler: () => this.sampleSession.createRegisterSampleAssetHandler(),
      resolveSynthSampleBufferIds: (project) => this.#resolveSynthSampleBufferIds(project),
      onInstalled: (report) => this.planFollowUp.onPlaybackPlanInstalled(report),
      onFailureChanged: () => options.onDiagnostics?.(),
      onAttemptSettled: () => this.patches.applyPatchOverlaysThePlanDidNotCarry(),
      serializeBuilds: options.serializePlanBuilds,
      adoptWhilePlaying: options.adoptWhilePlaying,
      readProjectState: options.readProjectState,
      isAssetLocallyPresent: options.isAssetLocallyPresent,
      reportAssets: options.reportAssets,
    });

    this.bootstrap = new DeviceBootstrap(this);
    this.readiness = new EngineReadiness(this);
  }

  async clearHostPlaybackPlan(): Promise<void> {
    if (await this.planInstaller.clearHostPlan()) this.state.plannedPresetIds = new Map();
  }

  #resolveSynthSampleBufferIds(project: PlaybackProjectSnapshot): Promise<ReadonlyMap<string, OscillatorBufferIds>> {
    return this.sampleSession.resolvePlanSampleBufferIds(project, (trackId, missingSampleIds, reason) => {
      const note = { trackId, missingSampleIds, reason };
      pageLogger.warn("[SidecarPlaybackBridge] Playback plan synth samples unavailable", note);
      this.options.onSynthSampleNoteOnBlocked?.({ ...note, voiceScope: "playback" });
      // A file that was deleted may be back by the next play.
      if (!missingSampleIds.some(isProjectSampleKey)) return;
      void this.planInstaller.request({ reason: "sampler-source", instrumentTrackIds: [] });
    });
  }

  #hearDiagnostics(diagnostics: SidecarDiagnostics): void {
    const now = performance.now();
    this.dropouts.record(diagnostics, now);
    this.planLag.record(diagnostics, now);
    this.utilityTone.observeDiagnostics(diagnostics);
    this.options.onDiagnostics?.();
  }
}
