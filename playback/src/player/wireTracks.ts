/*
 * Compares the engine's tracks with the song and closes the gap at the lowest cost.
 * `computePlaybackWireState` yields a plan, and `wireTracks` carries it out: refreshing notes,
 * wiring some tracks, or rebuilding everything, which is also the fallback when a smaller step
 * fails. What was wired is remembered in `session` and is the basis of the next comparison, so it
 * is written only after the engine has accepted it.
 */
import { resolveInputTrackIds } from "@corvane/page/project/read";
import { masterVolumeDbToGain } from "@corvane/project-ops";
import type { BridgeResult, MultiTrackPlayer, PlaybackBridge } from "../bridge/index.ts";
import { session } from "./engineSession.ts";
import { type SongToPrepare, type SongTracks, tracksOfSong } from "./songToPrepare.ts";
import { decideTrackRewire, type WirePlan } from "./trackRewire.ts";

interface WireState extends SongTracks {
  readonly plan: WirePlan;
  /** The session's `monitorGeneration` when this was found out. */
  readonly generation: number;
}

const SYNC_REFUSED = "Native audio sidecar rejected the project track-sync batch.";

/** What the engine's tracks lack for the song. */
export function computePlaybackWireState(bridge: PlaybackBridge, song: SongToPrepare): WireState {
  const tracks = tracksOfSong(bridge, song);
  // While a song plays, a full wiring would be refused, so the comparison with the last snapshot
  // is kept and single tracks can still be brought up to date.
  const isFullWireDue = session.isFullWireDue && !song.player.isPlaying;
  const plan = decideTrackRewire({
    lastSnapshot: isFullWireDue ? null : session.wiredInstruments,
    snapshot: tracks.instruments,
    reassignedTracks: session.reassignedTracks,
    isTrackRouted: (trackId) => isTrackRouted(bridge, song.player, trackId),
  });
  return { ...tracks, plan, generation: session.monitorGeneration };
}

export function isTrackRouted(bridge: PlaybackBridge, player: MultiTrackPlayer, trackId: string): boolean {
  const routing = bridge.getRoutingForTrack(trackId);
  if (!routing) return false;
  // Synths and audio tracks need no more than the bridge's routing. A sampler track also needs a
  // routed node in the player, and counts as lost without one.
  return routing.isSynthetic || routing.isAudioTrack === true || Boolean(player.getTrackState(trackId)?.node?.routing);
}

/** Brings the engine's tracks in line with the song, and does no more than that takes. */
export async function wireTracks(bridge: PlaybackBridge, song: SongToPrepare, state: WireState): Promise<BridgeResult> {
  const { plan, routings } = state;
  if (plan.kind === "full") return wireInFull(bridge, song, state, "prepareSidecarPlaybackSession");
  const isSynced = await bridge.syncProjectTracks({ ...syncRequest(song, state), resetEngine: false });
  if (!isSynced) return { ok: false, reason: SYNC_REFUSED };

  const wiring = wireRequest(song, state);
  if (plan.kind === "skip") {
    const { player, notesByTrack, fullPreloadTrackIds } = wiring;
    if (!(await bridge.refreshNoteBuffersForPlayback(player, notesByTrack, { fullPreloadTrackIds }))) {
      return wireInFull(bridge, song, state, "prepareSidecarPlaybackSession:refresh-fallback");
    }
  } else {
    const { trackIds } = plan;
    const { ok, reason } = await bridge.wireChangedTracksForPlayback({ ...wiring, trackIds });
    if (!ok) return wireInFull(bridge, song, state, "prepareSidecarPlaybackSession:track-fallback", reason);
    // Nothing is remembered after "skip", as the snapshot then equals the stored one and no track
    // in it was marked as reassigned.
    rememberWiring(bridge, state, trackIds);
  }
  await bridge.awaitSynthPatchesReady(synthTrackIds(routings));
  return { ok: true };
}

/**
 * From nothing, which stops the engine. While a song plays, that would leave it silent with nobody to start it again: it
 * plays on as it was, and the next start does this.
 */
async function wireInFull(
  bridge: PlaybackBridge,
  song: SongToPrepare,
  state: WireState,
  label: string,
  reason = "Its tracks could not be prepared while the song plays.",
): Promise<BridgeResult> {
  if (song.player.isPlaying) {
    // Makes the next computation with a stopped player choose "full", even if the snapshots match
    // by then.
    session.isFullWireDue = true;
    return { ok: false, reason };
  }
  // The order matters: the old graph is quieted, the tracks are synced with a reset, and then they
  // are wired. A failure at any step returns with the stored wiring and the flag unchanged, so a
  // full wiring that was due stays due.
  if (!(await bridge.prepareForStructuralGraphReset(label))) {
    return { ok: false, reason: "Native audio sidecar could not quiet the previous project before rewiring." };
  }
  if (!(await bridge.syncProjectTracks({ ...syncRequest(song, state), resetEngine: true }))) {
    return { ok: false, reason: SYNC_REFUSED };
  }
  const result = await bridge.wireTracksForPlayback(wireRequest(song, state));
  if (!result.ok) return result;
  await bridge.awaitSynthPatchesReady(synthTrackIds(state.routings));
  // A full wiring covers the whole song, so all marks are offered for removal, even those of
  // tracks no longer in it. The keys are copied because entries are deleted during the loop.
  rememberWiring(bridge, state, [...session.reassignedTracks.keys()]);
  session.isFullWireDue = false;
  return { ok: true };
}

function rememberWiring(
  bridge: PlaybackBridge,
  { instruments, generation }: WireState,
  trackIds: readonly string[],
): void {
  // The engine may have been replaced meanwhile, and the new one knows none of these tracks.
  if (session.bridge !== bridge) return;
  session.wiredInstruments = instruments;
  session.hasWiredTracks = true;
  // A track that has got yet another instrument meanwhile is still to be wired.
  for (const trackId of trackIds) {
    // With a wiring computed at generation 3, a mark of 3 is deleted, while one set to 4 during
    // the wiring stays for the next round. A track without a mark counts as 0, and deleting it
    // does nothing.
    if ((session.reassignedTracks.get(trackId) ?? 0) <= generation) session.reassignedTracks.delete(trackId);
  }
}

/**
 * Read anew for each sync, so the output is muted or not by whether the player is playing at that
 * moment.
 */
const syncRequest = ({ player, store, owners, notesMode }: SongToPrepare, { routings }: WireState) => ({
  routings,
  masterGain: masterVolumeDbToGain(owners.transport().masterVolumeDb),
  tempoBpm: store.activeCompositionSettings.tempo,
  muteOutput: !player.isPlaying,
  ignoresSolo: notesMode === "trusted-isolated-notes",
});

/**
 * Input tracks are named for full preloading only while monitoring is on; otherwise the list is
 * empty.
 */
const wireRequest = ({ player, store, owners, notesByTrack }: SongToPrepare, { routings }: WireState) => ({
  player,
  routings,
  notesByTrack,
  fullPreloadTrackIds: owners.transport().monitorEnabled ? resolveInputTrackIds(store) : [],
});

const synthTrackIds = (routings: WireState["routings"]): readonly string[] =>
  routings.filter(({ isSynthetic }) => isSynthetic).map(({ trackId }) => trackId);
