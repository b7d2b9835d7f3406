/*
 * Derives the type and the frozen defaults of an LFO from one set of field rules, and adds an
 * optional sync division.
 */
import { defaultsOf, type FieldValues } from "../../fieldRules.ts";
import { deepFreeze } from "../../record.ts";
import { SYNTH_LFO_FIELDS } from "./synthFields.ts";

export interface SynthLfoParams extends Readonly<FieldValues<typeof SYNTH_LFO_FIELDS>> {
  /** A note's length as text, such as "1/4". */
  readonly syncDivision?: string;
}

export const SYNC_DIVISION_MAX_LENGTH = 16;

export const DEFAULT_LFO: SynthLfoParams = deepFreeze(defaultsOf(SYNTH_LFO_FIELDS));
