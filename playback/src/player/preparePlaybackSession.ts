/*
 * Takes a song from request to playable. A request waits for a project switch to finish, then for
 * its turn in the shared queue; there the engine is started, the song is read, its tracks are
 * wired and a playback plan is installed. A refusal from the engine comes back as a result and is
 * shown through the transport state, while a missing engine surfaces as a thrown error. The
 * outcome is left in `session`, whose `refusal` the start-up code weighs whenever it publishes
 * health.
 */
import type { AppView } from "@corvane/page/appState";
import { saysDiskIsFull } from "@corvane/page/log";
import { getWorkingAppView } from "@corvane/page/project/core";
import type { BridgeResult, MultiTrackPlayer, PlaybackBridge } from "../bridge/index.ts";
import {
  type EngineHealth,
  type NotesByTrack,
  PLAYBACK_START_FAILED_TITLE,
  type PlaybackPlanNotesMode,
  type PlaybackStartPhase,
} from "../host/index.ts";
import { isSampleLoadActive, onSampleLoadActivity } from "../library/index.ts";
import {
  collectNotesByTrack,
  DEFAULT_PLAYBACK_STATE_OWNERS,
  getLoopReplaceMute,
  type PlaybackStateOwners,
  pinPlaybackStateOwners,
} from "../plans/index.ts";
import { session } from "./engineSession.ts";
import { waitForProjectSwitchReset } from "./projectSwitch.ts";
import { serializePlaybackWork } from "./serialWork.ts";
import { latestOf, type SongToPrepare } from "./songToPrepare.ts";
import { ensureSidecarAudioEngine } from "./startEngine.ts";
import { computePlaybackWireState, wireTracks } from "./wireTracks.ts";

interface PlaybackSessionRequest {
  readonly player: MultiTrackPlayer;
  readonly store: AppView;
  /** Also those of tracks without clips. */
  readonly notesByTrack: NotesByTrack;
  readonly owners?: PlaybackStateOwners;
  /** Made ready also without notes. */
  readonly ensureTrackIds?: readonly string[];
  readonly playbackPlanNotesMode?: PlaybackPlanNotesMode;
  readonly onPrepPhase?: (phase: PlaybackStartPhase) => void;
}

/**
 * Before every play, and for every change that what plays is to take over: ends with true once the engine can play the
 * song. Why it can't is shown by then. Fails only where there is no engine.
 */
export async function preparePlaybackSession(request: PlaybackSessionRequest): Promise<boolean> {
  // Pinned before the first await. `readSong` falls back on these when another project is open by
  // the time the turn comes.
  const owners = pinPlaybackStateOwners(request.owners ?? DEFAULT_PLAYBACK_STATE_OWNERS);
  // This wait has to stay outside the queue. The switch does its reset in a turn of the same
  // queue, so waiting for it from within a turn would leave both stuck.
  if (!(await waitForProjectSwitchReset(request.store.projectId))) return false;
  return serializePlaybackWork(async () => {
    const unsubscribe = reportSampleLoads(request.onPrepPhase);
    try {
      return await runPlaybackSessionPrep(request, owners);
    } finally {
      unsubscribe();
    }
  });
}

function reportSampleLoads(report: PlaybackSessionRequest["onPrepPhase"]): () => void {
  if (!report) return () => {};
  if (isSampleLoadActive()) report("loading-instruments");
  return onSampleLoadActivity((isActive) => report(isActive ? "loading-instruments" : "building-plan"));
}

/** The same without waiting for a turn, for callers that have theirs already (see `serializePlaybackWork`). */
export async function runPlaybackSessionPrep(
  request: PlaybackSessionRequest,
  pinnedOwners: PlaybackStateOwners,
): Promise<boolean> {
  const startedAt = performance.now();
  const { player } = request;
  const bridge = await ensureSidecarAudioEngine(player);

  // Read after the engine is up, which can take seconds, so that edits made during the start are
  // still included.
  const song = readSong(request, pinnedOwners);
  const liveOwners = request.owners ?? DEFAULT_PLAYBACK_STATE_OWNERS;
  const result = await prepareSong(bridge, song, liveOwners);
  markPlaybackPrepTotal(performance.now() - startedAt);
  // An engine that has been replaced has nothing more to say.
  if (session.bridge !== bridge) return false;
  if (result.ok) {
    // Cleared on success, since `publishHealth` would otherwise go on preferring the old refusal
    // to what the engine reports, errors excepted.
    session.refusal = null;
    session.health = bridge.getHealth();
  } else {
    tellOfFailure(song, result.reason ?? "Native audio sidecar failed to prepare tracks.");
  }
  return result.ok;
}

function readSong(request: PlaybackSessionRequest, pinnedOwners: PlaybackStateOwners): SongToPrepare {
  const { player, notesByTrack, ensureTrackIds, playbackPlanNotesMode: notesMode = "full-project" } = request;
  const store = latestOf(request.store);
  const isOpen = getWorkingAppView().projectId === store.projectId;
  // With the project still open, its present state counts. Otherwise the live owners may already
  // describe another project, and what was pinned at the request is used.
  const owners = isOpen ? pinPlaybackStateOwners(request.owners ?? DEFAULT_PLAYBACK_STATE_OWNERS) : pinnedOwners;
  const isIsolated = notesMode === "trusted-isolated-notes";
  const notes = isIsolated ? notesByTrack : collectNotesByTrack(store, notesByTrack, getLoopReplaceMute());
  return { player, store, owners, notesMode, ensureTrackIds, notesByTrack: notes };
}

async function prepareSong(
  bridge: PlaybackBridge,
  song: SongToPrepare,
  liveOwners: PlaybackStateOwners,
): Promise<BridgeResult> {
  const { player, store, owners, notesByTrack, notesMode: playbackPlanNotesMode } = song;
  const wiring = computePlaybackWireState(bridge, song);
  bridge.collectUnusedSampleAssets(player);
  // Both conditions are needed, as "skip" speaks of the wiring alone. A tempo change from 120 to
  // 130 alters no instrument, so the wiring may be skipped, yet the bridge must still be asked
  // whether its plan is for 130.
  if (wiring.plan.kind === "skip" && hasCurrentPlan(bridge, song)) return { ok: true };

  const wired = await wireTracks(bridge, song, wiring);
  if (!wired.ok) return wired;
  const install = async (): Promise<BridgeResult> => {
    const request = { store, owners, liveOwners, player, notesByTrack, playbackPlanNotesMode };
    const { ok, reason } = await bridge.refreshPlaybackPlanFromProject(request);
    return { ok, reason: reason ?? "Native audio sidecar failed to install the playback plan." };
  };
  const installed = await install();
  if (installed.ok) return installed;

  // The engine's tracks may not be what they are taken for.
  session.isFullWireDue = true;
  // A song that plays can't be wired in full, so the failure stands and the flag just set is left
  // for the next start. A replaced engine isn't worth a second try.
  if (player.isPlaying || session.bridge !== bridge) return installed;
  // Computed afresh because the flag now turns the plan into "full". Whatever the second install
  // answers is final.
  const rewired = await wireTracks(bridge, song, computePlaybackWireState(bridge, song));
  return rewired.ok ? install() : rewired;
}

function hasCurrentPlan(bridge: PlaybackBridge, { store, notesMode: playbackPlanNotesMode }: SongToPrepare): boolean {
  const { projectId, audioGeneration, activeCompositionSettings } = store;
  const { tempo: tempoBpm } = activeCompositionSettings;
  return (
    Boolean(projectId) && bridge.hasCurrentPlaybackPlan({ projectId, audioGeneration, tempoBpm, playbackPlanNotesMode })
  );
}

/** A song that plays goes on as it was. */
function tellOfFailure({ player, owners }: SongToPrepare, refusal: string): void {
  const reason = saysDiskIsFull(refusal) ? "Your disk is full. Make room on it, then try again." : refusal;
  const { setAudioEngineHealth, setPlaybackReadiness } = owners.transport();
  const failed: EngineHealth = { tone: "error", title: PLAYBACK_START_FAILED_TITLE, detail: reason };
  if (player.isPlaying) {
    const title = "The last change isn't heard yet";
    // One closing full stop is cut off before another is added, so "It failed." becomes "It
    // failed. Stop and press Play to hear it." Readiness stays untouched here, because the song is
    // still playing.
    session.refusal = { tone: "warn", title, detail: `${reason.replace(/\.$/, "")}. Stop and press Play to hear it.` };
  } else {
    setPlaybackReadiness("error");
  }
  session.health = session.refusal ?? failed;
  setAudioEngineHealth(session.health);
}

/** For profilers, which hear of each. The page itself would keep them all. */
function markPlaybackPrepTotal(milliseconds: number): void {
  performance.clearMarks("sidecar-playback-prep-total");
  // The duration travels as the mark's start time: a preparation that took 250 ms appears as a
  // mark at 250.
  performance.mark("sidecar-playback-prep-total", { startTime: milliseconds });
}
