/*
 * Checks modulation destinations by ear, with no look at the numbers inside. For a destination,
 * the table holds a patch, the depth of one route and the change by hand that should sound the
 * same. The test plays the patch with the route, with the change and with neither: the first two
 * have to agree, and the third has to differ. The source is constant during the note, so a route
 * acts like a fixed offset, and the depths show how far a full modulation reaches.
 */
import { SYNTH_MOD_DESTINATION_IDS, type SynthPatchUpdate } from "@corvane/sound-catalog";
import { expect, test } from "vitest";
import { CURATED_BUFFER_IDS, patchWith } from "./testing/patches.ts";
import { difference, play, recording } from "./testing/sound.ts";
import type { SynthNote } from "./voice.ts";

/** A route of some depth has to sound exactly like the patch whose own setting is moved by hand. */
interface Case {
  /**
   * The starting point of all three sounds; the route or the change by hand is laid over it.
   */
  patch: SynthPatchUpdate;
  /**
   * The depth of the route from keytrack. As that source gives 1, this is also the part of the
   * span that the destination moves.
   */
  depth: number;
  likewise: SynthPatchUpdate;
  /**
   * Changes the note in place of the patch, for pan, which is compared with the note's own pan.
   */
  note?: Partial<SynthNote>;
}

// An octave above middle C the keytrack source gives 1 from the first frame on.
const NOTE = { pitchMidi: 72, frequencyHz: 523.2511, velocity: 0.5 };
/**
 * It lasts 0.4 seconds, on which the start offset of 100 ms in the sample cases relies.
 */
const sample = recording(CURATED_BUFFER_IDS["kick-transient"], 0.4);

/**
 * The keys have to be the catalog's destination ids. The test looks its case up by id, so a
 * destination without an entry fails.
 */
const CASES: Readonly<Record<string, Case>> = {
  ...filterCases(),
  ...oscillatorCases("oscA"),
  ...oscillatorCases("oscB"),
  ...envelopeCases("env2"),
  ...envelopeCases("env3"),
  ...lfoCases("lfo1"),
  ...lfoCases("lfo2"),
  subLevel: { patch: { sub: { enabled: true, level: 0.2 } }, depth: 0.5, likewise: { sub: { level: 0.7 } } },
  noiseLevel: { patch: { noise: { enabled: true, level: 0.2 } }, depth: 0.5, likewise: { noise: { level: 0.7 } } },
  ampLevel: { patch: {}, depth: 0.5, likewise: { masterLevel: 0.3 } },
  pan: { patch: {}, depth: 0.25, likewise: {}, note: { pan: 0.5 } },
  ampDelay: amp("delayMs", 0.01, 50),
  ampAttack: amp("attackMs", 0.01, 58),
  ampDecay: amp("decayMs", 0.01, 400),
  ampSustain: amp("sustain", -0.5, 0.2),
  ampRelease: amp("releaseMs", 0.01, 250),
};

test.each(SYNTH_MOD_DESTINATION_IDS)("a route moves %s", (target) => {
  const { patch, depth, likewise, note } = CASES[target];
  const route = { source: "keytrack", target, depth } as const;
  // The release at 0.3 seconds leaves 0.2 seconds in which changed release times can be heard.
  const sound = (change: SynthPatchUpdate, changedNote?: Partial<SynthNote>) =>
    play(patchWith(patch, change), { ...NOTE, ...changedNote, seconds: 0.5, releaseAt: 0.3, samples: [sample] });

  const moved = sound({ modMatrix: [route] });
  expect(difference(moved, sound(likewise, note))).toBeLessThan(1e-5);
  // Guards against an empty success: if the destination were inaudible in this patch, the
  // comparison above would pass even for a route that does nothing.
  expect(difference(moved, sound({}))).toBeGreaterThan(1e-3);
});

function filterCases(): Record<string, Case> {
  const patch: SynthPatchUpdate = {
    oscA: { source: { mode: "synth", waveformPosition: 2 } },
    filter: { enabled: true, cutoffHz: 800, q: 1 },
  };
  // Cutoff and Q move in octaves. A depth of 0.1 doubles 800 Hz to 1600 Hz, so the whole span is
  // ten octaves. For Q the span is log2(24) octaves, so 2 / log2(24) moves it by two, from 1 to 4.
  return {
    filterCutoff: { patch, depth: 0.1, likewise: { filter: { cutoffHz: 1600 } } },
    filterQ: { patch, depth: 2 / Math.log2(24), likewise: { filter: { q: 4 } } },
    filterKeytrack: { patch, depth: 0.5, likewise: { filter: { keytrack: 0.5 } } },
    filterVelocity: { patch, depth: 0.5, likewise: { filter: { velocityToFilter: 0.5 } } },
  };
}

function oscillatorCases(id: "oscA" | "oscB"): Record<string, Case> {
  const on = { enabled: true, level: 0.5 };
  const unison = { voices: 3, detuneCents: 10, spread: 0.2 };
  const source = {
    mode: "sample",
    sampleRef: { kind: "curated", sourceId: "kick-transient" },
    rootMidiNote: 60,
    pitchTracking: true,
  } as const;
  // Levels and spread simply add up: 0.5 + 0.25 gives 0.75. Detune goes from 10 to 60 cents at
  // half depth, so its full reach is 100 cents.
  return {
    [`${id}Level`]: { patch: { [id]: on }, depth: 0.25, likewise: { [id]: { level: 0.75 } } },
    [`${id}WaveformPosition`]: {
      patch: { [id]: on },
      depth: 0.5,
      likewise: { [id]: { source: { mode: "synth", waveformPosition: 1.5 } } },
    },
    [`${id}Pitch`]: { patch: { [id]: on }, depth: 0.5, likewise: { [id]: { octave: 1 } } },
    [`${id}Fine`]: { patch: { [id]: on }, depth: 0.25, likewise: { [id]: { fineCents: 50 } } },
    [`${id}UnisonDetune`]: {
      patch: { [id]: { ...on, unison } },
      depth: 0.5,
      likewise: { [id]: { unison: { detuneCents: 60 } } },
    },
    [`${id}UnisonSpread`]: {
      patch: { [id]: { ...on, unison } },
      depth: 0.5,
      likewise: { [id]: { unison: { spread: 0.7 } } },
    },
    // A quarter of the recording's length.
    [`${id}SampleStart`]: {
      patch: { [id]: { ...on, source } },
      depth: 0.25,
      likewise: { [id]: { source: { startMs: 100 } } },
    },
  };
}

function envelopeCases(id: "env2" | "env3"): Record<string, Case> {
  // An envelope is heard only through what it moves, so here it bends the pitch of the first
  // oscillator.
  const patch: SynthPatchUpdate = { modMatrix: [{ source: id, target: "oscAPitch", depth: 1 }] };
  const stage = (change: object, depth: number) => ({ patch, depth, likewise: { [id]: { envelope: change } } });
  return {
    [`${id}Attack`]: stage({ attackMs: 55 }, 0.01),
    [`${id}Decay`]: stage({ decayMs: 500 }, 0.01),
    [`${id}Sustain`]: stage({ sustain: 0.75 }, 0.25),
    [`${id}Release`]: stage({ releaseMs: 250 }, 0.01),
  };
}

function lfoCases(id: "lfo1" | "lfo2"): Record<string, Case> {
  const patch: SynthPatchUpdate = {
    [id]: { enabled: true, rateHz: 4 },
    modMatrix: [{ source: id, target: "oscAPitch", depth: 0.5 }],
  };
  // A twelfth of the rate's span is one octave, from 4 to 8 Hz. A quarter of the phase's span is
  // 90 of 360 degrees.
  return {
    [`${id}Rate`]: { patch, depth: 1 / 12, likewise: { [id]: { rateHz: 8 } } },
    [`${id}Phase`]: { patch, depth: 0.25, likewise: { [id]: { phaseDeg: 90 } } },
    [`${id}Fade`]: { patch, depth: 0.02, likewise: { [id]: { fadeInMs: 100 } } },
  };
}

/**
 * The amplitude envelope shapes the sound directly, so these cases need no patch of their own.
 */
function amp(field: string, depth: number, value: number): Case {
  return { patch: {}, depth, likewise: { amp: { envelope: { [field]: value } } } };
}
