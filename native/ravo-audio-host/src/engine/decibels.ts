/** The lowest position of a fader, at which it is silent. */
const FLOOR_DB = -70;

export function faderGain(db: number): number {
  return db <= FLOOR_DB ? 0 : 10 ** (db / 20);
}
