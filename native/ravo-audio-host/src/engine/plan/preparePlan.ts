import {
  effectKindFromPlanTrack,
  type PlaybackAutomationLane,
  type PlaybackAutomationTarget,
  type PlaybackInstrumentProgram,
  type PlaybackPlan,
  type PlaybackPlanTrack,
  resolveEffectInstanceAutomationLanes,
  type TrackMixParams,
} from "@corvane/agent/audioEngine";
import { effectKindFromInstanceId, lookupParamSpec } from "@corvane/sound-catalog";
import { type AudioRegion, placeAudioRegions } from "../../sampler/audioRegions.ts";
import { layTempoMap, secondsAt, type TempoMap } from "../tempoMap.ts";
import { type AutomationCurve, planAutomationCurve } from "./automationCurve.ts";
import { type PlannedNotes, planNotes } from "./plannedNotes.ts";

export interface PlannedTrack {
  /** The engine's id for the track. */
  readonly id: number;
  readonly trackId: string;
  readonly mix: TrackMixParams;
  readonly effects: PlaybackPlanTrack["effects"];
  readonly instrument: PlaybackInstrumentProgram;
  readonly notes: PlannedNotes;
  readonly regions: readonly AudioRegion[];
  readonly automation: readonly PlannedAutomation[];
  /** The latency of the track's effects as the plan assumes it, and the delay that the plan adds to it. */
  readonly latencyFrames: number;
  readonly delayFrames: number;
}

interface PlannedAutomation {
  readonly target: PlaybackAutomationTarget;
  readonly curve: AutomationCurve;
}

/** A plan in frames instead of beats, with its events in order. It can be sent from thread to thread. */
export interface PreparedPlan {
  readonly revisionId: string;
  readonly sampleRate: number;
  readonly tempo: TempoMap;
  readonly tracks: readonly PlannedTrack[];
  readonly masterGain: AutomationCurve | null;
}

/** Does all that takes time, so that the engine can change over to the plan between two blocks. */
export function preparePlan(plan: PlaybackPlan, sampleRate: number): PreparedPlan {
  const { tempoMap, tracks, automationLanes = [] } = resolveEffectInstanceAutomationLanes(plan);
  const tempo = layTempoMap(tempoMap);
  const frameAt = (beat: number) => Math.round(secondsAt(tempo, beat) * sampleRate);
  const tempoBeats = tempoMap.slice(1).map(({ startBeat }) => startBeat);
  const lanes = automationLanes.filter(({ enabled, points }) => enabled !== false && points.length > 0);

  // Where two tracks share an id, their lanes mean the later one.
  const namedTracks = new Map(tracks.map((track) => [track.trackId, track]));
  const automationOf = (track?: PlaybackPlanTrack): PlannedAutomation[] =>
    lanes
      .filter(({ trackId }) => (trackId === null ? undefined : namedTracks.get(trackId)) === track)
      .map((lane) => ({
        target: lane.target,
        curve: planAutomationCurve(lane.points, specOf(lane, track), frameAt, tempoBeats),
      }));

  return {
    revisionId: plan.revisionId,
    sampleRate,
    tempo,
    tracks: tracks.map((track) => ({
      id: track.engineTrackId,
      trackId: track.trackId,
      mix: { gain: track.gain, pan: track.pan, mute: track.mute, solo: track.solo },
      effects: track.effects,
      instrument: track.instrument,
      notes: planNotes(track.eventLanes, frameAt),
      regions: placeAudioRegions(
        track.eventLanes.flatMap(({ events }) => events.filter((event) => event.kind === "audioRegion")),
        sampleRate,
      ),
      automation: automationOf(track),
      latencyFrames: track.latencySamples ?? 0,
      delayFrames: Math.round((track.pdcDelaySeconds ?? 0) * sampleRate),
    })),
    masterGain: automationOf()[0]?.curve ?? null,
  };
}

function specOf({ target }: PlaybackAutomationLane, track: PlaybackPlanTrack | undefined) {
  const effectKind =
    target.kind === "effect" && track
      ? effectKindFromInstanceId(effectKindFromPlanTrack(track, target.slot) ?? "")
      : undefined;
  const deviceKind = track && track.instrument.kind !== "audio" ? track.instrument.kind : undefined;
  const spec = lookupParamSpec(target, { effectKind, deviceKind });
  if (!spec) throw new Error(`The plan automates an unknown parameter: ${JSON.stringify(target)}.`);
  return spec;
}
