/*
 * Turns a lane's points into its value at a beat, held flat before the first point and after the
 * last. The sampler looks up the spec and sorts the points once, then answers each beat with a
 * binary search and a blend of the two neighbours.
 */
import type { AutomationLaneRecord } from "@corvane/project-ops";
import { type AutomationPoint, lookupParamSpec, type ParamSpec, type ParamSpecContext } from "@corvane/sound-catalog";

type SampledLane = Pick<AutomationLaneRecord, "target" | "points">;

/** What the lane says at a beat. */
export const sampleAutomationValue = (lane: SampledLane, beat: number, context?: ParamSpecContext): number =>
  automationSampler(lane, context)(beat);

/** The same for whoever asks for many beats of one lane. */
export function automationSampler(
  { target, points }: SampledLane,
  context?: ParamSpecContext,
): (beat: number) => number {
  const spec = lookupParamSpec(target, context);
  const sorted = points.toSorted((a, b) => a.timeBeats - b.timeBeats);
  const first = sorted[0];
  const last = sorted.at(-1);
  // An empty lane gives the parameter's default, not what the track has set, so callers that want
  // the latter check for points first.
  if (!spec || !first || !last) return () => spec?.default ?? 0;
  return (beat) => {
    if (beat <= first.timeBeats) return first.value;
    if (beat >= last.timeBeats) return last.value;
    const next = firstFrom(sorted, beat);
    return valueBetween(sorted[next - 1]!, sorted[next]!, beat, spec);
  };
}

/** The first point at or after a beat that lies between two. */
function firstFrom(sorted: readonly AutomationPoint[], beat: number): number {
  // Starting at 1 keeps the point before the result in range.
  let low = 1;
  let high = sorted.length - 1;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (sorted[middle]!.timeBeats >= beat) high = middle;
    else low = middle + 1;
  }
  return low;
}

export function valueBetween(
  from: AutomationPoint,
  to: AutomationPoint,
  beat: number,
  spec: Pick<ParamSpec, "interpolation" | "unit" | "min">,
): number {
  const span = to.timeBeats - from.timeBeats;
  // Two points on one beat would divide by zero, so the second one's value is taken.
  if (span < Number.EPSILON) return to.value;
  const fraction = (beat - from.timeBeats) / span;
  if (from.curveToNext === "step" || spec.interpolation === "step") return fraction < 1 ? from.value : to.value;
  if (spec.interpolation !== "log" || spec.unit !== "Hz") return between(from.value, to.value, fraction);
  // Pitch, not frequency, rises evenly.
  const exponent = (value: number) => Math.log10(Math.max(spec.min, Number.MIN_VALUE, value));
  // From 100 to 10000 Hz the middle is 1000: the exponents 2 and 4 meet at 3.
  return 10 ** between(exponent(from.value), exponent(to.value), fraction);
}

const between = (from: number, to: number, fraction: number) => from + (to - from) * fraction;
