/** How often a sound comes round until it is 140 dB quieter, when each time leaves this much of it. */
export function repeatsUntilSilent(feedback: number): number {
  return feedback > 0 ? 1 + Math.log(1e-7) / Math.log(Math.min(feedback, 0.999)) : 1;
}
