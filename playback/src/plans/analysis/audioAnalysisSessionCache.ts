import { textHash } from "../../sampler/hostSamples/sidecarSampleAssetId.ts";

const MAX_ENTRIES = 24;

/** The latest measurements, as an LRU cache: what was asked for longest ago goes first. */
export class AudioAnalysisSessionCache<Key extends object = object, Value = unknown> {
  readonly #entries = new Map<string, Value>();
  readonly #maxEntries: number;

  constructor(maxEntries = MAX_ENTRIES) {
    this.#maxEntries = maxEntries;
  }

  get size(): number {
    return this.#entries.size;
  }

  get(key: Key): Value | undefined {
    const id = idOf(key);
    const value = this.#entries.get(id);
    if (value !== undefined) this.#setNewest(id, value);
    return value;
  }

  set(key: Key, value: Value): void {
    this.#setNewest(idOf(key), value);
    const [oldest] = this.#entries.keys();
    if (this.#entries.size > this.#maxEntries) this.#entries.delete(oldest!);
  }

  #setNewest(id: string, value: Value) {
    this.#entries.delete(id);
    this.#entries.set(id, value);
  }
}

/** The key holds the plan of a whole song, whose text would take 17 MB for a hundred tracks. */
const idOf = (key: object): string => textHash(JSON.stringify(key));
