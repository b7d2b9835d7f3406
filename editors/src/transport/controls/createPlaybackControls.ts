/*
 * Builds the object through which the page handles its player. Play, stop, seek and tempo go as
 * commands to the shared transport, while held notes, mixer, instruments and effects go to the
 * player or its bridge directly. A mixer change is first compared with the track's state in the
 * player, then set there, and then synced to the bridge.
 */
import { barsToBeats } from "@corvane/midi-shared";
import { getAppView, normalizeInstrumentDisplayId, selectionStore } from "@corvane/page/appState";
import { pageLogger } from "@corvane/page/log";
import { getWorkingAppView } from "@corvane/page/project/core";
import { getActiveTimeSignature, listProjectTrackIds, trackDeviceKind } from "@corvane/page/project/read";
import type { PlatformAdapter } from "@corvane/page/session";
import { auditionPreset, getDiagnosticsSnapshot, type MultiTrackPlayer } from "@corvane/playback/bridge";
import { getEngineDiagnostics, type NotesByTrack, type PlaybackControls, transportStore } from "@corvane/playback/host";
import {
  collectPlayableNotesByTrack,
  ensurePlaybackEngine,
  getAudioEngineHealth,
  getIdlePreloadInFlight,
  getPlaybackBridge,
  hasPlayableContent,
} from "@corvane/playback/player";
import { requestPlaybackAudioRefresh } from "@corvane/playback/sampler";
import { clampNumber, mergeTrackEffects } from "@corvane/sound-catalog";
import { isTransportStarting, runTransportCommand, stopTransportPlayback } from "../commands/sharedTransport.ts";
import type { TransportCommandResult } from "../commands/transportCommand.ts";
import { HeldNotes } from "./heldNotes.ts";
import { runPlaybackScenario } from "./playbackScenarios.ts";
import { tellWhyNothingPlays } from "./tellWhyNothingPlays.ts";

/** What the page does with its player. The transport's own commands take their turn, everything else is heard at once. */
export function createPlaybackControls(
  player: MultiTrackPlayer,
  recoverAudioEngine: () => Promise<boolean>,
  notify: PlatformAdapter["notify"],
): PlaybackControls {
  const heldNotes = new HeldNotes(player);
  /** Who presses the key again while the song is still being prepared doesn't want it any more. */
  const isPlaying = () => transportStore.getState().isPlaying || player.isPlaying || isTransportStarting();
  const syncMixer = (trackId: string) => getPlaybackBridge()?.syncTrackMixerFromPlayer(trackId);

  // Stops if something plays or is starting, and otherwise plays the given notes. An answer of
  // undefined means that there was nothing to play and no command was sent.
  async function togglePlayInternal(notesByTrack?: NotesByTrack, lengthBeats = 0): Promise<unknown> {
    if (isPlaying()) return stopTransportPlayback();
    if (!hasPlayableContent(getWorkingAppView(), notesByTrack ?? {})) return undefined;
    const tell = (result: TransportCommandResult) => tellWhyNothingPlays(result, notify);
    // A start can fail in two ways: in the answer itself, which is told below, or after a good
    // answer, which arrives through onStartFailed.
    const result = await runTransportCommand({ action: "play", notesByTrack, lengthBeats, onStartFailed: tell });
    tell(result);
    return result;
  }

  /** Whoever is silenced or heard alone changes what is heard of all others. */
  function setSwitch(trackId: string, change: { readonly muted: boolean } | { readonly solo: boolean }): void {
    // A value the player already has ends here, which spares the sync of all tracks.
    if (!differs(player, trackId, change)) return;
    player.setMix(trackId, change);
    if (getAppView().projectId) for (const id of listProjectTrackIds(getAppView())) syncMixer(id);
  }

  function setLevel(trackId: string, change: { readonly volume: number } | { readonly pan: number }): void {
    if (!differs(player, trackId, change)) return;
    player.setMix(trackId, change);
    syncMixer(trackId);
  }

  // Read once. The isPlaying, currentTime and playbackStartPosition handed out below are those of
  // the moment when the controls are made.
  const { isPlaying: wasPlaying, playbackStartPosition } = transportStore.getState();
  return {
    // The caller's startPosition is renamed to what the command calls it, and the other options
    // are passed on as they are.
    play: (notesByTrack, lengthBeats, { startPosition: startPositionBeats, ...options } = {}) =>
      runTransportCommand({ action: "play", notesByTrack, lengthBeats, startPositionBeats, ...options }),
    pause: stopTransportPlayback,
    stop: stopTransportPlayback,
    seek: (positionBeats) => runTransportCommand({ action: "seek", positionBeats }),
    togglePlayInternal,
    async togglePlay() {
      pageLogger.debug("[initPlaybackEngine] togglePlay invoked");
      const view = getWorkingAppView();
      const notesByTrack = collectPlayableNotesByTrack(view);
      if (!isPlaying() && !hasPlayableContent(view, notesByTrack)) {
        pageLogger.debug("[initPlaybackEngine] togglePlay: no playable material available");
        return undefined;
      }
      if (!isPlaying()) {
        // Counted for the log only; the play itself doesn't use it.
        const noteCounts = Object.values(notesByTrack).map(({ length }) => length);
        pageLogger.debug("[initPlaybackEngine] togglePlay: dispatching handlePlayPause", {
          trackCount: noteCounts.length,
          noteCount: noteCounts.reduce((sum, count) => sum + count, 0),
          bridgeAttached: player.getAudioEngineBridge() !== null,
          engineKind: player.getAudioEngineBridge()?.engineKind,
          playbackReadiness: transportStore.getState().playbackReadiness,
        });
      }
      // A composition length of 0 counts as missing too and becomes 4 bars, which is 16 beats in
      // 4/4.
      const bars = view.activeCompositionSettings.compositionLength || 4;
      return togglePlayInternal(notesByTrack, barsToBeats(bars, getActiveTimeSignature(view)));
    },
    setPlaybackStartPosition(beats) {
      // The playhead needs a beat even when the marker is taken away, so null sends it to 0 while
      // the marker itself still gets the null.
      const positionBeats = Math.max(0, beats ?? 0);
      selectionStore.getState().leaveArrangementCursor("isLeft");
      void runTransportCommand({ action: "seek", positionBeats, playbackStartPosition: beats });
    },
    setTempo: (tempo) => void runTransportCommand({ action: "tempo", tempo }),

    noteOn: (trackId, pitch, velocity) => void heldNotes.noteOn(trackId, pitch, velocity),
    noteOff: (trackId, pitch) => heldNotes.noteOff(trackId, pitch),
    setSynthModWheel: (trackId, value) => getPlaybackBridge()?.setSynthModWheel(trackId, value),
    setSynthPitchBend: (trackId, value) => getPlaybackBridge()?.setSynthPitchBend(trackId, value),
    async auditionPreset(presetId, options) {
      // Before, there is no engine yet, or one whose tracks are about to be made anew.
      await getIdlePreloadInFlight();
      // Looked at only after the preload, which may have attached a bridge in the meantime.
      if (!player.getAudioEngineBridge()) await ensurePlaybackEngine(player);
      return auditionPreset(player, presetId, options);
    },

    // Only a preset that is given is normalized; a missing one is passed on as it is.
    prepareTrack: (trackId, presetId) =>
      player.prepareTrack(trackId, presetId && normalizeInstrumentDisplayId(presetId)),
    setTrackInstrument: (trackId, presetId) => void setTrackInstrument(player, trackId, presetId),
    setTrackInstrumentSource: (trackId, source) => void player.setTrackInstrumentSource(trackId, source),
    setTrackEffects(trackId, effects) {
      player.applyEffectRuntime(trackId, mergeTrackEffects(effects));
      transportStore.getState().setAudioEngineHealth(getAudioEngineHealth());
    },
    // Clamped before setLevel compares: a volume of 1.2 becomes 1, and if the track is at 1
    // already, nothing is sent.
    setTrackVolume: (trackId, volume) => setLevel(trackId, { volume: clampNumber(volume, 0, 1, 0) }),
    setTrackPan: (trackId, pan) => setLevel(trackId, { pan: clampNumber(pan, -1, 1, 0) }),
    setMute: (trackId, muted) => setSwitch(trackId, { muted }),
    setSolo: (trackId, solo) => setSwitch(trackId, { solo }),

    currentTime: player.transport.getCurrentTimeBeats(),
    isPlaying: wasPlaying,
    playbackStartPosition,

    debug: {
      getPlaybackDiagnostics: () => getDiagnosticsSnapshot(player),
      runScenario: (name) => runPlaybackScenario(player, name),
      recoverAudioEngine,
      getAudioEngineDiagnostics: getEngineDiagnostics,
    },
  };
}

/**
 * True as soon as one field of the change isn't strictly equal to the player's. A volume of 0.5
 * against a state of 0.5 is no difference, while a track without a state differs in whatever value
 * is given.
 */
function differs(player: MultiTrackPlayer, trackId: string, change: object): boolean {
  const state = player.getTrackState(trackId) as Readonly<Record<string, unknown>> | undefined;
  return Object.entries(change).some(([name, value]) => state?.[name] !== value);
}

/**
 * Sets the instrument and then asks for an audio refresh of this one track, but only if something
 * has changed.
 */
async function setTrackInstrument(player: MultiTrackPlayer, trackId: string, preset: string): Promise<void> {
  const presetId = normalizeInstrumentDisplayId(preset);
  const track = getAppView().entities.tracks.get(trackId);
  // Has to be asked before the change, since afterwards the player may already name the new
  // preset.
  const wasAnother = player.getTrackState(trackId)?.presetId !== presetId;
  const hasChanged = await player.setTrackInstrument(trackId, presetId, track && trackDeviceKind(track));
  // Either sign is enough to go on: another preset id than before, or the player's own report of a
  // change although the id is the same.
  if (!wasAnother && !hasChanged) return;
  await requestPlaybackAudioRefresh({ reason: "instrument-assign", instrumentTrackIds: [trackId] });
}
