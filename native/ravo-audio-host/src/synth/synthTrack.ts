import type { SynthModulationDiagnostics, SynthPatchWire, VoiceScope } from "@corvane/agent/audioEngine";
import { Lfo } from "./lfo.ts";
import { describeModulation } from "./modulationReadout.ts";
import { AT, automatedPlace, PARAMETER_COUNT, playedValue } from "./parameters.ts";
import { newSynthSettings, readSynthPatch, type SynthSettings } from "./settings.ts";
import type { SynthNote, SynthVoice } from "./voice.ts";
import type { SynthVoicePool } from "./voicePool.ts";

/** When the patch changes, notes that are sounding take at least this long to follow, or they would click. */
const SHORTEST_GLIDE_MS = 10;
/** Pitch and modulation wheels send their position in steps, which this glide smooths. */
const WHEEL_GLIDE_MS = 10;
/** Automation sends new values all the time, so a longer glide would lag behind. */
const AUTOMATION_GLIDE_MS = 5;

/** The synthesizer of one track: its patch, its controllers and the notes that it plays. */
export class SynthTrack {
  /** True while the track is muted or another one has the solo. */
  isUnheard = false;
  readonly #pool: SynthVoicePool;
  readonly #patch = newSynthSettings();
  /** The values that automation and controllers put in place of the patch's own; NaN where they don't. */
  readonly #overlay = new Float64Array(PARAMETER_COUNT).fill(Number.NaN);
  readonly #played = newSynthSettings();
  readonly #playedByNote = newSynthSettings();

  /** The track's own LFOs run on without notes. Notes that don't retrigger their LFOs join in with them. */
  readonly #lfo1: Lfo;
  readonly #lfo2: Lfo;

  /**
   * Only the first `#voiceCount` are in use. The list never shrinks, so that it isn't allocated anew while it plays.
   */
  readonly #voices: SynthVoice[] = [];
  #voiceCount = 0;

  constructor(pool: SynthVoicePool) {
    this.#pool = pool;
    this.#lfo1 = new Lfo("lfo1", this.#played.parameters, pool.sampleRate);
    this.#lfo2 = new Lfo("lfo2", this.#played.parameters, pool.sampleRate);
  }

  /** Notes that are sounding glide to the new patch too. */
  setPatch(patch: SynthPatchWire, rampMs: number) {
    readSynthPatch(patch, this.#patch);
    this.#lay(this.#patch, this.#played);
    const frames = this.#framesOf(Math.max(rampMs, SHORTEST_GLIDE_MS));
    for (let index = 0; index < this.#voiceCount; index++) this.#voices[index].glideTo(this.#played, frames);
  }

  /**
   * Automates a parameter, given its path, such as "filter.cutoffHz". Without a value, the patch's own counts again.
   */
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

  /**
   * To be called when the transport starts or jumps: the track's LFOs go to where they would be if they had run since
   * the song's start. Only new notes follow them there.
   */
  locate(seconds: number, beats: number) {
    this.#lfo1.locate(seconds, beats);
    this.#lfo2.locate(seconds, beats);
  }

  /** False when the engine has no synthesizer voices at all. A note that is played live may bring its own patch. */
  noteOn(note: SynthNote, patch?: SynthPatchWire): boolean {
    // A note that still sounds under the same id is released first.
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

  /** Ends all notes without a fade, for a track that won't be rendered again. */
  clear() {
    for (let index = 0; index < this.#voiceCount; index++) this.#voices[index].isOver = true;
    this.#voiceCount = 0;
  }

  /** Gives up a voice that is needed for another note. */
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

  /** Adds the notes' sound to both channels. To be called even without notes, since the LFOs run on. */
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

  /** The modulation that the editor displays: that of the newest held note, or else of the newest one that sounds. */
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
