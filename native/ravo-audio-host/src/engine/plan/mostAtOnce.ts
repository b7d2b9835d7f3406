/**
 * The largest number of these stretches that overlap at any moment. One that begins where another ends doesn't overlap
 * it.
 */
export function mostAtOnce(starts: Float64Array, ends: Float64Array): number {
  const begun = starts.toSorted();
  const over = ends.toSorted();
  let most = 0;
  for (let started = 0, ended = 0; started < begun.length; started++) {
    while (over[ended] <= begun[started]) ended++;
    most = Math.max(most, started + 1 - ended);
  }
  return most;
}
