import { isTakeRunning, recordingStore } from "@corvane/editors/recording";
import { getAppView } from "@corvane/page/appState";
import { messageOf } from "@corvane/page/log";
import { selectInstrumentIdsByTrack } from "@corvane/page/project/read";
import { getPlaybackControls, type NotesByTrack, transportStore } from "@corvane/playback/host";
import { isRecord } from "@corvane/sound-catalog";
import { useEffect, useReducer, useRef, useState } from "react";
import { type AuditionState, auditionReducer } from "../previews/audition.ts";

export interface Auditions {
  readonly state: AuditionState;
  /** Why nothing is heard. */
  readonly error: string | null;
  /** Plays the notes, which are counted from the start beat, alone. What plays already is stopped instead. */
  toggle(key: string, notesByTrack: NotesByTrack, startBeat: number, lengthBeats: number): Promise<void>;
  /** Ends the audition when its key begins like this. */
  stopWithin(keyPrefix: string): void;
}

const DEFAULT_INSTRUMENT = "Sine Wave";
/** A take is dated by the playhead, which an audition would move. */
const RECORDING = "A recording is running. Try again when it has ended.";

/** One audition at a time: a newer one takes the place of the one before it, whatever that is waiting for. */
export function useAuditions(): Auditions {
  const [state, dispatch] = useReducer(auditionReducer, null);
  const [error, setError] = useState<string | null>(null);
  const newestRequest = useRef(0);
  const isPlaying = transportStore(({ isPlaying }) => isPlaying);
  const isHeard = state?.status === "playing";
  const mayPlay = !isTakeRunning(recordingStore(({ recordingStatus }) => recordingStatus));
  useEffect(() => {
    if (mayPlay) setError(null);
  }, [mayPlay]);

  // Whoever stopped it. Before it is heard, it is the project that stops, to make room for it.
  const wasPlaying = useRef(isPlaying);
  useEffect(() => {
    if (wasPlaying.current && !isPlaying && isHeard) dispatch({ type: "stop" });
    wasPlaying.current = isPlaying;
  }, [isPlaying, isHeard]);

  useEffect(
    () => () => {
      newestRequest.current += 1;
    },
    [],
  );

  function stop(): void {
    newestRequest.current += 1;
    dispatch({ type: "stop" });
    if (!isRecording()) void getPlaybackControls()?.stop();
  }

  async function play(key: string, notesByTrack: NotesByTrack, startBeat: number, lengthBeats: number): Promise<void> {
    const controls = getPlaybackControls();
    if (!controls) return;
    newestRequest.current += 1;
    const request = { key, requestId: newestRequest.current };
    const isNewest = () => newestRequest.current === request.requestId;
    setError(null);
    dispatch({ type: "startPreparing", ...request });
    try {
      if (isRecording()) throw new Error(RECORDING);
      if (transportStore.getState().isPlaying) await controls.stop();
      const instruments = selectInstrumentIdsByTrack(getAppView());
      for (const trackId of Object.keys(notesByTrack)) {
        if (!isNewest()) return;
        const instrument = instruments[trackId] || DEFAULT_INSTRUMENT;
        controls.setTrackInstrument(trackId, instrument);
        await controls.prepareTrack(trackId, instrument);
      }
      if (!isNewest()) return;
      // One may have begun during the wait.
      if (isRecording()) throw new Error(RECORDING);
      const result = await controls.play(placedFrom(startBeat, notesByTrack), startBeat + lengthBeats, {
        startPosition: startBeat,
        stopAtEnd: true,
        playbackPlanNotesMode: "trusted-isolated-notes",
        onComplete: () => dispatch({ type: "complete", ...request }),
      });
      const refusal = isRecord(result) && isRecord(result.error) ? result.error : null;
      if (refusal?.code === "CANCELLED") dispatch({ type: "complete", ...request });
      else if (refusal) throw new Error(String(refusal.message));
      else dispatch({ type: "startPlaying", ...request });
    } catch (failure) {
      dispatch({ type: "complete", ...request });
      if (isNewest()) setError(messageOf(failure, "This change could not be played."));
    }
  }

  return {
    state,
    error,
    async toggle(key, notesByTrack, startBeat, lengthBeats) {
      if (state?.key === key) stop();
      else await play(key, notesByTrack, startBeat, lengthBeats);
    },
    stopWithin(keyPrefix) {
      if (state?.key.startsWith(keyPrefix)) stop();
    },
  };
}

/** Where they are in the song: that is where its automation lies. */
const placedFrom = (startBeat: number, notesByTrack: NotesByTrack): NotesByTrack =>
  Object.fromEntries(
    Object.entries(notesByTrack).map(([trackId, notes]) => [
      trackId,
      notes.map((note) => ({ ...note, startBeats: note.startBeats + startBeat })),
    ]),
  );

const isRecording = (): boolean => isTakeRunning(recordingStore.getState().recordingStatus);
