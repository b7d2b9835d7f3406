import {
  type AudioEngineConfig,
  PlanFenceTracker,
  type PlaybackPlanAppliedPayload,
  type PlaybackPlanEnvelope,
  type SidecarPlaybackPlanLifecycleResponsePayload,
} from "@corvane/agent/audioEngine";
import type { PreparedPlan } from "../../engine/plan/preparePlan.ts";
import { WORK_MEMORY } from "../../workMemory.ts";
import type { PartSource } from "../jobs/partSource.ts";
import type { PlanTasks } from "../jobs/planThread.ts";
import { logError } from "../log.ts";
import { Thread } from "../threads/thread.ts";
import { Turns } from "../turns.ts";
import type { EngineLink } from "./engineLink.ts";
import type { LiveDiagnostics } from "./liveEngine.ts";
import { TrackSharing } from "./tracks/trackSharing.ts";

interface PlanListeners {
  onApplied: (applied: PlaybackPlanAppliedPayload) => void;
  /** Called when a thread has failed that the engine can't do without. */
  onFailure: (reason: string) => void;
}

/**
 * Brings plans to the engine. A large one takes a while to read, so that is done elsewhere, one after the other. Each is
 * prepared for a sample rate: with another rate, the plan that plays has to be prepared again.
 */
export class LivePlans {
  /** How often a plan came too late. */
  supersededCount = 0;
  readonly #engine: EngineLink;
  readonly #onApplied: (applied: PlaybackPlanAppliedPayload) => void;
  readonly #reader = new Thread<PlanTasks>(new URL("../jobs/planThread.ts", import.meta.url), {
    resourceLimits: WORK_MEMORY,
  });
  readonly #sharing: TrackSharing;
  readonly #turns = new Turns();
  readonly #fences = new PlanFenceTracker();
  #config: AudioEngineConfig;

  constructor(engine: EngineLink, config: AudioEngineConfig, { onApplied, onFailure }: PlanListeners) {
    this.#engine = engine;
    this.#config = config;
    this.#onApplied = onApplied;
    this.#sharing = new TrackSharing(engine, this.#reader, config, onFailure);
  }

  /** To be called with every report of the engine. */
  watch(live: LiveDiagnostics): void {
    if (this.#sharing.isOverloaded(live)) this.#turns.take(() => this.#share());
  }

  install(source: PartSource, envelope: PlaybackPlanEnvelope): Promise<SidecarPlaybackPlanLifecycleResponsePayload> {
    return this.#turns.take(async () => {
      const plan = await this.#reader.ask("read", { source, sampleRate: this.#config.sampleRate });
      await this.#share();
      await this.#prepareTracks(plan);
      return this.#admit(plan, envelope);
    });
  }

  /** The studio does so when it leaves a project. */
  clear(envelope: PlaybackPlanEnvelope): Promise<SidecarPlaybackPlanLifecycleResponsePayload> {
    return this.#turns.take(async () => {
      this.#sharing.forgetLoad();
      return this.#admit(null, envelope);
    });
  }

  /** Nothing that plays or was set gets lost. */
  configure(config: AudioEngineConfig): Promise<void> {
    return this.#turns.take(async () => {
      const { sampleRate, maxVoices, maxSynthVoices } = this.#config;
      this.#config = config;
      const isSameRate = config.sampleRate === sampleRate;
      if (isSameRate && config.maxVoices === maxVoices && config.maxSynthVoices === maxSynthVoices) return;
      const plan = await this.#reader.ask("prepareAgain", config.sampleRate);
      await this.#engine.ask("configure", { config, plan });
    });
  }

  matchRate(sampleRate: number): Promise<void> {
    return this.configure({ ...this.#config, sampleRate });
  }

  async stop(): Promise<void> {
    await Promise.all([this.#sharing.stop(), this.#reader.stop()]);
  }

  /** A plan can be played without. */
  async #share() {
    await this.#sharing
      .share(this.#config)
      .catch((error) => logError(`The tracks are not shared out: ${error.message}`));
  }

  /**
   * One at a time, since the engine goes on playing in between: each may need a dozen large effects, which take a part of
   * a millisecond each to make.
   */
  async #prepareTracks({ tracks }: PreparedPlan) {
    for (const { id, effects, instrument } of tracks) {
      await this.#engine.ask("prepareTracks", [{ id, effects, instrument }]);
    }
  }

  #admit(plan: PreparedPlan | null, envelope: PlaybackPlanEnvelope): SidecarPlaybackPlanLifecycleResponsePayload {
    const { rendererEpoch, audioGeneration } = envelope;
    const outcome = this.#fences.admit(envelope);
    if (outcome === "superseded") {
      this.supersededCount++;
      const acceptedAudioGeneration = this.#fences.accepted;
      return { outcome, rendererEpoch, audioGeneration, acceptedAudioGeneration, revisionId: null };
    }
    // The reply goes out first: the studio expects the event after it.
    this.#apply(plan, envelope).catch((error) => logError(`The plan was not applied: ${error.message}`));
    return { outcome, rendererEpoch, audioGeneration, revisionId: plan?.revisionId ?? null };
  }

  async #apply(plan: PreparedPlan | null, { rendererEpoch, audioGeneration, sessionId }: PlaybackPlanEnvelope) {
    const fence = { rendererEpoch, audioGeneration };
    const [continuity] = await Promise.all([
      this.#engine.ask("setPlan", { plan, fence }),
      this.#reader.ask(plan ? "install" : "clear", undefined),
    ]);
    const revisionId = plan?.revisionId ?? null;
    this.#onApplied({ rendererEpoch, audioGeneration, sessionId, revisionId, continuity });
  }
}
