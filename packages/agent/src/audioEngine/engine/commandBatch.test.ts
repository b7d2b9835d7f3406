/*
 * Checks the guards that decide whether a value is a command for the audio engine, and whether a
 * batch of them may pass. A table gives each command its least valid fields and, where there is
 * something to get wrong, a fault to lay over them. The batch tests then cover the envelope, the
 * limit on its length and the rule that one bad command spoils the whole batch.
 */
import { describe, expect, it } from "vitest";
import { isAudioEngineCommandBatch, validateAudioEngineCommandBatch } from "./commandBatch.ts";
import { isAudioEngineCommand } from "./commands.ts";

/**
 * The scope is all that note_on needs in its layer here; synth_note_on passes with an empty one.
 */
const note = { layer: { voiceScope: "monitor" } };
const off = { trackId: 1, voiceId: 2 };
const pan = { kind: "track", trackId: "track-1", param: "pan" };
const track = { id: 1, gain: 1, pan: 0, mute: false, solo: false };
/**
 * audioGeneration starts at 1, so 0 is refused. So is 2 ** 53, one above the largest safe integer,
 * and so is an empty rendererEpoch.
 */
const planFence = { rendererEpoch: "renderer-1", audioGeneration: 1 };
const click = { frequencyHz: 784, gain: 0.1, durationSeconds: 0.05 };
/**
 * clicks may be null as a whole, but an accent of null inside it is refused, and so is a unit of 0
 * per felt beat.
 */
const clicks = { feltBeatsPerBar: 4, absoluteUnitPerFeltBeat: 1, accent: click, beat: click };
/**
 * Zero is valid for tracks, buses and effects.
 */
const config = {
  version: 4,
  sampleRate: 500_000,
  blockSize: 128,
  maxTracks: 0,
  maxBuses: 0,
  maxEffectsPerTrack: 0,
  maxVoices: 1,
};

describe("a command", () => {
  // Each with the least it needs, and with one thing wrong.
  it.each<[string, object, object | undefined]>([
    ["negotiate_version", { version: 3 }, { version: "4" }],
    ["configure", { config }, { config: {} }],
    ["set_transport", { playing: true, planFence }, { positionBeats: null }],
    ["set_transport", { playing: false }, { planFence: { ...planFence, audioGeneration: 0 } }],
    ["set_transport", { playing: false }, { planFence: { ...planFence, audioGeneration: 2 ** 53 } }],
    ["set_transport", { playing: false }, { planFence: { ...planFence, rendererEpoch: "" } }],
    ["set_loop_region", { enabled: false, startBeats: 0, endBeats: 4 }, { endBeats: Number.NaN }],
    ["upsert_track", { track }, { track: { ...track, solo: 0 } }],
    ["remove_track", { trackId: 1 }, { trackId: "1" }],
    ["set_track_params", { trackId: 1 }, { trackId: undefined }],
    ["set_effect", { trackId: 1, slot: 0 }, { slot: undefined }],
    ["set_output_effect", { slot: 0, effect: null }, { slot: null }],
    ["set_param", { target: {}, value: 1 }, { target: [] }],
    ["hold_automation", { trackId: 1, target: pan, value: null }, { target: { ...pan, param: "width" } }],
    ["set_master", { gain: 1 }, { gain: Number.POSITIVE_INFINITY }],
    ["set_calibration", { enabled: true }, { enabled: 1 }],
    ["set_metronome", { clicks }, { clicks: { ...clicks, absoluteUnitPerFeltBeat: 0 } }],
    ["set_metronome", { clicks: null }, { clicks: { ...clicks, accent: null } }],
    ["set_synthetic_source", { trackId: 225, enabled: false }, { trackId: undefined }],
    ["register_sample_buffer", { buffer: { id: 1, usage: "clip" } }, { buffer: { id: 1, usage: "loop" } }],
    ["note_on", note, { layer: { voiceScope: "other" } }],
    ["synth_note_on", { layer: {} }, { layer: undefined }],
    ["note_off", { ...off, voiceScope: "utility" }, { voiceScope: "other" }],
    ["synth_note_off", off, { voiceId: undefined }],
    ["set_synth_mod_wheel", { trackId: 1, value: 0 }, { value: undefined }],
    ["set_synth_pitch_bend", { trackId: 1, value: 0 }, { trackId: undefined }],
    ["set_synth_patch", { trackId: 1, patch: {} }, { patch: null }],
    ["synth_all_notes_off", {}, { voiceScope: null }],
    ["sampler_all_notes_off", {}, { voiceScope: "other" }],
    ["kill_synth_voices", { voiceScope: "playback" }, { voiceScope: 1 }],
    ["kill_sampler_voices", {}, { voiceScope: "other" }],
    ["all_notes_off", {}, undefined],
    ["reset_diagnostics", {}, undefined],
    ["reset", {}, undefined],
    ["clear_scheduled_commands", {}, undefined],
    ["set_diagnostics_focus", { trackId: 0 }, { trackId: null }],
    ["preview_stop", {}, undefined],
    ["set_preview_gain", { gain: 3 }, { gain: null }],
  ])("%s %j is valid, and not with %j", (type, fields, fault) => {
    // The type is added from the first column, so the rows list just the other fields.
    expect(isAudioEngineCommand({ type, ...fields })).toBe(true);
    // The fault is spread last and wins over the valid field; a value of undefined blanks it. The
    // spread is shallow, which is why faults inside planFence, track or clicks rebuild the whole
    // object. Rows without a fault skip this check.
    if (fault) expect(isAudioEngineCommand({ type, ...fields, ...fault })).toBe(false);
  });

  // "toString" is a name that plain objects inherit, so a bare lookup by type in an object would
  // find something. In the last row the inner [] is the value under test.
  it.each([[{ type: "fly" }], [{ type: "toString" }], [{ type: 5 }], [{}], [null], [[]]])("is not %j", (value) => {
    expect(isAudioEngineCommand(value)).toBe(false);
  });
});

describe("a batch", () => {
  // An empty batch with sequence 0 is valid, which gives the tests a sound base to change.
  const batch = (fields = {}) => ({ version: 4, sequence: 0, commands: [], ...fields });
  // The slots share one object, which is enough for a check that counts and reads.
  const stops = (count: number) => Array(count).fill({ type: "preview_stop" });

  it("may hold 2048 commands", () => {
    const full = batch({ commands: stops(2048) });
    // toBe compares identity: the validator returns the batch it was given and not a copy.
    expect(validateAudioEngineCommandBatch(full)).toBe(full);
    // One command over the limit gives the same message as a wrong shape or version.
    expect(() => validateAudioEngineCommandBatch(batch({ commands: stops(2049) }))).toThrow(
      "Invalid AudioEngineCommandBatch shape or ABI version",
    );
  });

  it("is refused whole", () => {
    // The last fault puts two valid commands before an unknown one, so a check of just the first
    // would miss it.
    const faults = [{ version: "4" }, { sequence: -1 }, { commands: {} }, { commands: [...stops(2), { type: "fly" }] }];
    // The leading {} leaves the batch as it is and must give true, which shows that the refusals
    // come from the faults.
    expect([{}, ...faults].map((fields) => isAudioEngineCommandBatch(batch(fields)))).toEqual([
      true,
      ...faults.map(() => false),
    ]);
  });
});
