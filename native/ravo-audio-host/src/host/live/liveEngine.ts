import type {
  AudioEngineCommandBatch,
  AudioEngineConfig,
  CommandBatchResult,
  PlanContinuity,
  PlanTransportFence,
} from "@corvane/agent";
import { AudioEngine } from "../../engine/engine.ts";
import type { SampleBuffer } from "../../engine/parts.ts";
import type { PreparedPlan } from "../../engine/plan/preparePlan.ts";
import { commandsOf } from "../../engine/readout/commandsOf.ts";
import type { EngineDiagnostics } from "../../engine/readout/describeEngine.ts";
import { beatAt } from "../../engine/tempoMap.ts";
import type { InstrumentSample } from "../../sampler/samplerVoice.ts";
import { SilentCard } from "./silentCard.ts";
import {
  framesAhead,
  framesBetween,
  resetUnderruns,
  type SoundRing,
  setFed,
  underruns,
  writeSound,
  writtenFrames,
} from "./soundRing.ts";

export interface OpenOutput {
  /** How much sound is to be ready before it is asked for. */
  leadFrames: number;
  /** There is no sound card, so nobody takes the sound. */
  isSilent: boolean;
}

export interface LiveDiagnostics extends EngineDiagnostics {
  leadSeconds: number;
}

/** Where a recording began on the timeline; below 0 when that was before its beginning. */
export interface TakeStart {
  seconds: number;
  beat: number;
}

/** Someone who sees a dropout every now and then is better served with a little more delay. */
const LEAD_GROWTH = 1.5;
const MAX_LEAD_SECONDS = 0.17;

/** So much is rendered before looking what there is to do besides. */
const BLOCKS_AT_A_TIME = 4;

/** The engine as it is played: it fills the ring, always a little ahead of who empties it. */
export class LiveEngine {
  #engine: AudioEngine;
  readonly #ring: SoundRing;
  readonly #now: () => number;
  #output: OpenOutput | null = null;
  #silentCard: SilentCard | null = null;
  #underruns = 0;
  /** Of the plan that plays; none after a reset. */
  #fence: PlanTransportFence | undefined;
  /** A recording's beginning: a frame of the engine's clock, and its place on the timeline. */
  #take: { clock: number; seconds?: number } | null = null;

  constructor(ring: SoundRing, config: AudioEngineConfig, now: () => number) {
    this.#ring = ring;
    this.#now = now;
    this.#engine = new AudioEngine(config, { now });
  }

  get isPlaying(): boolean {
    return this.#engine.playback.transport.isPlaying;
  }

  get isOpen(): boolean {
    return this.#output !== null;
  }

  /** Whoever hears of it in time has this long until something is due. */
  get patienceMs(): number {
    return this.#output?.isSilent ? 2 : 20;
  }

  /** Renders a little, if that is needed. False when more is needed at once. */
  play(): boolean {
    const output = this.#output;
    if (!output) return true;
    this.#silentCard?.take(this.#now());
    this.#growLead(output);
    const { sound } = this.#engine.output;
    for (let block = 0; block < BLOCKS_AT_A_TIME; block++) {
      if (framesAhead(this.#ring) >= output.leadFrames) {
        setFed(this.#ring, true);
        return true;
      }
      const frames = this.#engine.renderBlock();
      writeSound(this.#ring, sound.left, sound.right, frames);
      this.#placeTake();
    }
    return false;
  }

  open(output: OpenOutput): void {
    this.#output = { ...output };
    this.#silentCard = output.isSilent ? new SilentCard(this.#ring, this.#engine.sampleRate, this.#now()) : null;
  }

  close(): void {
    setFed(this.#ring, false);
    this.#output = null;
    this.#silentCard = null;
  }

  /**
   * Another sample rate or number of voices takes another engine, which then goes on where this one was. The plan is the
   * one that plays, prepared for the rate.
   */
  configure({ config, plan }: { config: AudioEngineConfig; plan: PreparedPlan | null }): void {
    const before = this.#engine;
    const engine = new AudioEngine(config, { now: this.#now });
    for (const sample of before.samples.values()) engine.addSample(sample);
    engine.setPlan(this.#fence ? plan : null, this.#fence);
    for (const command of commandsOf(before)) engine.apply(command);
    engine.counts = before.counts;
    engine.clock = Math.round((before.clock / before.sampleRate) * config.sampleRate);
    const { isPlaying, seconds: positionSeconds } = before.playback.transport;
    if (isPlaying) engine.apply({ type: "set_transport", playing: true, positionSeconds });
    else engine.playback.transport.frame = Math.round(positionSeconds * config.sampleRate);
    this.#engine = engine;
  }

  applyBatch({
    batch,
    previewFile,
  }: {
    batch: AudioEngineCommandBatch;
    previewFile?: SampleBuffer;
  }): CommandBatchResult {
    for (const command of batch.commands) {
      if (command.type === "reset") this.#fence = undefined;
      if (command.type === "reset_diagnostics" || (command.type === "reset" && command.resetDiagnostics !== false)) {
        resetUnderruns(this.#ring);
        this.#underruns = 0;
      }
    }
    return this.#engine.applyBatch(batch, previewFile);
  }

  setPlan({ plan, fence }: { plan: PreparedPlan | null; fence: PlanTransportFence }): PlanContinuity {
    this.#fence = fence;
    return this.#engine.setPlan(plan, fence);
  }

  addSample(sample: InstrumentSample): void {
    this.#engine.addSample(sample);
  }

  removeSample(id: number): void {
    this.#engine.removeSample(id);
  }

  setCalibration(tone: { enabled: boolean; frequencyHz?: number; gain?: number }): void {
    this.#engine.output.calibration.set(tone);
  }

  describe(): LiveDiagnostics {
    const leadSeconds = (this.#output?.leadFrames ?? 0) / this.#engine.sampleRate;
    return { ...this.#engine.describe(), leadSeconds };
  }

  /** A recording begins while the ring's frame of this number is taken. The answer is the position of the transport. */
  beginTake(ringFrame: number): number {
    const { clock, playback } = this.#engine;
    this.#take = { clock: clock - framesBetween(ringFrame, writtenFrames(this.#ring)) };
    this.#placeTake();
    return this.#take.seconds ?? playback.transport.seconds;
  }

  /** Null when the transport stood still all the time. What is heard comes later than it was rendered, by the delay. */
  endTake(delaySeconds: number): TakeStart | null {
    const { sampleRate, latencyFrames } = this.#engine;
    const takeSeconds = this.#take?.seconds;
    this.#take = null;
    if (takeSeconds === undefined) return null;
    const seconds = takeSeconds - latencyFrames / sampleRate - delaySeconds;
    return { seconds, beat: beatAt(this.#engine.playback.transport.tempo, seconds) };
  }

  /** Where the timeline would have been when the take began, had it moved all along: perhaps before its beginning. */
  #placeTake() {
    const { clock, playback, sampleRate } = this.#engine;
    if (!this.#take || !this.isPlaying) return;
    this.#take.seconds ??= (playback.transport.frame - (clock - this.#take.clock)) / sampleRate;
  }

  #growLead(output: OpenOutput) {
    const count = underruns(this.#ring);
    if (count === this.#underruns) return;
    this.#underruns = count;
    // What falls into silence is heard by nobody.
    if (!this.#engine.isSounding) return;
    output.leadFrames = Math.min(
      Math.round(output.leadFrames * LEAD_GROWTH),
      Math.max(output.leadFrames, MAX_LEAD_SECONDS * this.#engine.sampleRate),
    );
  }
}
