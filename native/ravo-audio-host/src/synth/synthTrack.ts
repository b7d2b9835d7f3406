import type { SynthModulationDiagnostics, SynthPatchWire, VoiceScope } from "@corvane/agent/audioEngine";
import { Lfo } from "./lfo.ts";
import { describeModulation } from "./modulationReadout.ts";
import { AT, automatedPlace, PARAMETER_COUNT, playedValue } from "./parameters.ts";
import { newSynthSettings, readSynthPatch, type SynthSettings } from "./settings.ts";
import type { SynthNote, SynthVoice } from "./voice.ts";
import type { SynthVoicePool } from "./voicePool.ts";

/** A patch that changes under a sounding note would click if it did so faster. */
const SHORTEST_GLIDE_MS = 10;
/** The steps of a wheel's messages would be heard. */
const WHEEL_GLIDE_MS = 10;
/** Automation comes anew with every block, and must not lag behind. */
const AUTOMATION_GLIDE_MS = 5;

/** The synthesizer of one track: its patch, its controllers and the notes that it plays. */
export class SynthTrack {
  readonly #pool: SynthVoicePool;
  readonly #patch = newSynthSettings();
  /** What automation and controllers put in the place of the patch's values; not a number where they don't. */
  readonly #overlay = new Float64Array(PARAMETER_COUNT).fill(Number.NaN);
  readonly #played = newSynthSettings();
  readonly #playedByNote = newSynthSettings();

  /** They go on without notes, so that each note finds them where the others do. */
  readonly #lfo1: Lfo;
  readonly #lfo2: Lfo;

  /** Only the first ones are in use: a list that shrank and grew would be made anew while playing. */
  readonly #voices: SynthVoice[] = [];
  #voiceCount = 0;

  constructor(pool: SynthVoicePool) {
    this.#pool = pool;
    this.#lfo1 = new Lfo("lfo1", this.#played.parameters, pool.sampleRate);
    this.#lfo2 = new Lfo("lfo2", this.#played.parameters, pool.sampleRate);
  }

  /** The notes that sound go over to the new patch too. */
  setPatch(patch: SynthPatchWire, rampMs: number) {
    readSynthPatch(patch, this.#patch);
    this.#lay(this.#patch, this.#played);
    const frames = this.#framesOf(Math.max(rampMs, SHORTEST_GLIDE_MS));
    for (let index = 0; index < this.#voiceCount; index++) this.#voices[index].glideTo(this.#played, frames);
  }

  /** Sets a parameter by its path, such as "filter.cutoffHz"; without a value the patch's own holds again. */
  automate(path: string, value: number | undefined) {
    const place = automatedPlace(path);
    if (place !== undefined)
      this.#set(place, value === undefined ? Number.NaN : playedValue(place, value), AUTOMATION_GLIDE_MS);
  }

  /** From 0 to 1. */
  setModWheel(value: number) {
    this.#set(AT.modWheel, value, WHEEL_GLIDE_MS);
  }

  /** From -1 to 1. */
  setPitchBend(value: number) {
    this.#set(AT.pitchBend, value, WHEEL_GLIDE_MS);
  }

  setTempo(beatsPerMinute: number) {
    this.#set(AT.tempo, beatsPerMinute, 0);
  }

  /** To be called when the transport starts or jumps: LFOs that run with it then do so too, for the notes to come. */
  locate(seconds: number, beats: number) {
    this.#lfo1.locate(seconds, beats);
    this.#lfo2.locate(seconds, beats);
  }

  /** False when there are no voices at all. A note that is played live may bring its own patch. */
  noteOn(note: SynthNote, patch?: SynthPatchWire): boolean {
    // Only one of two notes of the same name would get its note-off.
    this.noteOff(note.voiceId, note.voiceScope);
    const voice = this.#pool.take(this);
    if (!voice) return this.#pool.limit > 0;
    if (patch) {
      readSynthPatch(patch, this.#playedByNote);
      this.#lay(this.#playedByNote, this.#playedByNote);
    }
    voice.start(note, patch ? this.#playedByNote : this.#played, this.#lfo1, this.#lfo2);
    this.#voices[this.#voiceCount++] = voice;
    return true;
  }

  noteOff(voiceId: number, scope?: VoiceScope) {
    for (let index = 0; index < this.#voiceCount; index++) {
      const voice = this.#voices[index];
      if (!voice.isReleased && voice.note.voiceId === voiceId && voice.note.voiceScope === scope) voice.release();
    }
  }

  /** Releases all notes, or those of one scope. */
  releaseAll(scope?: VoiceScope) {
    for (let index = 0; index < this.#voiceCount; index++) {
      if (isOfScope(this.#voices[index], scope)) this.#voices[index].release();
    }
  }

  /** Ends all notes, or those of one scope, within 5 ms and without a click. */
  cutAll(scope?: VoiceScope) {
    for (let index = 0; index < this.#voiceCount; index++) {
      if (isOfScope(this.#voices[index], scope)) this.#voices[index].cut();
    }
  }

  /** Gives all voices back without a fade, for a track that won't be rendered again. */
  clear() {
    for (let index = 0; index < this.#voiceCount; index++) this.#voices[index].isOver = true;
    this.#voiceCount = 0;
  }

  /** Gives one voice back. */
  drop(dropped: SynthVoice) {
    dropped.isOver = true;
    let kept = 0;
    for (let index = 0; index < this.#voiceCount; index++) {
      if (this.#voices[index] !== dropped) this.#voices[kept++] = this.#voices[index];
    }
    this.#voiceCount = kept;
  }

  countVoices(scope?: VoiceScope): number {
    let count = 0;
    for (let index = 0; index < this.#voiceCount; index++) if (isOfScope(this.#voices[index], scope)) count++;
    return count;
  }

  /** Adds the notes to both channels. It has to be called without notes too, for the LFOs that go on. */
  render(left: Float32Array, right: Float32Array, from: number, to: number) {
    this.#lfo1.advance(to - from);
    this.#lfo2.advance(to - from);
    let sounding = 0;
    for (let index = 0; index < this.#voiceCount; index++) {
      const voice = this.#voices[index];
      if (voice.render(left, right, from, to)) this.#voices[sounding++] = voice;
    }
    this.#voiceCount = sounding;
  }

  /** For the editor's displays: of the newest note that is held, or else of the newest that sounds. */
  describeModulation(trackId: number): SynthModulationDiagnostics | undefined {
    const voices = this.#voices.slice(0, this.#voiceCount);
    const shown = voices.findLast((voice) => !voice.isReleased) ?? voices.at(-1);
    return shown && describeModulation(shown, trackId);
  }

  #set(place: number, value: number, rampMs: number) {
    this.#overlay[place] = value;
    const played = Number.isNaN(value) ? this.#patch.parameters[place] : value;
    this.#played.parameters[place] = played;
    const frames = this.#framesOf(rampMs);
    for (let index = 0; index < this.#voiceCount; index++) this.#voices[index].glide(place, played, frames);
  }

  #lay(patch: SynthSettings, into: SynthSettings) {
    into.routes.set(patch.routes);
    for (let place = 0; place < PARAMETER_COUNT; place++) {
      const value = this.#overlay[place];
      into.parameters[place] = Number.isNaN(value) ? patch.parameters[place] : value;
    }
  }

  #framesOf(rampMs: number): number {
    return (rampMs / 1000) * this.#pool.sampleRate;
  }
}

function isOfScope(voice: SynthVoice, scope: VoiceScope | undefined): boolean {
  return scope === undefined || voice.note.voiceScope === scope;
}
