import type { SampleTargets } from "../media/index.ts";
import { loadSamplesOntoDrumPads } from "./drums/loadSamplesOntoDrumPads.ts";
import { loadSampleOntoSampler } from "./sampler/samplerSample.ts";

/** Where files go that are opened in the file browser while an instrument's track is selected. */
export const INSTRUMENT_SAMPLE_TARGETS: SampleTargets = {
  drums: loadSamplesOntoDrumPads,
  sampler: loadSampleOntoSampler,
};
