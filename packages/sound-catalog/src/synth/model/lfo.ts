import { deepFreeze } from "../../record.ts";
import type { SynthLfoWaveform } from "./nameSets.ts";

export interface SynthLfoParams {
  readonly enabled: boolean;
  readonly waveform: SynthLfoWaveform;
  /** Free runs at `rateHz`; sync follows the tempo at `syncDivision`. */
  readonly rateMode: SynthLfoRateMode;
  readonly rateHz: number;
  /** A note's length as text, such as "1/4". */
  readonly syncDivision?: string;
  readonly phaseDeg: number;
  readonly retrigger: boolean;
  readonly fadeInMs: number;
}

export type SynthLfoRateMode = "free" | "sync";

export const DEFAULT_LFO: SynthLfoParams = deepFreeze({
  enabled: false,
  waveform: "sine",
  rateMode: "free",
  rateHz: 1,
  phaseDeg: 0,
  retrigger: false,
  fadeInMs: 0,
});
