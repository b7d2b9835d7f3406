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
    const text = JSON.stringify(key);
    const value = this.#entries.get(text);
    if (value !== undefined) this.#setNewest(text, value);
    return value;
  }

  set(key: Key, value: Value): void {
    this.#setNewest(JSON.stringify(key), value);
    const [oldest] = this.#entries.keys();
    if (this.#entries.size > this.#maxEntries) this.#entries.delete(oldest!);
  }

  #setNewest(text: string, value: Value) {
    this.#entries.delete(text);
    this.#entries.set(text, value);
  }
}
