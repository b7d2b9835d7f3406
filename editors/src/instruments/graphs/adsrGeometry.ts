/*
 * Lays out an envelope as five corners in a box of fixed units, and places points of it in
 * percent. The geometry is the common ground of the drawing, the drags and the live marker, so all
 * of them agree on where a stage begins and ends. Widths depend on each other: changing one time
 * moves the corners of the other stages too.
 */
import type { SynthEnvelopeDiagnostics } from "@corvane/agent";
import { clamp01, envelopeTimeToPosition } from "@corvane/page/ui";
import type { SynthGenericEnvelope } from "@corvane/sound-catalog";

export type AdsrValues = Pick<SynthGenericEnvelope, "attackMs" | "decayMs" | "sustain" | "releaseMs">;
export type LiveEnvelope = Pick<SynthEnvelopeDiagnostics, "stage" | "progress">;

interface GraphPoint {
  readonly x: number;
  readonly y: number;
}

/** The corners of an envelope, in a box that is stretched to its place. */
export interface AdsrGeometry {
  readonly width: number;
  readonly height: number;
  readonly top: number;
  /**
   * The y of level 0. As y grows downwards, it is larger than top, which is level 1.
   */
  readonly base: number;
  readonly start: GraphPoint;
  readonly attackEnd: GraphPoint;
  readonly decayEnd: GraphPoint;
  readonly sustainEnd: GraphPoint;
  readonly releaseEnd: GraphPoint;
}

const NORMAL = { height: 220, side: 20, top: 16, bottom: 16 };
const COMPACT = { height: 160, side: 12, top: 12, bottom: 4 };
const WIDTH = 1000;
/** A stage without any length can still be grabbed. */
const SMALLEST_WEIGHT = 0.04;

/** Each stage is as wide as its time is on a control, and the sustained level takes a share of that. */
export function adsrGraphGeometry(values: AdsrValues, isCompact = false): AdsrGeometry {
  const { height, side, top, bottom } = isCompact ? COMPACT : NORMAL;
  const base = height - bottom;
  const attack = Math.max(SMALLEST_WEIGHT, envelopeTimeToPosition("attack", values.attackMs));
  const decay = Math.max(SMALLEST_WEIGHT, envelopeTimeToPosition("decay", values.decayMs));
  const release = Math.max(SMALLEST_WEIGHT, envelopeTimeToPosition("release", values.releaseMs));
  // Grows with the stages but never falls below 0.1. With all three at 1 it is 0.54; with all
  // three at 0.04 it would be 0.02 and becomes 0.1.
  const plateau = Math.max(0.1, 0.18 * (attack + decay + release));
  // Makes the four widths fill the box exactly between its sides. Weights of 1, 1, 0.54 and 1 in
  // the normal graph give 960 / 3.54, about 271 units for a weight of 1.
  const unit = (WIDTH - 2 * side) / (attack + decay + plateau + release);
  // A sustain of 0.75 in the normal graph lies at 16 + 0.25 * 188 = 63.
  const sustainY = top + (1 - clamp01(values.sustain)) * (base - top);
  const attackX = side + attack * unit;
  const decayX = attackX + decay * unit;
  const sustainX = decayX + plateau * unit;
  return {
    width: WIDTH,
    height,
    top,
    base,
    start: { x: side, y: base },
    attackEnd: { x: attackX, y: top },
    decayEnd: { x: decayX, y: sustainY },
    sustainEnd: { x: sustainX, y: sustainY },
    releaseEnd: { x: sustainX + release * unit, y: base },
  };
}

/**
 * Percentages survive the stretching of the box, so elements over the drawing can use them
 * directly.
 */
export const percentOf = ({ width, height }: AdsrGeometry, { x, y }: GraphPoint) => ({
  left: (x / width) * 100,
  top: (y / height) * 100,
});

/** Where the sound is in its envelope, in percent of the graph. */
export function adsrLivePoint(geometry: AdsrGeometry, live: LiveEnvelope | null | undefined) {
  // No sound, no marker.
  if (!live || live.stage === "idle") return null;
  const { start, attackEnd, decayEnd, sustainEnd, releaseEnd } = geometry;
  // Keeps the marker on its own segment, even if the reported progress runs past the end.
  const progress = clamp01(live.progress);
  const between = (from: GraphPoint, to: GraphPoint, share: number) =>
    percentOf(geometry, { x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share });
  switch (live.stage) {
    case "delay":
      // The level hasn't begun to rise, so the marker waits at the first corner.
      return percentOf(geometry, start);
    case "attack":
      return between(start, attackEnd, progress);
    case "decay":
      return between(attackEnd, decayEnd, progress);
    case "sustain":
      // A held note has no known end to progress towards, so the marker rests in the middle of the
      // plateau.
      return between(decayEnd, sustainEnd, 0.5);
    case "release":
      return between(sustainEnd, releaseEnd, progress);
  }
}
