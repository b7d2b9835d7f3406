/**
 * Describes why a sample couldn't be brought to the host, as an error whose `failure` holds the
 * reason and the file concerned, so that callers needn't read the message.
 */
export interface SidecarSampleAssetFailure {
  readonly reason: "path_unresolved" | "unsupported_format" | "registration_failed" | "not_installed";
  readonly instrumentId: string;
  readonly presetId: string;
  readonly bufferKey: string;
  readonly sampleUrl: string;
}

/** The host doesn't hold a sample that an instrument plays. */
export class SidecarSampleAssetError extends Error {
  override readonly name = "SidecarSampleAssetError";
  readonly failure: SidecarSampleAssetFailure;

  constructor(message: string, failure: SidecarSampleAssetFailure, cause?: unknown) {
    // Without a cause, the property still exists and holds undefined.
    super(`[MultisampledInstrument] ${message}`, { cause });
    this.failure = failure;
  }

  get reason(): SidecarSampleAssetFailure["reason"] {
    return this.failure.reason;
  }
}
