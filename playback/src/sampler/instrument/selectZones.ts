import type { InstrumentSampleEntry } from "../../library/index.ts";
import type { SampleZone } from "./sampleZones.ts";

/** Instruments may name others. Only "release" is set apart: it sounds when a key is let go. */
export type Articulation = "sustain" | "short" | "release";

const articulationOf = ({ sample }: SampleZone): string => sample.articulation ?? "sustain";
export const isRelease = (zone: SampleZone): boolean => articulationOf(zone) === "release";

/**
 * What sounds for a key from 0 to 127 and a velocity from 0 to 1. Samples that are made for both sound together; where
 * there are none, the nearest one does.
 */
export function selectZones(
  zones: readonly SampleZone[],
  key: number,
  velocity: number,
  articulation: Articulation,
): readonly SampleZone[] {
  const struck = 127 * velocity;
  const candidates = zones.filter((zone) => isRelease(zone) === (articulation === "release"));
  const [keyDistance, onKey] = nearest(candidates, ({ sample: { midiNote, keyLow = midiNote, keyHigh = midiNote } }) =>
    distance(key, keyLow, keyHigh),
  );
  const [velocityDistance, onVelocity] = nearest(onKey, ({ sample }) =>
    distance(struck, sample.velocityLow ?? 0, sample.velocityHigh ?? 127),
  );
  const ordered = ofArticulation(onVelocity, articulation).toSorted(
    ({ sample: one }, { sample: other }) =>
      Math.abs(key - one.midiNote) - Math.abs(key - other.midiNote) ||
      velocitySpan(one) - velocitySpan(other) ||
      one.midiNote - other.midiNote,
  );
  return keyDistance === 0 && velocityDistance === 0 ? ordered : ordered.slice(0, 1);
}

const distance = (value: number, low: number, high: number): number => Math.max(0, low - value, value - high);

function nearest(
  zones: readonly SampleZone[],
  distanceOf: (zone: SampleZone) => number,
): [distance: number, zones: readonly SampleZone[]] {
  const distances = zones.map(distanceOf);
  const least = distances.reduce((one, other) => Math.min(one, other), Number.POSITIVE_INFINITY);
  return [least, zones.filter((_, index) => distances[index] === least)];
}

/** Without short samples, a short note plays the sustained ones. */
function ofArticulation(zones: readonly SampleZone[], wanted: Articulation): readonly SampleZone[] {
  const choices = wanted === "short" ? [wanted, "sustain"] : [wanted];
  const found = choices.map((choice) => zones.filter((zone) => articulationOf(zone) === choice));
  return found.find(({ length }) => length > 0) ?? zones;
}

const velocitySpan = ({ velocityLow = 0, velocityHigh = 127 }: InstrumentSampleEntry): number =>
  Math.max(0, velocityHigh - velocityLow);
