import type { InstrumentSampleEntry } from "../../library/index.ts";
import { midiToFrequencyHz } from "../noteValues.ts";
import type { SampleShape } from "./sampleShape.ts";

/** A shorter one is a mistake in the bank, and would buzz; but the highest sounds have cycles of fewer frames. */
const SHORTEST_LOOP_FRAMES = 32;

/** In frames of the decoded sound, the end excluded. */
export interface LoopFrames {
  readonly loopStartFrame: number | null;
  readonly loopEndFrame: number | null;
}

export const NO_LOOP: LoopFrames = Object.freeze({ loopStartFrame: null, loopEndFrame: null });

export function loopFrames(sample: InstrumentSampleEntry, shape: SampleShape): LoopFrames {
  const { loopMode, loopStartFrame, loopEndFrame } = sample;
  if ((loopMode && loopMode !== "forward") || loopStartFrame === undefined || loopEndFrame === undefined)
    return NO_LOOP;
  const start = decodedFrame(loopStartFrame, sample, shape);
  const end = Math.min(decodedFrame(loopEndFrame, sample, shape), shape.length);
  const halfCycle = shape.sampleRate / midiToFrequencyHz(sample.midiNote) / 2;
  return start >= 0 && end - start >= Math.min(SHORTEST_LOOP_FRAMES, halfCycle)
    ? { loopStartFrame: start, loopEndFrame: end }
    : NO_LOOP;
}

/** Banks count frames at the rate of the file, which the page decodes at its own. */
export const decodedFrame = (frame: number, { sampleRate }: InstrumentSampleEntry, shape: SampleShape): number =>
  sampleRate && sampleRate !== shape.sampleRate ? Math.round((frame * shape.sampleRate) / sampleRate) : frame;
