/*
 * Runs the engine's code on a made-up song whose sound nobody hears. Synth, sampler and audio
 * tracks each appear twice, once with a rack of effects and once without, so that both ways
 * through a track are used. The tracks become a plan, which is prepared like any other and played
 * twice by an engine that exists for this alone. All sampled sound comes from one computed sample,
 * which notes and regions find by `SAMPLE_ID`.
 */
import type {
  AudioEngineConfig,
  EffectDescriptor,
  PlaybackPlan,
  PlaybackPlanTrack,
  SynthPatchWire,
} from "@corvane/agent/audioEngine";
import { DEFAULT_SYNTH_PATCH, enabledTrackEffectKinds, TRACK_EFFECT_KINDS } from "@corvane/sound-catalog";
import { MAX_BLOCKS_AHEAD } from "../../engine/blocksAhead.ts";
import { AudioEngine } from "../../engine/engine.ts";
import { preparePlan } from "../../engine/plan/preparePlan.ts";
import { readEffect } from "../../engine/track/readEffect.ts";
import type { InstrumentSample } from "../../sampler/samplerVoice.ts";

/** After so much sound, most of the code has been compiled for speed. */
const SECONDS = 1.5;
/** Notes are cut a little after the transport has stopped. */
const STOPPED_SECONDS = 0.25;
const SAMPLE_ID = 1;

/**
 * Renders a short song at the start and discards it. The JavaScript engine runs code slowly until it is compiled:
 * without this, the first song of 16 tracks begins with a dropout of 100 ms.
 */
export function warmUp(config: AudioEngineConfig): void {
  const engine = new AudioEngine(config, { now: () => performance.now() });
  // Added before the plan is set, as its sampler notes and audio regions refer to this sample.
  engine.addSample(noiseSample(config.sampleRate));
  const tracks = [
    synthTrack(1, rack("insert")),
    samplerTrack(2, rack("send")),
    audioTrack(3, rack("insert")),
    plainSynthTrack(4),
    samplerTrack(5, []),
    audioTrack(6, []),
  ];
  const plan = preparePlan(planOf(tracks), config.sampleRate);
  engine.prepareTracks(plan.tracks);
  engine.setPlan(plan);
  // Two passes, so that starting from beat 0, stopping and describing are each run more than once.
  // At 48000 Hz the first lasts 18000 frames, the second 72000.
  for (const seconds of [SECONDS / 4, SECONDS]) {
    engine.apply({ type: "set_transport", playing: true, positionBeats: 0 });
    // Counted from the present clock, which has already moved on when the second pass begins.
    const end = engine.clock + seconds * config.sampleRate;
    while (engine.clock < end) {
      // Each order is followed by exactly as many blocks. The last order may run past `end`, as
      // the clock is looked at only between orders.
      engine.order(MAX_BLOCKS_AHEAD);
      for (let block = 0; block < MAX_BLOCKS_AHEAD; block++) engine.renderBlock();
    }
    engine.apply({ type: "set_transport", playing: false });
    // Goes on rendering with the transport stopped, so that the code that ends notes runs too. The
    // limit counts from `end`: 12000 frames at 48000 Hz, less what the last order ran over.
    while (engine.clock < end + STOPPED_SECONDS * config.sampleRate) engine.renderBlock();
    engine.describe();
  }
  engine.release();
}

function planOf(tracks: PlaybackPlanTrack[]): PlaybackPlan {
  // At 120 beats a minute, the longer pass of 1.5 seconds covers 3 beats, just enough for all the
  // chords, the last of which ends at beat 2.9.
  const tempo = { startBeat: 0, bpm: 120, timeSignatureNumerator: 4, timeSignatureDenominator: 4 };
  return { schemaVersion: 3, engineAbiVersion: 4, revisionId: "warm-up", tempoMap: [tempo], tracks };
}

type Effects = PlaybackPlanTrack["effects"];

/** As new tracks have it: one oscillator, and nothing that moves. */
function plainSynthTrack(id: number): PlaybackPlanTrack {
  // Taking `filter` out here keeps it from reaching the patch through the rest. The second
  // oscillator is a copy of the first, switched off.
  const { oscA, amp, filter: _off, ...patch } = DEFAULT_SYNTH_PATCH;
  const source = { mode: "synth", waveformPosition: 0 } as const;
  const off = { ...oscA, source, enabled: false };
  const wire: SynthPatchWire = {
    ...patch,
    patchVersion: 2,
    gain: 1,
    oscA: { ...oscA, source },
    oscB: off,
    ampEnvelope: amp.envelope,
    velocityToAmp: amp.velocityToAmp,
  };
  return trackOf(id, [], { kind: "synth", presetId: "warm-up", patch: wire }, synthChords());
}

function synthTrack(id: number, effects: Effects): PlaybackPlanTrack {
  const { oscA, oscB, filter, amp, lfo1, ...patch } = DEFAULT_SYNTH_PATCH;
  const source = { mode: "synth", waveformPosition: 2.5 } as const;
  // The opposite of the plain patch: both oscillators, three voices in unison, a filter, and an
  // LFO that moves its cutoff.
  const wire: SynthPatchWire = {
    ...patch,
    patchVersion: 2,
    gain: 1,
    oscA: { ...oscA, source, unison: { voices: 3, detuneCents: 10, spread: 0.5 } },
    oscB: { ...oscB, enabled: true, source },
    filter: { ...filter, enabled: true },
    lfo1: { ...lfo1, enabled: true },
    modMatrix: [{ source: "lfo1", target: "filterCutoff", depth: 0.2 }],
    ampEnvelope: amp.envelope,
    velocityToAmp: amp.velocityToAmp,
  };
  return trackOf(id, effects, { kind: "synth", presetId: "warm-up", patch: wire }, synthChords());
}

function synthChords() {
  // Equal temperament around pitch 69 at 440 Hz: pitch 48 lies 21 semitones below and gives about
  // 130.8 Hz.
  return chords((pitch) => ({ kind: "synth", frequencyHz: 440 * 2 ** ((pitch - 69) / 12) }) as const);
}

function samplerTrack(id: number, effects: Effects): PlaybackPlanTrack {
  const notes = chords(
    (pitch) => ({ kind: "sampler", bufferId: SAMPLE_ID, playbackRate: 2 ** ((pitch - 60) / 12) }) as const,
  );
  return trackOf(id, effects, { kind: "sampler", presetId: "warm-up", sampleHandles: [] }, notes);
}

function audioTrack(id: number, effects: Effects): PlaybackPlanTrack {
  const edges = { fadeInSeconds: 0.1, fadeOutSeconds: 0.1, crossfadeInSeconds: 0, crossfadeOutSeconds: 0 };
  // Lasts 1.5 seconds, and the sample 2, so the region never runs out of sound.
  const place = { timelineStartSeconds: 0, sourceStartSeconds: 0, durationSeconds: SECONDS };
  const region = { kind: "audioRegion", eventId: "region", key: "region", voiceId: 1, bufferId: SAMPLE_ID } as const;
  const event = { ...region, ...place, ...edges, gain: 1, reverse: false, allowDeclickIn: true, allowDeclickOut: true };
  return trackOf(id, effects, { kind: "audio" }, [event]);
}

function trackOf(
  engineTrackId: number,
  effects: Effects,
  instrument: PlaybackPlanTrack["instrument"],
  events: PlaybackPlanTrack["eventLanes"][number]["events"],
): PlaybackPlanTrack {
  const lane = { clipId: "clip", contentOffsetBeats: 0, startBeat: 0, lengthBeats: 4, events };
  const mix = { gain: 0.5, pan: 0.2, mute: false, solo: false };
  return { trackId: `${engineTrackId}`, engineTrackId, ...mix, effects, instrument, eventLanes: [lane] };
}

/** One effect of each kind, and each with something to do. */
function rack(route: "insert" | "send"): EffectDescriptor[] {
  const settings = { enabled: true, rampMs: 0, wet: 0.3, route, frequencyHz: 5000, lowDb: 3, thresholdDb: -18 };
  // All kinds get the same settings, whichever of them they use. The `!` relies on `readEffect`
  // accepting every enabled kind.
  return enabledTrackEffectKinds(TRACK_EFFECT_KINDS).map((kind) => readEffect({ ...settings, kind })!);
}

/** Four notes at a time, again and again. */
function chords<Sound extends object>(soundOf: (pitch: number) => Sound) {
  return Array.from({ length: 24 }, (_, index) => {
    // Indexes 0 to 3 give pitches 48, 53, 58 and 63 at beat 0, 4 to 7 the same at beat 0.5, and so
    // on to beat 2.5. A length of 0.4 leaves a short gap before the next chord.
    const pitch = 48 + 5 * (index % 4);
    const id = { eventId: `note-${index}`, key: `note-${index}`, voiceId: index };
    return { ...soundOf(pitch), ...id, pitch, startBeats: Math.floor(index / 4) / 2, durationBeats: 0.4, velocity: 90 };
  });
}

function noiseSample(sampleRate: number): InstrumentSample {
  const frameCount = 2 * sampleRate;
  // The square makes the phase jump about like noise, yet the result is the same at every start.
  // Both channels share the one array, with peaks of at most 0.25.
  const channel = Float32Array.from({ length: frameCount }, (_, frame) => Math.sin(frame * frame) / 4);
  return { id: SAMPLE_ID, channels: [channel, channel], sampleRate, frameCount };
}
