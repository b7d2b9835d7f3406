/** Weaker rises come from noise and from beating tones. */
const MIN_STRENGTH = 3;
/** How far an onset has to rise above the mean of the strengths around it. */
const MIN_CONTRAST = 2;
const NEIGHBOURS = 3;
const STEPS_BEFORE = 10;
const STEPS_AFTER = 7;

/** Finds the steps at which a sound begins, given the onset strength for each hundredth of a second. */
export function findOnsets(strengths: readonly number[]): number[] {
  return Array.from(strengths.keys()).filter((step) => {
    const strength = strengths[step];
    if (strength < MIN_STRENGTH) return false;
    const around = strengths.slice(Math.max(0, step - STEPS_BEFORE), step + STEPS_AFTER + 1);
    const before = strengths.slice(Math.max(0, step - NEIGHBOURS), step);
    const after = strengths.slice(step + 1, step + NEIGHBOURS + 1);
    const mean = around.reduce((sum, value) => sum + value, 0) / around.length;
    return (
      strength > mean + MIN_CONTRAST &&
      before.every((value) => value < strength) &&
      after.every((value) => value <= strength)
    );
  });
}
