/** "4.5 ms", "250 ms", "2.5 s", "12 s". */
export function formatEnvelopeTime(ms: number): string {
  if (ms < 10) return `${ms.toFixed(1)} ms`;
  if (ms < 1000) return `${Math.round(ms)} ms`;
  return ms < 10_000 ? `${(ms / 1000).toFixed(1)} s` : `${Math.round(ms / 1000)} s`;
}

/** "440 Hz", "1 kHz", "2.5 kHz". */
export const formatFrequency = (hz: number): string =>
  hz < 1000 ? `${Math.round(hz)} Hz` : `${Math.round(hz / 100) / 10} kHz`;

/** "120ms", for cells without room for a space. */
export const formatMilliseconds = (ms: number | null | undefined, fallback = 0): string =>
  `${Math.round(ms ?? fallback)}ms`;
