/*
 * Keeps track of which samples were registered at the audio host under which lease, and takes them
 * back when the lease closes. An owner opens a lease, registers samples with its token and closes
 * it; closing a whole owner or shutting down runs the same close for several leases. Asset and
 * buffer ids are reserved across all leases from just before the registration until the host has
 * let the sample go. A cleanup that leaves samples behind keeps the lease and its reservations,
 * and tries again on a timer with growing delays.
 */
import { randomUUID } from "node:crypto";
import { AudioSidecarError } from "@corvane/agent";

const MAX_TOKEN_LENGTH = 128;
const ANALYSIS_LEASE_CLEANUP_RETRY_BASE_MS = 100;
const ANALYSIS_LEASE_CLEANUP_RETRY_LIMIT = 5;

interface LeasedAsset {
  bufferId: number;
  registered: Promise<unknown>;
}

interface Lease {
  readonly key: string;
  readonly ownerId: number;
  readonly token: string;
  /** Once set, it takes no more samples. */
  isClosing: boolean;
  /**
   * Counts retries that were scheduled, not failed closes, and isn't set back while the lease
   * lives.
   */
  cleanupRetryCount: number;
  retryTimer: NodeJS.Timeout | undefined;
  /**
   * The cleanup that is running now, which further closes share; null between attempts.
   */
  cleanUp: Promise<{ released: number }> | null;
  /** By their ids at the host, the newest last. */
  readonly assets: Map<string, LeasedAsset>;
}

/** The samples that pages have registered for one analysis each, which go when it has ended or the page has gone. */
export class AudioAnalysisLeaseTracker {
  readonly #unregister: (assetId: string) => Promise<unknown>;
  readonly #leases = new Map<string, Lease>();
  /** No two registrations may meet at the host, whosever they are. */
  readonly #reservedAssetIds = new Set<string>();
  readonly #reservedBufferIds = new Set<number>();

  constructor(unregister: (assetId: string) => Promise<unknown>) {
    this.#unregister = unregister;
  }

  open(ownerId: number): string {
    const token = randomUUID();
    const key = keyOf(ownerId, token);
    const start = { isClosing: false, cleanupRetryCount: 0, retryTimer: undefined, cleanUp: null };
    this.#leases.set(key, { key, ownerId, token, ...start, assets: new Map() });
    return token;
  }

  /** Holds both ids until the lease is closed, even if the registration fails: the host may know the sample all the same. */
  async register<Result>(
    ownerId: number,
    token: unknown,
    { assetId, bufferId }: { assetId: string; bufferId: number },
    register: () => Promise<Result>,
  ): Promise<Result> {
    assertLeaseToken(token);
    // The owner is part of the key, so a token that belongs to another owner finds nothing.
    const lease = this.#leases.get(keyOf(ownerId, token));
    if (!lease) {
      throw new AudioSidecarError("analysis_lease_invalid", "Audio analysis lease is invalid for this renderer.");
    }
    if (lease.isClosing) {
      throw new AudioSidecarError("analysis_lease_closed", "Audio analysis lease is already closing.");
    }
    if (this.#reservedAssetIds.has(assetId) || this.#reservedBufferIds.has(bufferId)) {
      throw new AudioSidecarError("analysis_lease_collision", "Audio analysis native identity is already reserved.");
    }
    // There is no await between the check above and these lines, so two simultaneous calls can't
    // both get the same id.
    this.#reservedAssetIds.add(assetId);
    this.#reservedBufferIds.add(bufferId);
    const registration = register();
    // The stored promise swallows the failure so that cleanup can wait for it without rejecting;
    // the caller still gets the error through `registration`.
    lease.assets.set(assetId, { bufferId, registered: registration.catch(() => {}) });
    return registration;
  }

  /** Whoever closes a lease that is being closed already gets the same outcome. */
  async close(ownerId: number, token: unknown): Promise<{ released: number }> {
    assertLeaseToken(token);
    const lease = this.#leases.get(keyOf(ownerId, token));
    if (!lease) return { released: 0 };
    // Set back to null when the attempt ends, whichever way, or a later close would get the old
    // failure again instead of a new attempt.
    lease.cleanUp ??= this.#cleanUp(lease).finally(() => {
      lease.cleanUp = null;
    });
    return lease.cleanUp;
  }

  async closeOwner(ownerId: number): Promise<void> {
    await this.#closeAll([...this.#leases.values()].filter((lease) => lease.ownerId === ownerId));
  }

  async shutdown(): Promise<void> {
    await this.#closeAll([...this.#leases.values()]);
    // Leases that couldn't be cleaned up are still in the map and may have a retry waiting. Their
    // timers must go before the map is cleared, as nothing else refers to them.
    for (const { retryTimer } of this.#leases.values()) clearTimeout(retryTimer);
    this.#leases.clear();
    this.#reservedAssetIds.clear();
    this.#reservedBufferIds.clear();
  }

  async #closeAll(leases: readonly Lease[]) {
    // One lease's failure doesn't keep the others from closing and isn't reported; `close` has
    // scheduled its retry by then.
    await Promise.allSettled(leases.map(({ ownerId, token }) => this.close(ownerId, token)));
  }

  async #cleanUp(lease: Lease): Promise<{ released: number }> {
    // Set before the first await, so `register` refuses new samples from the moment of closing and
    // the list below can't grow.
    lease.isClosing = true;
    // A sample whose registration is still under way can't be taken back yet; otherwise it could
    // appear at the host after its removal.
    await Promise.all([...lease.assets.values()].map(({ registered }) => registered));
    let released = 0;
    // Newest first, one at a time, over a copy, since released entries are deleted from the map. A
    // sample that fails is skipped and keeps both reservations.
    for (const [assetId, { bufferId }] of [...lease.assets].reverse()) {
      if (!(await this.#isReleased(assetId))) continue;
      lease.assets.delete(assetId);
      this.#reservedAssetIds.delete(assetId);
      this.#reservedBufferIds.delete(bufferId);
      released += 1;
    }
    if (lease.assets.size > 0) {
      this.#scheduleRetry(lease);
      throw new AudioSidecarError(
        "analysis_lease_cleanup_failed",
        `Audio analysis cleanup failed for ${lease.assets.size} registration(s).`,
        { recoverable: true },
      );
    }
    // A close by the owner can succeed while a retry is still waiting.
    clearTimeout(lease.retryTimer);
    this.#leases.delete(lease.key);
    return { released };
  }

  async #isReleased(assetId: string): Promise<boolean> {
    try {
      await this.#unregister(assetId);
      return true;
    } catch (error) {
      // If the host doesn't know the sample, the goal is reached. Any other error leaves it open
      // whether the sample is still there, so it counts as not released.
      return error instanceof AudioSidecarError && error.code === "unknown_asset";
    }
  }

  #scheduleRetry(lease: Lease) {
    const isOver = lease.cleanupRetryCount >= ANALYSIS_LEASE_CLEANUP_RETRY_LIMIT || !this.#leases.has(lease.key);
    // One timer at a time: a close that fails while a retry is waiting doesn't add a second one or
    // use up an attempt.
    if (lease.retryTimer || isOver) return;
    // 100, 200, 400, 800 and 1600 ms for counts 0 to 4; at 5 the limit stops it.
    const delay = ANALYSIS_LEASE_CLEANUP_RETRY_BASE_MS * 2 ** lease.cleanupRetryCount;
    lease.cleanupRetryCount += 1;
    lease.retryTimer = setTimeout(() => {
      lease.retryTimer = undefined;
      // A failure has already scheduled the next retry inside `close`, and nobody waits for this
      // promise.
      this.close(lease.ownerId, lease.token).catch(() => {});
    }, delay);
  }
}

const keyOf = (ownerId: number, token: string) => `${ownerId}:${token}`;

function assertLeaseToken(token: unknown): asserts token is string {
  if (typeof token === "string" && token.length >= 1 && token.length <= MAX_TOKEN_LENGTH) return;
  throw new AudioSidecarError("analysis_lease_invalid", "Audio analysis lease token is invalid.");
}
