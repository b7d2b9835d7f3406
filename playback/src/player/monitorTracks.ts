import type { AppView } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { isAudioTrack, masterVolumeDbToGain } from "@corvane/project-ops";
import type { MultiTrackPlayer, PlaybackBridge } from "../bridge/index.ts";
import type { NotesByTrack } from "../host/index.ts";
import { DEFAULT_PLAYBACK_STATE_OWNERS, type PlaybackStateOwners, resolveTrackPlaybackParams } from "../plans/index.ts";
import { session } from "./engineSession.ts";
import { runPlaybackSessionPrep } from "./preparePlaybackSession.ts";
import { waitForProjectSwitchReset } from "./projectSwitch.ts";
import { serializePlaybackWork } from "./serialWork.ts";
import { collectPlayableNotesByTrack, latestOf } from "./songToPrepare.ts";
import { attachPlayer, ensureSidecarAudioEngine, isSidecarAudioEngineUnavailableError } from "./startEngine.ts";
import { buildTrackInstrumentSnapshot } from "./trackRewire.ts";
import { isTrackRouted } from "./wireTracks.ts";

interface MonitorTrackPreparation {
  readonly player: MultiTrackPlayer;
  readonly trackId: string;
  readonly store: AppView;
  readonly owners?: PlaybackStateOwners;
  /** Those of the project, unless they are known already. */
  readonly notesByTrack?: NotesByTrack;
}

const READY_TIMEOUT_MS = 8000;

let inFlight: Promise<unknown> | null = null;

/** Whether a hand on the track would be heard at once. */
export function isMonitorTrackReady(player: MultiTrackPlayer, trackId: string): boolean {
  const { bridge, isMonitorPathCold, hasWiredTracks, reassignedTracks } = session;
  return (
    bridge?.isReady() === true &&
    player.getAudioEngineBridge() === bridge &&
    !isMonitorPathCold &&
    hasWiredTracks &&
    !reassignedTracks.has(trackId) &&
    isTrackRouted(bridge, player, trackId)
  );
}

/**
 * Ends with true when a hand on the track is heard. With false, something has changed meanwhile, and the note isn't
 * worth playing any more. Fails where there is no engine.
 */
export async function ensureMonitorTrackReady(request: MonitorTrackPreparation): Promise<boolean> {
  const { player, trackId, owners = DEFAULT_PLAYBACK_STATE_OWNERS } = request;
  if (!(await waitForProjectSwitchReset(request.store.projectId))) return false;
  const generation = session.monitorGeneration;
  const isCurrent = () => generation === session.monitorGeneration;
  while (inFlight) await inFlight;
  if (!isCurrent()) return false;
  if (isMonitorTrackReady(player, trackId)) {
    restoreMonitorGain(owners);
    return true;
  }
  // What was turned during the wait would otherwise be turned back.
  const store = latestOf(request.store);
  if (!store.entities.tracks.has(trackId)) return false;
  const preparation = prepareMonitorTrack({ ...request, store }, owners, isCurrent);
  const settled = preparation.catch(() => {});
  inFlight = settled;
  try {
    return await preparation;
  } finally {
    if (inFlight === settled) inFlight = null;
  }
}

async function prepareMonitorTrack(
  request: MonitorTrackPreparation,
  owners: PlaybackStateOwners,
  isCurrent: () => boolean,
): Promise<boolean> {
  const { player, trackId, store } = request;
  await syncMonitorTrack(player, trackId, store, owners);
  if (!isCurrent()) return false;
  restoreMonitorGain(owners);
  if (isAudioTrack(store.entities.tracks.get(trackId) ?? {})) {
    if (session.bridge) attachPlayer(session.bridge, player);
    session.bridge?.syncTrackMixerFromPlayer(trackId);
    return true;
  }
  const isWired = await serializePlaybackWork(() => wireMonitorTrack(request, owners, isCurrent));
  const { bridge, isMonitorPathCold } = session;
  if (!isWired || !isCurrent() || !bridge) return false;
  const isRunning = await bridge.ensureProcessorRunningForMonitor(player, READY_TIMEOUT_MS, isMonitorPathCold);
  if (!isRunning || !isCurrent()) return false;
  session.isMonitorPathCold = false;
  restoreMonitorGain(owners);
  return isMonitorTrackReady(player, trackId);
}

/** Wires only this track. Where the engine refuses that, the whole project is prepared. */
async function wireMonitorTrack(
  request: MonitorTrackPreparation,
  owners: PlaybackStateOwners,
  isCurrent: () => boolean,
): Promise<boolean> {
  if (!isCurrent()) return false;
  const { player, trackId, store, notesByTrack = collectPlayableNotesByTrack(store) } = request;
  const bridge = await ensureSidecarAudioEngine(player);
  if (!isCurrent()) return false;
  const { presetId, effects } = player.getTrackState(trackId)!;
  const { ok } = await bridge.prepareMonitorSamplerTrack({
    player,
    trackId,
    presetId,
    effects,
    notesByTrack,
    tempoBpm: store.activeCompositionSettings.tempo,
    masterGain: masterVolumeDbToGain(owners.transport().masterVolumeDb),
    muteOutput: false,
  });
  if (!isCurrent()) return false;
  if (!ok) return runPlaybackSessionPrep({ ...request, notesByTrack, ensureTrackIds: [trackId] }, owners);
  rememberMonitorWiring(bridge, trackId, presetId);
  return true;
}

/** What has just been wired for a hand needn't be wired again for the song, which would cut what is held. */
function rememberMonitorWiring(bridge: PlaybackBridge, trackId: string, presetId: string): void {
  session.reassignedTracks.delete(trackId);
  session.hasWiredTracks = true;
  const routing = bridge.getRoutingForTrack(trackId);
  if (!session.wiredInstruments || !routing) return;
  const wired = buildTrackInstrumentSnapshot([trackId], { [trackId]: presetId }, [routing]);
  session.wiredInstruments = new Map([...session.wiredInstruments, ...wired]);
}

/** The player's track becomes as the project and a hand on its controls say. */
export async function syncMonitorTrack(
  player: MultiTrackPlayer,
  trackId: string,
  store: AppView,
  owners: PlaybackStateOwners = DEFAULT_PLAYBACK_STATE_OWNERS,
): Promise<void> {
  const track = store.entities.tracks.get(trackId);
  if (!track) return;
  const { presetId, effects, instrumentSource, ...mix } = resolveTrackPlaybackParams(
    track,
    owners.overlays().get(trackId),
  );
  player.setMix(trackId, mix);
  player.setTrackEffects(trackId, effects);
  if (isAudioTrack(track)) return;
  // Before the instrument, which may play a sample that is in this.
  player.setTrackInstrumentSource(trackId, instrumentSource ?? {});
  await player.prepareTrack(trackId, presetId);
}

/** Gets the track ready to be played by hand, so that the first note isn't late. Does nothing without an engine. */
export async function prewarmNativeMonitorTrack(request: MonitorTrackPreparation): Promise<void> {
  const { player, owners = DEFAULT_PLAYBACK_STATE_OWNERS } = request;
  if (!owners.transport().monitorEnabled || player.isPlaying) return;
  try {
    await ensureMonitorTrackReady(request);
  } catch (error) {
    if (isSidecarAudioEngineUnavailableError(error)) return;
    pageLogger.warn("[sidecarPlaybackSession] native monitor prewarm failed:", error);
  }
}

/** Opens the master again, which a stop has faded out. */
function restoreMonitorGain(owners: PlaybackStateOwners): void {
  const { masterVolumeDb, setAudioEngineHealth } = owners.transport();
  const { bridge } = session;
  if (!bridge) return;
  bridge.setMasterGain(masterVolumeDbToGain(masterVolumeDb), 0);
  session.health = bridge.getHealth();
  setAudioEngineHealth(session.health);
}
