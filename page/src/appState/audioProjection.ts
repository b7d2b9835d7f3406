import { type AudioGeneration, nextAudioGeneration, ZERO_AUDIO_GENERATION } from "@corvane/project-ops";
import { createCurrentValue } from "../store/currentValue.ts";
import type { ProjectionChange, StampedProjectionChange } from "./projectView.ts";

/** What carries changes of the project on to the sound. */
export interface AudioProjectionSink {
  apply(change: StampedProjectionChange): void;
}

const sink = createCurrentValue<AudioProjectionSink>();
export const bindAudioProjectionSink = sink.bind;

let generation: AudioGeneration = ZERO_AUDIO_GENERATION;

/** Rises with every change that makes the installed playback plan old. */
export const currentAudioGeneration = (): AudioGeneration => generation;

export function advanceAudioGeneration(): AudioGeneration {
  generation = nextAudioGeneration(generation);
  return generation;
}

/** Hands a change on to the sound, with the generation that it belongs to. Null when nothing in it can be heard. */
export function stampProjectionChange(change: ProjectionChange): StampedProjectionChange | null {
  const needsNewPlan = changesPlan(change);
  if (!needsNewPlan && change.params.length === 0 && !change.transport.loop) return null;
  const audioGeneration = needsNewPlan ? advanceAudioGeneration() : generation;
  const stamped = { ...change, stamp: { ...change.stamp, audioGeneration } };
  sink.current()?.apply(stamped);
  return stamped;
}

/** Mixing values and the loop reach the audio engine while its plan stays. */
function changesPlan({ geometry, instrument, effects, automation, transport }: ProjectionChange): boolean {
  return (
    geometry !== null || instrument.length > 0 || effects.length > 0 || automation || transport.tempo || transport.meter
  );
}
