/** How often a sound is repeated until it is 140 dB quieter, when each repeat has this part of the level before. */
export function repeatsUntilSilent(feedback: number): number {
  return feedback > 0 ? 1 + Math.log(1e-7) / Math.log(Math.min(feedback, 0.999)) : 1;
}
