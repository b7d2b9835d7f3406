import { getAppView } from "@corvane/page/appState";
import type { HistoryGesture } from "@corvane/page/project/core";
import { type BeatSpan, getActiveTimeSignature } from "@corvane/page/project/read";
import { getSharedMultiTrackPlayer } from "@corvane/playback/bridge";
import { readPlayheadBeats, transportStore } from "@corvane/playback/host";
import { dropNotesStartingIn, isLoopReplaceRecording } from "@corvane/playback/plans";
import { isFiniteNumber } from "@corvane/sound-catalog";
import { type LoopRecordMode, recordingStore } from "../recordingSlice.ts";
import type { MidiTakeAssembly } from "./assembleMidiTake.ts";
import { type KeptMidiTake, keepMidiTake } from "./keptMidiTakes.ts";
import {
  createMidiInputRecorder,
  foldIntoLoop,
  type MidiInputRecorder,
  midiEventTimestamp,
} from "./midiInputRecorder.ts";
import { createPreviewNotes, MIN_ACTIVE_PREVIEW_BEATS } from "./previewNotes.ts";
import { createSongSteps, type TakeOrigin } from "./songSteps.ts";
import { type MidiTakeNote, takeGrid } from "./takeNotes.ts";

interface TakePlace {
  readonly projectId: string;
  readonly trackId: string;
  /** The clip that is under the take's start. */
  readonly clipId: string | null;
  /** Undoes the clip that was made for the take. */
  readonly opening: HistoryGesture | null;
}

export interface FinishedMidiTake extends KeptMidiTake, Pick<TakePlace, "opening"> {
  readonly assembly: Omit<MidiTakeAssembly, "clips">;
  readonly loopRecordMode: LoopRecordMode;
  readonly looping: boolean;
}

export interface MidiTake extends TakePlace {
  readonly recorder: Pick<MidiInputRecorder, "noteOn" | "noteOff">;
  /** Follows the playhead, and shows what has been played so far. To be called often: the loop's jumps are seen here. */
  refresh(timeMs: number): void;
  stop(timeMs: number): FinishedMidiTake;
}

const KEEP_INTERVAL_MS = 1000;
/** So long after the song's start is known, the playhead may still stand at its first beat. */
const PLAYHEAD_SETTLED_MS = 100;

export function createMidiTake(place: TakePlace, origin: TakeOrigin): MidiTake {
  const { trackId, clipId, opening } = place;
  const { startMs, startBeat } = origin;
  const id = crypto.randomUUID();
  const transport = transportStore.getState;
  const settledMs = performance.now() + PLAYHEAD_SETTLED_MS;
  const recorder = createMidiInputRecorder({
    startMs,
    startBeat,
    get tempo() {
      return transport().tempo;
    },
    get loop() {
      const { isLooping: enabled, loopStart: startBeats, loopEnd: endBeats } = transport();
      return { enabled, startBeats, endBeats };
    },
    isPlaying: () => transport().isPlaying,
    getPlayheadBeats: () => (performance.now() > settledMs ? readPlayheadBeats(startBeat) : readStartingPlayhead()),
  });
  const drawNotes = createPreviewNotes(trackId);
  const isReplacing = () => isLoopReplaceRecording(transport().isLooping, recordingStore.getState().loopRecordMode);
  const takeStep = createSongSteps(origin);
  let wasReplacing = isReplacing();
  /** What is left of the passes before this one. */
  let earlier: readonly MidiTakeNote[] = [];
  let replaced: readonly BeatSpan[] = [];
  let keptAtMs = startMs;

  function followSong(timeMs: number): void {
    const { loop, played, playedAnew, hasJumped, hasOtherLoop } = takeStep(
      timeMs,
      recorder.computeBeatFromTimestamp(timeMs),
    );
    if (wasReplacing && loop && transport().isPlaying) {
      replace(played, loop);
      if (playedAnew) {
        earlier = [...earlier, ...recorder.beginReplaceTake(timeMs, loop)];
        replace(playedAnew, loop);
      }
    }
    // What comes now may replace what was played until now.
    if (hasJumped || hasOtherLoop || wasReplacing !== isReplacing()) earlier = [...earlier, ...recorder.takeNotes()];
    wasReplacing = isReplacing();
  }

  /** Only the loop is replaced: a take may have begun before it. */
  function replace({ startBeats, endBeats }: BeatSpan, loop: BeatSpan): void {
    const from = Math.max(startBeats, loop.startBeats);
    const to = Math.min(endBeats, loop.endBeats);
    if (from >= to) return;
    earlier = dropNotesStartingIn(earlier, from, to);
    replaced = joinSpan(replaced, { startBeats: from, endBeats: to });
  }

  const kept = (notes: readonly MidiTakeNote[]): KeptMidiTake => ({
    version: 1,
    id,
    projectId: place.projectId,
    trackId,
    clipId,
    startBeat,
    notes,
  });

  return {
    ...place,
    recorder: {
      noteOn: (pitch, velocity, timeMs) => recorder.noteOn(pitch, velocity, heardAt(timeMs)),
      noteOff: (pitch, timeMs) => recorder.noteOff(pitch, heardAt(timeMs)),
    },
    refresh(timeMs) {
      followSong(timeMs);
      const { setRecordingPreviewNotes, quantizeRecording: quantize } = recordingStore.getState();
      const grid = takeGrid({ quantize, quantization: compositionGrid() });
      const held = recorder.heldNotesAt(heardAt(timeMs), MIN_ACTIVE_PREVIEW_BEATS);
      const preview = [
        ...drawNotes("previous", earlier, grid),
        ...drawNotes("final", recorder.notes, grid),
        ...drawNotes("active", held, grid),
      ];
      setRecordingPreviewNotes(trackId, preview, clipId, replaced);
      if (timeMs - keptAtMs < KEEP_INTERVAL_MS) return;
      keptAtMs = timeMs;
      const soFar = [...earlier, ...recorder.notes, ...held];
      if (soFar.length > 0) keepMidiTake(kept(soFar));
    },
    stop(timeMs) {
      followSong(timeMs);
      const notes = [...earlier, ...recorder.stop(heardAt(timeMs))];
      const { loopRecordMode, quantizeRecording: quantize } = recordingStore.getState();
      const meter = getActiveTimeSignature(getAppView());
      const assembly = { buffered: notes, startBeat, replaced, quantize, quantization: compositionGrid(), meter };
      return { ...kept(notes), opening, assembly, loopRecordMode, looping: transport().isLooping };
    },
  };
}

/** Who plays follows what is heard, and the playhead was there a moment ago: it is where the engine renders. */
function heardAt(timeMs: number): number {
  const latencyMs = getSharedMultiTrackPlayer()?.getAudioEngineBridge()?.getDiagnostics()?.estimatedOutputLatencyMs;
  return midiEventTimestamp(timeMs) - (isFiniteNumber(latencyMs) ? Math.max(0, latencyMs) : 0);
}

/** By the clock: the playhead waits for the engine's first word. */
function readStartingPlayhead(): number {
  const player = getSharedMultiTrackPlayer()?.transport;
  if (!player?.isPlaying) return readPlayheadBeats();
  const { startBeats, endBeats, isEnabled } = player.loop;
  const beat = player.getSchedulingTimeBeats();
  return isEnabled && beat >= endBeats ? foldIntoLoop(beat, { startBeats, endBeats }) : beat;
}

/** Together with those that it touches. */
function joinSpan(spans: readonly BeatSpan[], span: BeatSpan): readonly BeatSpan[] {
  const touches = ({ startBeats, endBeats }: BeatSpan) => startBeats <= span.endBeats && endBeats >= span.startBeats;
  const touching = [span, ...spans.filter(touches)];
  const joined = {
    startBeats: Math.min(...touching.map(({ startBeats }) => startBeats)),
    endBeats: Math.max(...touching.map(({ endBeats }) => endBeats)),
  };
  return [...spans.filter((other) => !touches(other)), joined];
}

function compositionGrid(): number {
  const { quantization } = getAppView().activeCompositionSettings;
  return typeof quantization === "number" && quantization > 0 ? quantization : 0;
}
