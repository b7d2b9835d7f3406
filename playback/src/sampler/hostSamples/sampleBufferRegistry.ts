export interface RegisteredSample {
  readonly bufferId: number;
  readonly assetId: string;
  /** Names the instrument and preset that play the sample. */
  readonly ownerKey: string;
  readonly isUserSample: boolean;
}

/** Which sample files the host holds for samplers. Tracks that play the same preset share them. */
export class SampleBufferRegistry {
  readonly #samples = new Map<string, RegisteredSample>();
  readonly #registrations = new Map<string, Promise<number>>();
  #nextBufferId = 1;
  #generation = 0;
  #revision = 0;

  /** Changes whenever the host has forgotten its samples. */
  get generation(): number {
    return this.#generation;
  }

  /** Changes whenever a sample has come or gone. */
  get revision(): number {
    return this.#revision;
  }

  get size(): number {
    return this.#samples.size;
  }

  bufferIdOf(key: string): number | undefined {
    return this.#samples.get(key)?.bufferId;
  }

  record(key: string, sample: RegisteredSample): void {
    this.#samples.set(key, sample);
    this.#revision += 1;
  }

  /** Whoever needs the same sample meanwhile waits for the same registration. */
  async registerOnce(key: string, register: () => Promise<number>): Promise<number> {
    const known = this.bufferIdOf(key);
    if (known !== undefined) return known;
    const running = this.#registrations.get(key);
    if (running) return running;
    const registration = register();
    this.#registrations.set(key, registration);
    try {
      return await registration;
    } finally {
      if (this.#registrations.get(key) === registration) this.#registrations.delete(key);
    }
  }

  allocateBufferId(): number {
    return this.#nextBufferId++;
  }

  resetAllocator(): void {
    this.#nextBufferId = 1;
  }

  /** Registrations that are under way count for nothing. */
  invalidate(): void {
    this.#generation += 1;
    this.#revision += 1;
    this.#samples.clear();
    this.#registrations.clear();
  }

  /** Forgets what isn't kept. The answer is which of the host's assets nobody needs any more. */
  takeUnused(isKept: (key: string, sample: RegisteredSample) => boolean): readonly string[] {
    const unused = [...this.#samples].filter(([key, sample]) => !isKept(key, sample));
    for (const [key] of unused) this.#samples.delete(key);
    this.#revision += 1;
    const inUse = new Set([...this.#samples.values()].map(({ assetId }) => assetId));
    return [...new Set(unused.map(([, { assetId }]) => assetId))].filter((assetId) => !inUse.has(assetId));
  }
}

/** The page's only one. */
export const sampleBufferRegistry = new SampleBufferRegistry();
