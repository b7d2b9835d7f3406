import type { SynthEnvelope, SynthGenericEnvelope } from "./envelopes.ts";
import type { SynthLfoParams } from "./lfo.ts";
import type { SynthModMatrixEntry } from "./modMatrix.ts";
import type { SynthWaveform } from "./nameSets.ts";
import type {
  SynthOscillatorParams,
  SynthOscillatorSampleSource,
  SynthOscillatorSynthSource,
  SynthOscillatorUnison,
} from "./oscillator.ts";
import type { SynthFilterParams, SynthNoiseParams, SynthSubParams } from "./synthPatch.ts";

/** A change to a patch: only what it names changes. A track may also keep one, as an overlay on its preset's patch. */
export interface SynthPatchUpdate {
  readonly masterLevel?: number;
  readonly oscA?: SynthOscillatorUpdate;
  readonly oscB?: SynthOscillatorUpdate;
  readonly sub?: Partial<SynthSubParams>;
  readonly noise?: Partial<SynthNoiseParams>;
  readonly filter?: Partial<SynthFilterParams>;
  readonly amp?: { readonly velocityToAmp?: number; readonly envelope?: Partial<SynthEnvelope> };
  readonly env2?: { readonly envelope?: Partial<SynthGenericEnvelope> };
  readonly env3?: { readonly envelope?: Partial<SynthGenericEnvelope> };
  readonly lfo1?: Partial<SynthLfoParams>;
  readonly lfo2?: Partial<SynthLfoParams>;
  readonly modMatrix?: readonly SynthModMatrixEntry[];
}

export type SynthOscillatorUpdate = Partial<Omit<SynthOscillatorParams, "source" | "unison">> & {
  readonly source?: SynthOscillatorSourceUpdate;
  readonly unison?: Partial<SynthOscillatorUnison>;
};

/** Without a mode, the oscillator keeps the one it has. */
export type SynthOscillatorSourceUpdate = SynthOscillatorSynthSourceUpdate | SynthOscillatorSampleSourceUpdate;

export type SynthOscillatorSynthSourceUpdate = Partial<SynthOscillatorSynthSource> & {
  /** The older way to name a position. */
  readonly waveform?: SynthWaveform;
};

type SynthOscillatorSampleSourceUpdate = Partial<SynthOscillatorSampleSource>;
