import type { VoiceScope } from "@corvane/agent/audioEngine";
import type { SamplerMacros } from "../../sampler/samplerMacros.ts";
import { type InstrumentSample, type SamplerLayer, SamplerVoice } from "../../sampler/samplerVoice.ts";
import type { StereoBlock } from "../stereoBlock.ts";
import { goesBefore, hasRoomFor, NoteOrder } from "./noteOrder.ts";

/** One sample of one note. */
class SampledNote {
  readonly voice: SamplerVoice;
  voiceId = 0;
  scope: VoiceScope = "playback";
  isOver = true;
  isReleased = false;
  isCut = false;
  /** Counts the notes in the order of their start. */
  order = 0;
  /** False until a part of it has been rendered. */
  hasSounded = false;
  /** The track's notes that it belongs to. */
  owner: SampledNotes | null = null;

  constructor(sampleRate: number) {
    this.voice = new SamplerVoice(sampleRate);
  }

  release(): void {
    if (this.isReleased) return;
    this.isReleased = true;
    this.voice.release();
  }

  cut(): void {
    if (this.isCut) return;
    this.isReleased = true;
    this.isCut = true;
    this.voice.cut();
  }
}

/** The voices that all samplers of an engine share. */
export class SampledNotePool {
  /** How often voice stealing has ended a note early. */
  stolenCount = 0;
  readonly limit: number;
  /** Twice as many as may sound, since a stolen one needs a moment to fade out. */
  readonly #notes: readonly SampledNote[];
  readonly #order: NoteOrder;

  constructor(limit: number, sampleRate: number, order = new NoteOrder()) {
    this.#order = order;
    this.limit = limit;
    this.#notes = Array.from({ length: 2 * limit }, () => new SampledNote(sampleRate));
  }

  hasRoomFor(count: number): boolean {
    return hasRoomFor(count, this.limit, this.#notes);
  }

  /**
   * Finds a voice for a new note. When as many sound as may, one is stolen. A stolen voice that hasn't sounded yet needs
   * no fade-out and is free at once. Undefined while all the others are still fading out, and where a muted track
   * would have to steal from one that is heard: the new note is then left out.
   */
  take(owner: SampledNotes): SampledNote | undefined {
    let free: SampledNote | undefined;
    let oldest: SampledNote | undefined;
    let sounding = 0;
    for (const note of this.#notes) {
      if (note.isOver) free ??= note;
      if (note.isOver || note.isCut) continue;
      sounding++;
      if (!oldest || goesBefore(note, oldest)) oldest = note;
    }
    if (oldest && sounding >= this.limit) {
      if (owner.isUnheard && !oldest.owner?.isUnheard) return undefined;
      this.stolenCount++;
      if (!oldest.hasSounded) {
        oldest.owner?.drop(oldest);
        free ??= oldest;
      } else if (free) oldest.cut();
    }
    if (!free) return undefined;
    free.order = this.#order.next();
    free.owner = owner;
    return free;
  }
}

/** The notes that a track's sampler plays. */
export class SampledNotes {
  /** True while the track is muted or another one has the solo. */
  isUnheard = false;
  readonly #pool: SampledNotePool;
  /** Only the first `#count` are in use. The list never shrinks, so that it isn't allocated anew while it plays. */
  readonly #notes: SampledNote[] = [];
  #count = 0;

  constructor(pool: SampledNotePool) {
    this.#pool = pool;
  }

  /** False when the engine has no sampler voices at all. */
  start(
    voiceId: number,
    scope: VoiceScope,
    sample: InstrumentSample,
    layer: SamplerLayer,
    macros: SamplerMacros,
  ): boolean {
    // A note that still sounds under the same id is released first.
    this.release(voiceId, scope);
    const note = this.#pool.take(this);
    if (!note) return this.#pool.limit > 0;
    note.voiceId = voiceId;
    note.scope = scope;
    note.isOver = note.isReleased = note.isCut = note.hasSounded = false;
    note.voice.start(sample, layer, macros);
    this.#notes[this.#count++] = note;
    return true;
  }

  release(voiceId: number, scope: VoiceScope): void {
    for (let index = 0; index < this.#count; index++) {
      const note = this.#notes[index];
      if (note.voiceId === voiceId && note.scope === scope) note.release();
    }
  }

  /** All notes, or those of one scope. */
  releaseAll(scope?: VoiceScope): void {
    for (let index = 0; index < this.#count; index++) {
      if (isOfScope(this.#notes[index], scope)) this.#notes[index].release();
    }
  }

  /** Ends all notes, or those of one scope, within 5 ms and without a click. */
  cutAll(scope?: VoiceScope): void {
    for (let index = 0; index < this.#count; index++) {
      if (isOfScope(this.#notes[index], scope)) this.#notes[index].cut();
    }
  }

  /** Ends all notes without a fade. */
  clear(): void {
    for (let index = 0; index < this.#count; index++) this.#notes[index].isOver = true;
    this.#count = 0;
  }

  /** Gives up a voice that is needed for another note. */
  drop(dropped: SampledNote): void {
    dropped.isOver = true;
    let kept = 0;
    for (let index = 0; index < this.#count; index++) {
      if (this.#notes[index] !== dropped) this.#notes[kept++] = this.#notes[index];
    }
    this.#count = kept;
  }

  count(scope?: VoiceScope): number {
    let count = 0;
    for (let index = 0; index < this.#count; index++) if (isOfScope(this.#notes[index], scope)) count++;
    return count;
  }

  add({ left, right }: StereoBlock, from: number, to: number): void {
    let sounding = 0;
    for (let index = 0; index < this.#count; index++) {
      const note = this.#notes[index];
      note.hasSounded = true;
      note.isOver = !note.voice.render(left, right, from, to);
      if (!note.isOver) this.#notes[sounding++] = note;
    }
    this.#count = sounding;
  }
}

function isOfScope(note: SampledNote, scope: VoiceScope | undefined): boolean {
  return scope === undefined || note.scope === scope;
}
