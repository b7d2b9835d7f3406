/*
 * Checks how a track's patch comes about and what the engine is then told of it. The first test
 * compares resolved patches with the preset's, from an untouched track to one with a patch of its
 * own. The second converts a patch for a plan, then with the default tempo and level, and finally
 * builds a live note.
 */
import {
  copySynthFactoryPresetPatch,
  defaultSynthPatchForPreset,
  FACTORY_LEAD_BRIGHT,
  normalizeSynthPatch,
} from "@corvane/sound-catalog";
import { expect, it } from "vitest";
import { buildEngineSynthPatch, buildSynthVoiceLayer, synthInstrumentProgram } from "./engineSynthPatch.ts";
import { resolveTrackSynthPatch } from "./trackSynthPatch.ts";

it("plays the preset with what was turned at it", () => {
  expect(resolveTrackSynthPatch("Saw Wave", null)).toEqual(defaultSynthPatchForPreset("Saw Wave"));
  expect(resolveTrackSynthPatch(FACTORY_LEAD_BRIGHT.id, {})).toEqual(
    copySynthFactoryPresetPatch(FACTORY_LEAD_BRIGHT.id),
  );
  // An older track's voice lies under its first turned knob.
  const synthVoice = { waveform: "square", gain: 0.5 } as const;
  const older = resolveTrackSynthPatch("Saw Wave", { synthVoice });
  expect(older).toMatchObject({ oscA: { source: { waveformPosition: 3 } }, masterLevel: 0.5 });
  // This patch holds just one knob, so it is merged over the preset and the older voice. Comparing
  // the whole result shows that nothing but the cutoff has moved.
  const turned = resolveTrackSynthPatch("Saw Wave", { synthVoice, synthPatch: { filter: { cutoffHz: 800 } } });
  expect(turned).toEqual({ ...older, filter: { ...older.filter, cutoffHz: 800 } });
  // A patch of the track's own leaves nothing of the preset.
  const synthPatch = normalizeSynthPatch({ masterLevel: 0.3 });
  expect(resolveTrackSynthPatch("Saw Wave", { synthVoice, synthPatch })).toEqual(synthPatch);
});

it("tells the engine a patch in its own terms", () => {
  const sampleRef = { kind: "curated", sourceId: "kick" } as const;
  const sample = { mode: "sample", sampleRef, rootMidiNote: 48, pitchTracking: true } as const;
  const synthPatch = normalizeSynthPatch({
    oscB: { enabled: true, source: sample },
    filter: { enabled: false },
    lfo1: { enabled: true, rateMode: "sync", syncDivision: "1/4" },
    lfo2: { enabled: true, rateMode: "free", syncDivision: "1/4" },
  });
  // The first oscillator is offered a buffer as well, though it plays no sample. It must come out
  // without one.
  const { patch } = synthInstrumentProgram("Sine Wave", { levelDb: -6, synthPatch }, 90, { oscA: 1, oscB: 100_001 });
  expect(patch).toMatchObject({
    oscA: { source: { mode: "synth", waveformPosition: 0 } },
    oscB: { source: { mode: "sample", sampleId: "kick", playbackMode: "oneShot", bufferId: 100_001 } },
    lfo1: { syncPeriodBeats: 1 },
  });
  // 10 to the power of -6/20 is 0.501187.
  expect(patch.gain).toBeCloseTo(0.501187, 6);
  expect(patch.oscA.source).not.toHaveProperty("bufferId");
  expect(patch.oscB.source).not.toHaveProperty("sampleRef");
  expect(patch).not.toHaveProperty("filter");
  // This LFO has a division too, but runs free.
  expect(patch.lfo2).not.toHaveProperty("syncPeriodBeats");
  expect(buildEngineSynthPatch(synthPatch)).toMatchObject({ gain: 1, oscB: { source: { sampleId: "kick" } } });

  const note = {
    trackId: 3,
    voiceId: 9,
    voiceScope: "monitor",
    frequencyHz: 440,
    pitchMidi: 69,
    velocity: 1,
    pan: 0,
  } as const;
  const layer = buildSynthVoiceLayer({ patch: defaultSynthPatchForPreset("Square"), ...note });
  // The patch's fields lie beside those of the note, not in an object of their own.
  expect(layer).toMatchObject({ ...note, waveform: "square", patchVersion: 2, filter: { enabled: true } });
});
