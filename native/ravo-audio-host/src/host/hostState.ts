/** State that several kinds of requests share. */
export interface HostState {
  /** Whether the studio has configured the engine, which also runs before that. */
  isConfigured: boolean;
  /** 0 before the first batch. The studio counts upwards. */
  lastBatchSequence: number;
  readonly deviceSampleRate: number | undefined;
}
