const DEFAULT_MAX_CONCURRENT_STREAMS = 5;

/** How much the agent has to do, as the views show it. The same record until something changes. */
export interface ChatStreamSnapshot {
  readonly activeGenerationCount: number;
  /** Rises when a run has ended: what is known of runs is to be read anew. */
  readonly runLedgerTerminalVersion: number;
  readonly reservedStreamCount: number;
  /** With the reserved ones. */
  readonly activeStreamCount: number;
  readonly maxConcurrentStreams: number;
  readonly canStartNewStream: boolean;
}

/** Keeps the chats that the agent works in at one time to a number. A chat's stream is reserved first, then open. */
export class ChatStreams {
  readonly maxConcurrentStreams: number;
  readonly generating = new Set<string>();
  readonly #streaming = new Set<string>();
  readonly #reserved = new Set<string>();
  readonly #listeners = new Set<() => void>();
  #terminalVersion = 0;
  #snapshot: ChatStreamSnapshot | null = null;

  constructor(maxConcurrentStreams = DEFAULT_MAX_CONCURRENT_STREAMS) {
    this.maxConcurrentStreams = maxConcurrentStreams;
  }

  get openCount(): number {
    return this.#streaming.size;
  }
  get canStart(): boolean {
    return this.#streaming.size + this.#reserved.size < this.maxConcurrentStreams;
  }

  isReserved = (chatId: string): boolean => this.#reserved.has(chatId);

  reserve(chatId: string): boolean {
    if (this.#streaming.has(chatId) || this.#reserved.has(chatId)) return true;
    if (!this.canStart) return false;
    this.#reserved.add(chatId);
    this.#notify();
    return true;
  }

  release(chatId: string): void {
    if (this.#reserved.delete(chatId)) this.#notify();
  }

  setStreaming(chatId: string, isOpen: boolean): void {
    if (isOpen) {
      this.#streaming.add(chatId);
      this.#reserved.delete(chatId);
    } else this.#streaming.delete(chatId);
    this.#notify();
  }

  setGenerating(chatId: string, isGenerating: boolean): void {
    if (isGenerating) this.generating.add(chatId);
    else this.generating.delete(chatId);
    this.#notify();
  }

  noteRunEnd = (): void => {
    this.#terminalVersion += 1;
    this.#notify();
  };

  forget(chatId: string): void {
    for (const chats of [this.generating, this.#streaming, this.#reserved]) chats.delete(chatId);
    this.#notify();
  }

  forgetAll(): void {
    for (const chats of [this.generating, this.#streaming, this.#reserved]) chats.clear();
    this.#notify();
  }

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  getSnapshot = (): ChatStreamSnapshot => {
    this.#snapshot ??= {
      activeGenerationCount: this.generating.size,
      runLedgerTerminalVersion: this.#terminalVersion,
      reservedStreamCount: this.#reserved.size,
      activeStreamCount: this.#streaming.size + this.#reserved.size,
      maxConcurrentStreams: this.maxConcurrentStreams,
      canStartNewStream: this.canStart,
    };
    return this.#snapshot;
  };

  #notify(): void {
    this.#snapshot = null;
    for (const listener of [...this.#listeners]) listener();
  }
}
