/*
 * Builds playback plans from notes and regions, filling in whatever a test leaves out. Events go
 * into the single lane of a track, tracks into a plan, and `planOf` passes the whole through the
 * validation of the shared package. Voice ids come from one counter in this module, so events
 * don't share one unless a test sets it.
 */
import {
  type EffectDescriptor,
  type PlaybackAudioRegionEvent,
  type PlaybackAutomationLane,
  type PlaybackPlan,
  type PlaybackPlanEvent,
  type PlaybackPlanTrack,
  type PlaybackSamplerEvent,
  type PlaybackSynthEvent,
  validatePlaybackPlan,
} from "@corvane/agent/audioEngine";
import type { SynthPatchUpdate } from "@corvane/sound-catalog";
import { patchWith } from "../../synth/testing/patches.ts";

// Plans as the studio builds them, from as little as a test needs to say.

export function planOf(
  tracks: readonly PlaybackPlanTrack[],
  { bpm = 120, automationLanes = [] }: { bpm?: number; automationLanes?: PlaybackAutomationLane[] } = {},
): PlaybackPlan {
  return validatePlaybackPlan({
    schemaVersion: 3,
    engineAbiVersion: 4,
    revisionId: "plan-test",
    tempoMap: [{ startBeat: 0, bpm, timeSignatureNumerator: 4, timeSignatureDenominator: 4 }],
    tracks,
    automationLanes,
  });
}

type TrackFields = Partial<Omit<PlaybackPlanTrack, "effects">> & { effects?: readonly (EffectDescriptor | null)[] };

/** A track with one clip that begins with the song. */
export function trackOf(
  engineTrackId: number,
  events: readonly PlaybackPlanEvent[],
  { effects = [], ...fields }: TrackFields = {},
): PlaybackPlanTrack {
  // The first event decides on the instrument, so the events of a track should be of one kind. A
  // track without events gets the synth. `fields` come last and can replace the instrument or the
  // lanes as a whole, while `effects` is kept apart to be filled up with null to 8 slots.
  const isSampler = events[0]?.kind === "sampler";
  return {
    trackId: `track-${engineTrackId}`,
    engineTrackId,
    gain: 1,
    pan: 0,
    mute: false,
    solo: false,
    effects: Array.from({ length: 8 }, (_, slot) => effects[slot] ?? null),
    instrument:
      events[0]?.kind === "audioRegion"
        ? { kind: "audio" }
        : isSampler
          ? { kind: "sampler", presetId: "Test:default", sampleHandles: [] }
          : {
              kind: "synth",
              presetId: "Test",
              patch: patchWith({ amp: { envelope: { attackMs: 5, releaseMs: 50 } } }),
            },
    eventLanes: [{ clipId: "clip", contentOffsetBeats: 0, startBeat: 0, lengthBeats: 64, events: [...events] }],
    ...fields,
  };
}

export function synthProgram(...changes: readonly SynthPatchUpdate[]): PlaybackPlanTrack["instrument"] {
  return { kind: "synth", presetId: "Test", patch: patchWith(...changes) };
}

let voiceId = 0;

export function synthNote(pitch: number, startBeats: number, durationBeats = 1, velocity = 100): PlaybackSynthEvent {
  return {
    kind: "synth",
    frequencyHz: 440 * 2 ** ((pitch - 69) / 12),
    ...note(pitch, startBeats, durationBeats, velocity),
  };
}

export function samplerNote(
  bufferId: number,
  pitch: number,
  startBeats: number,
  durationBeats = 1,
  fields: Partial<PlaybackSamplerEvent> = {},
): PlaybackSamplerEvent {
  // Note 60 plays the sample at its own speed; 72 gives a rate of 2, and 48 gives 0.5.
  const playbackRate = 2 ** ((pitch - 60) / 12);
  return {
    kind: "sampler",
    bufferId,
    playbackRate,
    gain: 0.5,
    ...note(pitch, startBeats, durationBeats, 100),
    ...fields,
  };
}

export function region(
  bufferId: number,
  timelineStartSeconds: number,
  durationSeconds: number,
  fields: Partial<PlaybackAudioRegionEvent> = {},
): PlaybackAudioRegionEvent {
  // The start goes in as whole millionths of a second: buffer 1 at 1.5 s becomes
  // `region-1-1500000`. Two regions with the same buffer and start get the same id, unless
  // `fields` tells them apart.
  const id = `region-${bufferId}-${Math.round(timelineStartSeconds * 1_000_000)}`;
  return {
    kind: "audioRegion",
    eventId: id,
    key: id,
    voiceId: ++voiceId,
    bufferId,
    timelineStartSeconds,
    sourceStartSeconds: 0,
    durationSeconds,
    gain: 1,
    reverse: false,
    fadeInSeconds: 0,
    fadeOutSeconds: 0,
    crossfadeInSeconds: 0,
    crossfadeOutSeconds: 0,
    allowDeclickIn: true,
    allowDeclickOut: true,
    ...fields,
  };
}

function note(pitch: number, startBeats: number, durationBeats: number, velocity: number) {
  // The key depends on pitch and start alone, so it stays the same when a plan is built anew,
  // whereas the event id also takes in the voice id. Note 57 at beat 0.5 has the key
  // `n57_b500000`.
  const key = `n${pitch}_b${Math.round(startBeats * 1_000_000)}`;
  return { eventId: `${key}_o${++voiceId}`, key, voiceId, pitch, startBeats, durationBeats, velocity };
}
