/*
 * Exchanges the logical buffer ids in a plan for the ids under which the host holds the samples.
 * They occur in three places, which have to change together: the handles of samplers, the sources
 * of oscillators and the events. The plan that was passed in stays as it is; changed parts are
 * copied.
 */
import {
  type PlaybackEventLane,
  type PlaybackInstrumentProgram,
  type PlaybackPlan,
  type PlaybackPlanEvent,
  type PlaybackSampleHandleRef,
  type SynthOscillatorWire,
  validatePlaybackPlan,
} from "@corvane/agent";
import { analysisFailed } from "./captureAnalysisResources.ts";

/** The plan with the buffers in which the host now holds its samples, and without the releases that it doesn't. */
export function rebindAnalysisPlan(
  plan: PlaybackPlan,
  bindings: ReadonlyMap<number, PlaybackSampleHandleRef>,
  skipped: ReadonlySet<number>,
): PlaybackPlan {
  // An id that is neither bound nor dropped beforehand means that plan and manifest disagree, and
  // playing on would address a buffer that the host doesn't hold for it.
  const bound = (logicalBufferId: number): PlaybackSampleHandleRef => {
    const binding = bindings.get(logicalBufferId);
    if (!binding) throw analysisFailed("Audio analysis resource lease is incomplete.", true);
    return binding;
  };
  const rebindOscillator = (oscillator: SynthOscillatorWire): SynthOscillatorWire => {
    const { source } = oscillator;
    // Oscillators that read no sample buffer have no id to exchange.
    if (source.mode !== "sample" || source.bufferId === undefined) return oscillator;
    return { ...oscillator, source: { ...source, bufferId: bound(source.bufferId).bufferId } };
  };
  const rebindInstrument = (instrument: PlaybackInstrumentProgram): PlaybackInstrumentProgram => {
    switch (instrument.kind) {
      case "audio":
        return instrument;
      case "sampler": {
        // Skipped samples have no binding, so they must go before the lookup, which would throw.
        const held = instrument.sampleHandles.filter(({ bufferId }) => !skipped.has(bufferId));
        return { ...instrument, sampleHandles: held.map(({ bufferId }) => ({ ...bound(bufferId) })) };
      }
      case "synth": {
        const { oscA, oscB } = instrument.patch;
        const patch = { ...instrument.patch, oscA: rebindOscillator(oscA), oscB: rebindOscillator(oscB) };
        return { ...instrument, patch };
      }
    }
  };
  const rebindEvent = (event: PlaybackPlanEvent): PlaybackPlanEvent[] => {
    if (event.kind === "synth") return [event];
    // If buffer 7 was skipped, a release event on 7 vanishes, while an ordinary note on 7 goes on
    // to `bound` and fails the measurement.
    if (event.kind === "sampler" && event.releaseOf !== undefined && skipped.has(event.bufferId)) return [];
    return [{ ...event, bufferId: bound(event.bufferId).bufferId }];
  };
  const rebindLane = (lane: PlaybackEventLane) => ({ ...lane, events: lane.events.flatMap(rebindEvent) });
  // Validated after the exchange, since both the ids and the number of events may have changed.
  return validatePlaybackPlan({
    ...plan,
    tracks: plan.tracks.map((track) => ({
      ...track,
      instrument: rebindInstrument(track.instrument),
      eventLanes: track.eventLanes.map(rebindLane),
    })),
  });
}
