import { getAppView } from "@corvane/page/appState";
import type { HistoryGesture } from "@corvane/page/project/core";
import { type BeatSpan, getActiveTimeSignature } from "@corvane/page/project/read";
import { getSharedMultiTrackPlayer, readEngineBeats } from "@corvane/playback/bridge";
import { readPlayheadBeats, transportStore } from "@corvane/playback/host";
import { isLoopReplaceRecording } from "@corvane/playback/plans";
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
import { replacedPart } from "./replacedClip.ts";
import { createSongTrail, SHORTEST_TAKE_SECONDS, type TakeOrigin } from "./songTrail.ts";
import { type MidiTakeNote, takeGrid } from "./takeNotes.ts";

interface TakePlace {
  readonly projectId: string;
  readonly trackId: string;
  /** The clip that is under the take's start. */
  readonly clipId: string | null;
  /** The only one whose notes make room in the mode "replace". */
  readonly replacedClipId: string | null;
  /** Undoes the clip that was made for the take. */
  readonly opening: HistoryGesture | null;
}

export interface FinishedMidiTake extends KeptMidiTake, Pick<TakePlace, "opening"> {
  readonly assembly: Omit<MidiTakeAssembly, "clips">;
  readonly loopRecordMode: LoopRecordMode;
  readonly looping: boolean;
  /** Also when a later pass over the loop has replaced all notes. */
  readonly wasPlayed: boolean;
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
  const { trackId, clipId, replacedClipId, opening } = place;
  const { startMs, startBeat } = origin;
  const id = crypto.randomUUID();
  const transport = transportStore.getState;
  const settledMs = performance.now() + PLAYHEAD_SETTLED_MS;
  const trail = createSongTrail(origin, () =>
    performance.now() > settledMs ? readEngineBeats(startBeat) : readStartingPlayhead(),
  );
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
    getPlayheadBeats: trail.beatAt,
  });
  const drawNotes = createPreviewNotes(trackId);
  const isReplacing = () => isLoopReplaceRecording(transport().isLooping, recordingStore.getState().loopRecordMode);
  let wasReplacing = isReplacing();
  /** Those that have ended, without those that were replaced since. */
  let notes: readonly MidiTakeNote[] = [];
  /** What was struck before may be replaced by what is played from then on. */
  let passStartMs = Number.NEGATIVE_INFINITY;
  let replaced: readonly BeatSpan[] = [];
  let keptAtMs = startMs;
  let wasPlayed = false;
  const keyHeardAt = createKeyTimes();

  /** In the time of what is heard: a loop begins anew for whoever plays when that is heard. */
  function followSong(heardMs: number): void {
    trail.look();
    const ended = recorder.takeNotes();
    if (ended.length > 0) notes = [...notes, ...ended];
    for (const { loop, played, playedAnew, sinceMs, endMs, hasJumped, hasOtherLoop } of trail.followTo(heardMs)) {
      if (wasReplacing && loop && transport().isPlaying) {
        replace(played, loop);
        if (playedAnew) {
          passStartMs = sinceMs;
          notes = [...notes, ...recorder.beginReplaceTake(sinceMs, loop)];
          replace(playedAnew, loop);
        }
      }
      if (hasJumped || hasOtherLoop || wasReplacing !== isReplacing()) passStartMs = endMs;
      wasReplacing = isReplacing();
    }
  }

  /** Only the loop is replaced: a take may have begun before it. */
  function replace({ startBeats, endBeats }: BeatSpan, loop: BeatSpan): void {
    const from = Math.max(startBeats, loop.startBeats);
    const to = Math.min(endBeats, loop.endBeats);
    if (from >= to) return;
    notes = notes.filter((note) => isOfThisPass(note) || note.startBeats < from || note.startBeats >= to);
    const part = replacedPart(replacedClipId, { startBeats: from, endBeats: to });
    if (part) replaced = joinSpan(replaced, part);
  }

  const isOfThisPass = ({ struckMs = 0 }: MidiTakeNote) => struckMs >= passStartMs;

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
      noteOn(pitch, velocity, timeMs) {
        const heardMs = keyHeardAt(timeMs);
        followSong(heardMs);
        wasPlayed = true;
        return recorder.noteOn(pitch, velocity, heardMs);
      },
      noteOff(pitch, timeMs) {
        const heardMs = keyHeardAt(timeMs);
        followSong(heardMs);
        return recorder.noteOff(pitch, heardMs);
      },
    },
    refresh(timeMs) {
      const heardMs = heardAt(timeMs);
      followSong(heardMs);
      const { setRecordingPreviewNotes, quantizeRecording: quantize } = recordingStore.getState();
      const grid = takeGrid({ quantize, quantization: compositionGrid() });
      const held = recorder.heldNotesAt(heardMs, MIN_ACTIVE_PREVIEW_BEATS);
      const preview = [
        ...drawNotes(
          "previous",
          notes.filter((note) => !isOfThisPass(note)),
          grid,
        ),
        ...drawNotes("final", notes.filter(isOfThisPass), grid),
        ...drawNotes("active", held, grid),
      ];
      setRecordingPreviewNotes(trackId, preview, clipId, replaced);
      if (timeMs - keptAtMs < KEEP_INTERVAL_MS) return;
      keptAtMs = timeMs;
      const soFar = [...notes, ...held];
      if (soFar.length > 0) keepMidiTake(kept(soFar));
    },
    stop(timeMs) {
      const heardMs = heardAt(timeMs);
      followSong(heardMs);
      const buffered = [...notes, ...recorder.stop(heardMs)];
      const { loopRecordMode, quantizeRecording: quantize } = recordingStore.getState();
      const meter = getActiveTimeSignature(getAppView());
      const isStray = heardMs - startMs < 1000 * SHORTEST_TAKE_SECONDS;
      const replacement = { replaced: isStray ? [] : replaced, replacedClipId };
      const assembly = { buffered, startBeat, ...replacement, quantize, quantization: compositionGrid(), meter };
      return { ...kept(buffered), opening, assembly, loopRecordMode, looping: transport().isLooping, wasPlayed };
    },
  };
}

/** Who plays follows what is heard, and the playhead was there a moment ago: it is where the engine renders. */
function heardAt(timeMs: number): number {
  const latencyMs = getSharedMultiTrackPlayer()?.getAudioEngineBridge()?.getDiagnostics()?.estimatedOutputLatencyMs;
  return midiEventTimestamp(timeMs) - (isFiniteNumber(latencyMs) ? Math.max(0, latencyMs) : 0);
}

/**
 * The same for one key after the other. On a busy machine the engine renders further ahead all at once, but what is heard goes
 * on as before: a key that is struck after another never comes before it.
 */
function createKeyTimes(): (timeMs: number) => number {
  let last: { readonly timeMs: number; readonly heardMs: number } | null = null;
  return (given) => {
    const timeMs = midiEventTimestamp(given);
    const isLater = last !== null && timeMs >= last.timeMs;
    const earliestMs = isLater ? last!.heardMs + (timeMs - last!.timeMs) / 2 : Number.NEGATIVE_INFINITY;
    last = { timeMs, heardMs: Math.max(heardAt(timeMs), earliestMs) };
    return last.heardMs;
  };
}

/** By the clock until the engine's first word, for which the playhead waits. */
function readStartingPlayhead(): number {
  const player = getSharedMultiTrackPlayer()?.transport;
  if (!player?.isPlaying) return readPlayheadBeats();
  const { startBeats, endBeats, isEnabled } = player.loop;
  const beat = player.getEngineTimeBeats() ?? player.getSchedulingTimeBeats();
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
