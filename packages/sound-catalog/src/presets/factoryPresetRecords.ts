/*
 * Builds the synthesizer's twelve factory sounds as deeply frozen records while the module loads.
 * Each is given as a partial patch, put together from the small helpers at the end or taken from
 * the built-in patches, and `factoryPreset` fills it up to a whole patch. The helpers are function
 * declarations, so the records above can already use them. In an oscillator the helper's result is
 * spread first and the level, tuning and unison follow it.
 */
import { deepFreeze } from "../record.ts";
import type { SynthGenericEnvelope } from "../synth/model/envelopes.ts";
import type { SynthModDestinationId } from "../synth/model/modDestinationTable.ts";
import type { SynthModRoute, SynthModSourceId } from "../synth/model/modRoute.ts";
import type { SynthWaveform } from "../synth/model/nameSets.ts";
import { defaultSynthOscillatorSource, type SynthOscillatorSampleSource } from "../synth/model/oscillator.ts";
import { curatedSynthSampleReference } from "../synth/model/sampleReference.ts";
import type { SynthPatch } from "../synth/model/synthPatch.ts";
import type { SynthOscillatorUpdate, SynthPatchUpdate } from "../synth/model/synthPatchUpdate.ts";
import { SYNTH_WAVEFORM_ANCHOR_POSITIONS } from "../synth/model/waveformPosition.ts";
import { SYNTH_PATCH_PRESETS } from "../synth/patch/builtInPatches.ts";
import { normalizeSynthPatch } from "../synth/patch/normalizeSynthPatch.ts";
import type { SynthFactoryPresetCategory } from "./factoryPresetCategories.ts";

/** A sound that every installation has. Projects and user presets store its id. */
export interface SynthFactoryPreset {
  /**
   * Looked up by exact match, upper and lower case included.
   */
  readonly id: string;
  /**
   * Set by `factoryPreset`, which gives all records the same one.
   */
  readonly revision: string;
  readonly name: string;
  readonly category: SynthFactoryPresetCategory;
  /**
   * Complete and normalised, though the records below state only a part of it.
   */
  readonly patch: SynthPatch;
  readonly audition: SynthFactoryPresetAudition;
}

/** The note that lets someone hear the preset. */
export interface SynthFactoryPresetAudition {
  /**
   * A note number on the scale of `rootMidiNote`, where 60 is C4.
   */
  readonly pitch: number;
  readonly velocity: number;
  /**
   * How long the note is held. A sound with a slow attack needs a longer one: the pads below take
   * 1600 and 1800 ms, the plucks 400 and 350.
   */
  readonly durationMs: number;
}

/**
 * The test of the catalogue expects these ids to be the category and a number, 01 or 02. As they
 * are stored outside the code, a changed id would leave what was saved under the old one without
 * its preset.
 */
export const SYNTH_FACTORY_BASS_SUB_ID = "ravo.synth.factory.bass.01";
export const SYNTH_FACTORY_BASS_WARM_ID = "ravo.synth.factory.bass.02";
export const SYNTH_FACTORY_LEAD_DETUNED_ID = "ravo.synth.factory.lead.01";
export const SYNTH_FACTORY_LEAD_BRIGHT_ID = "ravo.synth.factory.lead.02";
export const SYNTH_FACTORY_PAD_WIDE_ID = "ravo.synth.factory.pad.01";
export const SYNTH_FACTORY_PAD_DARK_ID = "ravo.synth.factory.pad.02";
export const SYNTH_FACTORY_PLUCK_SAMPLE_ID = "ravo.synth.factory.pluck.01";
export const SYNTH_FACTORY_PLUCK_FILTER_ID = "ravo.synth.factory.pluck.02";
export const SYNTH_FACTORY_KEYS_POLY_ID = "ravo.synth.factory.keys.01";
export const SYNTH_FACTORY_KEYS_BELL_ID = "ravo.synth.factory.keys.02";
export const SYNTH_FACTORY_FX_NOISE_ID = "ravo.synth.factory.fx.01";
export const SYNTH_FACTORY_FX_IMPACT_ID = "ravo.synth.factory.fx.02";

/**
 * The sound itself is defined with the built-in patches, so a change to `subBass` there is heard
 * here too.
 */
export const FACTORY_BASS_SUB = factoryPreset({
  id: SYNTH_FACTORY_BASS_SUB_ID,
  name: "Sub Bass",
  category: "bass",
  patch: SYNTH_PATCH_PRESETS.subBass,
  audition: { pitch: 36, velocity: 100, durationMs: 600 },
});

/**
 * The click in oscillator B has its root at A4, note 69, and is set an octave down, under a saw
 * that is 4 cents flat. The amplitude envelope is through attack and decay after 4 + 280 = 284 ms,
 * so the audition of 550 ms also lets the sustain be heard.
 */
export const FACTORY_BASS_WARM = factoryPreset({
  id: SYNTH_FACTORY_BASS_WARM_ID,
  name: "Warm Bass",
  category: "bass",
  patch: {
    oscA: { ...waveform("saw"), level: 0.55, fineCents: -4 },
    oscB: {
      ...sample("synth_oneshot_click_a4", { rootMidiNote: 69, fadeInMs: 0, fadeOutMs: 15 }),
      level: 0.18,
      octave: -1,
    },
    sub: { enabled: true, level: 0.5 },
    filter: { enabled: true, cutoffHz: 1400, q: 0.85, keytrack: 0.1, velocityToFilter: 0.12 },
    amp: { envelope: envelope(4, 280, 0.55, 180) },
    env2: { envelope: envelope(2, 180, 0.15, 140) },
    modMatrix: [route("env2", "filterCutoff", 0.112), route("velocity", "ampLevel", 0.057)],
    masterLevel: 0.2,
  },
  audition: { pitch: 38, velocity: 104, durationMs: 550 },
});

/**
 * Takes its sound from the built-in `detunedSawLead`, and adds only what a preset needs besides:
 * id, name, category and audition.
 */
export const FACTORY_LEAD_DETUNED = factoryPreset({
  id: SYNTH_FACTORY_LEAD_DETUNED_ID,
  name: "Detuned Lead",
  category: "lead",
  patch: SYNTH_PATCH_PRESETS.detunedSawLead,
  audition: { pitch: 64, velocity: 100, durationMs: 700 },
});

/**
 * Oscillator B lies an octave and 10 cents above A, from -5 to +5. The LFO's pitch route names
 * oscillator A alone, so B holds its pitch and the two drift against each other. At 4.5 Hz the
 * audition of 650 ms takes in almost three turns of the LFO.
 */
export const FACTORY_LEAD_BRIGHT = factoryPreset({
  id: SYNTH_FACTORY_LEAD_BRIGHT_ID,
  name: "Bright Lead",
  category: "lead",
  patch: {
    oscA: { ...waveform("saw"), level: 0.5, fineCents: -5, unison: { voices: 2, detuneCents: 8, spread: 0.25 } },
    oscB: { ...waveform("square"), level: 0.35, octave: 1, fineCents: 5 },
    filter: { enabled: true, cutoffHz: 6800, q: 1.1, keytrack: 0.25, velocityToFilter: 0.18 },
    amp: { envelope: envelope(6, 220, 0.62, 220) },
    env2: { envelope: envelope(4, 260, 0.2, 180) },
    lfo1: { enabled: true, rateHz: 4.5, retrigger: true, fadeInMs: 80 },
    modMatrix: [
      route("env2", "filterCutoff", 0.18),
      route("lfo1", "oscAPitch", 0.0017),
      route("velocity", "filterCutoff", 0.048),
    ],
    masterLevel: 0.17,
  },
  audition: { pitch: 67, velocity: 96, durationMs: 650 },
});

/**
 * Oscillator B plays a fifth above A, 7 semitones, and 12 cents more through the two fine tunings.
 * Attack and decay of the amplitude take 420 + 900 = 1320 ms, which the audition of 1600 ms just
 * covers. The LFO needs more than five seconds for one turn at 0.18 Hz, so the audition lets only
 * the start of its movement be heard.
 */
export const FACTORY_PAD_WIDE = factoryPreset({
  id: SYNTH_FACTORY_PAD_WIDE_ID,
  name: "Wide Pad",
  category: "pad",
  patch: {
    oscA: { ...waveform("saw"), level: 0.42, fineCents: -6, unison: { voices: 2, detuneCents: 12, spread: 0.55 } },
    oscB: { ...waveform("triangle"), level: 0.38, coarseSemitones: 7, fineCents: 6 },
    sub: { enabled: true, level: 0.22 },
    filter: { enabled: true, cutoffHz: 2400, q: 0.7, keytrack: 0.2, velocityToFilter: 0.05 },
    amp: { envelope: envelope(420, 900, 0.78, 1100), velocityToAmp: 0.85 },
    env2: { envelope: envelope(500, 1200, 0.55, 900) },
    lfo1: { enabled: true, rateHz: 0.18, fadeInMs: 400 },
    modMatrix: [route("env2", "filterCutoff", 0.128), route("lfo1", "filterCutoff", 0.048), route("lfo1", "pan", 0.05)],
    masterLevel: 0.16,
  },
  audition: { pitch: 55, velocity: 88, durationMs: 1600 },
});

/**
 * The audition is the longest of all, because attack and decay take 650 + 1100 = 1750 ms of its
 * 1800. The second envelope needs 800 + 1400 = 2200 ms, so the filter is still closing when the
 * note ends. LFO 2 drives two routes here, the filter and the level of oscillator A; LFO 1 has
 * none.
 */
export const FACTORY_PAD_DARK = factoryPreset({
  id: SYNTH_FACTORY_PAD_DARK_ID,
  name: "Dark Pad",
  category: "pad",
  patch: {
    oscA: { ...waveform("triangle"), level: 0.48, fineCents: -3 },
    oscB: {
      ...waveform("saw"),
      level: 0.3,
      octave: -1,
      fineCents: 4,
      unison: { voices: 2, detuneCents: 7, spread: 0.35 },
    },
    sub: { enabled: true, octave: -2, level: 0.28 },
    noise: { enabled: true, level: 0.04 },
    filter: { enabled: true, cutoffHz: 1100, q: 0.95, keytrack: 0.1, velocityToFilter: 0.08 },
    amp: { envelope: envelope(650, 1100, 0.7, 1400), velocityToAmp: 0.8 },
    env2: { envelope: envelope(800, 1400, 0.4, 1000) },
    lfo2: { enabled: true, waveform: "triangle", rateHz: 0.12, phaseDeg: 90, fadeInMs: 600 },
    modMatrix: [
      route("env2", "filterCutoff", 0.088),
      route("lfo2", "filterCutoff", 0.04),
      route("lfo2", "oscALevel", 0.019),
    ],
    masterLevel: 0.15,
  },
  audition: { pitch: 52, velocity: 84, durationMs: 1800 },
});

/**
 * The sample's root and the audition's pitch are both 60, so the preset is first heard at the
 * pitch the sample was given as its root. Only oscillator A is set here; B is as in the default
 * patch.
 */
export const FACTORY_PLUCK_SAMPLE = factoryPreset({
  id: SYNTH_FACTORY_PLUCK_SAMPLE_ID,
  name: "Sample Pluck",
  category: "pluck",
  patch: {
    oscA: { ...sample("synth_oneshot_pluck_c4", { rootMidiNote: 60, fadeInMs: 1, fadeOutMs: 20 }), level: 0.72 },
    filter: { enabled: true, cutoffHz: 6200, q: 0.9, keytrack: 0.15, velocityToFilter: 0.1 },
    amp: { envelope: envelope(2, 220, 0.12, 260) },
    env2: { envelope: envelope(1, 160, 0.08, 200) },
    modMatrix: [route("env2", "filterCutoff", 0.152), route("velocity", "ampLevel", 0.07)],
    masterLevel: 0.2,
  },
  audition: { pitch: 60, velocity: 100, durationMs: 400 },
});

/**
 * The pluck comes from the filter: the second envelope falls to 0.05 within 1 + 140 = 141 ms,
 * before the amplitude reaches its own sustain at 181 ms. Velocity acts on the cutoff twice,
 * through `velocityToFilter` and through a route.
 */
export const FACTORY_PLUCK_FILTER = factoryPreset({
  id: SYNTH_FACTORY_PLUCK_FILTER_ID,
  name: "Filter Pluck",
  category: "pluck",
  patch: {
    oscA: { ...waveform("saw"), level: 0.62 },
    oscB: { ...waveform("square"), level: 0.28, octave: 1, fineCents: 3 },
    noise: { enabled: true, level: 0.05 },
    filter: { enabled: true, cutoffHz: 4800, q: 1.4, keytrack: 0.3, velocityToFilter: 0.2 },
    amp: { envelope: envelope(1, 180, 0.08, 160) },
    env2: { envelope: envelope(1, 140, 0.05, 120) },
    modMatrix: [route("env2", "filterCutoff", 0.2), route("velocity", "filterCutoff", 0.06)],
    masterLevel: 0.18,
  },
  audition: { pitch: 62, velocity: 102, durationMs: 350 },
});

/**
 * Oscillator B adds a sine an octave and 2 cents above the triangle. With a keytrack of 0.35, the
 * highest among these records, the filter follows the keyboard more than in the others.
 */
export const FACTORY_KEYS_POLY = factoryPreset({
  id: SYNTH_FACTORY_KEYS_POLY_ID,
  name: "Poly Keys",
  category: "keys",
  patch: {
    oscA: { ...waveform("triangle"), level: 0.55 },
    oscB: { ...waveform("sine"), level: 0.35, octave: 1, fineCents: 2 },
    filter: { enabled: true, cutoffHz: 5200, q: 0.75, keytrack: 0.35, velocityToFilter: 0.15 },
    amp: { envelope: envelope(8, 420, 0.55, 320) },
    env2: { envelope: envelope(6, 360, 0.25, 280) },
    modMatrix: [route("env2", "filterCutoff", 0.12), route("velocity", "ampLevel", 0.083)],
    masterLevel: 0.18,
  },
  audition: { pitch: 60, velocity: 92, durationMs: 700 },
});

/**
 * The sample has its root at 60 and is raised by 12 semitones. The audition at 72 therefore asks
 * for it 24 semitones above its root, two octaves up. Attack and decay take 902 ms, so the note of
 * 900 ms ends just as the sustain is reached.
 */
export const FACTORY_KEYS_BELL = factoryPreset({
  id: SYNTH_FACTORY_KEYS_BELL_ID,
  name: "Bell Keys",
  category: "keys",
  patch: {
    oscA: { ...waveform("sine"), level: 0.48 },
    oscB: {
      ...sample("lofi-c4-one-shot", { rootMidiNote: 60, fadeInMs: 1, fadeOutMs: 20 }),
      level: 0.32,
      coarseSemitones: 12,
    },
    filter: { enabled: true, cutoffHz: 7600, q: 0.8, keytrack: 0.2, velocityToFilter: 0.1 },
    amp: { envelope: envelope(2, 900, 0.18, 700) },
    env2: { envelope: envelope(1, 700, 0.1, 500) },
    modMatrix: [route("env2", "filterCutoff", 0.1), route("velocity", "ampLevel", 0.091)],
    masterLevel: 0.17,
  },
  audition: { pitch: 72, velocity: 90, durationMs: 900 },
});

/**
 * The noise is louder than the saw, 0.55 to 0.22, and the band-pass lets through only a part of
 * it. The sweep comes from the second envelope, which rises for 120 ms and falls for 900, and so
 * fits into the audition of 1100 ms.
 */
export const FACTORY_FX_NOISE = factoryPreset({
  id: SYNTH_FACTORY_FX_NOISE_ID,
  name: "Noise Sweep",
  category: "fx",
  patch: {
    oscA: { ...waveform("saw"), level: 0.22 },
    noise: { enabled: true, level: 0.55 },
    filter: { enabled: true, mode: "bandpass", cutoffHz: 1800, q: 1.8, velocityToFilter: 0.05 },
    amp: { envelope: envelope(80, 600, 0.35, 500), velocityToAmp: 0.9 },
    env2: { envelope: envelope(120, 900, 0.15, 400) },
    lfo1: { enabled: true, waveform: "triangle", rateHz: 0.35, retrigger: true, fadeInMs: 50 },
    modMatrix: [
      route("env2", "filterCutoff", 0.2),
      route("lfo1", "filterCutoff", 0.1),
      route("lfo1", "noiseLevel", 0.041),
    ],
    masterLevel: 0.14,
  },
  audition: { pitch: 60, velocity: 95, durationMs: 1100 },
});

/**
 * The kick's root is 36, the same as the audition's pitch, so it is heard there without being
 * transposed. The sine of oscillator B is set an octave below.
 */
export const FACTORY_FX_IMPACT = factoryPreset({
  id: SYNTH_FACTORY_FX_IMPACT_ID,
  name: "Impact Hit",
  category: "fx",
  patch: {
    oscA: { ...sample("kick-transient", { rootMidiNote: 36, fadeInMs: 0, fadeOutMs: 10 }), level: 0.7 },
    oscB: { ...waveform("sine"), level: 0.35, octave: -1 },
    noise: { enabled: true, level: 0.12 },
    filter: { enabled: true, cutoffHz: 3200, q: 0.9, velocityToFilter: 0.1 },
    amp: { envelope: envelope(1, 280, 0.05, 220) },
    env2: { envelope: envelope(1, 180, 0.02, 140) },
    modMatrix: [route("env2", "filterCutoff", 0.16), route("velocity", "ampLevel", 0.091)],
    masterLevel: 0.19,
  },
  audition: { pitch: 36, velocity: 110, durationMs: 450 },
});

/** What the settings leave out is as in the default patch. */
function factoryPreset({
  id,
  name,
  category,
  patch,
  audition,
}: Omit<SynthFactoryPreset, "revision" | "patch"> & { patch: SynthPatchUpdate }): SynthFactoryPreset {
  // Normalising comes before the freeze, so what gets frozen is the completed patch. The freeze
  // goes all the way down, and whoever wants to change a patch has to take a copy with
  // `copySynthFactoryPresetPatch`.
  return deepFreeze({ id, revision: "1", name, category, patch: normalizeSynthPatch(patch), audition });
}

/**
 * Says nothing of level or tuning, so these come from the record or else from the default patch.
 */
function waveform(name: SynthWaveform): SynthOscillatorUpdate {
  // A waveform is stored as a position, not as a name; the table gives the position at which the
  // named one lies.
  return { enabled: true, source: defaultSynthOscillatorSource(SYNTH_WAVEFORM_ANCHOR_POSITIONS[name]) };
}

/**
 * The caller has to state the root note and both fades, since they belong to the single sample.
 */
function sample(
  sourceId: string,
  playback: Pick<SynthOscillatorSampleSource, "rootMidiNote" | "fadeInMs" | "fadeOutMs">,
): SynthOscillatorUpdate {
  // Makes a reference of the curated kind, so `synthFactoryPresetCuratedSampleIds` will list the
  // sample while its oscillator is enabled.
  const sampleRef = curatedSynthSampleReference(sourceId);
  // With pitch tracking on, the root note counts: it is the key from which the transposition is
  // measured.
  return { enabled: true, source: { mode: "sample", sampleRef, pitchTracking: true, ...playback } };
}

/**
 * Three of the four are times in milliseconds; the third, the sustain, is a level, with 0.55 a
 * little over half.
 */
function envelope(attackMs: number, decayMs: number, sustain: number, releaseMs: number): SynthGenericEnvelope {
  return { attackMs, decayMs, sustain, releaseMs };
}

/**
 * The depth is a small fraction in these records, from 0.0017 for a pitch to 0.2 for a cutoff.
 */
function route(source: SynthModSourceId, target: SynthModDestinationId, depth: number): SynthModRoute {
  return { source, target, depth };
}
