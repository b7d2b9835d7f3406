import type { SidecarDiagnostics } from "@corvane/agent";

/** A plan that takes effect sooner has not made anybody wait. */
const NOTICEABLE_LAG_MS = 500;

/** Names a plan by the page load that sent it, then by its place among that load's plans. */
interface PlanStamp {
  epochSerial: number;
  generation: number;
}

/** How long the newest plan has been waiting to be heard, as seen in one diagnostics record after another. */
export class PlanApplyLagTracker {
  #unapplied: { stamp: PlanStamp; sinceMs: number } | null = null;
  #lastProcessCount: number | undefined;
  #callbacksAdvancing = false;

  record(diagnostics: SidecarDiagnostics | null, nowMs: number): void {
    const processCount = diagnostics?.processCount;
    this.#callbacksAdvancing =
      processCount !== undefined && this.#lastProcessCount !== undefined && processCount > this.#lastProcessCount;
    this.#lastProcessCount = processCount;

    const prepared = stampOf(diagnostics?.playbackPlanPreparedEpochSerial, diagnostics?.playbackPlanPreparedGeneration);
    const applied = stampOf(diagnostics?.playbackPlanAppliedEpochSerial, diagnostics?.playbackPlanAppliedGeneration);
    if (!prepared || !applied || compare(prepared, applied) === 0) {
      this.#unapplied = null;
      return;
    }
    const waited = this.#unapplied?.stamp;
    if (!waited || compare(applied, waited) >= 0 || compare(prepared, waited) < 0) {
      this.#unapplied = { stamp: prepared, sinceMs: nowMs };
    }
  }

  /** Null also while the host makes no sound: a plan can't take effect then. */
  behindMs(nowMs: number): number | null {
    if (!this.#unapplied || !this.#callbacksAdvancing) return null;
    const waitedMs = nowMs - this.#unapplied.sinceMs;
    return waitedMs > NOTICEABLE_LAG_MS ? waitedMs : null;
  }

  /** For a host that has started anew. */
  reset(): void {
    this.#unapplied = null;
    this.#lastProcessCount = undefined;
    this.#callbacksAdvancing = false;
  }
}

function stampOf(epochSerial: number | undefined, generation: number | undefined): PlanStamp | null {
  return epochSerial === undefined || generation === undefined ? null : { epochSerial, generation };
}

function compare(one: PlanStamp, other: PlanStamp): number {
  return one.epochSerial - other.epochSerial || one.generation - other.generation;
}
