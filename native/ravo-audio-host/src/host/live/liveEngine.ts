import type {
  AudioEngineCommandBatch,
  AudioEngineConfig,
  CommandBatchResult,
  PlanContinuity,
  PlanTransportFence,
  TakeStart,
} from "@corvane/agent/audioEngine";
import { AudioEngine, type EngineOptions } from "../../engine/engine.ts";
import { BLOCK_FRAMES, type SampleBuffer } from "../../engine/parts.ts";
import type { PreparedPlan } from "../../engine/plan/preparePlan.ts";
import type { EngineDiagnostics } from "../../engine/readout/describeEngine.ts";
import { beatAt, type TempoMap, tempoAt } from "../../engine/tempoMap.ts";
import type { InstrumentSample } from "../../sampler/samplerVoice.ts";
import { collectGarbage, MAX_DROPPED_BYTES } from "../device/collectGarbage.ts";
import { CoreShare } from "./coreShare.ts";
import { engineFrom, stateOf } from "./engineState.ts";
import { CROWDED_LEAD_FRAMES, Pace } from "./pace.ts";
import { Rehearsal } from "./rehearsal.ts";
import { RenderLead } from "./renderLead.ts";
import { SilentCard } from "./silentCard.ts";
import {
  framesAhead,
  framesBetween,
  isFed,
  lackingFrames,
  resetDropouts,
  type SoundRing,
  setFed,
  underruns,
  writeSound,
  writtenFrames,
} from "./soundRing.ts";
import type { HelperLine } from "./tracks/trackHelper.ts";
import { TrackHelpers } from "./tracks/trackHelpers.ts";

interface OpenOutput {
  /** The least that the engine renders ahead. */
  leadFrames: number;
  /** There is no sound card, so a `SilentCard` empties the ring. */
  isSilent: boolean;
}

/**
 * A large song's dropouts aren't to delay what is played by hand in a small one. What others have led to counts for all
 * of them: a song that turns out to be crowded only while it plays would get more sound ahead then, and leave the
 * metronome behind at every start.
 */
interface RenderLeads {
  readonly usual: RenderLead;
  readonly large: RenderLead;
}

export interface LiveDiagnostics extends EngineDiagnostics {
  leadSeconds: number;
  /** What the engine's thread uses of a core. */
  coreShare: number;
  takeStart: TakeStart | null;
}

type LiveOptions = Required<Pick<EngineOptions, "now" | "onTrackFailure">>;

/** After a request, there may be something to do for so long that only a helper knows of: a note that is still to begin. */
const AWAKE_SECONDS = 2;
/** With many tracks, it takes a while to see that there is nothing to do. */
const IDLE_LOOK_SECONDS = 0.2;

/** The fewest blocks that are rendered before the engine looks for new requests, while it needs any. */
const BLOCKS_AT_A_TIME = 4;

/** The engine in real time: it keeps the ring filled, a little ahead of the sound card that empties it. */
export class LiveEngine {
  #engine: AudioEngine;
  #config: AudioEngineConfig;
  readonly #helpers = new TrackHelpers();
  readonly #ring: SoundRing;
  readonly #options: LiveOptions;
  #leads: RenderLeads | null = null;
  #silentCard: SilentCard | null = null;
  #underruns = 0;
  /** Nothing has to be rendered until something is asked for. */
  isIdle = false;
  /** On the engine's clock: when to see next whether there is anything to do. */
  #idleLookSeconds = 0;
  /** Meanwhile, the helpers' clocks stand still. */
  #skippedBlocks = 0;
  readonly #pace = new Pace();
  readonly #coreShare = new CoreShare();
  #rehearsal: Rehearsal | null = null;
  /** The kinds of tracks that have been rehearsed, as `Rehearsal` names them. */
  readonly #rehearsed = new Set<string>();
  /** The size of all samples that were removed since memory was cleared. */
  #droppedBytes = 0;
  /** The installed plan, and its fence; that is undefined after a reset. */
  #plan: PreparedPlan | null = null;
  #fence: PlanTransportFence | undefined;
  /** The tracks that each helper is to play as soon as nothing is heard. */
  #nextGroups: TrackHelpers["groups"] | null = null;
  /**
   * A recording's beginning: a frame of the engine's clock, and its place on the timeline as that was then. `lacking`
   * are the frames that the card had done without, as far as the song has made up for them.
   */
  #take: {
    clock: number;
    delaySeconds: number;
    lacking: number;
    place?: { seconds: number; tempo: TempoMap };
  } | null = null;

  constructor(ring: SoundRing, config: AudioEngineConfig, options: LiveOptions) {
    this.#ring = ring;
    this.#options = options;
    this.#config = config;
    this.#engine = new AudioEngine(config, options);
  }

  get isPlaying(): boolean {
    return this.#engine.playback.transport.isPlaying;
  }

  get isOpen(): boolean {
    return this.#leads !== null;
  }

  /** The longest wait for news of the ring. A silent card gives none, so the ring is looked at more often. */
  get patienceMs(): number {
    return this.#silentCard ? 2 : 20;
  }

  /** Renders a few blocks if the ring needs them. False when it needs more right away. */
  play(): boolean {
    if (!this.#leads) return true;
    this.#silentCard?.take(this.#options.now());
    this.#adaptLead(this.#leads);
    this.#pace.follow(this.#engine.load.share, this.isPlaying);
    if (this.isIdle || this.#becomesIdle()) {
      while (framesAhead(this.#ring) < this.#leadFrames) this.#skipBlock();
      setFed(this.#ring, true);
      return true;
    }
    const ordered = this.#pace.blocksFor(this.#leadFrames - framesAhead(this.#ring), this.#leadFrames);
    if (ordered > 0) {
      this.#helpers.order(ordered);
      this.#engine.order(ordered);
    }
    for (let block = 0; block < Math.max(ordered, BLOCKS_AT_A_TIME); block++) {
      if (block >= ordered && framesAhead(this.#ring) >= this.#leadFrames) {
        setFed(this.#ring, true);
        if (!this.#isBehindTake) return true;
        this.#catchUp();
        return false;
      }
      // Large songs keep their delay: a longer one lets them be rendered in less time.
      if (this.isPlaying && !this.#pace.isCrowded) {
        this.#leads.usual.notePlay(BLOCK_FRAMES, this.#leadFrames - framesAhead(this.#ring));
      }
      this.#renderBlock();
    }
    return false;
  }

  open({ leadFrames, isSilent }: OpenOutput): void {
    const { sampleRate } = this.#engine;
    this.#leads = {
      usual: new RenderLead(leadFrames, sampleRate),
      large: new RenderLead(CROWDED_LEAD_FRAMES, sampleRate),
    };
    this.#silentCard = isSilent ? new SilentCard(this.#ring, sampleRate, this.#options.now()) : null;
  }

  close(): void {
    setFed(this.#ring, false);
    this.#leads = null;
    this.#silentCard = null;
  }

  /**
   * Another sample rate or number of voices takes another engine, which then goes on where this one was. The plan is
   * the one that plays, prepared for the rate.
   */
  configure({ config, plan }: { config: AudioEngineConfig; plan: PreparedPlan | null }): void {
    this.#config = config;
    this.#plan = plan;
    this.#replaceEngine();
  }

  /** Nothing plays, and nothing can be heard. */
  isAtRest(): boolean {
    return this.isIdle || (this.#engine.playback.isAtRest && !this.#engine.isSounding);
  }

  addHelper(line: HelperLine): void {
    this.#helpers.add(line);
    this.#shareOut();
  }

  /**
   * Lets each helper play some of the tracks, once all helpers are there. That takes another engine, so it waits while
   * anything can be heard. The answer is whether nothing can.
   */
  share(groups: TrackHelpers["groups"]): boolean {
    this.#nextGroups = groups;
    this.#shareOut();
    return this.isAtRest();
  }

  applyBatch({
    batch,
    previewFile,
  }: {
    batch: AudioEngineCommandBatch;
    previewFile?: SampleBuffer;
  }): CommandBatchResult {
    this.#wake();
    for (const command of batch.commands) {
      if (command.type === "reset") this.#fence = undefined;
      if (command.type === "reset_diagnostics" || (command.type === "reset" && command.resetDiagnostics !== false)) {
        resetDropouts(this.#ring);
        this.#underruns = 0;
      }
    }
    if (previewFile) {
      // Whoever listens through a folder leaves no rest between its files.
      if (this.#isFull && !this.isPlaying && !this.#take) this.#clearMemory();
      // This one is dropped for the next.
      this.#noteDropped(previewFile);
    }
    this.#helpers.applyBatch(batch);
    return this.#engine.applyBatch(batch, previewFile);
  }

  prepareTracks(tracks: Parameters<AudioEngine["prepareTracks"]>[0]): void {
    this.#wake();
    this.#helpers.prepareTracks(tracks);
    this.#engine.prepareTracks(tracks);
  }

  setPlan({ plan, fence }: { plan: PreparedPlan | null; fence: PlanTransportFence }): PlanContinuity {
    this.#wake();
    this.#plan = plan;
    this.#pace.trackCount = plan?.tracks.length ?? 0;
    this.#fence = fence;
    const isNew = plan?.tracks.some(({ id }) => !this.#engine.tracks.find(id)?.isPlanned);
    const continuity = this.#helpers.setPlan(plan, fence, () => this.#engine.setPlan(plan, fence));
    // An edit's plan has the same tracks: their rehearsal goes on.
    if (!plan || isNew) this.#endRehearsal();
    if (plan && isNew) {
      if (this.isAtRest() && !this.#take) this.#clearMemory();
      this.#rehearsal = new Rehearsal(plan, [...this.#engine.samples.values()], this.#config, this.#rehearsed);
    }
    return continuity;
  }

  /**
   * Uses time in which nothing is heard to share out tracks, to get ready for the plan's start, and to clear memory.
   * False when there is nothing to do.
   */
  useRest(): boolean {
    if (this.#shareOut()) return true;
    if ((!this.#rehearsal && !this.#isFull) || !this.isAtRest()) return false;
    if (this.#rehearsal) {
      if (!this.#rehearsal.play()) this.#endRehearsal();
      return true;
    }
    if (this.#take) return false;
    this.#clearMemory();
    return true;
  }

  addSample(sample: InstrumentSample): void {
    this.#noteDropped(this.#engine.samples.get(sample.id));
    this.#helpers.tell({ task: "addSample", sample });
    this.#engine.addSample(sample);
  }

  removeSample(id: number): void {
    this.#noteDropped(this.#engine.samples.get(id));
    this.#helpers.tell({ task: "removeSample", id });
    this.#engine.removeSample(id);
  }

  setCalibration(tone: { enabled: boolean; frequencyHz?: number; gain?: number }): void {
    this.#wake();
    this.#engine.output.calibration.set(tone);
  }

  describe(): LiveDiagnostics {
    const leadSeconds = this.#leadFrames / this.#engine.sampleRate;
    const diagnostics = this.#helpers.describe(() => this.#engine.describe());
    return { ...diagnostics, leadSeconds, coreShare: this.#coreShare.read(), takeStart: this.#takeStart() };
  }

  /**
   * A recording begins while the ring's frame of this number is taken. What is heard comes later than it was rendered,
   * by the delay. The answer is the position of the transport.
   */
  beginTake({ ringFrame, delaySeconds }: { ringFrame: number; delaySeconds: number }): number {
    this.#wake();
    const { clock, playback } = this.#engine;
    const lacking = lackingFrames(this.#ring);
    this.#take = { clock: clock - framesBetween(ringFrame, writtenFrames(this.#ring)), delaySeconds, lacking };
    this.#placeTake();
    return this.#take.place?.seconds ?? playback.transport.seconds;
  }

  /** Null when the transport stood still all the time. */
  endTake(): TakeStart | null {
    const start = this.#takeStart();
    this.#take = null;
    return start;
  }

  /** How much sound is to be in the ring. */
  get #leadFrames(): number {
    if (!this.#leads) return 0;
    const { usual, large } = this.#leads;
    if (this.#pace.isLarge) return Math.max(usual.frames, large.frames);
    return this.#pace.isCrowded ? Math.max(usual.frames, CROWDED_LEAD_FRAMES) : usual.frames;
  }

  #takeStart(): TakeStart | null {
    if (!this.#take?.place) return null;
    const { place, delaySeconds } = this.#take;
    const { sampleRate, latencyFrames } = this.#engine;
    const seconds = place.seconds - latencyFrames / sampleRate - delaySeconds;
    const { beatsPerSecond } = tempoAt(place.tempo, seconds);
    return { seconds, beat: beatAt(place.tempo, seconds), tempoBpm: 60 * beatsPerSecond };
  }

  /** Where the timeline would have been when the take began, had it moved all along: perhaps before its beginning. */
  #placeTake() {
    const { clock, playback, sampleRate } = this.#engine;
    if (!this.#take || this.#take.place || !this.isPlaying) return;
    const { frame, tempo } = playback.transport;
    this.#take.place = { seconds: (frame - (clock - this.#take.clock)) / sampleRate, tempo };
  }

  get #isBehindTake(): boolean {
    return this.#take !== null && this.#take.lacking !== lackingFrames(this.#ring);
  }

  /**
   * While the card had no sound, the recording went on. The song leaves out as much, or all that is recorded from then
   * on would lie too late in it. That is done a little at a time and only while there is sound ahead: it must not fall
   * silent once more.
   */
  #catchUp() {
    const take = this.#take!;
    const { sound } = this.#engine.output;
    const frames = this.#helpers.play(() => this.#engine.renderBlock());
    const left = Math.min(frames, framesBetween(take.lacking, lackingFrames(this.#ring)));
    take.lacking = (take.lacking + left) | 0;
    writeSound(this.#ring, sound.left.subarray(left), sound.right.subarray(left), frames - left);
    this.#placeTake();
  }

  #becomesIdle(): boolean {
    const { clock, sampleRate } = this.#engine;
    if (this.#take || clock / sampleRate < this.#idleLookSeconds) return false;
    this.#idleLookSeconds = clock / sampleRate + IDLE_LOOK_SECONDS;
    this.isIdle = this.#engine.isIdle;
    return this.isIdle;
  }

  #skipBlock() {
    const { sound } = this.#engine.output;
    this.#engine.skipBlocks(1);
    this.#skippedBlocks++;
    writeSound(this.#ring, sound.left, sound.right, BLOCK_FRAMES);
  }

  #wake() {
    if (this.#skippedBlocks > 0) this.#helpers.tell({ task: "skipBlocks", blocks: this.#skippedBlocks });
    this.#skippedBlocks = 0;
    this.#idleLookSeconds = this.#engine.clock / this.#engine.sampleRate + AWAKE_SECONDS;
    this.isIdle = false;
  }

  #renderBlock() {
    const { sound } = this.#engine.output;
    const frames = this.#helpers.play(() => this.#engine.renderBlock());
    writeSound(this.#ring, sound.left, sound.right, frames);
    // From here on, a gap would be heard.
    if (!isFed(this.#ring) && this.#engine.isSounding) setFed(this.#ring, true);
    this.#placeTake();
  }

  /** False when there is nothing to share out, or not yet. */
  #shareOut(): boolean {
    const groups = this.#nextGroups;
    if (!groups || this.#helpers.count < groups.length || this.#take || !this.isAtRest()) return false;
    this.#nextGroups = null;
    // This takes longer than the ring lasts. Nothing is heard now, so it is no underrun.
    setFed(this.#ring, false);
    this.#helpers.groups = groups;
    this.#replaceEngine();
    return true;
  }

  #replaceEngine() {
    this.#wake();
    const before = this.#engine;
    const state = stateOf(before, this.#config, this.#plan, this.#fence);
    const feeds = this.#helpers.start(state);
    const feedOf = (id: number) => feeds.get(id);
    this.#engine = engineFrom(state, { ...this.#options, isShared: this.#helpers.areBusy, feedOf });
    this.#engine.counts = before.counts;
    before.release();
  }

  get #isFull() {
    return this.#droppedBytes > MAX_DROPPED_BYTES;
  }

  #noteDropped(sound: SampleBuffer | undefined) {
    for (const { byteLength } of sound?.channels ?? []) this.#droppedBytes += byteLength;
  }

  /**
   * This thread, too, keeps sound that was dropped, as `clearDropped` says. After a new plan, on the other hand, it would clear its
   * memory soon after the start: with any but the smallest, a dropout.
   */
  #clearMemory() {
    this.#droppedBytes = 0;
    // This may take longer than the ring lasts. Nothing is heard now, so it is no underrun.
    setFed(this.#ring, false);
    this.#helpers.tell({ task: "clearMemory" });
    collectGarbage();
  }

  #endRehearsal() {
    this.#rehearsal?.release();
    this.#rehearsal = null;
  }

  #adaptLead({ usual, large }: RenderLeads) {
    const count = underruns(this.#ring);
    if (count !== this.#underruns) {
      this.#underruns = count;
      // What falls into silence is heard by nobody.
      if (this.#engine.isSounding) (this.#pace.isLarge ? large : usual).growAfterDropout(this.#leadFrames);
    } else if (usual.isTooLong && !this.#take && this.isAtRest()) {
      // A song that still played would fall behind the metronome.
      usual.goBack();
    }
  }
}
