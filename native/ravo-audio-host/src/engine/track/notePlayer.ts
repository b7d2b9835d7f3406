import type { PlanContinuity } from "@corvane/agent/audioEngine";
import { NO_NOTES, type PlannedNotes, type PlannedSound } from "../plan/plannedNotes.ts";

/** What plays a plan's notes. */
export interface PlannedNoteVoices {
  /** `framesGone` is how far into the note playback begins; 0 at its start. */
  begin(id: number, sound: PlannedSound, framesGone: number): void;
  end(id: number, sound: PlannedSound): void;
}

interface HeldNote {
  id: number;
  end: number;
  sound: PlannedSound;
}

/**
 * Begins and ends a track's notes as the transport comes to them. Every note that begins is remembered until it ends.
 */
export class NotePlayer {
  readonly #voices: PlannedNoteVoices;
  #notes: PlannedNotes = NO_NOTES;
  #next = 0;
  /**
   * Only the first `#heldCount` are in use. The list keeps its length when notes end, so that it isn't allocated anew
   * while it plays.
   */
  readonly #held: HeldNote[] = [];
  #heldCount = 0;

  constructor(voices: PlannedNoteVoices) {
    this.#voices = voices;
  }

  /** How many frames pass, from a frame of the timeline on, until a note begins or ends. */
  framesToNext(frame: number): number {
    let next = this.nextStart;
    for (let index = 0; index < this.#heldCount; index++) next = Math.min(next, this.#held[index].end);
    return Math.max(1, next - frame);
  }

  /** The frame at which the plan's next note begins; infinite when there is none. */
  get nextStart(): number {
    return this.#notes.starts[this.#next] ?? Number.POSITIVE_INFINITY;
  }

  /** How many notes of a kind are still to begin before a frame. */
  countStarts(kind: PlannedSound["kind"], end: number): number {
    const { starts } = this.#notes;
    let count = 0;
    for (let index = this.#next; index < starts.length && starts[index] < end; index++) {
      if (this.#soundOf(index).kind === kind) count++;
    }
    return count;
  }

  /** Does what is due at a frame. Notes end before others begin, so that a key can be struck again at once. */
  play(frame: number): void {
    for (let index = this.#heldCount - 1; index >= 0; index--) if (this.#held[index].end <= frame) this.#end(index);
    const { starts } = this.#notes;
    for (; this.#next < starts.length && starts[this.#next] <= frame; this.#next++) {
      this.#begin(this.#next, starts[this.#next]);
    }
  }

  /** Goes on at another frame, in the middle of the notes that lie there. */
  locate(frame: number): void {
    this.endAll();
    this.#next = this.#firstFrom(frame);
    for (let index = 0; index < this.#next; index++) if (this.#isJoinedAt(index, frame)) this.#begin(index, frame);
  }

  /** Ends all, for a transport that stops or jumps. */
  endAll(): void {
    while (this.#heldCount > 0) this.#end(this.#heldCount - 1);
  }

  /** Forgets the held notes, which something else has ended. */
  forget(): void {
    this.#heldCount = 0;
  }

  /** Changes over to other notes. `frame` is that of the timeline during playback, else null. */
  setNotes(notes: PlannedNotes, frame: number | null, continuity: PlanContinuity): void {
    this.#notes = notes;
    if (frame === null) return;
    this.#next = this.#firstFrom(frame);
    const before = this.#held.splice(0, this.#heldCount);
    this.#heldCount = 0;
    for (let index = 0; index < this.#next; index++) {
      if (notes.ends[index] <= frame) continue;
      const sound = this.#soundOf(index);
      const place = before.findIndex(({ id }) => id === notes.ids[index]);
      const [held] = place < 0 ? [] : before.splice(place, 1);
      if (held && isSameSound(held.sound, sound)) {
        this.#hold(held.id, notes.ends[index], sound);
        continuity.continued++;
      } else if (held || this.#isJoinedAt(index, frame)) {
        if (held) this.#voices.end(held.id, held.sound);
        this.#begin(index, frame);
        continuity[held ? "retriggered" : "started"]++;
      }
    }
    for (const { id, sound } of before) this.#voices.end(id, sound);
    continuity.released += before.length;
  }

  #firstFrom(frame: number): number {
    const { starts } = this.#notes;
    let low = 0;
    let high = starts.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (starts[middle] < frame) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  #soundOf(index: number): PlannedSound {
    return this.#notes.palette[this.#notes.sounds[index]];
  }

  /** Whether a note that began earlier is heard when playing begins at a frame. */
  #isJoinedAt(index: number, frame: number): boolean {
    if (this.#notes.ends[index] <= frame) return false;
    const sound = this.#soundOf(index);
    return sound.kind === "synth" || !sound.isRelease;
  }

  #begin(index: number, frame: number) {
    const id = this.#notes.ids[index];
    const sound = this.#soundOf(index);
    this.#hold(id, this.#notes.ends[index], sound);
    this.#voices.begin(id, sound, frame - this.#notes.starts[index]);
  }

  #hold(id: number, end: number, sound: PlannedSound) {
    if (this.#heldCount === this.#held.length) this.#held.push({ id, end, sound });
    const note = this.#held[this.#heldCount++];
    note.id = id;
    note.end = end;
    note.sound = sound;
  }

  #end(index: number) {
    const { id, sound } = this.#held[index];
    const last = this.#held[--this.#heldCount];
    this.#held[this.#heldCount] = this.#held[index];
    this.#held[index] = last;
    this.#voices.end(id, sound);
  }
}

/** A note that only got another velocity sounds on as it was struck. */
function isSameSound(one: PlannedSound, other: PlannedSound): boolean {
  if (one.kind === "synth") return other.kind === "synth" && one.frequencyHz === other.frequencyHz;
  return (
    other.kind === "sampler" && one.bufferId === other.bufferId && one.layer.playbackRate === other.layer.playbackRate
  );
}
