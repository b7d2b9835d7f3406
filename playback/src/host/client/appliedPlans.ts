import type { PlanTransportFence, PlaybackPlanAppliedPayload } from "@corvane/agent";

interface Waiter {
  target: PlanTransportFence;
  complete: (applied: PlaybackPlanAppliedPayload) => void;
}

/** Which plan the host plays, and who waits for one that it doesn't play yet. */
export class AppliedPlans {
  latest: PlaybackPlanAppliedPayload | null = null;
  #waiters: Waiter[] = [];

  record(applied: PlaybackPlanAppliedPayload): void {
    this.latest = applied;
    const reached = this.#waiters.filter(({ target }) => reaches(applied, target));
    this.#waiters = this.#waiters.filter((waiter) => !reached.includes(waiter));
    for (const { complete } of reached) complete(applied);
  }

  /** Null when the plan, or a later one of the same page load, hasn't been applied in time. */
  waitFor(target: PlanTransportFence, timeoutMs: number): Promise<PlaybackPlanAppliedPayload | null> {
    const { latest } = this;
    if (latest && reaches(latest, target)) return Promise.resolve(latest);
    return new Promise((resolve) => {
      const waiter: Waiter = {
        target,
        complete(applied) {
          clearTimeout(timer);
          resolve(applied);
        },
      };
      const timer = setTimeout(() => {
        this.#waiters = this.#waiters.filter((each) => each !== waiter);
        resolve(null);
      }, timeoutMs);
      this.#waiters.push(waiter);
    });
  }
}

function reaches(applied: PlaybackPlanAppliedPayload, target: PlanTransportFence): boolean {
  return applied.rendererEpoch === target.rendererEpoch && applied.audioGeneration >= target.audioGeneration;
}
