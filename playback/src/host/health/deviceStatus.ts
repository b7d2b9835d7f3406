import type { AudioIoBufferFrames, SidecarDiagnostics } from "@corvane/agent";

interface LatencyPreset {
  id: string;
  label: string;
  bufferFrames: AudioIoBufferFrames;
}

/** A small buffer answers at once, a large one never breaks off. */
export const AUDIO_IO_LATENCY_PRESETS: readonly LatencyPreset[] = [
  { id: "low", label: "Low", bufferFrames: 128 },
  { id: "balanced", label: "Balanced", bufferFrames: 256 },
  { id: "safe", label: "Safe", bufferFrames: 512 },
];

const UNKNOWN = "—";

/** "48 kHz · 256 · 5.3 ms" */
export function formatDeviceStatusLine({
  sampleRate,
  bufferFrames,
  estimatedOutputLatencyMs,
}: Partial<Pick<SidecarDiagnostics, "sampleRate" | "bufferFrames" | "estimatedOutputLatencyMs">>): string {
  return [
    isPositive(sampleRate) ? formatKilohertz(sampleRate) : UNKNOWN,
    isPositive(bufferFrames) ? String(Math.round(bufferFrames)) : UNKNOWN,
    isPositive(estimatedOutputLatencyMs) ? `${estimatedOutputLatencyMs.toFixed(1)} ms` : UNKNOWN,
  ].join(" · ");
}

/** "44.1 kHz" */
export function formatKilohertz(sampleRate: number): string {
  return `${Math.round(sampleRate / 100) / 10} kHz`;
}

/** For a device that doesn't tell its latency: at least its buffer has to be filled. */
export function estimateOutputLatencyMs(bufferFrames: unknown, sampleRate: unknown): number {
  return isPositive(bufferFrames) && isPositive(sampleRate) ? (bufferFrames / sampleRate) * 1000 : 0;
}

const isPositive = (value: unknown): value is number => Number.isFinite(value) && (value as number) > 0;
