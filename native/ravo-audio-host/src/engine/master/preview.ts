import { PREVIEW_MAX_GAIN, type PreviewStartCommand, type SidecarDiagnostics } from "@corvane/agent/audioEngine";
import { clampNumber } from "@corvane/sound-catalog";
import { SynthVoicePool } from "../../synth/voicePool.ts";
import type { RenderMonitor } from "../load/renderMonitor.ts";
import type { SampleBuffer } from "../parts.ts";
import { type PlannedNotes, planNotes } from "../plan/plannedNotes.ts";
import { newStereoBlock, type StereoBlock, silence } from "../stereoBlock.ts";
import { beatsPerBar } from "../tempoMap.ts";
import { Fader } from "../track/fader.ts";
import { Instrument } from "../track/instrument.ts";
import { NotePlayer } from "../track/notePlayer.ts";
import { SampledNotePool } from "../track/sampledNotes.ts";
import { PREVIEW_PATCH } from "./previewPatch.ts";

const MAX_SYNTH_VOICES = 32;
/** How many files may sound at once: the newest one, and others that are fading out. */
const MAX_FILES = 4;

const MIN_TEMPO = 20;
const MAX_TEMPO = 300;

/** Plays a file, or the notes of one, beside the project. */
export class Preview {
  startId = 0;
  readonly #sampleRate: number;
  readonly #instrument: Instrument;
  readonly #player: NotePlayer;
  readonly #fader: Fader;
  readonly #sound = newStereoBlock();
  #file: SampleBuffer | undefined;
  #state: "idle" | "waiting" | "playing" = "idle";
  #waitFrames = 0;
  #frame = 0;
  #length = 0;
  #isLoop = false;

  constructor(sampleRate: number, monitor: RenderMonitor) {
    this.#sampleRate = sampleRate;
    this.#instrument = new Instrument({
      sampleRate,
      synth: new SynthVoicePool(MAX_SYNTH_VOICES, sampleRate, () => undefined),
      sampled: new SampledNotePool(MAX_FILES, sampleRate),
      findSample: () => this.#file,
      monitor,
      beatsPerMinute: 120,
    });
    this.#instrument.setPatch(PREVIEW_PATCH, 0);
    this.#player = new NotePlayer(this.#instrument);
    this.#fader = new Fader(sampleRate);
  }

  /** A preview that ends by itself stays "playing" until the last of it has been heard. */
  get state(): NonNullable<SidecarDiagnostics["preview"]>["state"] {
    return this.#state;
  }

  /** True while something of the preview is heard, or will be. */
  get isSounding(): boolean {
    return this.#state !== "idle" || this.#instrument.isSounding;
  }

  /** Takes the place of the preview before. `waitFrames` is the time until the next bar of the music. */
  start(command: PreviewStartCommand, file: SampleBuffer | undefined, waitFrames: number): void {
    this.stop();
    const framesPerBeat = (60 / clampNumber(command.tempo, MIN_TEMPO, MAX_TEMPO, 120)) * this.#sampleRate;
    const notes = command.notes ? this.#notesOf(command.notes, framesPerBeat) : this.#noteOf(file!);
    const lastEnd = notes.ends.reduce((last, end) => Math.max(last, end), 0);
    this.#file = file;
    this.#length = lastEnd;
    if (command.notes) {
      const framesPerBar = beatsPerBar(command.timeSignature) * framesPerBeat;
      // Without a given length, a loop lasts until the end of its last bar.
      const wholeBars = Math.ceil(lastEnd / framesPerBar) * framesPerBar;
      this.#length = Math.round(command.lengthBeats ? command.lengthBeats * framesPerBeat : wholeBars);
    }
    this.#isLoop = command.loop && this.#length > 0;
    this.#player.setNotes(notes, null, { continued: 0, retriggered: 0, released: 0, started: 0 });
    this.#player.locate(0);
    this.#frame = 0;
    this.#waitFrames = waitFrames;
    this.#state = waitFrames > 0 ? "waiting" : "playing";
    this.startId = command.startId ?? 0;
  }

  stop(): void {
    this.#player.forget();
    this.#instrument.cutSampled();
    this.#instrument.cutSynth();
    this.#state = "idle";
  }

  setGain(gain: number): void {
    this.#fader.set({ gain: clampNumber(gain, 0, PREVIEW_MAX_GAIN, 0) }, 0);
  }

  add(block: StereoBlock, frames: number): void {
    if (!this.isSounding) return;
    const sound = this.#sound;
    silence(sound, 0, frames);
    for (let from = 0; from < frames; ) {
      const to = this.#playUntil(from, frames);
      this.#instrument.add(sound, from, to, null);
      from = to;
    }
    this.#fader.process(sound, 0, frames);
    for (let frame = 0; frame < frames; frame++) {
      block.left[frame] += sound.left[frame];
      block.right[frame] += sound.right[frame];
    }
  }

  /** Plays what is due, and returns the frame up to which nothing else is. */
  #playUntil(from: number, to: number): number {
    if (this.#state === "idle") return to;
    if (this.#waitFrames > 0) {
      const wait = Math.min(this.#waitFrames, to - from);
      this.#waitFrames -= wait;
      return from + wait;
    }
    this.#state = "playing";
    if (this.#frame >= this.#length) {
      if (this.#isLoop) {
        this.#frame = 0;
        this.#player.locate(0);
      } else if (!this.#instrument.isSounding) {
        this.#state = "idle";
        return to;
      }
    }
    this.#player.play(this.#frame);
    const untilEnd = this.#frame < this.#length ? this.#length - this.#frame : to - from;
    const frames = Math.min(to - from, this.#player.framesToNext(this.#frame), untilEnd);
    this.#frame += frames;
    return from + frames;
  }

  #notesOf(notes: NonNullable<PreviewStartCommand["notes"]>, framesPerBeat: number): PlannedNotes {
    const events = notes.map(([pitch, velocity, startBeats, durationBeats], index) => ({
      kind: "synth" as const,
      eventId: `${index}`,
      key: `${index}`,
      voiceId: index,
      pitch,
      startBeats,
      durationBeats,
      velocity,
      frequencyHz: 440 * 2 ** ((pitch - 69) / 12),
    }));
    const lane = { clipId: "preview", contentOffsetBeats: 0, startBeat: 0, lengthBeats: 0, events };
    return planNotes([lane], (beat) => Math.round(beat * framesPerBeat));
  }

  /** A sound file is played as one long note. */
  #noteOf({ channels, frameCount, sampleRate }: SampleBuffer): PlannedNotes {
    const envelope = { delayMs: 0, attackMs: 0, holdMs: 0, decayMs: 0, sustain: 1, releaseMs: 0 };
    // A sampler divides a mono file between both sides. Raised, it is as loud as on an audio track.
    const gain = channels.length === 1 ? Math.SQRT2 : 1;
    const layer = { playbackRate: 1, gain, loopStartFrame: null, loopEndFrame: null, envelope };
    return {
      starts: Float64Array.of(0),
      ends: Float64Array.of(Math.round((frameCount / sampleRate) * this.#sampleRate)),
      ids: Float64Array.of(1),
      sounds: Uint32Array.of(0),
      palette: [{ kind: "sampler", bufferId: 0, isRelease: false, layer }],
    };
  }
}
