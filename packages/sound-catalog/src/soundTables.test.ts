import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { EFFECT_PRESET_CATALOG } from "./effects/effectPresets.ts";
import { DEFAULT_TRACK_EFFECTS } from "./effects/normalizeTrackEffects.ts";
import { PARAM_SPEC_ALLOWLIST } from "./params/paramSpecAllowlist.ts";
import { SYNTH_FACTORY_PRESET_CATALOG } from "./presets/factoryPresets.ts";
import { SYNTH_WAVEFORM_VOICE_PARAMS } from "./synth/model/voiceParams.ts";

// Projects name these values by id or leave them out where they are the default, so a changed one changes sounds that
// are long finished. The copy is kept by hand: who means to change a value changes it there too.
test("parameters, defaults and presets are what they have always been", () => {
  const copy = readFileSync(new URL("./testing/soundTables.txt", import.meta.url), "utf8");
  const lines = [
    ...linesOf("parameter", Object.fromEntries(PARAM_SPEC_ALLOWLIST.map(({ targetId, ...spec }) => [targetId, spec]))),
    ...linesOf("effect", DEFAULT_TRACK_EFFECTS),
    ...Object.entries(EFFECT_PRESET_CATALOG).flatMap(([kind, presets]) => linesOf(`${kind} preset`, presets)),
    ...linesOf("waveform", SYNTH_WAVEFORM_VOICE_PARAMS),
    ...SYNTH_FACTORY_PRESET_CATALOG.flatMap(({ id, name, patch, audition }) =>
      linesOf(`${id} ${name}`, { ...patch, audition }),
    ),
  ];
  expect(lines).toEqual(copy.trimEnd().split("\n"));
});

function linesOf(owner: string, records: Readonly<Record<string, unknown>>): string[] {
  return Object.entries(records).map(([name, values]) => `${owner}, ${name}: ${JSON.stringify(values)}`);
}
