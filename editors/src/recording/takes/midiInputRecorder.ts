import type { BeatSpan, NoteValues } from "@corvane/page/project/read";
import { parseMidiMessages } from "../midi/parseMidiMessages.ts";
import { MIN_RECORDED_NOTE_BEATS, type MidiTakeNote, type TakeLoop } from "./takeNotes.ts";

/** Times are in milliseconds on the page's clock, positions in beats of the timeline. */
export interface RecorderClock {
  readonly tempo: number;
  readonly startMs: number;
  readonly startBeat: number;
  readonly loop?: TakeLoop | null;
  readonly isPlaying?: () => boolean;
  /** Where the song was at this time. */
  readonly getPlayheadBeats?: (timeMs: number) => number;
}

interface HeldNote {
  readonly pitch: number;
  readonly struckMs: number;
  readonly startBeats: number;
  readonly startTimeMs: number;
  /** At earlier tempos, before that time. */
  readonly earlierBeats: number;
  readonly velocity: number;
  readonly loop: BeatSpan | null;
  /** What was held of it before the loop began anew is written already. */
  readonly isContinued?: boolean;
}

export interface MidiInputRecorder {
  /** Those that have ended. */
  readonly notes: readonly MidiTakeNote[];
  clear(): void;
  computeBeatFromTimestamp(timeMs: number): number;
  handleMidiMessage(bytes: Iterable<number>, timeMs: number): void;
  /** Answers the note of the same pitch that ends with it. */
  noteOn(pitch: number, velocity: number, timeMs: number): MidiTakeNote | null;
  noteOff(pitch: number, timeMs: number): MidiTakeNote | null;
  /** What is still held, as if it ended at this time. To be asked often: the tempo may change. */
  heldNotesAt(timeMs: number, shortestBeats: number): readonly NoteValues[];
  /** Hands over the notes that have ended, and begins anew. */
  takeNotes(): readonly MidiTakeNote[];
  /** The loop has begun again, and this pass replaces the one before, whose notes this answers. */
  beginReplaceTake(timeMs: number, loop: BeatSpan): readonly MidiTakeNote[];
  stop(timeMs: number): readonly MidiTakeNote[];
}

const DEFAULT_TEMPO = 120;
const SHORTEST_LOOP_BEATS = 0.001;
/** A note struck so little before the loop's end, and held past it, means the loop's first beat. */
const EARLY_BEATS = 0.125;
/** One that was held up to the loop's end, and let go so little behind it, means that end: a last chord is let go slowly. */
const LATE_BEATS = 0.25;

export const midiEventTimestamp = (timeMs: number): number => (Number.isFinite(timeMs) ? timeMs : performance.now());

/** Pairs the keys that go down with those that go up, and finds out where on the timeline that was. */
export function createMidiInputRecorder(clock: RecorderClock): MidiInputRecorder {
  let held = new Map<number, HeldNote>();
  let notes: MidiTakeNote[] = [];

  const activeLoop = (): BeatSpan | null => {
    if (!clock.loop?.enabled) return null;
    const { startBeats, endBeats } = clock.loop;
    return { startBeats, endBeats };
  };
  let { tempo } = clock;
  const beatsIn = (ms: number) => {
    const beats = ((ms / 1000) * (tempo > 0 ? tempo : DEFAULT_TEMPO)) / 60;
    return Number.isFinite(beats) ? beats : 0;
  };

  function followTempo(): void {
    if (clock.tempo === tempo) return;
    const now = performance.now();
    for (const [pitch, note] of held) {
      const earlierBeats = note.earlierBeats + beatsIn(now - note.startTimeMs);
      held.set(pitch, { ...note, startTimeMs: now, earlierBeats });
    }
    tempo = clock.tempo;
  }

  function computeBeatFromTimestamp(timeMs: number): number {
    followTempo();
    const time = midiEventTimestamp(timeMs);
    if (clock.isPlaying?.()) return Math.max(0, clock.getPlayheadBeats?.(time) ?? clock.startBeat);
    const loop = activeLoop();
    const beat = clock.startBeat + Math.max(0, beatsIn(time - clock.startMs));
    return Math.max(0, loop ? foldIntoLoop(beat, loop) : beat);
  }

  /** Measured by the time that the key was down: beats jump in a loop, and a little whenever the engine tells its place. */
  function endOf(note: HeldNote, timeMs: number, shortestBeats = MIN_RECORDED_NOTE_BEATS): MidiTakeNote {
    const { pitch, velocity, struckMs, startBeats, startTimeMs, earlierBeats, loop } = note;
    const time = midiEventTimestamp(timeMs);
    const heldMs = (time < startTimeMs ? Math.max(startTimeMs, performance.now()) : time) - startTimeMs;
    const heldBeats = earlierBeats + beatsIn(heldMs);
    const finish = (length: number, start = startBeats) => ({
      pitch,
      velocity,
      struckMs,
      startBeats: start,
      loop,
      durationBeats: Math.max(shortestBeats, length),
    });
    const rest = loop && startBeats < loop.endBeats ? loop.endBeats - startBeats : Number.POSITIVE_INFINITY;
    if (heldBeats < rest) return finish(heldBeats);
    if (rest < EARLY_BEATS) return finish(heldBeats, loop!.startBeats);
    return { ...finish(rest), heldBeats };
  }

  function noteOff(pitch: number, timeMs: number): MidiTakeNote | null {
    followTempo();
    const note = held.get(pitch);
    if (!note) return null;
    held.delete(pitch);
    // A busy page may hear of it when the loop has begun anew, though the key went up before.
    const heldBeats = note.earlierBeats + beatsIn(midiEventTimestamp(timeMs) - note.startTimeMs);
    if (note.isContinued && heldBeats < LATE_BEATS) return null;
    const finished = endOf(note, timeMs);
    notes.push(finished);
    return { ...finished };
  }

  function noteOn(pitch: number, velocity: number, timeMs: number): MidiTakeNote | null {
    const startTimeMs = midiEventTimestamp(timeMs);
    const replaced = noteOff(pitch, startTimeMs);
    const startBeats = computeBeatFromTimestamp(startTimeMs);
    const loop = activeLoop();
    held.set(pitch, { pitch, velocity, struckMs: startTimeMs, startTimeMs, earlierBeats: 0, startBeats, loop });
    return replaced;
  }

  function takeNotes(): readonly MidiTakeNote[] {
    const taken = notes;
    notes = [];
    return taken;
  }

  return {
    get notes() {
      return notes;
    },
    clear() {
      held.clear();
      notes = [];
    },
    computeBeatFromTimestamp,
    handleMidiMessage(bytes, timeMs) {
      for (const [status = 0, pitch, velocity = 0] of parseMidiMessages(bytes)) {
        if (pitch === undefined) continue;
        const kind = status & 0xf0;
        if (kind === 0x90 && velocity > 0) noteOn(pitch, velocity, timeMs);
        else if (kind === 0x80 || kind === 0x90) noteOff(pitch, timeMs);
      }
    },
    noteOn,
    noteOff,
    heldNotesAt(timeMs, shortestBeats) {
      followTempo();
      return Array.from(held.values(), (note) => endOf(note, timeMs, shortestBeats));
    },
    takeNotes,
    beginReplaceTake(timeMs, loop) {
      const startTimeMs = midiEventTimestamp(timeMs);
      // One that was struck just before the end belongs to the new pass alone.
      const isEarly = ({ startBeats }: HeldNote) =>
        startBeats < loop.endBeats && loop.endBeats - startBeats < EARLY_BEATS;
      const ending = [...held.values()].filter((note) => !isEarly(note));
      const ended = [...takeNotes(), ...ending.map((note) => endOf(note, startTimeMs))];
      held = new Map(
        Array.from(held, ([pitch, note]) => [
          pitch,
          {
            ...note,
            struckMs: startTimeMs,
            startTimeMs,
            earlierBeats: 0,
            startBeats: loop.startBeats,
            loop,
            isContinued: !isEarly(note),
          },
        ]),
      );
      return ended;
    },
    stop(timeMs) {
      for (const pitch of [...held.keys()]) noteOff(pitch, timeMs);
      return notes.map((note) => ({ ...note }));
    },
  };
}

export function foldIntoLoop(beat: number, { startBeats, endBeats }: BeatSpan): number {
  const length = Math.max(SHORTEST_LOOP_BEATS, endBeats - startBeats);
  const rest = (beat - startBeats) % length;
  return startBeats + (Number.isFinite(rest) ? (rest + length) % length : 0);
}
