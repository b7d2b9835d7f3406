/*
 * Builds complete example plans from small helpers and validates each while the module loads. The
 * track, clip and note helpers return partial objects, which an example spreads first and then
 * completes or overrides, so the order of the spread matters. The `plan` helper adds the parts
 * shared by all examples and hands the result to the validator. A broken example therefore throws
 * on import, before code that imports it can run.
 */
import { AUDIO_ENGINE_ABI_VERSION } from "../host/version.ts";
import { PLAYBACK_PLAN_SCHEMA_VERSION } from "./limits.ts";
import type { PlaybackPlan } from "./playbackPlan.ts";
import { validatePlaybackPlan } from "./validation.ts";

// Worked examples of the plan format. They are checked as they load, so that the format can't drift away from them.
// Their patches lack keys that a built one has, or hold others: the plan's checks leave a patch to the engine.

/** The smallest useful plan: one note that lasts as long as its clip. */
export const playbackPlanSimpleSynthClip = plan("plan-simple-synth-v1", [
  {
    ...track("lead", 1),
    gain: 0.8,
    instrument: { kind: "synth", presetId: "SynthLead:default", patch: { oscA: oscillator(2) } },
    eventLanes: [
      {
        clipId: "clip-lead",
        contentOffsetBeats: 0,
        startBeat: 0,
        lengthBeats: 8,
        events: [{ ...synthNote(60, 0), startBeats: 0, durationBeats: 8, velocity: 64, voiceId: 1 }],
      },
    ],
  },
]);

/** A clip that begins in the middle of its content: event beats count in the content, keys on the timeline. */
export const playbackPlanContentOffsetClip = plan("plan-content-offset-v1", [
  {
    ...track("offset", 1),
    effects: [null],
    instrument: { kind: "synth", presetId: "SynthLead:default", patch: { masterLevel: 0.2 } },
    eventLanes: [
      {
        clipId: "clip-offset",
        contentOffsetBeats: 4,
        startBeat: 12,
        lengthBeats: 4,
        events: [{ ...synthNote(64, 12), startBeats: 4, durationBeats: 1, velocity: 100, voiceId: 1 }],
      },
    ],
  },
]);

/** Two samplers, each with a later note that has to sound when playback starts again after the first. */
export const playbackPlanRestartRegression = plan("plan-restart-regression-v1", [
  {
    ...track("strings", 2),
    pan: -0.1,
    instrument: {
      kind: "sampler",
      presetId: "Strings:default",
      sampleHandles: [
        { assetId: "strings-c4", bufferId: 201 },
        { assetId: "strings-g4", bufferId: 202 },
      ],
    },
    eventLanes: [
      {
        ...sixteenBeats("clip-strings"),
        events: [
          { ...samplerNote(60, 0), voiceId: 21, bufferId: 201, playbackRate: 1 },
          { ...samplerNote(67, 12), voiceId: 22, bufferId: 202, playbackRate: 1 },
        ],
      },
    ],
  },
  {
    ...track("piano", 3),
    pan: 0.15,
    instrument: {
      kind: "sampler",
      presetId: "Piano:default",
      sampleHandles: [{ assetId: "piano-e4", bufferId: 301 }],
    },
    eventLanes: [
      {
        ...sixteenBeats("clip-piano"),
        events: [
          { ...samplerNote(64, 0), voiceId: 31, bufferId: 301, playbackRate: 1 },
          // Eight semitones above the note that was recorded.
          { ...samplerNote(72, 12), voiceId: 32, bufferId: 301, playbackRate: 1.587401052 },
        ],
      },
    ],
  },
]);

/** A track that is only automated: volume and pan, and the master beside it. */
export const playbackPlanAutomationMixLanes = plan(
  "plan-automation-mix-v1",
  [
    {
      ...track("mix", 1),
      instrument: { kind: "synth", presetId: "SynthLead:default", patch: { oscA: oscillator(0) } },
      eventLanes: [],
    },
  ],
  [
    {
      laneId: "lane-volume",
      trackId: "mix",
      target: { kind: "track", trackId: "mix", param: "volume" },
      points: [
        { timeBeats: 0, value: 0, curveToNext: "linear" },
        { timeBeats: 8, value: -6 },
      ],
    },
    {
      laneId: "lane-pan",
      trackId: "mix",
      target: { kind: "track", trackId: "mix", param: "pan" },
      points: [
        { timeBeats: 0, value: -1 },
        { timeBeats: 4, value: 1 },
      ],
    },
    {
      laneId: "lane-master",
      trackId: null,
      target: { kind: "master", param: "gain" },
      points: [
        { timeBeats: 0, value: 0, curveToNext: "step" },
        { timeBeats: 2, value: -3, curveToNext: "linear" },
        { timeBeats: 6, value: -12 },
      ],
    },
  ],
);

/** A parameter of the synthesizer and its modulation wheel, moved under a held note. */
export const playbackPlanAutomationInstrumentMidiLanes = plan(
  "plan-automation-instrument-midi-v1",
  [
    {
      ...track("synth", 1),
      instrument: {
        kind: "synth",
        presetId: "SynthLead:default",
        patch: {
          masterLevel: 0.2,
          oscA: oscillator(2),
          oscB: { ...oscillator(0), enabled: false, level: 0 },
          sub: { enabled: false, waveform: "sine", octave: -1, level: 0.35 },
          noise: { enabled: false, type: "white", level: 0 },
          filter: { enabled: true, mode: "lowpass", cutoffHz: 4000, q: 0.7, keytrack: 0, velocityToFilter: 0 },
          amp: {
            envelope: { delayMs: 0, attackMs: 8, decayMs: 300, sustain: 0.7, releaseMs: 150 },
            velocityToAmp: 1,
          },
          env2: { envelope: { attackMs: 5, decayMs: 400, sustain: 0.5, releaseMs: 150 } },
          env3: { envelope: { attackMs: 5, decayMs: 400, sustain: 0.5, releaseMs: 150 } },
          lfo1: lfo(1),
          lfo2: lfo(0.25),
          modMatrix: [{ source: "modWheel", target: "filterCutoff", depth: 0.5 }],
        },
      },
      eventLanes: [
        {
          ...sixteenBeats("clip-synth"),
          events: [{ ...synthNote(60, 0), startBeats: 0, durationBeats: 16, velocity: 100, voiceId: 1 }],
        },
      ],
    },
  ],
  [
    {
      laneId: "lane-cutoff",
      trackId: "synth",
      target: { kind: "instrument", trackId: "synth", param: "filter.cutoffHz" },
      points: [
        { timeBeats: 0, value: 200 },
        { timeBeats: 8, value: 12000 },
      ],
    },
    {
      laneId: "lane-mod-wheel",
      trackId: "synth",
      target: { kind: "midi", trackId: "synth", controller: 1 },
      points: [
        { timeBeats: 0, value: 0 },
        { timeBeats: 8, value: 127 },
      ],
    },
  ],
);

/**
 * Must stay a function declaration: the examples above call it while the module is still loading,
 * which works because declarations are hoisted. A `const` arrow function down here would throw at
 * the first example. The same holds for the other helpers.
 */
function plan(revisionId: string, tracks: object[], automationLanes?: object[]): PlaybackPlan {
  // The arguments are plain objects, so it is the validator that vouches for the PlaybackPlan
  // type. The tempo is the same throughout, 120 bpm, which makes a beat half a second and an
  // eight-beat clip four seconds. Without lanes the spread adds nothing, and the key
  // `automationLanes` is absent instead of undefined.
  return validatePlaybackPlan({
    schemaVersion: PLAYBACK_PLAN_SCHEMA_VERSION,
    engineAbiVersion: AUDIO_ENGINE_ABI_VERSION,
    revisionId,
    tempoMap: [{ startBeat: 0, bpm: 120, timeSignatureNumerator: 4, timeSignatureDenominator: 4 }],
    tracks,
    ...(automationLanes && { automationLanes }),
  });
}

/**
 * Not a whole track yet: the caller adds `instrument` and `eventLanes`. Fields written after the
 * spread win, as with the gain of 0.8 on "lead" or the single-slot effects list on "offset". Each
 * call makes its own effects array, so tracks don't share one.
 */
function track(trackId: string, engineTrackId: number) {
  return { trackId, engineTrackId, gain: 1, pan: 0, mute: false, solo: false, effects: Array(8).fill(null) };
}

/**
 * Content and timeline both start at beat 0, so an event's beat is the same in either. The caller
 * adds the events. A sampler note at beat 12 lasts four beats and ends exactly with the clip at
 * 16.
 */
function sixteenBeats(clipId: string) {
  return { clipId, contentOffsetBeats: 0, startBeat: 0, lengthBeats: 16 };
}

/**
 * `timelineBeat` goes into the identity only. The caller sets `startBeats` itself, because the two
 * differ when a clip starts inside its content: with offset 4 and clip start 12, content beat 4
 * sounds at timeline beat 12. Duration, velocity and voiceId are also left to the caller.
 */
function synthNote(pitch: number, timelineBeat: number) {
  // Equal temperament around pitch 69 at 440 Hz, where twelve semitones double the frequency.
  // Pitch 60 is nine below, so 440 × 2^(-0.75) gives about 261.63 Hz.
  return { kind: "synth", ...identity(pitch, timelineBeat), pitch, frequencyHz: 440 * 2 ** ((pitch - 69) / 12) };
}

/**
 * One beat serves as both content position and timeline position, which is right only while the
 * clip's offset equals its start, as in `sixteenBeats`. The caller adds voiceId, bufferId and
 * playbackRate; the rate must fit the distance from the recorded pitch, so eight semitones up is
 * 2^(8/12), about 1.5874.
 */
function samplerNote(pitch: number, startBeats: number) {
  return {
    kind: "sampler",
    ...identity(pitch, startBeats),
    pitch,
    startBeats,
    durationBeats: 4,
    velocity: 100,
  };
}

function identity(pitch: number, timelineBeat: number) {
  // The beat is written in millionths, so that a fraction such as 0.5 becomes the whole number
  // 500000. Pitch 64 at beat 12 gives the key "n64_b12000000" and the event id "n64_b12000000_o0".
  // Two notes of equal pitch and beat would get the same key and id, so a clip here must not hold
  // both.
  const key = `n${pitch}_b${timelineBeat * 1_000_000}`;
  return { eventId: `${key}_o0`, key };
}

/**
 * Each call returns new nested objects, so an example can override fields of one oscillator
 * without touching another. `oscB` does this: it spreads the result and then switches it off with
 * level 0.
 */
function oscillator(waveformPosition: number) {
  return {
    enabled: true,
    source: { mode: "synth", waveformPosition },
    level: 0.5,
    octave: 0,
    coarseSemitones: 0,
    fineCents: 0,
    unison: { voices: 1, detuneCents: 0, spread: 0 },
  };
}

/**
 * Switched off unless a caller overrides it. The two in the automation example differ only in
 * rate: 1 Hz is one cycle a second, 0.25 Hz one in four seconds.
 */
function lfo(rateHz: number) {
  return {
    enabled: false,
    waveform: "sine",
    rateMode: "free",
    rateHz,
    phaseDeg: 0,
    retrigger: false,
    fadeInMs: 0,
  };
}
