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
import { silence } from "./stereoBlock.ts";
import type { SharedVoices } from "./track/instrument.ts";
import { NoteOrder } from "./track/noteOrder.ts";
import { SampledNotePool } from "./track/sampledNotes.ts";
import type { Track, TrackFeed } from "./track/track.ts";
import { TrackList } from "./track/trackList.ts";

export interface EngineOptions {
  /** A clock in milliseconds, which measures what the parts cost. The sound doesn't depend on it. */
  now?: () => number;
  /** Which tracks this engine renders, where other threads render the rest. */
  plays?: (trackId: number) => boolean;
  /** False when only the single tracks are wanted, and no mix. */
  mixes?: boolean;
  /** Gives the sound of tracks that another thread renders. */
  feedOf?: (trackId: number) => TrackFeed | undefined;
  /** True where several engines play one project together: a start mustn't depend on what only one of them knows. */
  isShared?: boolean;
  /**
   * Called when a track has failed: it is silent for a moment, while all others go on. Without this callback, rendering
   * fails.
   */
  onTrackFailure?: (trackId: number, error: unknown) => void;
}

/** Costs are measured in one of so many blocks. */
const MEASURED_BLOCKS = 16;

const DEFAULT_SYNTH_VOICES = 128;

/**
 * Plays a project, live notes and previews. Its only clock is the number of frames that it has rendered, so the same
 * commands at the same frames always sound the same.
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
  /** How many frames have been rendered so far. Commands are scheduled by this clock. */
  clock = 0;
  blockCount = 0;
  /** The track whose details are displayed; 0 for none. */
  focusId = 0;
  readonly focus: Focus;
  counts = newCounts();
  readonly #monitor: RenderMonitor;
  readonly #mixes: boolean;
  readonly #onTrackFailure: EngineOptions["onTrackFailure"];
  readonly #noteOrder = new NoteOrder();
  /** How many blocks will be asked for before the next command. They can be rendered in a row for each track. */
  #ordered = 0;
  /**
   * The blocks that have been rendered in a row: how many there are, how many have been mixed, and what each has cost.
   */
  #made = 0;
  #heard = 0;
  #madeMs = 0;
  #blockFrames = 0;
  /** How many frames of the latest block have been handed out. */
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

  /** True while something sounds, or will without a further command. */
  get isSounding(): boolean {
    return this.tracks.all.some(({ isSounding }) => isSounding) || this.output.isSounding;
  }

  /** True while rendering makes nothing but silence and changes nothing, which only a command can end. */
  get isIdle(): boolean {
    if (!this.playback.isSettled || this.isSounding || !this.output.meter.isStill) return false;
    return this.tracks.all.every(
      ({ isLeaving, schedule, meter }) => !isLeaving && schedule.count === 0 && meter.isStill,
    );
  }

  /** How far the output is behind the transport. */
  get latencyFrames(): number {
    return this.tracks.latencyFrames + this.output.effects.latencyFrames;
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
   * Announces how many blocks will be asked for without a command in between. Rendered in a row, they take half the
   * time.
   */
  order(blocks: number): void {
    this.#ordered = blocks;
  }

  /** Renders the next block into the output and the tracks, and returns how many frames it has. */
  renderBlock(maxFrames = BLOCK_FRAMES): number {
    const monitor = this.#monitor;
    const begun = monitor.now();
    const frames = this.playback.begin(this.clock, maxFrames);
    const { frame } = this.playback;
    const tracksMs = this.#heard === this.#made ? this.#renderTracks(frames, frame) : 0;
    this.#enterBlock(0);
    // Tracks that other threads render are taken last, which gives those threads time.
    for (const track of this.tracks.all) {
      if (track.isPlayed) track.turnTo(this.#heard);
      else this.#renderTrack(track, frames, this.clock, frame);
    }
    this.#heard++;
    if (this.#mixes) {
      if (frame !== null) this.output.metronome.follow(this.playback.transport, frames, this.tracks.latencyFrames);
      this.output.mix(this.tracks, frames, frame, this.playback.transport);
    }
    this.playback.end(frames);
    this.tracks.dropGone();

    this.clock += frames;
    this.blockCount++;
    this.#blockFrames = frames;
    this.#taken = 0;
    if (monitor.hasClock && frames === BLOCK_FRAMES) this.load.add(monitor.now() - begun - tracksMs + this.#madeMs);
    return frames;
  }

  /** Lets time pass in place of rendering so many blocks while it is idle. */
  skipBlocks(blocks: number): void {
    this.clock += blocks * BLOCK_FRAMES;
    this.blockCount += blocks;
    this.load.rest(blocks);
    silence(this.output.sound, 0, BLOCK_FRAMES);
  }

  /** Renders the tracks that are played here, perhaps for several blocks, and returns how long it took. */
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
      track.render(frames, clock, track.isLeaving ? null : frame, this.playback.transport);
    } catch (error) {
      if (!this.#onTrackFailure) throw error;
      track.dropSound(frames);
      this.#monitor.brokenBlocks++;
      this.#onTrackFailure(track.id, error);
    }
  }

  /** Carries out a command; false when that is impossible. A file to be previewed comes along with its command. */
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

  /** Adds a sample. New notes play it in place of any earlier one with the same id. */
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

  /** Makes the effects and instruments for a plan that is on its way. */
  prepareTracks(tracks: readonly Pick<PlannedTrack, "id" | "effects" | "instrument">[]): void {
    for (const track of tracks) this.tracks.get(track.id).prepare(track);
  }

  /** Tells that a plan is on its way, so that a start can wait for it. */
  expectPlan(fence: PlanTransportFence): void {
    this.playback.stamps.prepare(fence);
  }

  /** Changes over to a plan, or to none, at once. Settings that were changed live stay. */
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

  /** Cancels the scheduled commands of a group, or all of them. */
  clearSchedule(groupId?: string): void {
    for (const track of this.tracks.all) track.schedule.clear(groupId);
  }

  /** Removes the plan, all tracks and their notes. The master, its effects and the samples stay. */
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

  /** The diagnostics of the engine. Reading them changes nothing that is heard. */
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
