import type { PlanTransportFence, SidecarPlaybackPlanLifecycleResponsePayload } from "./envelope.ts";

const MAX_EPOCHS = 8;

/** The host's memory of the plans it took: it lets no older one replace a newer one. */
export class PlanFenceTracker {
  /** The page loads that sent plans, the newest last. */
  readonly #epochs: string[] = [];
  #acceptedGeneration = 0;

  /** The audio generation of the plan that was admitted last. */
  get accepted(): number {
    return this.#acceptedGeneration;
  }

  admit({
    rendererEpoch,
    audioGeneration,
  }: PlanTransportFence): SidecarPlaybackPlanLifecycleResponsePayload["outcome"] {
    if (rendererEpoch === this.#epochs.at(-1)) {
      if (audioGeneration <= this.#acceptedGeneration) return "superseded";
    } else {
      if (this.#epochs.includes(rendererEpoch)) return "superseded";
      this.#epochs.push(rendererEpoch);
      if (this.#epochs.length > MAX_EPOCHS) this.#epochs.shift();
    }
    this.#acceptedGeneration = audioGeneration;
    return "prepared";
  }
}
