import type { AudioEngineCommand, AudioEngineConfig } from "@corvane/agent/audioEngine";
import type { InstrumentSample } from "../../sampler/samplerVoice.ts";
import { AudioEngine, type EngineOptions } from "../engine.ts";
import { BLOCK_FRAMES } from "../parts.ts";
import { NO_NOTES } from "../plan/plannedNotes.ts";
import type { PreparedPlan } from "../plan/preparePlan.ts";

/** What is to be rendered. It can be sent to other threads, which then share the memory of its samples. */
export interface OfflineJob {
  readonly config: AudioEngineConfig;
  readonly plan: PreparedPlan | null;
  /** Carried out before the first sound. If none of them starts the transport, it starts at 0. */
  readonly commands: readonly AudioEngineCommand[];
  readonly samples: readonly InstrumentSample[];
  readonly durationSeconds: number;
}

/** An engine that renders a job as fast as it can. Every run of the same job gets blocks of the same lengths. */
export class OfflineRun {
  readonly engine: AudioEngine;
  /** The job's length in frames. What is rendered after it is the tail. */
  readonly durationFrames: number;
  frame = 0;
  readonly droppedCommands: number;
  readonly #plan: PreparedPlan | null;

  constructor(job: OfflineJob, options: EngineOptions = {}) {
    const { config, plan, commands, samples, durationSeconds } = job;
    this.engine = new AudioEngine(config, options);
    this.durationFrames = Math.max(1, Math.round(durationSeconds * config.sampleRate));
    for (const sample of samples) this.engine.addSample(sample);
    this.engine.setPlan(plan);
    this.#plan = plan;
    this.droppedCommands = commands.filter((command) => !this.engine.apply(command)).length;
    if (!commands.some(({ type }) => type === "set_transport")) {
      this.engine.apply({ type: "set_transport", playing: true, positionSeconds: 0 });
    }
  }

  /** Announces how many blocks will be asked for. Rendered in a row, they take half the time. */
  order(blocks: number): void {
    const framesLeft = this.durationFrames - this.frame;
    this.engine.order(framesLeft > 0 ? Math.min(blocks, Math.floor(framesLeft / BLOCK_FRAMES)) : blocks);
  }

  /** Renders the next block and returns how many frames it has. */
  renderBlock(): number {
    if (this.frame === this.durationFrames && this.#plan) this.engine.setPlan(withoutMusic(this.#plan));
    const framesLeft = this.durationFrames - this.frame;
    const frames = this.engine.renderBlock(framesLeft > 0 ? Math.min(framesLeft, BLOCK_FRAMES) : BLOCK_FRAMES);
    this.frame += frames;
    return frames;
  }
}

/** What is left for the tail: its automation goes on, as when the song is played beyond its end. */
const withoutMusic = (plan: PreparedPlan): PreparedPlan => ({
  ...plan,
  tracks: plan.tracks.map((track) => ({ ...track, notes: NO_NOTES, regions: [] })),
});
