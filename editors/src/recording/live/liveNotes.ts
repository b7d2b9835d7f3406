// What is played on a keyboard is heard on the tracks that take input, and handed to the take.
import { type AppView, getAppView } from "@corvane/page/appState";
import { resolveInputTrackIds, trackDeviceKind } from "@corvane/page/project/read";
import { createCurrentValue } from "@corvane/page/store";
import { getPlaybackControls, resumePageAudioClock, transportStore } from "@corvane/playback/host";
import { isAudioTrack } from "@corvane/project-ops";
import { clampNumber } from "@corvane/sound-catalog";
import { type MidiEvent, midiStore } from "../midi/midiSlice.ts";
import type { Notify } from "../notify.ts";
import { midiEventTimestamp } from "../takes/midiInputRecorder.ts";

interface LiveNoteListener {
  /** Null without a take. It keeps the tracks with which it began, whatever is armed meanwhile. */
  takeTrackIds(): readonly string[] | null;
  isRecording(): boolean;
  /** Times are on the page's clock. */
  onNoteOn(pitch: number, velocity: number, timeMs: number): void;
  onNoteOff(pitch: number, timeMs: number): void;
}

/** While a take for the agent runs: its notes go there, whatever is armed or chosen. */
export const agentTakeTrack = createCurrentValue<string>();

const PITCH_BEND_CENTER = 8192;

export function createLiveNotes({ takeTrackIds, isRecording, onNoteOn, onNoteOff }: LiveNoteListener, notify: Notify) {
  /** A key that goes up ends the note where it began, whichever track is chosen by then. */
  const soundingTracks = new Map<number, readonly string[]>();
  /** Where the pitch wheel isn't in its middle. One that is let go when another track is chosen would leave these out of tune. */
  let bentTracks: readonly string[] = [];
  let hasClock = false;
  let toldReason: string | null = null;

  function silence(pitch: number, exceptTrackIds: readonly string[] = []): void {
    for (const trackId of soundingTracks.get(pitch) ?? []) {
      if (!exceptTrackIds.includes(trackId)) getPlaybackControls()?.noteOff(trackId, pitch);
    }
    soundingTracks.delete(pitch);
  }

  function handleLiveNoteOn(pitch: number, velocity: number, time: number): void {
    const agentTrackId = agentTakeTrack.current();
    const trackIds = takeTrackIds() ?? (agentTrackId ? [agentTrackId] : resolveInputTrackIds(getAppView()));
    if (trackIds.length === 0) return;
    if (!hasClock) void resumePageAudioClock();
    hasClock = true;
    if (transportStore.getState().monitorEnabled || isRecording()) {
      const reason = whySilent(getAppView(), trackIds);
      if (reason !== null && reason !== toldReason) notify("info", reason);
      toldReason = reason;
      silence(pitch, trackIds);
      soundingTracks.set(pitch, trackIds);
      for (const trackId of trackIds) getPlaybackControls()?.noteOn(trackId, pitch, velocity);
      midiStore.getState().addActiveNote(pitch);
    }
    onNoteOn(pitch, velocity, midiEventTimestamp(time));
  }

  function handleLiveNoteOff(pitch: number, time: number): void {
    silence(pitch);
    midiStore.getState().removeActiveNote(pitch);
    onNoteOff(pitch, midiEventTimestamp(time));
  }

  function controlledTracks(): readonly string[] {
    const { monitorEnabled } = transportStore.getState();
    return resolveControllerTargetTracks(getAppView(), { monitorEnabled, recording: isRecording() });
  }

  function bendPitch(bend: number): void {
    const trackIds = controlledTracks();
    for (const id of bentTracks) if (!trackIds.includes(id)) getPlaybackControls()?.setSynthPitchBend(id, 0);
    for (const id of trackIds) getPlaybackControls()?.setSynthPitchBend(id, bend);
    bentTracks = bend === 0 ? [] : trackIds;
  }

  return {
    handleLiveNoteOn,
    handleLiveNoteOff,
    handleMidiInputMessage({ data, timeStamp }: MidiEvent): void {
      const [status = 0, first, second = 0] = data;
      if (first === undefined) return;
      const controls = getPlaybackControls();
      switch (status & 0xf0) {
        case 0x90:
          if (second > 0) handleLiveNoteOn(first, second, timeStamp);
          else handleLiveNoteOff(first, timeStamp);
          break;
        case 0x80:
          handleLiveNoteOff(first, timeStamp);
          break;
        case 0xb0:
          if (first !== 1) break;
          for (const id of controlledTracks()) controls?.setSynthModWheel(id, clampNumber(second / 127, 0, 1, 0));
          break;
        case 0xe0:
          bendPitch(clampNumber((second * 128 + first - PITCH_BEND_CENTER) / PITCH_BEND_CENTER, -1, 1, 0));
      }
    },
    releaseAll(): void {
      for (const pitch of [...soundingTracks.keys()]) silence(pitch);
      midiStore.getState().clearActiveNotes();
    },
  };
}

/** Armed tracks get the notes in place of the selected one, also when they can't play any. */
function whySilent({ entities, trackId }: AppView, trackIds: readonly string[]): string | null {
  const selected = entities.tracks.get(trackId);
  const tracks = trackIds.map((id) => entities.tracks.get(id));
  const isSilent = tracks.every((track) => track?.recordArmed && isAudioTrack(track));
  if (!isSilent || !selected || isAudioTrack(selected)) return null;
  const name = tracks[0]?.name;
  return `Your notes go to the armed track "${name}", and audio tracks play none. Disarm it to hear "${selected.name}".`;
}

/** Whom the wheels of a keyboard move. */
export function resolveControllerTargetTracks(
  view: AppView,
  { monitorEnabled, recording }: { readonly monitorEnabled: boolean; readonly recording: boolean },
): readonly string[] {
  const inputTrackIds = monitorEnabled || recording ? resolveInputTrackIds(view) : [];
  const focused = view.entities.tracks.get(view.trackId);
  const isSynth = focused && trackDeviceKind(focused) === "synth";
  return [...new Set(isSynth ? [...inputTrackIds, focused.id] : inputTrackIds)];
}
