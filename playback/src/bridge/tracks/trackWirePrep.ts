/*
 * Gets tracks ready to be heard through the native host, either for the whole project, for a few
 * changed tracks, or for one that is auditioned or played by hand. An instrument is first prepared
 * in the player, then its sampler is routed to an engine track, and after that its samples are
 * loaded and counted. The wired tracks and the sample session are shared with the rest of the
 * bridge. The session's generation is compared again after long waits, so that work which a newer
 * wiring has overtaken ends early. Expected failures come back as results or false.
 */
import { pageLogger } from "@corvane/page/log";
import { DEFAULT_TRACK_VOLUME } from "@corvane/page/project/read";
import { isSyntheticPresetId } from "@corvane/sound-catalog";
import type { NotesByTrack } from "../../host/index.ts";
import { type EngineTrackRouting, isSamplerRouting } from "../../plans/index.ts";
import { sampleBufferRegistry, takeUnusedSidecarSampleAssets } from "../../sampler/index.ts";
import type { BridgeParts } from "../bridgeParts.ts";
import type { BridgeResult, MonitorTrackRequest, TrackWireRequest } from "../playbackBridge.ts";
import type { MultiTrackPlayer } from "../player/multiTrackPlayer.ts";
import { engineEffectDescriptors } from "./engineEffects.ts";
import { buildTrackSyncCommands } from "./trackSyncCommands.ts";

type Parts = Pick<
  BridgeParts,
  | "client"
  | "commandBatch"
  | "engineTrackIds"
  | "monitorInput"
  | "options"
  | "quiet"
  | "readiness"
  | "sampleSession"
  | "state"
  | "trackSync"
>;

type InstrumentBatchLabel = "instrument-command-batch" | "audition-command-batch" | "monitor-command-batch";

/**
 * Results without details of their own are single objects that all calls share, so a caller must
 * not change one.
 */
const DONE: BridgeResult = { ok: true };
const failure = (reason: string): BridgeResult => ({ ok: false, reason });
const NOT_RUNNING = failure("Native audio processor is not running");
const REPLACED = failure("Native audio session was replaced during preparation");
const NOT_QUIET = failure("Native audio sidecar could not quiet the previous session");
const BUFFERS_MISSING = failure("Sample buffers did not load in time");
const SYNC_REFUSED = failure("Native audio sidecar rejected the monitor track-sync batch.");
const NO_ENGINE_TRACK = failure("The project has more tracks than the audio engine can play");

/** Lets the host play the player's instruments. */
export class TrackWirePrep {
  readonly #parts: Parts;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  // The whole project.

  /** Wires all tracks anew. That stops whatever plays, so it isn't for a song that runs. */
  async wireTracksForPlayback({
    player,
    routings,
    notesByTrack,
    fullPreloadTrackIds,
  }: TrackWireRequest): Promise<BridgeResult> {
    // The new session begins only once the processor runs and the queued commands are through. A
    // host that isn't running therefore costs the current session nothing.
    const { commandBatch, monitorInput, quiet, sampleSession, state } = this.#parts;
    state.player = player;
    if (!(await this.#isProcessorRunning())) return NOT_RUNNING;
    player.clearSidecarSamplerTracks();
    await commandBatch.awaitQueue();

    // Each wiring takes a generation of its own. When a second call gets here while the first
    // still waits, the first one's number is no longer current, and its next check ends it with
    // REPLACED.
    const generation = sampleSession.beginNewSession();
    const isReplaced = () => !sampleSession.isSessionCurrent(generation);
    if (isReplaced()) return REPLACED;
    const isQuiet =
      !(await quiet.needsGraphMutationQuiesce()) ||
      (await quiet.quiesceForGraphMutation("wireTracksForPlayback", { generation }));
    // Asked before the outcome of the quieting, so that an overtaken call reports the replacement
    // and not a failure to quiet.
    if (isReplaced()) return REPLACED;
    if (!isQuiet) return NOT_QUIET;
    // Comes after the quieting, since the samples of the previous session are given up here.
    await sampleSession.unregisterSessionAssets();
    if (isReplaced()) return REPLACED;
    // Needed a second time: an audition or a plan may have routed a sampler during the waits
    // above, with samples of the session that has just been given up.
    player.clearSidecarSamplerTracks();

    // A track on which a key is held stays wired even if the request doesn't name it. Its sampler
    // route was cleared along with the others, so it has to be in this list to be routed again.
    const held = monitorInput.heldTrackIds;
    const wired = state.wiredTracks.withKept(routings, (trackId) => held.has(trackId)).filter(isSamplerRouting);
    // The instruments are prepared side by side. If one rejects, the whole method rejects, unlike
    // in the preload, where a failure is logged and passed over.
    await Promise.all(wired.map(({ trackId, presetId }) => player.prepareTrack(trackId, presetId)));
    if (isReplaced()) return REPLACED;
    // No wait lies between the check above and this loop, so the generation that routeSamplerTrack
    // reads is still the one of this call.
    for (const routing of wired) this.routeSamplerTrack(player, routing, "instrument-command-batch");
    return this.#loadNoteBuffers(player, notesByTrack, fullPreloadTrackIds, generation);
  }

  /** Wires only the named tracks, within the current sample session: the others play on. */
  async wireChangedTracksForPlayback({
    player,
    routings,
    trackIds,
    notesByTrack,
    fullPreloadTrackIds,
  }: TrackWireRequest & { readonly trackIds: readonly string[] }): Promise<BridgeResult> {
    const { commandBatch, sampleSession, state } = this.#parts;
    state.player = player;
    if (!(await this.#isProcessorRunning())) return NOT_RUNNING;
    await commandBatch.awaitQueue();

    // The generation is only read, not renewed: a new session would take the samples away from the
    // tracks that play on. It still serves to notice a full wiring that starts meanwhile.
    const { generation } = sampleSession;
    // Synthesizers stay in this list, because the player has to prepare them too. Only the
    // samplers among them are routed below.
    const changed = routings.filter(({ trackId, isAudioTrack }) => trackIds.includes(trackId) && !isAudioTrack);
    await Promise.all(changed.map(({ trackId, presetId }) => player.prepareTrack(trackId, presetId)));
    if (!sampleSession.isSessionCurrent(generation)) return REPLACED;
    for (const routing of changed.filter(isSamplerRouting)) {
      this.routeSamplerTrack(player, routing, "instrument-command-batch");
    }
    // Comes after the preparation, when the player's instruments are already the new ones. While
    // the player plays, this does nothing.
    this.collectUnusedSampleAssets(player);
    return this.#loadNoteBuffers(player, notesByTrack, fullPreloadTrackIds, generation);
  }

  /** Ends with false when the host has lost its samples, or doesn't load them in time. */
  async refreshNoteBuffersForPlayback(
    player: MultiTrackPlayer,
    notesByTrack: NotesByTrack,
    { fullPreloadTrackIds = [] }: Partial<Pick<TrackWireRequest, "fullPreloadTrackIds">> = {},
  ): Promise<boolean> {
    const { client, commandBatch, sampleSession } = this.#parts;
    await commandBatch.awaitQueue();
    this.collectUnusedSampleAssets(player);
    // This is the size of the whole sample registry, not the number of samples that this call has
    // added.
    const expected = await preloadNoteBuffers(player, notesByTrack, fullPreloadTrackIds);
    const hasNotes = player.getSidecarSamplerTrackIds().some((trackId) => notesByTrack[trackId]?.length);
    // Catches a host without samples although there are notes to play. With 0 expected, one note
    // on a sampler track and a reported count of 0, the result is false at once. Missing
    // diagnostics count as 0, and a track with an empty note list doesn't count as having notes.
    if (expected <= 0 && hasNotes && !client.getLatestDiagnostics()?.sampleBufferCount) return false;
    return sampleSession.waitForSampleBuffers(expected);
  }

  /** Routes the samplers that have come since the tracks were wired. Called before each plan is built. */
  routeUnroutedSamplerTracks(player: MultiTrackPlayer): void {
    for (const routing of this.#parts.state.wiredTracks.routings) {
      // Goes by the player's node and not by the routing's isSynthetic, since a track that was
      // wired as a synthesizer may have been given a sampler since.
      const hasSampler = !routing.isAudioTrack && player.getTrackState(routing.trackId)?.node;
      // A sampler that is routed to another engine number counts as unrouted, and is routed again
      // to the right one.
      if (!hasSampler || isSidecarRoutedSamplerTrack(player, routing)) continue;
      this.routeSamplerTrack(player, routing, "instrument-command-batch");
    }
  }

  /** Lets the host drop samples that no instrument plays any more. While the song runs, its plan may. */
  collectUnusedSampleAssets(player: MultiTrackPlayer): void {
    if (player.isPlaying) return;
    // Nobody waits for this, so the host may still hold the samples when the method returns.
    void this.#parts.sampleSession.unregisterAssets(takeUnusedSidecarSampleAssets(player.getSamplerInstruments()));
  }

  async #loadNoteBuffers(
    player: MultiTrackPlayer,
    notesByTrack: NotesByTrack,
    fullPreloadTrackIds: readonly string[],
    generation: number,
  ): Promise<BridgeResult> {
    const { sampleSession } = this.#parts;
    const expected = await preloadNoteBuffers(player, notesByTrack, fullPreloadTrackIds);
    // Checked after each of the two waits. Without the second check, samples that fail to arrive
    // because of a newer session would be reported as BUFFERS_MISSING.
    if (!sampleSession.isSessionCurrent(generation)) return REPLACED;
    const areLoaded = await sampleSession.waitForSampleBuffers(expected);
    if (!sampleSession.isSessionCurrent(generation)) return REPLACED;
    return areLoaded ? DONE : BUFFERS_MISSING;
  }

  // Single tracks.

  /** Ends with false when nothing could be heard. */
  async prepareAuditionTrack({
    player,
    trackId,
    presetId,
  }: Pick<MonitorTrackRequest, "player" | "trackId" | "presetId">): Promise<boolean> {
    const { commandBatch, readiness, state } = this.#parts;
    state.player = player;
    await player.prepareTrack(trackId, presetId);
    // Must follow the preparation, as the mix and the effects are read from the player's state.
    const routing = this.routingFromPlayerState(player, trackId, presetId);
    if (!routing) return false;
    // Stored before the commands are built, because they take the track's effects from the
    // descriptors that this writes.
    this.#store(routing, state.tempoBpm);
    // Without a reset the other tracks stay in the engine, and without the limiter option the
    // batch has no command for the output effect.
    const commands = buildTrackSyncCommands({
      routings: [routing],
      effectDescriptors: state.wiredTracks.effectDescriptors,
      masterGain: state.masterGain,
      resetEngine: false,
      masterOutputLimiter: false,
    });
    // Not awaited: the result depends only on whether the processor runs, not on whether the batch
    // was accepted.
    void commandBatch.sendBatch(commands, "syncProjectTracks", { skipUnchangedState: true });
    if (isSamplerRouting(routing)) this.routeSamplerTrack(player, routing, "audition-command-batch");
    return readiness.waitForProcessorRunning();
  }

  /** For a track that is to be played by hand. Nothing that is wired is taken away for it. */
  async prepareMonitorSamplerTrack({
    player,
    trackId,
    presetId,
    effects,
    tempoBpm,
    masterGain,
    muteOutput,
    notesByTrack,
  }: MonitorTrackRequest): Promise<BridgeResult> {
    const { commandBatch, engineTrackIds, sampleSession, state, trackSync } = this.#parts;
    state.player = player;
    await commandBatch.awaitQueue();
    if (!(await this.#isProcessorRunning())) return NOT_RUNNING;
    await player.prepareTrack(trackId, presetId);
    // The request's effects take precedence over those that the player or the wired routing has.
    const routing = this.routingFromPlayerState(player, trackId, presetId, effects);
    if (!routing) return NO_ENGINE_TRACK;
    this.#store(routing, tempoBpm);
    if (isSamplerRouting(routing)) this.routeSamplerTrack(player, routing, "monitor-command-batch");

    // Tracks that the player still knows but that hold no engine number are passed over. Otherwise
    // routingFromPlayerState would allocate one for a deleted track, and its solo could silence
    // the track under the hand.
    const others = [...player.states].flatMap(([id, other]) =>
      id === trackId || !engineTrackIds.isInUse(id)
        ? []
        : (this.routingFromPlayerState(player, id, other.presetId) ?? []),
    );
    // Project tracks that are wired but unknown to the player are added, so that this sync doesn't
    // take them for removed.
    const routings = state.wiredTracks.withKept([routing, ...others], (id) => engineTrackIds.isProjectTrack(id));
    const request = { routings, resetEngine: false, masterGain, tempoBpm, muteOutput };
    if (!(await trackSync.syncProjectTracks(request))) return SYNC_REFUSED;
    if (isSamplerRouting(routing)) {
      // Started only after the sync has succeeded, and not awaited: the track is reported as ready
      // while its samples may still be loading.
      sampleSession.startMonitorTrackPreload(player, trackId, notesByTrack, sampleSession.generation);
    }
    return DONE;
  }

  /** The track's routing, as it plays now. Nothing when the engine has no number left for it. */
  routingFromPlayerState(
    player: MultiTrackPlayer,
    trackId: string,
    presetId: string,
    effects?: EngineTrackRouting["effects"],
  ): EngineTrackRouting | undefined {
    const state = player.getTrackState(trackId);
    const wired = this.#parts.state.wiredTracks.routingOf(trackId);
    // A wired track keeps its number. Only an unwired one has a number allocated, so a call for an
    // unknown track uses one up.
    const engineTrackId = wired?.engineTrackId ?? this.#parts.engineTrackIds.allocate(trackId);
    if (engineTrackId === undefined) return undefined;
    return {
      trackId,
      engineTrackId,
      // The player knows only the mixer of an audio track, and takes it for a synthesizer.
      ...(wired?.isAudioTrack
        ? { presetId: wired.presetId, isSynthetic: false, isAudioTrack: true }
        : { presetId, isSynthetic: isSyntheticPresetId(presetId) }),
      gain: state?.volume ?? wired?.gain ?? DEFAULT_TRACK_VOLUME,
      pan: state?.pan ?? wired?.pan ?? 0,
      mute: state?.muted ?? wired?.mute ?? false,
      solo: state?.solo ?? wired?.solo ?? false,
      effects: effects ?? state?.effects ?? wired?.effects ?? {},
    };
  }

  /** From now on, the host plays the track's sampler. */
  routeSamplerTrack(
    player: MultiTrackPlayer,
    { trackId, engineTrackId }: Pick<EngineTrackRouting, "trackId" | "engineTrackId">,
    label: InstrumentBatchLabel,
  ): void {
    // The command batch is bound to the generation at the time of the call. A later session
    // therefore needs the samplers routed anew.
    const { commandBatch, options, sampleSession } = this.#parts;
    player.configureSidecarSamplerTrack(trackId, {
      engineTrackId,
      resolveSamplePath: options.resolveSamplePath,
      commandBatch: commandBatch.wrapInstrumentBatch(label, sampleSession.generation),
      registerSampleAsset: sampleSession.createRegisterSampleAssetHandler(),
    });
  }

  #store(routing: EngineTrackRouting, tempoBpm: number | undefined): void {
    const { options, state } = this.#parts;
    const { wiredTracks } = state;
    // The routing and its descriptors are replaced together, so that a sync never pairs a new
    // routing with the effects of an older one.
    wiredTracks.upsert(routing);
    const descriptors = engineEffectDescriptors(routing.effects, tempoBpm, options);
    wiredTracks.effectDescriptors.set(routing.trackId, descriptors);
  }

  async #isProcessorRunning(): Promise<boolean> {
    const { readiness } = this.#parts;
    // A recent verification spares the wait.
    return readiness.isProcessorRecentlyVerified() || readiness.waitForProcessorRunning();
  }
}

/** Whether the host plays the track's sampler, on the track of the engine that is the right one. */
export const isSidecarRoutedSamplerTrack = (
  player: MultiTrackPlayer,
  { trackId, engineTrackId }: Pick<EngineTrackRouting, "trackId" | "engineTrackId">,
): boolean =>
  player.getSidecarSamplerTrackIds().includes(trackId) &&
  player.getTrackState(trackId)?.node?.routing?.engineTrackId === engineTrackId;

/** Ends with the number of samples that the host is to hold. One instrument that fails doesn't keep the others silent. */
async function preloadNoteBuffers(
  player: MultiTrackPlayer,
  notesByTrack: NotesByTrack,
  fullPreloadTrackIds: readonly string[],
): Promise<number> {
  // One track at a time, each with its own try, so that a failure can be logged with the track it
  // belongs to and the next one still gets its turn.
  for (const trackId of player.getSidecarSamplerTrackIds()) {
    try {
      await player.preloadSidecarSamplerTrackBuffers(notesByTrack, { fullPreloadTrackIds, trackIdsFilter: [trackId] });
    } catch (error) {
      pageLogger.warn("[SidecarPlaybackBridge] Samples of a track could not be loaded", { trackId, error });
    }
  }
  // Samples that were registered earlier count as well, since the host has to hold those too.
  return sampleBufferRegistry.size;
}
