/*
 * Builds a full diagnostics record for tests, in which the engine and device are open, no error is
 * set and the output is at zero.
 */
import type { SidecarDiagnostics } from "@corvane/agent";

/** Of a host that is ready and silent. */
export function diagnosticsWith(fields: Partial<SidecarDiagnostics> = {}): SidecarDiagnostics {
  // The given fields replace whole entries, so a test that passes negotiation must pass that
  // object complete.
  return {
    engineReady: true,
    configured: true,
    deviceOpen: true,
    deviceName: "Headphones",
    sampleRate: 48000,
    bufferFrames: 256,
    channels: 2,
    processCount: 1,
    peakOutput: 0,
    rmsOutput: 0,
    calibrationActive: false,
    playing: false,
    underrunCount: 0,
    lastError: null,
    negotiation: {
      requestedVersion: 4,
      acceptedVersion: 4,
      minimumSupportedVersion: 4,
      maximumSupportedVersion: 4,
      backendMode: "native",
      error: null,
    },
    ...fields,
  };
}
