/*
 * Gives the page one object for the audio engine and spreads its calls over the parts that
 * BridgeParts builds. Most methods hand their arguments straight to one part; the others join
 * several parts where the order matters, as in an output change, an instrument swap, a project
 * switch and the disposal. What the parts share sits in state, such as the player, the routings of
 * the wired tracks, the master gain and the disposed flag. A player has to be there before
 * onPlaybackStart, which otherwise answers false. A project switch and the disposal both end in
 * forgetting the tracks, but only the disposal shuts the client down.
 */
import type { AudioEngineCommand, PlanTransportFence, PlaybackPlan, SidecarDiagnostics } from "@corvane/agent";
import { getAppView } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import type { DeepReadonly } from "@corvane/project-ops";
import type { TrackEffects } from "@corvane/sound-catalog";
import {
  type EngineHealth,
  effectKindLabel,
  evaluateEngineHealth,
  type NotesByTrack,
  type PlaybackAudioRequest,
  type SendOptions,
} from "../host/index.ts";
import { type EngineTrackRouting, isSamePreset, type RoutingRequest } from "../plans/index.ts";
import { sampleBufferRegistry } from "../sampler/index.ts";
import { BridgeParts, type SidecarPlaybackBridgeOptions } from "./bridgeParts.ts";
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
import { startTransport } from "./start/transportStart.ts";

/** For the page's session, which makes its engine when one is first needed. */
export const createPlaybackBridge = (options: SidecarPlaybackBridgeOptions): PlaybackBridge =>
  new SidecarPlaybackBridge(options);

/** Turns what the page wants to be heard into what the audio host is told. */
export class SidecarPlaybackBridge implements PlaybackBridge {
  readonly engineKind = "sidecar";
  readonly #parts: BridgeParts;
  /**
   * Null until disposeAsync is first called; from then on it holds the promise that later calls
   * get back, too.
   */
  #disposal: Promise<void> | null = null;

  constructor(options: SidecarPlaybackBridgeOptions) {
    // The parts get this bridge while #parts is still unset, so they may keep the reference but
    // must not call back into it until their own construction is over.
    this.#parts = new BridgeParts(options, this);
  }

  // Readiness.

  isReady(): boolean {
    return this.#parts.readiness.isReady();
  }

  isLivePlaybackEngineReady(): boolean {
    return this.#parts.readiness.isLivePlaybackEngineReady();
  }

  isDisposed(): boolean {
    return this.#parts.state.isDisposed;
  }

  initialize(): Promise<boolean> {
    return this.#parts.readiness.initialize();
  }

  waitForProcessorRunning(timeoutMs?: number): Promise<boolean> {
    return this.#parts.readiness.waitForProcessorRunning(timeoutMs);
  }

  ensureProcessorRunningForMonitor(player: MultiTrackPlayer, timeoutMs?: number, force?: boolean): Promise<boolean> {
    // The player is stored before the check and stays stored if the answer is false. Unlike
    // attachToPlayer, this doesn't tell the player about the bridge.
    this.#parts.state.player = player;
    return this.#parts.readiness.ensureProcessorRunningForMonitor(timeoutMs, force);
  }

  /** After the user has chosen another sound card or rate, which ends what plays. */
  async refreshOutputConfiguration(timeoutMs?: number): Promise<boolean> {
    // With an engine that isn't ready there is nothing to stop or to wait for, and that counts as
    // success.
    if (!this.isReady()) return true;
    this.onPlaybackStop();
    // The new plan may be asked for only when the stop has cleaned up. If that fails, the method
    // gives up here with false and requests nothing.
    if (!(await this.#parts.playbackStop.awaitPlaybackStopCleanupForMonitor())) return false;
    // Deliberately not awaited: the answer of this method tells whether the processor runs, not
    // whether the plan has been installed.
    void this.#parts.planInstaller.request({ reason: "output-device", instrumentTrackIds: [] });
    return this.waitForProcessorRunning(timeoutMs);
  }

  /**
   * The link runs both ways: the parts find the player in state, and the player holds the bridge,
   * which #dispose checks before it undoes the link.
   */
  attachToPlayer(player: MultiTrackPlayer): void {
    this.#parts.state.player = player;
    player.attachBridge(this);
  }

  getDiagnostics(): SidecarDiagnostics | null {
    return this.#parts.client.getLatestDiagnostics();
  }

  getHealth(): EngineHealth {
    const { dropouts, planInstaller, planLag, playbackStop, state } = this.#parts;
    // Read once, so that the underruns and the plan's lag are judged at the same moment.
    const now = performance.now();
    return evaluateEngineHealth(this.getDiagnostics(), {
      transportStopping: playbackStop.hasPendingStop(),
      idleTitle: "Native engine idle",
      idleDetail: "Start playback to activate the native audio engine.",
      playbackPlanFailure: planInstaller.getLastFailureReason(),
      recentUnderruns: dropouts.recentUnderruns(now),
      planApplyLagMs: planLag.behindMs(now),
      renderCostNames: {
        // The health report knows tracks by the engine's numbers, so the name takes two steps:
        // number to track id, then id to the page's track. An unwired number, a missing track and
        // a name of blanks alone all give undefined, the last because trimming leaves an empty
        // string, which || turns away.
        trackName: (engineTrackId) => {
          const trackId = this.#trackIdOf(engineTrackId);
          return (trackId && getAppView().entities.tracks.get(trackId)?.name.trim()) || undefined;
        },
        // The slot is the index into the effect descriptors last kept for the track: slot 1 is its
        // second effect. A slot beyond the list has no label.
        effectLabel: (engineTrackId, slot) => {
          const trackId = this.#trackIdOf(engineTrackId);
          const effect = trackId && state.wiredTracks.effectDescriptors.get(trackId)?.[slot];
          return effect ? effectKindLabel(effect.kind) : undefined;
        },
      },
    });
  }

  /**
   * Searches the current routings, so a number from an earlier graph finds nothing once
   * #forgetTracks has emptied them.
   */
  #trackIdOf(engineTrackId: number): string | undefined {
    return this.#parts.state.wiredTracks.routings.find((routing) => routing.engineTrackId === engineTrackId)?.trackId;
  }

  // The transport.

  updatePlaybackScheduleAnchor(audioStartTime: number, now: number): void {
    this.#parts.anchors.update(audioStartTime, now);
  }

  /**
   * Without a position the run begins at beat 0, and without a time it begins at once instead of
   * at a point on the page's audio clock.
   */
  onPlaybackStart(positionBeats = 0, timeSeconds?: number): Promise<boolean> {
    return startTransport(this.#parts, positionBeats, timeSeconds);
  }

  onPlaybackStop(onSettled?: (isClean: boolean) => void): void {
    this.#parts.playbackStop.onPlaybackStop(onSettled);
  }

  awaitStopCleanup(): Promise<void> {
    return this.#parts.playbackStop.awaitTransportStopAccepted();
  }

  playbackPlanFence(): PlanTransportFence | null {
    return this.#parts.planInstaller.playFence();
  }

  /**
   * Goes out through the batch without waiting, so the caller doesn't learn whether the engine
   * took it.
   */
  setPlaybackLoopRegion(enabled: boolean, startBeats: number, endBeats: number): void {
    this.sendCommands([{ type: "set_loop_region", enabled, startBeats, endBeats }]);
  }

  // Live notes and controls.

  noteOn(trackId: string, pitch: number, velocity: number): void {
    this.#parts.monitorInput.noteOn(trackId, pitch, velocity);
  }

  noteOff(trackId: string, pitch: number): void {
    this.#parts.monitorInput.noteOff(trackId, pitch);
  }

  /** The track may have got another instrument since it was wired. */
  prepareMonitorInstrument(trackId: string): void {
    const { player, wiredTracks } = this.#parts.state;
    const routing = wiredTracks.routingOf(trackId);
    const track = player?.getTrackState(trackId);
    // Only a track that is both wired and known to the player can be brought up to date; audio
    // tracks are left as they are.
    if (!player || !routing || !track || routing.isAudioTrack) return;
    const { presetId, engineSynthetic: isSynthetic } = track;
    // Both have to match. A track that keeps its preset but moves between sampler and synth still
    // needs a new routing.
    if (isSamePreset(routing.presetId, presetId) && routing.isSynthetic === isSynthetic) return;
    const next = { ...routing, presetId, isSynthetic };
    // Stored before the calls below, so that whatever looks the routing up from here on gets the
    // new instrument. The old routing object isn't changed, as next is a copy.
    wiredTracks.update(next);
    // Synthetic tracks skip this step, and go straight to the instrument sync that both kinds
    // need.
    if (!isSynthetic) this.#parts.wirePrep.routeSamplerTrack(player, next, "monitor-command-batch");
    this.#parts.controls.syncTrackInstrument(next);
  }

  setSynthModWheel(trackId: string, value: number): void {
    this.#parts.controls.setSynthModWheel(trackId, value);
  }

  setSynthPitchBend(trackId: string, value: number): void {
    this.#parts.controls.setSynthPitchBend(trackId, value);
  }

  setMasterGain(gain: number, rampMs?: number): void {
    this.#parts.controls.setMasterGain(gain, rampMs);
  }

  syncTrackMixerFromPlayer(trackId: string): void {
    this.#parts.controls.syncTrackMixerFromPlayer(trackId);
  }

  applyTrackEffectsRuntime(trackId: string, effects: DeepReadonly<TrackEffects>, generation?: number): void {
    this.#parts.effects.applyTrackEffectsRuntime(trackId, effects, generation);
  }

  syncSynthPatch(trackId: string): void {
    this.#parts.patches.syncSynthPatch(trackId);
  }

  syncSamplerInstrumentSource(trackId: string, options?: InstrumentSourceOptions): void {
    this.#parts.controls.syncSamplerInstrumentSource(trackId, options);
  }

  /** Echoes and patches that follow the tempo, while a hand drags it. */
  resyncDelaySyncEffects(tempoBpm: number): void {
    // The dragged tempo is handed on as an argument, here and for each wired track's patch; this
    // method doesn't store it as the project's tempo.
    this.#parts.effects.resyncDelays(tempoBpm);
    for (const { trackId } of this.#parts.state.wiredTracks.routings)
      this.#parts.patches.syncSynthPatch(trackId, tempoBpm);
  }

  sendCommands(commands: readonly AudioEngineCommand[]): void {
    this.#parts.commandBatch.send(commands);
  }

  /**
   * Unlike sendCommands, this reports the outcome. The label names the batch, so callers should
   * pass one that tells their batches apart.
   */
  sendCommandsAndAwait(
    commands: readonly AudioEngineCommand[],
    label = "sendCommandsAndAwait",
    options?: Pick<SendOptions, "softDrop">,
  ): Promise<boolean> {
    return this.#parts.commandBatch.sendAndAwait(commands, label, options);
  }

  // The track graph.

  buildRoutings(request: RoutingRequest<MultiTrackPlayer>): readonly EngineTrackRouting[] {
    return this.#parts.trackSync.buildRoutings(request);
  }

  getRoutingForTrack(trackId: string): EngineTrackRouting | undefined {
    return this.#parts.state.wiredTracks.routingOf(trackId);
  }

  syncProjectTracks(request: TrackSyncRequest): Promise<boolean> {
    return this.#parts.trackSync.syncProjectTracks(request);
  }

  wireTracksForPlayback(request: TrackWireRequest): Promise<BridgeResult> {
    return this.#parts.wirePrep.wireTracksForPlayback(request);
  }

  wireChangedTracksForPlayback(
    request: TrackWireRequest & { readonly trackIds: readonly string[] },
  ): Promise<BridgeResult> {
    return this.#parts.wirePrep.wireChangedTracksForPlayback(request);
  }

  refreshNoteBuffersForPlayback(
    player: MultiTrackPlayer,
    notesByTrack: NotesByTrack,
    options?: Pick<TrackWireRequest, "fullPreloadTrackIds">,
  ): Promise<boolean> {
    return this.#parts.wirePrep.refreshNoteBuffersForPlayback(player, notesByTrack, options);
  }

  prepareMonitorSamplerTrack(request: MonitorTrackRequest): Promise<BridgeResult> {
    return this.#parts.wirePrep.prepareMonitorSamplerTrack(request);
  }

  prepareAuditionTrack(request: Pick<MonitorTrackRequest, "player" | "trackId" | "presetId">): Promise<boolean> {
    return this.#parts.wirePrep.prepareAuditionTrack(request);
  }

  collectUnusedSampleAssets(player: MultiTrackPlayer): void {
    this.#parts.wirePrep.collectUnusedSampleAssets(player);
  }

  awaitSynthPatchesReady(trackIds: readonly string[]): Promise<void> {
    return this.#parts.patches.awaitSynthPatchesReady(trackIds);
  }

  getMissingSynthSampleIds(trackId: string): readonly string[] {
    return this.#parts.patches.getMissingSynthSampleIds(trackId);
  }

  // The plan.

  requestPlaybackAudio(request: PlaybackAudioRequest): Promise<BridgeResult> {
    const { reason, tempoOverrideBpm } = request;
    // Echoes and patches are sent the dragged tempo before the plan for it is requested. Other
    // reasons, and a drag without an override, go straight to the plan.
    if (reason === "tempo-drag" && tempoOverrideBpm !== undefined) this.resyncDelaySyncEffects(tempoOverrideBpm);
    return this.#parts.planInstaller.request(request);
  }

  refreshPlaybackPlanFromProject(request: PlanRefreshRequest): Promise<BridgeResult> {
    return this.#parts.planInstaller.refreshFromProject(request);
  }

  installPlaybackPlan(plan: PlaybackPlan): Promise<BridgeResult> {
    return this.#parts.planInstaller.install(plan);
  }

  hasCurrentPlaybackPlan(identity: PlanIdentity): boolean {
    return this.#parts.planInstaller.hasCurrentPlan(identity);
  }

  // Clicks.

  scheduleUtilitySyntheticTone(request: UtilityToneRequest): Promise<boolean> {
    return this.#parts.utilityTone.scheduleUtilitySyntheticTone(request);
  }

  stopUtilitySyntheticTones(scheduleGroupId: string): void {
    this.#parts.utilityTone.stopUtilitySyntheticTones(scheduleGroupId);
  }

  // The end of a graph.

  prepareForStructuralGraphReset(label?: string): Promise<boolean> {
    return this.#parts.quiet.prepareForStructuralGraphReset(label);
  }

  /** Leaves nothing of the old project in the engine, and its device open for the next one. */
  async resetForProjectSwitch(): Promise<void> {
    const { anchors, client, commandBatch, planInstaller, playbackStop, sampleSession, state } = this.#parts;
    // A disposed bridge has already given up its tracks and player, so a late switch does nothing.
    if (state.isDisposed) return;
    playbackStop.clearPendingStop();
    planInstaller.clearRefreshContext();
    anchors.clear();
    // This is done whether or not the client has started; only the steps inside the condition
    // below need a running engine.
    await planInstaller.clearHostPlan();
    // Samples that are still on their way belong to the old project, too.
    sampleSession.beginNewSession();
    // An instrument that waits for some of them hasn't failed.
    state.player?.clearSidecarSamplerTracks();
    if (client.isStarted()) {
      // The old project's samples are unregistered before the engine is reset, and the local
      // records of the tracks are dropped after both.
      await sampleSession.unregisterSessionAssets();
      // The order in the batch counts: the gain is set after the reset, so that it is the last
      // word on the master. With rampMs 0 it applies without a fade.
      await commandBatch.sendAndAwait(
        [
          { type: "clear_scheduled_commands" },
          { type: "reset", resetDiagnostics: true },
          // A stop that was cut off may have left it faded.
          { type: "set_master", gain: state.masterGain, rampMs: 0 },
        ],
        "resetForProjectSwitch:engine-reset",
      );
    }
    this.#forgetTracks();
  }

  disposeAsync(): Promise<void> {
    // #dispose runs up to its first await within this call. When the promise is returned, the
    // bridge is already marked as disposed, its tracks are forgotten and its player is gone; only
    // the engine's part is still under way.
    this.#disposal ??= this.#dispose();
    return this.#disposal;
  }

  async #dispose(): Promise<void> {
    const { client, patchSync, planInstaller, playbackStop, quiet, sampleSession, state } = this.#parts;
    const { player } = state;
    playbackStop.clearPendingStop();
    // Waiting patches are flushed while the bridge doesn't count as disposed yet.
    patchSync.clearAndFlush();
    state.isDisposed = true;
    planInstaller.clearRefreshContext();
    sampleSession.beginNewSession();
    // It may have got the next bridge already.
    if (player?.getAudioEngineBridge() === this) player.attachBridge(null);
    // Needs allowDisposed because the flag was set above. It is started before the tracks and the
    // player are dropped, so that its synchronous part can still see them, and it is awaited only
    // further down.
    const isQuiet = quiet.quiesceForGraphMutation("dispose", { allowDisposed: true });
    // Has to come before the player is set to null, since it reaches the player's sampler tracks
    // through state.
    this.#forgetTracks();
    state.player = null;
    try {
      // Shutting down comes last, after the voices are quiet and the samples are unregistered. A
      // rejection from these steps is only logged, so it doesn't reach the caller of disposeAsync.
      await isQuiet;
      await sampleSession.unregisterSessionAssets();
      await client.shutdown();
    } catch (error) {
      pageLogger.debug("[SidecarPlaybackBridge] The engine could not be left in order", error);
    }
  }

  /**
   * Shared by the project switch and the disposal. The switch has cleared the sampler tracks once
   * already, but awaits lie between, so they are cleared again here. With the routings empty,
   * lookups by track id or engine number find nothing until tracks are wired anew.
   */
  #forgetTracks(): void {
    const { controls, effects, engineTrackIds, monitorInput, planFollowUp, state } = this.#parts;
    state.player?.clearSidecarSamplerTracks();
    sampleBufferRegistry.resetAllocator();
    monitorInput.clearVoiceTracking();
    state.wiredTracks.routings = [];
    effects.clear();
    planFollowUp.clear();
    controls.clear();
    engineTrackIds.clear();
  }
}
