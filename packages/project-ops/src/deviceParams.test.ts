/*
 * Checks the translation of parameter paths and patches into instrument settings updates, without
 * a track or an engine. The functions are called directly, so faults appear here as plain errors.
 * The cases cover single paths and maps, the check against the device's kind, and patches that
 * change, replace or remove settings.
 */
import { DEFAULT_SYNTH_PATCH, normalizeSynthPatch } from "@corvane/sound-catalog";
import { describe, expect, it } from "vitest";
import {
  assertPatchMatchesDeviceKind,
  assertPathsMatchDeviceKind,
  deviceParameterMapToSourceUpdate,
  deviceParameterPathToSourceUpdate,
  devicePatchToSourceUpdate,
  setNested,
} from "./deviceParams.ts";

describe("a device parameter", () => {
  it("is a macro of samplers and drums or a place in the synth patch", () => {
    expect(deviceParameterPathToSourceUpdate("instrument.drums.tone", 0.2)).toEqual({ tone: 0.2 });
    expect(deviceParameterPathToSourceUpdate("instrument.sampler.tone", 0.2)).toEqual({ tone: 0.2 });
    const params = {
      "instrument.synth.filter.cutoffHz": 800,
      "instrument.synth.filter.q": 2,
      "instrument.synth.oscA.unison.voices": 3,
    };
    // Paths with a common beginning must end up in one record: `cutoffHz` and `q` share a single
    // filter section, neither replacing the other.
    expect(deviceParameterMapToSourceUpdate(params)).toEqual({
      synthPatch: { filter: { cutoffHz: 800, q: 2 }, oscA: { unison: { voices: 3 } } },
    });
  });

  // `toString` is a name that plain objects inherit, so a careless lookup by property would take
  // it for a known parameter.
  it.each([
    ["toString", 1, 'Unknown device parameter path "toString"'],
    [
      "instrument.synth.filter.q",
      Number.NaN,
      'Device parameter "instrument.synth.filter.q" requires a finite numeric value',
    ],
  ])("%s of %j is refused", (path, value, message) => {
    expect(() => deviceParameterPathToSourceUpdate(path, value)).toThrow(message);
  });

  it("replaces what isn't a record on its way, and never reaches what all records share", () => {
    // The array must give way to a record, while the target's own `constructor` entry must stay as
    // it is.
    const target = { a: [1], constructor: { kept: true } };
    setNested(target, ["a", "b", "c"], 1);
    // This key leads to an object's prototype. The write must not land on the one that other
    // objects share, which the last expectation tests with a fresh object.
    setNested(target, ["__proto__", "polluted"], 1);
    expect(target).toEqual({ a: { b: { c: 1 } }, constructor: { kept: true } });
    expect({}).not.toHaveProperty("polluted");
  });
});

describe("a device", () => {
  it.each([
    [
      "instrument.synth.nothing",
      "sampler",
      'path "instrument.synth.nothing" targets synth but track deviceKind is sampler',
    ],
    ["instrument.drums.tone", undefined, 'path "instrument.drums.tone" targets drums but track deviceKind is unset'],
  ] as const)("refuses %s on a track with %s", (path, deviceKind, message) => {
    // `gain` names no family and is passed over, so the message must be about the second path.
    expect(() => assertPathsMatchDeviceKind(["gain", path], deviceKind)).toThrow(`Wrong device family: ${message}`);
  });

  // A mixed patch fits no kind: a synth refuses its macros and drums refuse its synth section. A
  // null voice counts as a synth field too.
  it.each([
    [{ synthVoice: null }, "sampler", 'synth patch fields require deviceKind "synth" (track is sampler)'],
    [{ tone: 1, oscA: {} }, "synth", 'sampler/drums macros require deviceKind "sampler" or "drums" (track is synth)'],
    [{ tone: 1, oscA: {} }, "drums", 'synth patch fields require deviceKind "synth" (track is drums)'],
    [{ tone: 1 }, undefined, 'sampler/drums macros require deviceKind "sampler" or "drums" (track is unset)'],
  ] as const)("refuses the patch %j on a track with %s", (patch, deviceKind, message) => {
    expect(() => assertPatchMatchesDeviceKind(patch, deviceKind)).toThrow(`Wrong device family: ${message}`);
  });
});

describe("a device patch", () => {
  const later = { level: 0.4 };

  // An empty voice means no change and drops out, whereas null means removal and stays. A gain of
  // 7 comes down to 1 and the unknown field goes. When a section is given twice, the later one
  // replaces the earlier entirely, so the octave is lost. A partial patch sheds its version.
  it.each([
    [{ tone: 0.5, synthVoice: {} }, { tone: 0.5 }],
    [
      { synthVoice: null, synthPatch: null },
      { synthVoice: null, synthPatch: null },
    ],
    [{ synthVoice: { gain: 7, unknown: 1 } }, { synthVoice: { gain: 1 } }],
    [{ oscA: { octave: 1 }, synthPatch: { oscA: later } }, { synthPatch: { oscA: later } }],
    [{ synthPatch: { version: 3, oscA: later } }, { synthPatch: { oscA: later } }],
  ])("%j means %j", (patch, update) => {
    expect(devicePatchToSourceUpdate(patch)).toStrictEqual(update);
  });

  it("with every section replaces the track's patch", () => {
    // The master level comes after the whole patch, so 0.1 wins.
    const { synthPatch } = devicePatchToSourceUpdate({ synthPatch: DEFAULT_SYNTH_PATCH, masterLevel: 0.1 });
    expect(synthPatch).toStrictEqual({ ...normalizeSynthPatch(DEFAULT_SYNTH_PATCH), masterLevel: 0.1 });
  });

  // A version is accepted inside `synthPatch` but not beside it.
  it.each([
    [{ tone: Number.POSITIVE_INFINITY }, 'Patch macro "tone" requires a finite numeric value'],
    [{ synthVoice: [] }, "patch.synthVoice must be an object or null"],
    [{ synthPatch: 3 }, "patch.synthPatch must be an object or null"],
    [{ version: 3 }, 'Unsupported device patch key "version"'],
    [{ synthPatch: null, oscA: {} }, "device.applyPatch cannot mix synthPatch:null with synth patch fields"],
    [{ filter: { q: 99 } }, /^Invalid device applyPatch synth fields: Too big/],
  ])("%j is refused", (patch, message) => {
    expect(() => devicePatchToSourceUpdate(patch)).toThrow(message);
  });
});
