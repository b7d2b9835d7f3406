/*
 * Resolves the rows of the destination table into complete, frozen destinations and finds them by
 * id. This happens once, while the module loads, and a row without a range or with an unknown
 * parameter throws there.
 */
import { SYNTH_INSTRUMENT_PARAM_SPECS } from "../../params/synthParamSpecs.ts";
import { deepFreeze } from "../../record.ts";
import {
  DESTINATION_INPUTS,
  type SynthModCurve,
  type SynthModDestinationId,
  type SynthModDestinationInput,
  type SynthModRange,
  type SynthModRequirement,
  type SynthModTiming,
} from "./modDestinationTable.ts";

/** What a modulation route can move, with its range and how a depth acts on it. */
export interface SynthModDestination<Id extends string = SynthModDestinationId> {
  readonly id: Id;
  readonly label: string;
  readonly title: string;
  readonly curve: SynthModCurve;
  readonly timing: SynthModTiming;
  readonly touch: readonly string[];
  readonly fixedRow: boolean;
  readonly min: number;
  readonly max: number;
  readonly unit: string;
  readonly span: number;
  readonly requires: SynthModRequirement | undefined;
  readonly requiresFreeRate: boolean;
}

/**
 * The touch arrays are passed on and not copied, so the freeze reaches those of the input rows
 * too.
 */
export const SYNTH_MOD_DESTINATIONS: readonly SynthModDestination[] = deepFreeze(
  DESTINATION_INPUTS.map(resolveDestination),
);

export const DESTINATION_BY_ID: ReadonlyMap<string, SynthModDestination> = new Map(
  SYNTH_MOD_DESTINATIONS.map((destination) => [destination.id, destination]),
);

/**
 * Gives undefined for an unknown id; callers have to expect that, since any string is accepted.
 */
export function synthModDestination(id: string): SynthModDestination | undefined {
  return DESTINATION_BY_ID.get(id);
}

export function resolveDestination<Id extends string>(row: SynthModDestinationInput<Id>): SynthModDestination<Id> {
  const range = row.param ? paramRange(row.param) : row.range;
  if (!range) throw new Error(`Synth mod destination ${row.id} has no range`);
  // An absent flag becomes false. The unit and span of the row go before those of the range, and
  // ?? would keep even a span of 0.
  return {
    id: row.id,
    label: row.label,
    title: row.title,
    curve: row.curve,
    timing: row.timing,
    touch: row.touch,
    fixedRow: row.fixedRow === true,
    min: range.min,
    max: range.max,
    unit: row.unit ?? range.unit,
    span: row.span ?? defaultSpan(row.curve, range.min, range.max),
    requires: row.requires,
    requiresFreeRate: row.requiresFreeRate === true,
  };
}

export function paramRange(path: string): SynthModRange {
  const spec = SYNTH_INSTRUMENT_PARAM_SPECS.find(({ targetId }) => targetId === `instrument.synth.${path}`);
  if (!spec) throw new Error(`No synth param spec for ${path}`);
  return { min: spec.min, max: spec.max, unit: spec.unit };
}

/**
 * The width that a depth of 1 covers when the row states none. For octaves it is a ratio, so 0.5
 * to 12 gives log2(24), about 4.58, and a min of 0 would give Infinity.
 */
export function defaultSpan(curve: SynthModCurve, min: number, max: number): number {
  switch (curve) {
    case "octaves":
      return Math.log2(max / min);
    case "time":
    case "sampleLength":
    case "gain":
      return 1;
    default:
      return max - min;
  }
}
