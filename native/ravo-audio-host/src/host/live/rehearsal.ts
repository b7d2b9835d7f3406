import type { AudioEngineConfig } from "@corvane/agent/audioEngine";
import { AudioEngine } from "../../engine/engine.ts";
import type { PlannedTrack, PreparedPlan } from "../../engine/plan/preparePlan.ts";
import type { InstrumentSample } from "../../sampler/samplerVoice.ts";

/** Of each track, from where it begins to sound. */
const SECONDS = 0.5;
/** Larger projects repeat themselves. */
const MAX_TRACKS = 16;
/** Notes that don't find a voice are of no matter here. */
const MAX_VOICES = 16;

/**
 * Plays tracks of a plan for nobody before it is started, one after the other and a block at a time. Code is slow when it
 * meets something new, such as an effect that no project had yet; the first notes would wait for it.
 */
export class Rehearsal {
  readonly #plan: PreparedPlan;
  readonly #tracks: PlannedTrack[];
  readonly #known: Set<string>;
  readonly #makeEngine: () => AudioEngine;
  #engine: AudioEngine | null = null;
  #endClock = 0;

  /** Of tracks that work alike, one is enough. `known` are those that have been rehearsed, and grows. */
  constructor(plan: PreparedPlan, samples: readonly InstrumentSample[], config: AudioEngineConfig, known: Set<string>) {
    this.#plan = plan;
    this.#known = known;
    const sounding = plan.tracks.filter((track) => Number.isFinite(firstFrameOf(track)));
    const unknown = new Map(sounding.map((track) => [wayOfWorking(track), track]));
    for (const way of known) unknown.delete(way);
    this.#tracks = [...unknown.values()].slice(0, MAX_TRACKS);
    this.#makeEngine = () => {
      const sizes = { sampleRate: plan.sampleRate, maxVoices: MAX_VOICES, maxSynthVoices: MAX_VOICES };
      const engine = new AudioEngine({ ...config, ...sizes }, { now: () => performance.now() });
      for (const sample of samples) engine.addSample(sample);
      return engine;
    };
  }

  /** Goes on a little. False when there is nothing left to do. */
  play(): boolean {
    if (this.#engine && this.#engine.clock < this.#endClock) {
      this.#engine.renderBlock();
      return true;
    }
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

  /** Gives its memory back. */
  release(): void {
    this.#engine?.release();
  }
}

/** Infinity for a track without any sound. */
function firstFrameOf({ notes, regions }: PlannedTrack): number {
  return Math.min(notes.starts[0] ?? Number.POSITIVE_INFINITY, regions[0]?.startFrame ?? Number.POSITIVE_INFINITY);
}

/** Which parts are there and switched on, and how they are connected, whatever their amounts. */
function wayOfWorking({ instrument, effects }: PlannedTrack): string {
  const patch = instrument.kind === "synth" ? instrument.patch : null;
  return JSON.stringify([instrument.kind, patch, effects], (_name, value) =>
    typeof value === "number" ? undefined : value,
  );
}
