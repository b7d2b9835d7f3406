/*
 * Checks that a factory preset yields its stored patch, while other names go through the waveform
 * lookup, seen here in oscillator A's position.
 */
import { expect, test } from "vitest";
import { FACTORY_LEAD_BRIGHT } from "../presets/factoryPresetRecords.ts";
import { defaultSynthPatchForPreset } from "./presetPatch.ts";

test("a factory preset has its own patch, any other that of the waveform it is named for", () => {
  expect(defaultSynthPatchForPreset(FACTORY_LEAD_BRIGHT.id)).toEqual(FACTORY_LEAD_BRIGHT.patch);
  const waveformPosition = (presetId?: string) => defaultSynthPatchForPreset(presetId).oscA.source;
  expect(waveformPosition("Saw Wave")).toEqual({ mode: "synth", waveformPosition: 2 });
  // The name is trimmed before it is matched, so the leading space makes no difference.
  expect(waveformPosition(" Triangle")).toEqual({ mode: "synth", waveformPosition: 1 });
  // An unknown name and a missing one both end at the sine.
  expect(waveformPosition("Piano")).toEqual({ mode: "synth", waveformPosition: 0 });
  expect(waveformPosition()).toEqual({ mode: "synth", waveformPosition: 0 });
});
