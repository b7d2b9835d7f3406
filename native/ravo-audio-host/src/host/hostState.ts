/** What several kinds of requests have to know of each other. */
export interface HostState {
  /** Whether the studio has set the engine up. It runs before, too. */
  isConfigured: boolean;
  /** 0 before the first batch. The studio counts upwards. */
  lastBatchSequence: number;
  readonly deviceSampleRate: number | undefined;
}
