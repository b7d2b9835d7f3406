/*
 * Checks that an older voice is carried over into a patch section by section, and what happens to
 * its filter envelope, which has no direct counterpart. That envelope moves to env2 and a route
 * from there to the cutoff, but only if its amount isn't zero.
 */
import { expect, test } from "vitest";
import { DEFAULT_SYNTH_GENERIC_ENVELOPE } from "../model/envelopes.ts";
import { DEFAULT_LFO } from "../model/lfo.ts";
import { DEFAULT_SYNTH_PATCH } from "../model/synthPatch.ts";
import { SYNTH_WAVEFORM_VOICE_PARAMS } from "../model/voiceParams.ts";
import { synthPatchFromLegacyVoiceParams } from "./legacyVoicePatch.ts";

test("a saw voice becomes the patch that sounds like it", () => {
  const patch = synthPatchFromLegacyVoiceParams(SYNTH_WAVEFORM_VOICE_PARAMS.saw);
  const { oscA, oscB, ...rest } = patch;
  // The level is 1, not the default patch's 0.5, since the voice had a single oscillator and its
  // gain becomes the master level.
  expect(oscA).toMatchObject({ enabled: true, source: { mode: "synth", waveformPosition: 2 }, level: 1 });
  expect(oscB).toMatchObject({ enabled: false, level: 0 });
  // The saw's amount of 2 octaves becomes a depth of 0.2, as full depth is 10 octaves. The second
  // LFO has the plain default rate, not the 0.25 Hz of the default patch.
  expect(rest).toStrictEqual({
    version: 3,
    sub: DEFAULT_SYNTH_PATCH.sub,
    noise: DEFAULT_SYNTH_PATCH.noise,
    filter: { enabled: true, mode: "lowpass", cutoffHz: 3500, q: 1, keytrack: 0, velocityToFilter: 0 },
    amp: { envelope: { delayMs: 0, attackMs: 10, decayMs: 200, sustain: 0.6, releaseMs: 150 }, velocityToAmp: 1 },
    env2: { envelope: { attackMs: 5, decayMs: 400, sustain: 0.3, releaseMs: 150 } },
    env3: { envelope: DEFAULT_SYNTH_GENERIC_ENVELOPE },
    lfo1: DEFAULT_LFO,
    lfo2: DEFAULT_LFO,
    modMatrix: [{ source: "env2", target: "filterCutoff", depth: 0.2 }],
    masterLevel: 0.18,
  });
});

test("a filter envelope that moves nothing makes no route, one that moves a closed filter still does", () => {
  // The attack of 900 ms is lost on purpose: with an amount of 0, env2 keeps its defaults.
  const still = synthPatchFromLegacyVoiceParams({ filterEnvelope: { amountOctaves: 0, attackMs: 900 } });
  expect(still).toMatchObject({ env2: { envelope: DEFAULT_SYNTH_GENERIC_ENVELOPE }, modMatrix: [] });
  // The amount is first limited to -6 octaves, which gives -0.6. The route is made although the
  // filter is off.
  const falling = synthPatchFromLegacyVoiceParams({ filterEnvelope: { amountOctaves: -8 } });
  expect(falling).toMatchObject({ filter: { enabled: false }, modMatrix: [{ depth: -0.6 }] });
});
