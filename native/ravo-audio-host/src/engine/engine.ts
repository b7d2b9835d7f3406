import type {
  AudioEngineCommand,
  AudioEngineCommandBatch,
  AudioEngineConfig,
  CommandBatchResult,
  SampleBuffer as InlineSample,
  PlanContinuity,
  PlanTransportFence,
  VoiceScope,
} from "@corvane/agent/audioEngine";
import type { InstrumentSample } from "../sampler/samplerVoice.ts";
import { SynthVoicePool } from "../synth/voicePool.ts";
import { countBlocksAhead } from "./blocksAhead.ts";
import { executeCommand } from "./executeCommand.ts";
import { inlineSample } from "./inlineSample.ts";
import { LoadMeter } from "./load/loadMeter.ts";
import { RenderMonitor } from "./load/renderMonitor.ts";
import { Output } from "./master/output.ts";
import { BLOCK_FRAMES, type SampleBuffer } from "./parts.ts";
import type { PlannedTrack, PreparedPlan } from "./plan/preparePlan.ts";
import { Playback } from "./playback.ts";
import { describeEngine, type EngineDiagnostics } from "./readout/describeEngine.ts";
import { Focus } from "./readout/focus.ts";
import type { SharedVoices } from "./track/instrument.ts";
import { NoteOrder } from "./track/noteOrder.ts";
import { SampledNotePool } from "./track/sampledNotes.ts";
import type { Track, TrackFeed } from "./track/track.ts";
import { TrackList } from "./track/trackList.ts";

export interface EngineOptions {
  /** Counts milliseconds, to tell how much the parts cost. It has no part in the sound. */
  now?: () => number;
  /** Which tracks sound here, where others are rendered elsewhere. */
  plays?: (trackId: number) => boolean;
  /** False when only the tracks are wanted, and nobody hears them together. */
  mixes?: boolean;
  /** Where tracks come from that another thread plays beside this one. */
  feedOf?: (trackId: number) => TrackFeed | undefined;
  /** Several engines play one project together, so a start mustn't depend on what only one of them knows. */
  isShared?: boolean;
  /**
   * Hears of a track that has failed and is silent for a moment, while all others go on. Without it, rendering fails.
   */
  onTrackFailure?: (trackId: number, error: unknown) => void;
}

/** Costs are measured in one of so many blocks. */
const MEASURED_BLOCKS = 16;

const DEFAULT_SYNTH_VOICES = 128;

/**
 * Plays a project, live notes and previews. It knows no time but the frames that it makes, so what it is told at the
 * same frames always sounds the same.
 *
 * ```ts
 * const engine = new AudioEngine(config);
 * engine.addSample(sample);
 * engine.setPlan(preparePlan(plan, config.sampleRate));
 * engine.apply({ type: "set_transport", playing: true, positionBeats: 0 });
 * engine.render(left, right, 512);
 * ```
 */
export class AudioEngine {
  readonly sampleRate: number;
  readonly voices: SharedVoices;
  readonly tracks: TrackList;
  readonly playback: Playback;
  readonly output: Output;
  readonly load: LoadMeter;
  readonly samples = new Map<number, InstrumentSample>();
  /** Frames made so far: the time by which commands are scheduled. */
  clock = 0;
  blockCount = 0;
  /** The track whose details are shown; 0 for none. */
  focusId = 0;
  readonly focus: Focus;
  counts = newCounts();
  readonly #monitor: RenderMonitor;
  readonly #mixes: boolean;
  readonly #onTrackFailure: EngineOptions["onTrackFailure"];
  readonly #noteOrder = new NoteOrder();
  /** Blocks that will be asked for before the next command: they can be rendered in a row for each track. */
  #ordered = 0;
  /** Blocks that were rendered in a row, with how many of them have been mixed and what each has cost. */
  #made = 0;
  #heard = 0;
  #madeMs = 0;
  #blockFrames = 0;
  /** How many of them have been handed out. */
  #taken = 0;

  constructor(config: AudioEngineConfig, options: EngineOptions = {}) {
    const {
      now,
      plays = () => true,
      feedOf = () => undefined,
      mixes = true,
      isShared = false,
      onTrackFailure,
    } = options;
    this.#mixes = mixes;
    this.#onTrackFailure = onTrackFailure;
    const { sampleRate, maxVoices, maxSynthVoices = DEFAULT_SYNTH_VOICES } = config;
    const findSample = (bufferId: number) => this.samples.get(bufferId);
    this.sampleRate = sampleRate;
    this.#monitor = new RenderMonitor(now);
    this.voices = {
      sampleRate,
      synth: new SynthVoicePool(Math.ceil(maxSynthVoices), sampleRate, findSample, this.#noteOrder),
      sampled: new SampledNotePool(Math.ceil(maxVoices), sampleRate, this.#noteOrder),
      findSample,
      monitor: this.#monitor,
      beatsPerMinute: 120,
    };
    this.tracks = new TrackList(this.voices, plays, feedOf);
    this.playback = new Playback(this.tracks, sampleRate, isShared);
    this.output = new Output(sampleRate, this.#monitor);
    this.load = new LoadMeter(sampleRate);
    this.focus = new Focus(sampleRate);
  }

  /** Something sounds, or will without anything new. */
  get isSounding(): boolean {
    return this.tracks.all.some(({ isSounding }) => isSounding) || this.output.isSounding;
  }

  /** How much later the sound comes out than the transport is. */
  get latencyFrames(): number {
    const frames = this.tracks.all.filter(({ hasMixer }) => hasMixer).map((track) => track.latencyFrames);
    return (frames.length > 0 ? Math.min(...frames) : 0) + this.output.effects.latencyFrames;
  }

  /** Fills both channels, whatever their length: the sound does not depend on how much is asked for at a time. */
  render(left: Float32Array, right: Float32Array, frames: number): void {
    const { sound } = this.output;
    for (let done = 0; done < frames; ) {
      if (this.#taken === this.#blockFrames) this.renderBlock();
      const end = Math.min(frames, done + this.#blockFrames - this.#taken);
      for (; done < end; done++, this.#taken++) {
        left[done] = sound.left[this.#taken];
        right[done] = sound.right[this.#taken];
      }
    }
  }

  /**
   * Announces blocks that will be asked for without a command in between. Rendered in a row, they take half the time.
   */
  order(blocks: number): void {
    this.#ordered = blocks;
  }

  /** Makes the next block and leaves it in the output and the tracks. The answer is the number of its frames. */
  renderBlock(maxFrames = BLOCK_FRAMES): number {
    const monitor = this.#monitor;
    const begun = monitor.now();
    const frames = this.playback.begin(this.clock, maxFrames);
    const { frame } = this.playback;
    const tracksMs = this.#heard === this.#made ? this.#renderTracks(frames, frame) : 0;
    this.#enterBlock(0);
    // What others make is taken last, so that they can work meanwhile.
    for (const track of this.tracks.all) {
      if (track.isPlayed) track.turnTo(this.#heard);
      else this.#renderTrack(track, frames, this.clock, frame);
    }
    this.#heard++;
    if (this.#mixes) this.output.mix(this.tracks.all, frames, frame);
    this.playback.end(frames);
    this.tracks.dropGone();

    this.clock += frames;
    this.blockCount++;
    this.#blockFrames = frames;
    this.#taken = 0;
    if (monitor.hasClock && frames === BLOCK_FRAMES) this.load.add(monitor.now() - begun - tracksMs + this.#madeMs);
    return frames;
  }

  /** Those that are played here, perhaps for several blocks. The answer is how long it took. */
  #renderTracks(frames: number, frame: number | null): number {
    const begun = this.#monitor.now();
    const { all } = this.tracks;
    const isWhole = frames === BLOCK_FRAMES && this.#ordered > 1;
    this.#made = isWhole ? countBlocksAhead(this.#ordered, all, this.voices, this.playback, this.clock) : 1;
    this.#ordered -= this.#made;
    this.#heard = 0;
    this.#noteOrder.begin();
    for (const track of all) {
      if (!track.isPlayed) continue;
      for (let block = 0; block < this.#made; block++) {
        const framesGone = block * frames;
        this.#enterBlock(block);
        track.turnTo(block);
        this.#renderTrack(track, frames, this.clock + framesGone, frame === null ? null : frame + framesGone);
      }
    }
    const ms = this.#monitor.now() - begun;
    this.#madeMs = ms / this.#made;
    return ms;
  }

  #enterBlock(ahead: number) {
    const block = this.blockCount + ahead;
    this.#monitor.isMeasuring = this.#monitor.hasClock && block % MEASURED_BLOCKS === 0;
    this.#noteOrder.enterBlock(block);
  }

  #renderTrack(track: Track, frames: number, clock: number, frame: number | null) {
    try {
      track.render(frames, clock, track.isLeaving ? null : frame);
    } catch (error) {
      if (!this.#onTrackFailure) throw error;
      track.dropSound(frames);
      this.#monitor.brokenBlocks++;
      this.#onTrackFailure(track.id, error);
    }
  }

  /** Does what a command says; false when that is impossible. A file to be previewed comes along with its command. */
  apply(command: AudioEngineCommand, previewFile?: SampleBuffer): boolean {
    const isDone = executeCommand(this, command, previewFile);
    this.counts.accepted++;
    if (!isDone) this.counts.dropped++;
    return isDone;
  }

  applyBatch({ sequence, commands }: AudioEngineCommandBatch, previewFile?: SampleBuffer): CommandBatchResult {
    const droppedCommands = commands.filter((command) => !this.apply(command, previewFile)).length;
    this.counts.lastBatch = sequence;
    return {
      sequence,
      acceptedCommands: commands.length,
      executedCommands: commands.length - droppedCommands,
      droppedCommands,
    };
  }

  /** Takes the place of a sample with the same id for the notes to come. */
  addSample(sample: InstrumentSample): void {
    this.samples.set(sample.id, sample);
  }

  removeSample(id: number): void {
    this.samples.delete(id);
  }

  addInlineSample(buffer: InlineSample): boolean {
    const sample = inlineSample(buffer);
    if (sample) this.addSample(sample);
    return sample !== null;
  }

  /** Makes what tracks of a plan that is on its way will need. */
  prepareTracks(tracks: readonly Pick<PlannedTrack, "id" | "effects" | "instrument">[]): void {
    for (const track of tracks) this.tracks.get(track.id).prepare(track);
  }

  /** Tells that a plan is on its way, so that a start can wait for it. */
  expectPlan(fence: PlanTransportFence): void {
    this.playback.stamps.prepare(fence);
  }

  /** Changes over to a plan, or to none, at once. What was changed live stays. */
  setPlan(plan: PreparedPlan | null, fence?: PlanTransportFence): PlanContinuity {
    const begun = this.#monitor.now();
    const continuity = this.playback.setPlan(plan);
    this.output.setAutomation(plan?.masterGain ?? null);
    if (fence) this.playback.stamps.apply(fence);
    this.counts.lastReplace = continuity;
    this.counts.planInstalls++;
    this.counts.planInstallMs = this.#monitor.now() - begun;
    this.counts.planInstallPeakMs = Math.max(this.counts.planInstallPeakMs, this.counts.planInstallMs);
    return continuity;
  }

  /** Cuts voices of one scope, or of all. */
  kill(kind: "synth" | "sampled" | "all", scope: VoiceScope | undefined, resetTails: boolean): void {
    for (const track of this.tracks.all) {
      if (kind !== "sampled") track.instrument.cutSynth(scope);
      if (kind !== "synth") track.cutSampled(scope, this.playback.frame);
    }
    if (resetTails) this.playback.hush(this.clock);
  }

  /** Without a group, everything that waits for its time. */
  clearSchedule(groupId?: string): void {
    for (const track of this.tracks.all) track.schedule.clear(groupId);
  }

  /** Leaves no track, no plan and no note. The master, the output's effects and the samples stay. */
  reset(withCounts: boolean): void {
    this.playback.stop(this.clock);
    this.setPlan(null);
    this.tracks.clear();
    if (withCounts) this.resetCounts();
  }

  /** Gives its memory back. It must not be used any more. */
  release(): void {
    for (const track of this.tracks.all) track.release();
    this.output.release();
  }

  /** What there is to know of it right now. Looking changes nothing that is heard. */
  describe(): EngineDiagnostics {
    return describeEngine(this);
  }

  resetCounts(): void {
    const { lastBatch } = this.counts;
    this.counts = { ...newCounts(), lastBatch };
    this.load.reset();
    this.#monitor.rejectedNotes = this.#monitor.brokenBlocks = 0;
    this.voices.synth.stolenCount = this.voices.sampled.stolenCount = 0;
    this.output.meter.clear();
  }
}

function newCounts() {
  return {
    lastBatch: 0,
    accepted: 0,
    dropped: 0,
    late: 0,
    planInstalls: 0,
    planInstallMs: 0,
    planInstallPeakMs: 0,
    lastReplace: null as PlanContinuity | null,
  };
}
