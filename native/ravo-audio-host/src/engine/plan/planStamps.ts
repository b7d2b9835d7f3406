import type { PlanTransportFence, SidecarTransportDiagnostics } from "@corvane/agent/audioEngine";

interface Stamp {
  epochSerial: number;
  fence: PlanTransportFence;
}

/** Which plan has been announced to the engine, and which one it plays. */
export class PlanStamps {
  /** Numbers the loads of the page in their order. Their names only tell them apart. */
  #epochSerial = 0;
  #prepared: Stamp | null = null;
  #applied: Stamp | null = null;

  prepare(fence: PlanTransportFence): void {
    if (this.#prepared?.fence.rendererEpoch !== fence.rendererEpoch) this.#epochSerial++;
    this.#prepared = { epochSerial: this.#epochSerial, fence };
  }

  apply(fence: PlanTransportFence): void {
    const isPromised =
      this.#prepared?.fence.rendererEpoch === fence.rendererEpoch &&
      this.#prepared.fence.audioGeneration >= fence.audioGeneration;
    if (!isPromised) this.prepare(fence);
    this.#applied = { epochSerial: this.#prepared!.epochSerial, fence };
  }

  /** Whether the engine already plays the plan that a start belongs to, or a newer one. */
  allows({ rendererEpoch, audioGeneration }: PlanTransportFence): boolean {
    const applied = this.#applied?.fence;
    return applied?.rendererEpoch === rendererEpoch && applied.audioGeneration >= audioGeneration;
  }

  read(): Partial<SidecarTransportDiagnostics> {
    return {
      ...(this.#prepared && {
        playbackPlanPreparedEpochSerial: this.#prepared.epochSerial,
        playbackPlanPreparedGeneration: this.#prepared.fence.audioGeneration,
      }),
      ...(this.#applied && {
        playbackPlanAppliedEpochSerial: this.#applied.epochSerial,
        playbackPlanAppliedGeneration: this.#applied.fence.audioGeneration,
      }),
    };
  }
}
