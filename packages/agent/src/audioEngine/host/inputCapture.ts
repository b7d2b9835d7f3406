export interface StartInputCaptureOptions {
  /** How far the take is moved to make up for the input's latency. */
  recordingOffsetMs: number;
  transportStartSeconds?: number;
  deviceId?: string;
}

export interface StartedInputCapture {
  transportStartSeconds: number;
  /** Where the take grows until it is stopped. */
  takeFilePath: string;
}

/** A recorded take and where it belongs. */
export interface InputCaptureStopPayload {
  durationSeconds: number;
  transportStartSeconds: number;
  transportEndSeconds: number;
  sampleRate: number;
  channels: number;
  frameCount: number;
  placementOffsetSeconds: number;
  /** Null when the host can't say; below 0 when the take begins before the project does. */
  placementBeat: number | null;
  /** The tempo at which it is counted back to that beat. */
  placementTempoBpm?: number;
  /** What to leave out at the start of such a take. */
  leadingTrimSeconds: number;
  /** Whether the last two can be relied on. */
  timingAvailable: boolean;
  outputFilePath: string;
  /** Sound was lost on the way: the take is shorter than it was played. */
  isCut: boolean;
  /** What the input couldn't deliver in between. Silence stands in its place. */
  missingFrames: number;
  /** Where in the file the last of that lies. */
  lastGapSeconds?: number;
}
