import type { AudioEngineCommand, PlanTransportFence, PlaybackPlan, SidecarDiagnostics } from "@corvane/agent";
import { getAppView } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { getWorkingAppView } from "@corvane/page/project/core";
import { sessionStore } from "@corvane/page/session";
import type { DeepReadonly } from "@corvane/project-ops";
import type { TrackEffects } from "@corvane/sound-catalog";
import {
  CommandBatchQueue,
  DropoutWindow,
  type EngineHealth,
  effectKindLabel,
  evaluateEngineHealth,
  type NotesByTrack,
  type OutputIoPreferences,
  PlanApplyLagTracker,
  type PlaybackAudioRequest,
  type SendOptions,
  SidecarClient,
  type SidecarTransport,
} from "../host/index.ts";
import {
  type DesiredPlaybackRuntime,
  type EngineTrackRouting,
  isSamePreset,
  type OscillatorBufferIds,
  type PlaybackProjectSnapshot,
  type RoutingRequest,
} from "../plans/index.ts";
import {
  isProjectSampleKey,
  type PlaybackRefreshResult,
  type ResolveSamplePath,
  sampleBufferRegistry,
} from "../sampler/index.ts";
import { BridgeState } from "./bridgeState.ts";
import { UtilityTonePlayer } from "./clicks/utilityTonePlayer.ts";
import { EngineReadiness } from "./device/engineReadiness.ts";
import { isEngineRestartPending } from "./health/engineRestarts.ts";
import { LiveControls } from "./live/liveControls.ts";
import { LiveEffects } from "./live/liveEffects.ts";
import { MonitorInput } from "./live/monitorInput.ts";
import { PlanFollowUp } from "./overlays/planFollowUp.ts";
import { SynthPatches } from "./overlays/synthPatches.ts";
import { PlaybackPlanInstaller } from "./plan/playbackPlanInstaller.ts";
import type {
  BridgeResult,
  MonitorTrackRequest,
  PlanIdentity,
  PlanRefreshRequest,
  PlaybackBridge,
  TrackSyncRequest,
  TrackWireRequest,
  UtilityToneRequest,
} from "./playbackBridge.ts";
import type { InstrumentSourceOptions, MultiTrackPlayer } from "./player/multiTrackPlayer.ts";
import { ScheduleAnchors } from "./start/scheduleAnchors.ts";
import { startTransport } from "./start/transportStart.ts";
import { PlaybackStopController } from "./stop/playbackStopController.ts";
import { SidecarSynthSampleSession } from "./synth/sidecarSynthSampleSession.ts";
import { SynthPatchSidecarSync } from "./synth/synthPatchSidecarSync.ts";
import { type BlockedSynthNote, SynthVoiceSession } from "./synth/synthVoiceSession.ts";
import { GraphQuiet } from "./teardown/graphQuiet.ts";
import type { EngineEffectOptions } from "./tracks/engineEffects.ts";
import { EngineTrackIds } from "./tracks/engineTrackIds.ts";
import { withLiveParameters } from "./tracks/liveParameters.ts";
import { ProjectTrackSync } from "./tracks/projectTrackSync.ts";
import { TrackWirePrep } from "./tracks/trackWirePrep.ts";

interface SidecarPlaybackBridgeOptions extends EngineEffectOptions {
  readonly transport: SidecarTransport;
  readonly resolveSamplePath: ResolveSamplePath;
  readonly resolveOutputIo?: () => Promise<OutputIoPreferences | null>;
  /** In place of the one that the user prefers. */
  readonly sampleRate?: number;
  readonly readDesiredRuntime: () => DesiredPlaybackRuntime;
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

const HOST_CLOCK_TIMEOUT_MS = 80;

/** For the page's session, which makes its engine when one is first needed. */
export const createPlaybackBridge = (options: SidecarPlaybackBridgeOptions): PlaybackBridge =>
  new SidecarPlaybackBridge(options);

/** Turns what the page wants to be heard into what the audio host is told. */
export class SidecarPlaybackBridge implements PlaybackBridge {
  readonly engineKind = "sidecar";
  readonly #options: SidecarPlaybackBridgeOptions;
  readonly #state = new BridgeState();
  readonly #dropouts = new DropoutWindow();
  readonly #planLag = new PlanApplyLagTracker();
  readonly #client: SidecarClient;
  readonly #sampleSession: SidecarSynthSampleSession;
  readonly #commandBatch: CommandBatchQueue;
  readonly #readiness: EngineReadiness;
  readonly #playbackStop: PlaybackStopController;
  readonly #utilityTone: UtilityTonePlayer;
  readonly #anchors: ScheduleAnchors;
  readonly #patchSync: SynthPatchSidecarSync;
  readonly #patches: SynthPatches;
  readonly #voices: SynthVoiceSession;
  readonly #monitorInput: MonitorInput;
  readonly #controls: LiveControls;
  readonly #effects: LiveEffects;
  readonly #engineTrackIds: EngineTrackIds;
  readonly #trackSync: ProjectTrackSync;
  readonly #wirePrep: TrackWirePrep;
  readonly #planInstaller: PlaybackPlanInstaller;
  readonly #planFollowUp: PlanFollowUp;
  readonly #quiet: GraphQuiet;
  #together: AudioEngineCommand[] | null = null;
  #disposal: Promise<void> | null = null;

  constructor(options: SidecarPlaybackBridgeOptions) {
    const { resolveSamplePath, onSynthSampleNoteOnBlocked, onDiagnostics = () => {} } = options;
    const state = this.#state;
    const { wiredTracks } = state;
    const isDisposed = () => state.isDisposed;
    const getCurrentMasterGain = () => state.masterGain;
    const sendCommands = (commands: readonly AudioEngineCommand[]) => this.sendCommands(commands);
    const requestPlaybackAudio = (request: PlaybackAudioRequest) => void this.#planInstaller.request(request);
    const sendTogether = (change: () => void) => this.#sendTogether(change);
    const isSampleSessionCurrent = (generation: number | undefined) =>
      generation === undefined || this.#sampleSession.isSessionCurrent(generation);
    const clearScheduleAnchors = () => this.#anchors.clear();
    const buildSilenceSyntheticSourceCommands = () => this.#utilityTone.buildSilenceSyntheticSourceCommands();
    const clearPlaybackSynthVoiceTracking = () => this.#voices.clearPlaybackScope();
    const getHeldTrackIds = () => this.#monitorInput.heldTrackIds;
    this.#options = options;

    // The way to the host.
    const client = new SidecarClient({
      transport: options.transport,
      onDiagnostics: (diagnostics) => {
        const now = performance.now();
        this.#dropouts.record(diagnostics, now);
        this.#planLag.record(diagnostics, now);
        this.#utilityTone.observeDiagnostics(diagnostics);
        onDiagnostics();
      },
      onHostRestarted: () => {
        this.#effects.clear();
        this.#planLag.reset();
      },
    });
    const onBatchFailure = (label: string, message: string | undefined) => this.#reportBatchFailure(label, message);
    this.#sampleSession = new SidecarSynthSampleSession({
      client,
      isDisposed,
      resolveSamplePath,
      onBatchFailure,
      getProjectId: () => sessionStore.getState().projectId,
    });
    const sampleSession = this.#sampleSession;
    const { synthSampleBuffers } = sampleSession;
    const commandBatch = new CommandBatchQueue({
      client,
      isDisposed,
      isSampleSessionCurrent,
      onBatchFailure,
      getScheduleTimes: () => this.#anchors.times,
    });
    const shared = { state, client, commandBatch, isDisposed, sendCommands, requestPlaybackAudio };
    this.#client = client;
    this.#commandBatch = commandBatch;

    // Starts and stops.
    this.#playbackStop = new PlaybackStopController({
      ...shared,
      getCurrentMasterGain,
      clearScheduleAnchors,
      buildSilenceSyntheticSourceCommands,
      hasLiveMonitorInput: () => this.#hasLiveMonitorInput(),
      hasInstalledPlaybackPlan: () => this.#planInstaller.hasInstalledPlan(),
      releasePlaybackSynthVoices: () => this.#voices.releasePlaybackVoices(),
      clearPlaybackSynthVoiceTracking,
      isPlayerCurrentlyPlaying: () => state.isPlaying,
    });
    const playbackStop = this.#playbackStop;
    this.#readiness = new EngineReadiness({
      ...shared,
      playbackStop,
      resolveOutputIo: options.resolveOutputIo,
      getSampleRateOverride: () => options.sampleRate,
    });
    const readiness = this.#readiness;
    const isProcessorRecentlyVerified = () => readiness.isProcessorRecentlyVerified();
    const waitForProcessorRunning = () => readiness.waitForProcessorRunning();
    this.#utilityTone = new UtilityTonePlayer({
      ...shared,
      playbackStop,
      isProcessorRecentlyVerified,
      getCurrentMasterGain,
      markProcessingVerified: () => readiness.markProcessingVerified(),
      ensureDeviceReady: waitForProcessorRunning,
      getRoutings: () => wiredTracks.routings,
    });
    this.#anchors = new ScheduleAnchors((seconds) => this.#utilityTone.getNativeScheduleClockSeconds(seconds));

    // What hands do.
    this.#patchSync = new SynthPatchSidecarSync({
      sendCommands,
      isPlaying: () => state.isPlaying,
      getBufferId: (reference) => synthSampleBuffers.getBufferIdForReference(reference),
    });
    this.#patches = new SynthPatches({ ...shared, patchSync: this.#patchSync, sampleSession, sendTogether });
    this.#voices = new SynthVoiceSession({
      sendCommands,
      synthSampleBuffers,
      onNoteOnBlocked: onSynthSampleNoteOnBlocked,
      getRouting: (trackId) => wiredTracks.routingOf(trackId),
      getTrackInstrumentSource: (trackId) => state.player?.getTrackState(trackId)?.instrumentSource,
      getTempoBpm: () => state.tempoBpm,
      ensureSynthSampleBuffersForPatch: (patch) => sampleSession.ensureBuffersForPatch(patch),
      canDispatchSynthNoteOn: (missing) => sampleSession.canDispatchSynthNoteOn(missing),
    });
    this.#monitorInput = new MonitorInput({ ...shared, voices: this.#voices, patches: this.#patches });
    this.#controls = new LiveControls({
      ...shared,
      cancelSynthPatch: (trackId) => this.#patchSync.cancelTrack(trackId),
    });
    this.#effects = new LiveEffects({ ...options, ...shared });

    // The engine's tracks.
    const isProjectTrack = (trackId: string) => getWorkingAppView().entities.tracks.has(trackId);
    const isWired = (trackId: string) => wiredTracks.routingOf(trackId) !== undefined;
    this.#engineTrackIds = new EngineTrackIds({ isProjectTrack, isWired });
    const tracks = { ...shared, wiredTracks, engineTrackIds: this.#engineTrackIds, getHeldTrackIds };
    this.#trackSync = new ProjectTrackSync({
      ...options,
      ...tracks,
      syncTrackInstruments: (routings, tempoBpm) =>
        sendTogether(() => {
          for (const routing of routings) this.#syncTrackInstrument(routing, tempoBpm);
        }),
      onEngineReset: () => {
        sampleSession.beginNewSession();
        clearScheduleAnchors();
        client.clearCachedDiagnostics();
      },
      setCurrentMasterGain: (gain) => {
        state.masterGain = gain;
      },
    });
    this.#quiet = new GraphQuiet({
      ...shared,
      playbackStop,
      buildSilenceSyntheticSourceCommands,
      clearScheduleAnchors,
      isSampleSessionCurrent,
      clearHostPlaybackPlan: () => this.#clearHostPlaybackPlan(),
      isInUse: () =>
        sampleSession.registeredAssetCount > 0 || this.#voices.trackedCount > 0 || getHeldTrackIds().size > 0,
      clearVoiceTracking: () => this.#clearVoiceTracking(),
    });
    this.#wirePrep = new TrackWirePrep({
      ...options,
      ...tracks,
      sampleSession,
      isProjectTrack,
      isProcessorRecentlyVerified,
      waitForProcessorRunning,
      needsGraphMutationQuiesce: () => this.#quiet.needsGraphMutationQuiesce(),
      quiesceForGraphMutation: (label, session) => this.#quiet.quiesceForGraphMutation(label, session),
      syncProjectTracks: (request) => this.syncProjectTracks(request),
      getCurrentMasterGain,
      getTempoBpm: () => state.tempoBpm,
      setPlayer: (player) => {
        state.player = player;
      },
    });

    // The plan.
    this.#planFollowUp = new PlanFollowUp({
      ...options,
      ...shared,
      controls: this.#controls,
      patches: this.#patches,
      syncTrackInstrument: (routing) => this.#syncTrackInstrument(routing),
    });
    this.#planInstaller = new PlaybackPlanInstaller({
      ...shared,
      routingBuilder: this,
      getPlayer: () => state.player,
      getSampleRate: () => readiness.sampleRate,
      routeSamplerTracks: (player) => this.#wirePrep.routeUnroutedSamplerTracks(player),
      createRegisterSampleAssetHandler: () => sampleSession.createRegisterSampleAssetHandler(),
      resolveSynthSampleBufferIds: (project) => this.#resolveSynthSampleBufferIds(project),
      onInstalled: (report) => this.#planFollowUp.onPlaybackPlanInstalled(report),
      onFailureChanged: onDiagnostics,
      onAttemptSettled: () => this.#patches.applyPatchOverlaysThePlanDidNotCarry(),
      serializeBuilds: options.serializePlanBuilds,
      adoptWhilePlaying: options.adoptWhilePlaying,
    });
  }

  // Readiness.

  isReady(): boolean {
    return this.#readiness.isReady();
  }

  isLivePlaybackEngineReady(): boolean {
    return this.#readiness.isLivePlaybackEngineReady();
  }

  isDisposed(): boolean {
    return this.#state.isDisposed;
  }

  initialize(): Promise<boolean> {
    return this.#readiness.initialize();
  }

  waitForProcessorRunning(timeoutMs?: number): Promise<boolean> {
    return this.#readiness.waitForProcessorRunning(timeoutMs);
  }

  ensureProcessorRunningForMonitor(player: MultiTrackPlayer, timeoutMs?: number, force?: boolean): Promise<boolean> {
    this.#state.player = player;
    return this.#readiness.ensureProcessorRunningForMonitor(timeoutMs, force);
  }

  /** After the user has chosen another sound card or rate, which ends what plays. */
  async refreshOutputConfiguration(timeoutMs?: number): Promise<boolean> {
    if (!this.isReady()) return true;
    this.onPlaybackStop();
    if (!(await this.#playbackStop.awaitPlaybackStopCleanupForMonitor())) return false;
    void this.#planInstaller.request({ reason: "output-device", instrumentTrackIds: [] });
    return this.waitForProcessorRunning(timeoutMs);
  }

  attachToPlayer(player: MultiTrackPlayer): void {
    this.#state.player = player;
    player.attachBridge(this);
  }

  getDiagnostics(): SidecarDiagnostics | null {
    return this.#client.getLatestDiagnostics();
  }

  getHealth(): EngineHealth {
    const now = performance.now();
    return evaluateEngineHealth(this.getDiagnostics(), {
      transportStopping: this.#playbackStop.hasPendingStop(),
      idleTitle: "Native engine idle",
      idleDetail: "Start playback to activate the native audio engine.",
      playbackPlanFailure: this.#planInstaller.getLastFailureReason(),
      recentUnderruns: this.#dropouts.recentUnderruns(now),
      planApplyLagMs: this.#planLag.behindMs(now),
      renderCostNames: {
        trackName: (engineTrackId) => {
          const trackId = this.#trackIdOf(engineTrackId);
          return (trackId && getAppView().entities.tracks.get(trackId)?.name.trim()) || undefined;
        },
        effectLabel: (engineTrackId, slot) => {
          const trackId = this.#trackIdOf(engineTrackId);
          const effect = trackId && this.#state.wiredTracks.effectDescriptors.get(trackId)?.[slot];
          return effect ? effectKindLabel(effect.kind) : undefined;
        },
      },
    });
  }

  #trackIdOf(engineTrackId: number): string | undefined {
    return this.#state.wiredTracks.routings.find((routing) => routing.engineTrackId === engineTrackId)?.trackId;
  }

  /** The engine may not be what it was told to be: the next start sets it up anew. */
  #reportBatchFailure(label: string, message: string | undefined): void {
    this.#readiness.distrust();
    this.#effects.clear();
    // A new host is on its way, or nobody needs this one any more.
    if (isEngineRestartPending() || this.#state.isDisposed) return;
    const reason = message ? `: ${message}` : "";
    this.#options.onFatalError?.(new Error(`Native audio sidecar command batch failed (${label})${reason}`));
  }

  // The transport.

  updatePlaybackScheduleAnchor(audioStartTime: number, now: number): void {
    this.#anchors.update(audioStartTime, now);
  }

  onPlaybackStart(positionBeats = 0, timeSeconds?: number): Promise<boolean> {
    return startTransport(
      {
        state: this.#state,
        client: this.#client,
        commandBatch: this.#commandBatch,
        anchors: this.#anchors,
        playbackStop: this.#playbackStop,
        planInstaller: this.#planInstaller,
        readiness: this.#readiness,
        utilityTone: this.#utilityTone,
        refreshHostClock: () => this.#refreshHostClock(),
        hasLiveMonitorInput: () => this.#hasLiveMonitorInput(),
        clearPlaybackSynthVoiceTracking: () => this.#voices.clearPlaybackScope(),
      },
      positionBeats,
      timeSeconds,
    );
  }

  onPlaybackStop(onSettled?: (isClean: boolean) => void): void {
    this.#playbackStop.onPlaybackStop(onSettled);
  }

  awaitStopCleanup(): Promise<void> {
    return this.#playbackStop.awaitTransportStopAccepted();
  }

  playbackPlanFence(): PlanTransportFence | null {
    return this.#planInstaller.playFence();
  }

  setPlaybackLoopRegion(enabled: boolean, startBeats: number, endBeats: number): void {
    this.sendCommands([{ type: "set_loop_region", enabled, startBeats, endBeats }]);
  }

  /** Whoever waits for an old record would let the song and its clicks drift apart. */
  async #refreshHostClock(): Promise<void> {
    try {
      const fresh = await this.#client.requestDiagnostics(HOST_CLOCK_TIMEOUT_MS);
      if (fresh.ok) this.#utilityTone.observeDiagnostics(fresh.payload);
    } catch (error) {
      pageLogger.debug("[SidecarPlaybackBridge] The host can't be asked for its clock", error);
    }
  }

  #hasLiveMonitorInput(): boolean {
    return this.#monitorInput.heldTrackIds.size > 0 || this.#voices.hasLiveMonitorInput();
  }

  // Live notes and controls.

  noteOn(trackId: string, pitch: number, velocity: number): void {
    this.#monitorInput.noteOn(trackId, pitch, velocity);
  }

  noteOff(trackId: string, pitch: number): void {
    this.#monitorInput.noteOff(trackId, pitch);
  }

  /** The track may have got another instrument since it was wired. */
  prepareMonitorInstrument(trackId: string): void {
    const { player, wiredTracks } = this.#state;
    const routing = wiredTracks.routingOf(trackId);
    const track = player?.getTrackState(trackId);
    if (!player || !routing || !track || routing.isAudioTrack) return;
    const { presetId, engineSynthetic: isSynthetic } = track;
    if (isSamePreset(routing.presetId, presetId) && routing.isSynthetic === isSynthetic) return;
    const next = { ...routing, presetId, isSynthetic };
    wiredTracks.update(next);
    if (!isSynthetic) this.#wirePrep.routeSamplerTrack(player, next, "monitor-command-batch");
    this.#syncTrackInstrument(next);
  }

  setSynthModWheel(trackId: string, value: number): void {
    this.#controls.setSynthModWheel(trackId, value);
  }

  setSynthPitchBend(trackId: string, value: number): void {
    this.#controls.setSynthPitchBend(trackId, value);
  }

  setMasterGain(gain: number, rampMs?: number): void {
    this.#controls.setMasterGain(gain, rampMs);
  }

  syncTrackMixerFromPlayer(trackId: string): void {
    this.#controls.syncTrackMixerFromPlayer(trackId);
  }

  applyTrackEffectsRuntime(trackId: string, effects: DeepReadonly<TrackEffects>, generation?: number): void {
    this.#effects.applyTrackEffectsRuntime(trackId, effects, generation);
  }

  syncSynthPatch(trackId: string): void {
    this.#patches.syncSynthPatch(trackId);
  }

  syncSamplerInstrumentSource(trackId: string, options?: InstrumentSourceOptions): void {
    this.#controls.syncSamplerInstrumentSource(trackId, options);
  }

  /** Echoes and patches that follow the tempo, while a hand drags it. */
  resyncDelaySyncEffects(tempoBpm: number): void {
    this.#effects.resyncDelays(tempoBpm);
    for (const { trackId } of this.#state.wiredTracks.routings) this.#patches.syncSynthPatch(trackId, tempoBpm);
  }

  sendCommands(commands: readonly AudioEngineCommand[]): void {
    if (this.#together) this.#together.push(...commands);
    else this.#commandBatch.send(commands);
  }

  /** One request for all: hundreds of tracks would otherwise wait for as many answers. */
  #sendTogether(change: () => void): void {
    const commands: AudioEngineCommand[] = [];
    this.#together = commands;
    try {
      change();
    } finally {
      this.#together = null;
    }
    this.#commandBatch.send(commands);
  }

  sendCommandsAndAwait(
    commands: readonly AudioEngineCommand[],
    label = "sendCommandsAndAwait",
    options?: Pick<SendOptions, "softDrop">,
  ): Promise<boolean> {
    return this.#commandBatch.sendAndAwait(commands, label, options);
  }

  #syncTrackInstrument({ trackId, isSynthetic }: EngineTrackRouting, tempoBpm?: number): void {
    if (isSynthetic) this.#patches.syncSynthPatch(trackId, tempoBpm);
    else this.#controls.syncSamplerInstrumentSource(trackId, { markPlanStale: false });
  }

  #clearVoiceTracking(): void {
    this.#voices.clearAll();
    this.#monitorInput.clear();
  }

  // The track graph.

  buildRoutings(request: RoutingRequest<MultiTrackPlayer>): readonly EngineTrackRouting[] {
    return this.#trackSync.buildRoutings(request);
  }

  getRoutingForTrack(trackId: string): EngineTrackRouting | undefined {
    return this.#state.wiredTracks.routingOf(trackId);
  }

  async syncProjectTracks(request: TrackSyncRequest): Promise<boolean> {
    const live = withLiveParameters(request, this.#options.readDesiredRuntime());
    if (!(await this.#trackSync.syncProjectTracks(live))) return false;
    if (request.resetEngine !== false) {
      // The engine has lost its plan with all else.
      this.#planInstaller.clearFingerprint();
      this.#planFollowUp.clear();
    }
    return true;
  }

  wireTracksForPlayback(request: TrackWireRequest): Promise<BridgeResult> {
    return this.#wirePrep.wireTracksForPlayback(request);
  }

  wireChangedTracksForPlayback(
    request: TrackWireRequest & { readonly trackIds: readonly string[] },
  ): Promise<BridgeResult> {
    return this.#wirePrep.wireChangedTracksForPlayback(request);
  }

  refreshNoteBuffersForPlayback(
    player: MultiTrackPlayer,
    notesByTrack: NotesByTrack,
    options?: Pick<TrackWireRequest, "fullPreloadTrackIds">,
  ): Promise<boolean> {
    return this.#wirePrep.refreshNoteBuffersForPlayback(player, notesByTrack, options);
  }

  prepareMonitorSamplerTrack(request: MonitorTrackRequest): Promise<BridgeResult> {
    return this.#wirePrep.prepareMonitorSamplerTrack(request);
  }

  prepareAuditionTrack(request: Pick<MonitorTrackRequest, "player" | "trackId" | "presetId">): Promise<boolean> {
    return this.#wirePrep.prepareAuditionTrack(request);
  }

  collectUnusedSampleAssets(player: MultiTrackPlayer): void {
    this.#wirePrep.collectUnusedSampleAssets(player);
  }

  awaitSynthPatchesReady(trackIds: readonly string[]): Promise<void> {
    return this.#patches.awaitSynthPatchesReady(trackIds);
  }

  getMissingSynthSampleIds(trackId: string): readonly string[] {
    return this.#patches.getMissingSynthSampleIds(trackId);
  }

  // The plan.

  requestPlaybackAudio(request: PlaybackAudioRequest): Promise<BridgeResult> {
    const { reason, tempoOverrideBpm } = request;
    if (reason === "tempo-drag" && tempoOverrideBpm !== undefined) this.resyncDelaySyncEffects(tempoOverrideBpm);
    return this.#planInstaller.request(request);
  }

  refreshPlaybackPlanFromProject(request: PlanRefreshRequest): Promise<BridgeResult> {
    return this.#planInstaller.refreshFromProject(request);
  }

  installPlaybackPlan(plan: PlaybackPlan): Promise<BridgeResult> {
    return this.#planInstaller.install(plan);
  }

  hasCurrentPlaybackPlan(identity: PlanIdentity): boolean {
    return this.#planInstaller.hasCurrentPlan(identity);
  }

  #resolveSynthSampleBufferIds(project: PlaybackProjectSnapshot): Promise<ReadonlyMap<string, OscillatorBufferIds>> {
    return this.#sampleSession.resolvePlanSampleBufferIds(project, (trackId, missingSampleIds, reason) => {
      const note = { trackId, missingSampleIds, reason };
      pageLogger.warn("[SidecarPlaybackBridge] Playback plan synth samples unavailable", note);
      this.#options.onSynthSampleNoteOnBlocked?.({ ...note, voiceScope: "playback" });
      // A file that was deleted may be back by the next play.
      if (!missingSampleIds.some(isProjectSampleKey)) return;
      void this.#planInstaller.request({ reason: "sampler-source", instrumentTrackIds: [] });
    });
  }

  async #clearHostPlaybackPlan(): Promise<void> {
    if (await this.#planInstaller.clearHostPlan()) this.#state.plannedPresetIds = new Map();
  }

  // Clicks.

  scheduleUtilitySyntheticTone(request: UtilityToneRequest): Promise<boolean> {
    return this.#utilityTone.scheduleUtilitySyntheticTone(request);
  }

  stopUtilitySyntheticTones(scheduleGroupId: string): void {
    this.#utilityTone.stopUtilitySyntheticTones(scheduleGroupId);
  }

  // The end of a graph.

  prepareForStructuralGraphReset(label?: string): Promise<boolean> {
    return this.#quiet.prepareForStructuralGraphReset(label);
  }

  /** Leaves nothing of the old project in the engine, and its device open for the next one. */
  async resetForProjectSwitch(): Promise<void> {
    if (this.#state.isDisposed) return;
    this.#playbackStop.clearPendingStop();
    this.#planInstaller.clearRefreshContext();
    this.#anchors.clear();
    await this.#clearHostPlaybackPlan();
    // Samples that are still on their way belong to the old project, too.
    this.#sampleSession.beginNewSession();
    if (this.#client.isStarted()) {
      await this.#sampleSession.unregisterSessionAssets();
      await this.#commandBatch.sendAndAwait(
        [
          { type: "clear_scheduled_commands" },
          { type: "reset", resetDiagnostics: true },
          // A stop that was cut off may have left it faded.
          { type: "set_master", gain: this.#state.masterGain, rampMs: 0 },
        ],
        "resetForProjectSwitch:engine-reset",
      );
    }
    this.#forgetTracks();
  }

  disposeAsync(): Promise<void> {
    this.#disposal ??= this.#dispose();
    return this.#disposal;
  }

  async #dispose(): Promise<void> {
    const { player } = this.#state;
    this.#playbackStop.clearPendingStop();
    this.#patchSync.clearAndFlush();
    this.#state.isDisposed = true;
    this.#planInstaller.clearRefreshContext();
    this.#sampleSession.beginNewSession();
    // It may have got the next bridge already.
    if (player?.getAudioEngineBridge() === this) player.attachBridge(null);
    const isQuiet = this.#quiet.quiesceForGraphMutation("dispose", { allowDisposed: true });
    this.#forgetTracks();
    this.#state.player = null;
    try {
      await isQuiet;
      await this.#sampleSession.unregisterSessionAssets();
      await this.#client.shutdown();
    } catch (error) {
      pageLogger.debug("[SidecarPlaybackBridge] The engine could not be left in order", error);
    }
  }

  #forgetTracks(): void {
    this.#state.player?.clearSidecarSamplerTracks();
    sampleBufferRegistry.resetAllocator();
    this.#clearVoiceTracking();
    this.#state.wiredTracks.routings = [];
    this.#effects.clear();
    this.#planFollowUp.clear();
    this.#controls.clear();
    this.#engineTrackIds.clear();
  }
}
