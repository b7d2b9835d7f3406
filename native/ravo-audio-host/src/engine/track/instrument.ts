import type {
  SamplerVoiceLayer,
  SynthModulationDiagnostics,
  SynthPatchWire,
  SynthVoiceLayer,
  VoiceScope,
} from "@corvane/agent/audioEngine";
import { clampNumber } from "@corvane/sound-catalog";
import { Gain } from "../../dsp/gain.ts";
import { sumOf } from "../../dsp/sumOf.ts";
import { isSamplerMacro, type SamplerMacro, SamplerMacros } from "../../sampler/samplerMacros.ts";
import type { InstrumentSample, SamplerLayer } from "../../sampler/samplerVoice.ts";
import * as stretch from "../../synth/stretch.ts";
import { SynthTrack } from "../../synth/synthTrack.ts";
import type { SynthVoicePool } from "../../synth/voicePool.ts";
import type { RenderMonitor } from "../load/renderMonitor.ts";
import type { PlannedSound } from "../plan/plannedNotes.ts";
import { type StereoBlock, silence } from "../stereoBlock.ts";
import { frameReached } from "./joinSample.ts";
import type { PlannedNoteVoices } from "./notePlayer.ts";
import { RegionPlayer } from "./regionPlayer.ts";
import { type SampledNotePool, SampledNotes } from "./sampledNotes.ts";
import { Tone } from "./tone.ts";

/** What the tracks of an engine share. */
export interface SharedVoices {
  readonly sampleRate: number;
  readonly synth: SynthVoicePool;
  readonly sampled: SampledNotePool;
  /** Undefined for a sample that isn't there, or not yet: its notes are silent. */
  readonly findSample: (bufferId: number) => InstrumentSample | undefined;
  readonly monitor: RenderMonitor;
  /** The current tempo. */
  beatsPerMinute: number;
}

/** A voice that names no scope belongs to the playing project. */
export const DEFAULT_SCOPE: VoiceScope = "playback";

const GLIDE_SECONDS = 0.01;

/** Everything on a track that makes sound: sampler, synthesizer, recordings and a plain tone. */
export class Instrument implements PlannedNoteVoices {
  readonly regions: RegionPlayer;
  readonly #shared: SharedVoices;
  readonly #tone: Tone;
  readonly #notes: SampledNotes;
  readonly #macros: SamplerMacros;
  /** The values of the sampler's knobs as set by hand, which count again when automation lets go of them. */
  readonly macroValues = new Map<SamplerMacro, number>();
  /** Created when it is first needed: most tracks have another instrument. */
  #synth: SynthTrack | null = null;
  /** The patch that was sent last; null while the synthesizer has its default sound. */
  patch: SynthPatchWire | null = null;
  /** The position of the modulation wheel as set by hand, from 0 to 1. */
  modWheel = 0;
  /** The gains of two MIDI controllers, channel volume and expression. */
  readonly #controllerGains = [1, 1];
  readonly #gain = new Gain();
  /** The layer of a sample that begins in its middle. It is reused, so that nothing is allocated. */
  readonly #joined: SamplerLayer = { playbackRate: 1, isJoined: true };

  constructor(shared: SharedVoices) {
    this.#shared = shared;
    this.regions = new RegionPlayer(shared.sampleRate, shared.findSample);
    this.#tone = new Tone(shared.sampleRate);
    this.#notes = new SampledNotes(shared.sampled);
    this.#macros = new SamplerMacros(shared.sampleRate);
  }

  get synth(): SynthTrack {
    if (!this.#synth) {
      this.#synth = new SynthTrack(this.#shared.synth);
      this.#synth.isUnheard = this.#notes.isUnheard;
      this.followTempo();
    }
    return this.#synth;
  }

  /** To be told when the track is muted, or another one gets the solo: its notes then give way to others. */
  set isUnheard(isUnheard: boolean) {
    this.#notes.isUnheard = isUnheard;
    if (this.#synth) this.#synth.isUnheard = isUnheard;
  }

  /** Creates the synthesizer ahead of its first note, since that takes a moment. */
  prepareSynth(): void {
    void this.synth;
  }

  get isSounding(): boolean {
    return this.countSampled() + this.countSynth() > 0 || this.#tone.isSounding;
  }

  /** Counts the samples that sound. Recordings on the timeline are among them. */
  countSampled(scope?: VoiceScope): number {
    return this.#notes.count(scope) + (scope === undefined || scope === DEFAULT_SCOPE ? this.regions.count : 0);
  }

  countSynth(scope?: VoiceScope): number {
    return this.#synth?.countVoices(scope) ?? 0;
  }

  begin(id: number, sound: PlannedSound, framesGone: number): void {
    if (sound.kind === "synth") {
      const { frequencyHz, pitchMidi, velocity } = sound;
      this.#count(
        this.synth.noteOn({ voiceId: id, voiceScope: DEFAULT_SCOPE, frequencyHz, pitchMidi, velocity, pan: 0 }),
      );
      return;
    }
    const sample = this.#shared.findSample(sound.bufferId);
    if (!sample) return;
    let { layer } = sound;
    if (framesGone > 0) {
      const startFrame = frameReached(sample, layer, framesGone, this.#shared.sampleRate);
      if (startFrame === undefined) return;
      layer = Object.assign(this.#joined, layer, { startFrame });
    }
    this.#count(this.#notes.start(id, DEFAULT_SCOPE, sample, layer, this.#macros));
  }

  end(id: number, sound: PlannedSound): void {
    if (sound.kind === "synth") this.#synth?.noteOff(id, DEFAULT_SCOPE);
    else this.#notes.release(id, DEFAULT_SCOPE);
  }

  playSample(layer: SamplerVoiceLayer): void {
    const sample = this.#shared.findSample(layer.bufferId);
    if (!sample) return;
    this.#count(this.#notes.start(layer.voiceId, layer.voiceScope ?? DEFAULT_SCOPE, sample, layer, this.#macros));
  }

  /** A note that is played live brings its own patch. */
  playSynth(layer: SynthVoiceLayer): void {
    const pitchMidi = clampNumber(layer.pitchMidi, 0, 127, 69);
    const note = {
      voiceId: clampNumber(layer.voiceId, 0, Number.MAX_SAFE_INTEGER, 0),
      voiceScope: layer.voiceScope ?? DEFAULT_SCOPE,
      frequencyHz: clampNumber(layer.frequencyHz, 1, 50_000, 440 * 2 ** ((pitchMidi - 69) / 12)),
      pitchMidi,
      velocity: clampNumber(layer.velocity, 0, 1, 1),
      pan: clampNumber(layer.pan, -1, 1, 0),
    };
    this.#count(this.synth.noteOn(note, layer));
  }

  endSample(voiceId: number, scope = DEFAULT_SCOPE): void {
    this.#notes.release(voiceId, scope);
  }

  endSynth(voiceId: number, scope = DEFAULT_SCOPE): void {
    this.#synth?.noteOff(voiceId, scope);
  }

  releaseSampled(scope?: VoiceScope): void {
    this.#notes.releaseAll(scope);
  }

  releaseSynth(scope?: VoiceScope): void {
    this.#synth?.releaseAll(scope);
  }

  cutSampled(scope?: VoiceScope): void {
    this.#notes.cutAll(scope);
  }

  cutSynth(scope?: VoiceScope): void {
    this.#synth?.cutAll(scope);
  }

  /** Gives all voices back at once, without a fade. */
  clear(): void {
    this.#notes.clear();
    this.#synth?.clear();
    this.regions.clear();
    this.#macros.clear();
    // Rendering leaves these empty, unless a voice fails in the middle of it.
    stretch.middle.fill(0);
    stretch.side.fill(0);
  }

  setTone(settings: Parameters<Tone["set"]>[0]): void {
    this.#tone.set(settings);
  }

  setPatch(patch: SynthPatchWire, rampMs: number): void {
    this.patch = patch;
    this.synth.setPatch(patch, clampNumber(rampMs, 0, 1000, 0));
  }

  /** From 0 to 1. */
  setModWheel(value: number): void {
    this.modWheel = clampNumber(value, 0, 1, 0);
    this.synth.setModWheel(this.modWheel);
  }

  /** From -1 to 1. */
  setPitchBend(value: number): void {
    this.synth.setPitchBend(clampNumber(value, -1, 1, 0));
  }

  /** Turns one of the sampler's knobs. False when there is no such knob. */
  setMacro(param: string, value: number, rampMs: number): boolean {
    if (!isSamplerMacro(param)) return false;
    this.macroValues.set(param, value);
    this.#macros.set(param, value, rampMs);
    return true;
  }

  /** Without a value, the one that was set by hand counts again. */
  automate(param: string, value: number | undefined): void {
    if (isSamplerMacro(param)) {
      // While nothing is heard, the value holds at once. With a glide, the first note after a start would begin with
      // the value that was set by hand.
      const glideMs = this.isSounding ? 1000 * GLIDE_SECONDS : 0;
      this.#macros.set(param, value ?? this.macroValues.get(param) ?? Number.NaN, glideMs);
    } else this.synth.automate(param, value);
  }

  /** `value` goes from 0 to 127, as keyboards send it. */
  automateController(controller: number, value: number | undefined): void {
    if (controller === 1) {
      this.synth.setModWheel(value === undefined ? this.modWheel : value / 127);
      return;
    }
    this.#controllerGains[controller === 7 ? 0 : 1] = value === undefined ? 1 : value / 127;
    const level = this.#controllerGains[0] * this.#controllerGains[1];
    this.#gain.glideTo(level, this.isSounding ? GLIDE_SECONDS * this.#shared.sampleRate : 0);
  }

  describeModulation(trackId: number): SynthModulationDiagnostics | undefined {
    return this.#synth?.describeModulation(trackId);
  }

  followTempo(): void {
    this.#synth?.setTempo(this.#shared.beatsPerMinute);
  }

  /** To be called when the transport starts or jumps. */
  locate(seconds: number, beats: number): void {
    this.#synth?.locate(seconds, beats);
  }

  /** Adds its sound to a block of silence. `frame` is that of the timeline; null while the transport stands still. */
  add(block: StereoBlock, from: number, to: number, frame: number | null): void {
    this.#notes.add(block, from, to);
    this.#macros.process(block.left, block.right, from, to);
    this.#synth?.render(block.left, block.right, from, to);
    if (frame === null) this.regions.addSounding(block, from, to);
    else this.regions.add(block, from, to, frame);
    this.#tone.add(block, from, to);
    this.#check(block, from, to);
    this.#gain.process(block.left, block.right, from, to);
  }

  /** Cuts all voices when their sum isn't a number, since it doesn't tell which of them has failed. */
  #check(block: StereoBlock, from: number, to: number) {
    if (Number.isFinite(sumOf(block.left, block.right, from, to))) return;
    this.#shared.monitor.brokenBlocks++;
    this.cutSampled();
    this.cutSynth();
    this.#macros.clear();
    silence(block, from, to);
  }

  #count(hasVoice: boolean) {
    if (!hasVoice) this.#shared.monitor.rejectedNotes++;
  }
}
