/** `"-18 dB"`, `"+2.5 dB"`, `"0 dB"` */
export function formatDecibels(db: number): string {
  // Rounding comes first, so that sign and digits are chosen from what is shown: 9.96 becomes 10
  // and reads "+10 dB", not "+10.0 dB".
  const rounded = Math.round(db * 10) / 10;
  const size = Math.abs(rounded);
  // After rounding, only zero is this small: -0.04 ends here as "0 dB".
  if (size < 0.05) return "0 dB";
  return `${rounded > 0 ? "+" : ""}${rounded.toFixed(size >= 10 ? 0 : 1)} dB`;
}

/** `"250 ms"`, `"1.00 s"` */
export const formatTimeMs = (ms: number): string =>
  ms >= 1000 ? `${(ms / 1000).toFixed(2)} s` : `${Math.round(ms)} ms`;

/** `"0.500 s"`, `"2.80 s"` */
export const formatSeconds = (seconds: number): string => `${seconds.toFixed(seconds >= 1 ? 2 : 3)} s`;

/** `"3.0:1"`, `"12:1"` */
export const formatRatio = (ratio: number): string => `${ratio.toFixed(ratio >= 10 ? 0 : 1)}:1`;

/** How fast a compressor reacts: `"5.0 ms"`, `"30 ms"`, `"1.20 s"`. */
export function formatDynamicsTime(seconds: number): string {
  const ms = seconds * 1000;
  if (ms < 10) return `${ms.toFixed(1)} ms`;
  return ms < 1000 ? `${Math.round(ms)} ms` : formatSeconds(seconds);
}

/**
 * 0.25 gives "250 ms", 1.5 gives "1.50 s".
 */
export const formatDelayTime = (seconds: number): string =>
  seconds < 1 ? formatTimeMs(seconds * 1000) : formatSeconds(seconds);

/**
 * Takes a share, not a percentage, and doesn't limit it: 1.2 reads "120%".
 */
export const formatPercent = (share: number): string => `${Math.round(share * 100)}%`;
