import { getAppView } from "@corvane/page/appState";
import { getActiveTimeSignature } from "@corvane/page/project/read";
import { readPlayheadBeats, transportStore } from "@corvane/playback/host";
import { advanceLoopReplaceThrough, isLoopReplaceRecording, mergeLoopReplaceNotes } from "@corvane/playback/plans";
import { recordingStore } from "../recordingSlice.ts";
import type { MidiTakeAssembly } from "./assembleMidiTake.ts";
import { type KeptMidiTake, keepMidiTake } from "./keptMidiTakes.ts";
import { createMidiInputRecorder, foldIntoLoop, type MidiInputRecorder } from "./midiInputRecorder.ts";
import { createPreviewNotes, MIN_ACTIVE_PREVIEW_BEATS } from "./previewNotes.ts";
import { type MidiTakeNote, takeGrid } from "./takeNotes.ts";

/** Where a take began: a moment of the page's clock, and the beat that was played then. */
export interface TakeOrigin {
  readonly startMs: number;
  readonly startBeat: number;
}

export interface TakePlace {
  readonly projectId: string;
  readonly trackId: string;
  /** The clip that is under the take's start. */
  readonly clipId: string | null;
}

export interface FinishedMidiTake extends KeptMidiTake {
  readonly assembly: Omit<MidiTakeAssembly, "clips">;
}

export interface MidiTake extends TakePlace {
  readonly recorder: Pick<MidiInputRecorder, "noteOn" | "noteOff">;
  /** Follows the playhead, and shows what has been played so far. To be called often: the loop's jumps are seen here. */
  refresh(timeMs: number): void;
  stop(timeMs: number): FinishedMidiTake;
}

const KEEP_INTERVAL_MS = 1000;
const WRAP_TOLERANCE_BEATS = 0.25;
/** So long after the song's start is known, the playhead may still stand at its first beat. */
const PLAYHEAD_SETTLED_MS = 100;

export function createMidiTake(place: TakePlace, { startMs, startBeat }: TakeOrigin): MidiTake {
  const { trackId, clipId } = place;
  const id = crypto.randomUUID();
  const transport = transportStore.getState;
  const settledMs = performance.now() + PLAYHEAD_SETTLED_MS;
  const readLoop = () => {
    const { isLooping: enabled, loopStart: startBeats, loopEnd: endBeats } = transport();
    return { enabled, startBeats, endBeats };
  };
  function readPlayhead(): number {
    const now = performance.now();
    if (now > settledMs) return readPlayheadBeats(startBeat);
    const beat = startBeat + ((now - startMs) * transport().tempo) / 60_000;
    const loop = readLoop();
    return loop.enabled && beat >= loop.endBeats ? foldIntoLoop(beat, loop) : beat;
  }
  const recorder = createMidiInputRecorder({
    ...{ startMs, startBeat },
    get tempo() {
      return transport().tempo;
    },
    get loop() {
      return readLoop();
    },
    isPlaying: () => transport().isPlaying,
    getPlayheadBeats: readPlayhead,
  });
  const drawNotes = createPreviewNotes(trackId);
  /** Until the loop begins anew, what lies ahead of the take's start has not been played over. */
  let replacedFrom = startBeat;
  let replacedThrough = startBeat;
  let last = { timeMs: startMs, playhead: startBeat };
  let keptAtMs = startMs;

  const isReplacing = () => isLoopReplaceRecording(transport().isLooping, recordingStore.getState().loopRecordMode);

  function followLoop(timeMs: number): void {
    const { loopStart, loopEnd, tempo } = transport();
    const playhead = recorder.computeBeatFromTimestamp(timeMs);
    const reached = last.playhead + ((timeMs - last.timeMs) * tempo) / 60_000;
    // A page that was kept waiting has missed the jump itself.
    const hasJumped = playhead < last.playhead - WRAP_TOLERANCE_BEATS && reached >= loopEnd - WRAP_TOLERANCE_BEATS;
    const { through, wrapped } = advanceLoopReplaceThrough({
      ...{ loopStart, loopEnd, currentThrough: replacedThrough },
      playhead: hasJumped ? loopStart : playhead,
      lastPlayhead: hasJumped ? loopEnd : last.playhead,
    });
    if (wrapped) {
      recorder.beginReplaceTake(timeMs);
      replacedFrom = loopStart;
    }
    replacedThrough = through;
    last = { timeMs, playhead };
  }

  /** Only the loop is replaced: a take may have begun before it. */
  const replacedSpan = () => ({
    replacedFromBeats: Math.max(replacedFrom, transport().loopStart),
    replacedThroughBeats: replacedThrough,
  });

  /** Of the pass before, what the playhead hasn't reached yet stays. */
  function notesOfPasses(taken: readonly MidiTakeNote[]): readonly MidiTakeNote[] {
    if (!isReplacing()) return [...recorder.previousPass, ...taken];
    const { loopStart, loopEnd } = transport();
    const loop = { startBeats: loopStart, endBeats: loopEnd };
    return mergeLoopReplaceNotes(recorder.previousPass, taken, loop, last.playhead);
  }

  const kept = (notes: readonly MidiTakeNote[]): KeptMidiTake => ({
    ...{ version: 1, id, projectId: place.projectId, trackId, clipId, startBeat },
    notes,
  });

  return {
    ...place,
    recorder,
    refresh(timeMs) {
      const { setRecordingPreviewNotes, quantizeRecording: quantize } = recordingStore.getState();
      const isOver = isReplacing();
      if (isOver) followLoop(timeMs);
      const grid = takeGrid({ quantize, quantization: compositionGrid() });
      const held = recorder.heldNotesAt(timeMs, MIN_ACTIVE_PREVIEW_BEATS);
      const preview = [
        ...drawNotes("previous", notesOfPasses([]), grid),
        ...drawNotes("final", recorder.notes, grid),
        ...drawNotes("active", held, grid),
      ];
      const { replacedThroughBeats, replacedFromBeats } = isOver ? replacedSpan() : {};
      setRecordingPreviewNotes(trackId, preview, clipId, replacedThroughBeats, replacedFromBeats);
      if (timeMs - keptAtMs < KEEP_INTERVAL_MS) return;
      keptAtMs = timeMs;
      const soFar = [...notesOfPasses(recorder.notes), ...held];
      if (soFar.length > 0) keepMidiTake(kept(soFar));
    },
    stop(timeMs) {
      const isOver = isReplacing();
      if (isOver) followLoop(timeMs);
      const notes = notesOfPasses(recorder.stop(timeMs));
      const { isLooping: looping, loopStart, loopEnd } = transport();
      const { loopRecordMode, quantizeRecording: quantize } = recordingStore.getState();
      const assembly = {
        ...{ buffered: notes, startBeat, looping, loopRecordMode, loopStart, loopEnd, quantize },
        ...(isOver && replacedSpan()),
        quantization: compositionGrid(),
        meter: getActiveTimeSignature(getAppView()),
      };
      return { ...kept(notes), assembly };
    },
  };
}

function compositionGrid(): number {
  const { quantization } = getAppView().activeCompositionSettings;
  return typeof quantization === "number" && quantization > 0 ? quantization : 0;
}
