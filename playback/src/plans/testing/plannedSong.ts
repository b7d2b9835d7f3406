import type { MultisampledInstrument } from "../../sampler/index.ts";

/** A player whose tracks hold these instruments. Its tests mock the library. */
export const playerOf = (instruments: Readonly<Record<string, MultisampledInstrument>>) => ({
  prepareTrack: async () => {},
  getTrackState: (trackId: string) => ({ node: instruments[trackId] }),
});

/** One short note at each of these places, "2:1" for the first beat of the second bar. */
export const notesAt = (...places: readonly string[]): string =>
  places.map((place) => `N: C4 @${place} → 0.25`).join("\n");
