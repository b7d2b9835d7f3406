import type { AudioEngineConfig } from "@corvane/agent/audioEngine";
import { AudioEngine } from "../../engine/engine.ts";
import type { PlannedTrack, PreparedPlan } from "../../engine/plan/preparePlan.ts";
import type { InstrumentSample } from "../../sampler/samplerVoice.ts";

/** How much of each track is rehearsed, from its first sound on. */
const SECONDS = 0.5;
/** The most tracks that are rehearsed. Those of larger projects have mostly the same instruments and effects. */
const MAX_TRACKS = 16;
/** A few are enough: in a rehearsal it doesn't matter when notes find no voice. */
const MAX_VOICES = 16;

/**
 * Renders tracks of a plan before it is started, and discards the sound. The JavaScript engine runs new code slowly
 * until it is compiled, as for an effect that is used for the first time: without a rehearsal, the first notes would
 * drop out.
 */
export class Rehearsal {
  readonly #plan: PreparedPlan;
  /** Null until the first block: a song may play when the plan comes, and finding them out takes a few milliseconds. */
  #tracks: PlannedTrack[] | null = null;
  readonly #known: Set<string>;
  readonly #makeEngine: () => AudioEngine;
  #engine: AudioEngine | null = null;
  #endClock = 0;

  /**
   * Of tracks that use the same code (see `wayOfWorking`), one is rehearsed. `known` holds what has been, and grows.
   */
  constructor(plan: PreparedPlan, samples: readonly InstrumentSample[], config: AudioEngineConfig, known: Set<string>) {
    this.#plan = plan;
    this.#known = known;
    this.#makeEngine = () => {
      const sizes = { sampleRate: plan.sampleRate, maxVoices: MAX_VOICES, maxSynthVoices: MAX_VOICES };
      const engine = new AudioEngine({ ...config, ...sizes }, { now: () => performance.now() });
      for (const sample of samples) engine.addSample(sample);
      return engine;
    };
  }

  /** Renders the next block. False when the rehearsal is over. */
  play(): boolean {
    if (this.#engine && this.#engine.clock < this.#endClock) {
      this.#engine.renderBlock();
      return true;
    }
    this.#tracks ??= this.#findUnknown();
    const track = this.#tracks.pop();
    if (!track) return false;
    this.#engine ??= this.#makeEngine();
    const engine = this.#engine;
    this.#known.add(wayOfWorking(track));
    engine.reset(false);
    engine.setPlan({ ...this.#plan, tracks: [track], masterGain: null });
    engine.apply({ type: "set_transport", playing: true, positionSeconds: firstFrameOf(track) / engine.sampleRate });
    this.#endClock = engine.clock + SECONDS * engine.sampleRate;
    return true;
  }

  #findUnknown(): PlannedTrack[] {
    const sounding = this.#plan.tracks.filter((track) => Number.isFinite(firstFrameOf(track)));
    const unknown = new Map(sounding.map((track) => [wayOfWorking(track), track]));
    for (const way of this.#known) unknown.delete(way);
    return [...unknown.values()].slice(0, MAX_TRACKS);
  }

  /** Gives its memory back. */
  release(): void {
    this.#engine?.release();
  }
}

/** Infinity for a track without any sound. */
function firstFrameOf({ notes, regions }: PlannedTrack): number {
  return Math.min(notes.starts[0] ?? Number.POSITIVE_INFINITY, regions[0]?.startFrame ?? Number.POSITIVE_INFINITY);
}

/** Names the code that a track runs: which parts are switched on and how they are connected, without their values. */
function wayOfWorking({ instrument, effects }: PlannedTrack): string {
  const patch = instrument.kind === "synth" ? instrument.patch : null;
  return JSON.stringify([instrument.kind, patch, effects], (_name, value) =>
    typeof value === "number" ? undefined : value,
  );
}
