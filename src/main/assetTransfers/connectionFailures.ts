import { computeTransferRetryDelayMs } from "../assets/index.ts";

interface Failures {
  readonly count: number;
  /** Another transfer has arrived since the last one: the line is fine. */
  readonly isOwnFault: boolean;
}

/**
 * Tells a transfer whose connection keeps breaking from a line that is down. The one is given up in the end; the other may
 * last for days, and then every transfer must still be there.
 */
export class ConnectionFailures {
  readonly #failures = new Map<string, Failures>();

  /** Others are tried before them, since that shows whose fault it is. */
  suspects(): string[] {
    return [...this.#failures].filter(([, { isOwnFault }]) => !isOwnFault).map(([id]) => id);
  }

  /** Answers how long to wait with this transfer and with all, and whether the failure is the transfer's own. */
  add(transferId: string, hasAdvanced: boolean): { delayMs: number; restMs: number; countsAsAttempt: boolean } {
    const { count, isOwnFault } = (!hasAdvanced && this.#failures.get(transferId)) || { count: 0, isOwnFault: false };
    this.#failures.set(transferId, { count: count + 1, isOwnFault: false });
    return {
      delayMs: computeTransferRetryDelayMs(count + 1),
      // Without a line each further transfer would only read its file in vain.
      restMs: computeTransferRetryDelayMs(this.suspects().length),
      countsAsAttempt: isOwnFault,
    };
  }

  noteArrival(transferId: string): void {
    this.#failures.delete(transferId);
    for (const [id, { count }] of this.#failures) this.#failures.set(id, { count, isOwnFault: true });
  }

  forget(transferId: string): void {
    this.#failures.delete(transferId);
  }
}
