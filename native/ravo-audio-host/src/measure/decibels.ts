/** Sound below this counts as silence, which has no level. It is far below what 24 bits can hold or anyone can hear. */
const SILENCE_DB = -160;

export function amplitudeToDb(amplitude: number): number | null {
  return powerToDb(amplitude ** 2);
}

export function powerToDb(power: number): number | null {
  const db = 10 * Math.log10(power);
  return db > SILENCE_DB ? db : null;
}

/** The difference of two levels; null when one of them is missing. */
export function difference(one: number | null, other: number | null): number | null {
  return one === null || other === null ? null : one - other;
}
