/*
 * Turns chorus settings and a time into bars on an axis of delay from 0 to 20 ms. Two lanes, the
 * second turned by the stereo phase, hold the same number of voices swinging around the base
 * delay, and each voice brings its feedback ghosts along.
 */
import { clamp01 } from "@corvane/page/ui";
import { limit } from "../drawing/points.ts";

export interface ChorusShape {
  readonly depth: number;
  readonly rateHz: number;
  readonly delayMs: number;
  readonly wet: number;
  readonly voices: number;
  readonly stereoPhaseDeg: number;
  readonly feedback: number;
}

export interface ChorusBar {
  readonly x: number;
  readonly width: number;
  readonly opacity: number;
}

const [LEFT, RIGHT] = [8, 128];
const LONGEST_MS = 20;
const GHOST_DISTANCE = 6;
/** The eye can't follow a voice that swings faster; it sees the width of the swing. */
const BLUR_HZ = 4;

export const chorusX = (ms: number): number => LEFT + (limit(finite(ms), 0, LONGEST_MS) / LONGEST_MS) * (RIGHT - LEFT);

/** Every voice at a time in seconds, with the repeats that feedback gives it. No time means that nothing sounds. */
export function chorusBars(shape: ChorusShape, seconds: number | null): ChorusBar[] {
  const voices = limit(Math.round(shape.voices), 2, 3);
  const rate = finite(shape.rateHz);
  const swing = clamp01(shape.depth) * LONGEST_MS * 0.4;
  const base = limit(finite(shape.delayMs), 0, LONGEST_MS);
  // A fast voice becomes as wide as its swing: a delay of 10 ms at half depth swings 4 ms each
  // way, from 44 to 92, so the bar is 48 wide.
  const blur = seconds !== null && rate >= BLUR_HZ ? chorusX(base + swing) - chorusX(base - swing) : 0;
  const opacity = 0.28 + clamp01(shape.wet) * 0.55;
  const lanes = [0, (finite(shape.stereoPhaseDeg) * Math.PI) / 180];
  return lanes.flatMap((lanePhase) =>
    Array.from({ length: voices }, (_, voice) => {
      // Without the quarter turn, two voices at time 0 would both lie on the base delay instead of
      // at the two ends of the swing.
      const phase = (voice * 2 * Math.PI) / voices + Math.PI / 2 + lanePhase;
      const x = chorusX(base + Math.sin(2 * Math.PI * rate * (seconds ?? 0) + phase) * swing);
      return [...ghosts(x, opacity, finite(shape.feedback)), { x, width: Math.max(2.4, blur), opacity }];
    }).flat(),
  );
}

function ghosts(x: number, opacity: number, feedback: number): ChorusBar[] {
  const strength = clamp01(Math.abs(feedback));
  // Feedback of 0.5 gives two ghosts, the further one half as strong. Negative feedback puts them
  // on the left.
  const count = Math.round(strength * 4);
  const step = feedback < 0 ? -GHOST_DISTANCE : GHOST_DISTANCE;
  return Array.from({ length: count }, (_, index) => ({
    x: limit(x + step * (index + 1), LEFT, RIGHT),
    width: 1.6,
    opacity: ((opacity * strength * (count - index)) / (count + 1)) * 0.7,
  }));
}

const finite = (value: number) => (Number.isFinite(value) ? value : 0);
