/*
 * Drives the edit_device schemas with good and bad operations and compares the issues, their paths
 * and their order. Cases that go through edit or patch test the whole input, so their paths begin
 * at operations; others use editDeviceOperationSchema or validateDeviceApplyPatch directly and see
 * the path without that prefix. The last group covers the choice between operations and a
 * workflow, and what the tool offers and describes depending on the features.
 */
import { describe, expect, it } from "vitest";
import { z } from "zod";
import { editDeviceTool } from "../tools/edit_device.ts";
import { editDeviceOperationSchema } from "./deviceEdits.ts";
import { editDeviceInputSchema, parseAndClassifyEditDeviceInput } from "./deviceInput.ts";
import { validateDeviceApplyPatch } from "./devicePatch.ts";

function issuesOf(schema: z.ZodType, input: unknown): string[] {
  const issues = schema.safeParse(input).error?.issues ?? [];
  // Custom issues keep their message, while zod's own are reduced to their code, so these tests
  // don't depend on its wording.
  return issues.map(({ code, path, message }) => `${path.join(".")}: ${code === "custom" ? message : code}`);
}

const edit = (...operations: unknown[]) => issuesOf(editDeviceInputSchema, { trackId: "t1", operations });
/**
 * The patch is the only operation, hence the operations.0.patch at the start of the expected
 * paths.
 */
const patch = (fields: object) => edit({ op: "apply_patch", patch: fields });

const request = { prompt: "warm", category: "pad", durationMs: 1000 };
const workflow = { action: "generate_one_shot", trackId: "t1", oscillator: "oscA", request };

const NO_ID = "instrumentId: assign requires instrumentId and/or presetId";

describe("device operations", () => {
  it("report operation by operation, and an assignment of nothing twice", () => {
    // A fault in one operation doesn't stop the check of the next. The value 10 is below 20 and
    // -24.5 just below -24, and a deviceKind alone isn't enough to assign.
    const operations = [
      { op: "set_param", path: "instrument.synth.filter.cutoffHz", value: 10 },
      { op: "assign", deviceKind: "synth" },
      { op: "set_params", params: { "track.volume": 1000, "instrument.drums.levelDb": -24.5, "midi.cc1": 1 } },
    ];
    expect(edit(...operations)).toEqual([
      "operations.0.value: Param instrument.synth.filter.cutoffHz value 10 outside [20, 18000]",
      `operations.1.${NO_ID}`,
      `operations.1.${NO_ID}`,
      'operations.2.params.track.volume: Unknown device parameter path "track.volume"',
      "operations.2.params.instrument.drums.levelDb: Param instrument.drums.levelDb value -24.5 outside [-24, 24]",
      'operations.2.params.midi.cc1: Unknown device parameter path "midi.cc1"',
    ]);
    // On its own the operation schema reports the missing id once, so the second report above
    // comes from the check of the whole input.
    expect(issuesOf(editDeviceOperationSchema, operations[1])).toEqual([NO_ID]);
  });

  it("find a parameter by the end of its path, where only one has it", () => {
    // Parsing writes the full path into the result, both for a path and for a key of params. The
    // small h in cutoffhz shows that case doesn't matter.
    const operations = [
      { op: "set_param", path: "filter.cutoffhz", value: 500 },
      { op: "set_params", params: { "oscA.level": 0.5 } },
    ];
    expect(editDeviceInputSchema.parse({ trackId: "t1", operations })).toMatchObject({
      operations: [{ path: "instrument.synth.filter.cutoffHz" }, { params: { "instrument.synth.oscA.level": 0.5 } }],
    });
    // Drums and sampler both have a path that ends in levelDb, so this short form can't be
    // resolved.
    expect(edit({ op: "set_param", path: "levelDb", value: 0 })).toHaveLength(1);
  });

  it("name a parameter by one element of the path, though it has dots", () => {
    const operations = [{ op: "set_params", params: { "track.volume": 1 } }];
    const { error } = editDeviceInputSchema.safeParse({ trackId: "t1", operations });
    // Joined with dots, the path would look the same if the key had been split, so the raw
    // elements are compared.
    expect(error?.issues[0]?.path).toEqual(["operations", 0, "params", "track.volume"]);
  });

  // Both ends of a range belong to it, as 20 and 18000 show for the cutoff. A synthPatch of null
  // may stand beside tone, which isn't a synth patch field.
  it.each([
    { op: "assign", presetId: "Tr808:default" },
    { op: "set_param", path: "instrument.synth.filter.cutoffHz", value: 20 },
    { op: "set_param", path: "instrument.synth.filter.cutoffHz", value: 18000 },
    { op: "set_params", params: { "instrument.sampler.levelDb": 24, "instrument.synth.lfo1.rateHz": 0.01 } },
    { op: "apply_patch", patch: {} },
    { op: "apply_patch", patch: { levelDb: 100 } },
    { op: "apply_patch", patch: { synthPatch: null, tone: 0.5 } },
    { op: "apply_patch", patch: { synthPatch: { version: 3, filter: { mode: "notch" } } } },
    // The section beside synthPatch is the one that counts.
    { op: "apply_patch", patch: { filter: { q: 1 }, synthPatch: { filter: { q: 1000 } } } },
    { op: "clear_patch" },
  ])("accept %j", (operation) => {
    // The result must equal the input, so parsing may neither fill in a default nor drop a field
    // here.
    const input = { trackId: "t1", operations: [operation] };
    expect(editDeviceInputSchema.parse(input)).toEqual(input);
  });

  // Paths start at the operation here. A fault of the operation itself has an empty path, which
  // leaves only the colon at the start.
  it.each([
    [
      { op: "set_param", path: "track.volume", value: 0 },
      "path: path must be a DEVICE_PARAMETER_PATHS entry (instrument.<device>.<path>)",
    ],
    [{ op: "set_params", params: {} }, "params: params must include at least one entry"],
    [{ op: "set_params", params: { "instrument.synth.masterLevel": "1" } }, /^params.*: invalid_type$/],
    [{ op: "apply_patch", patch: { drive: 1 } }, "patch: unrecognized_keys"],
    [{ op: "clear_patch", patch: {} }, ": unrecognized_keys"],
  ])("refuse %j", (operation, issue) => {
    const [first, ...others] = issuesOf(editDeviceOperationSchema, operation);
    expect(first).toEqual(typeof issue === "string" ? issue : expect.stringMatching(issue));
    // One fault must give one issue, with no follow-up reports from other checks.
    expect(others).toEqual([]);
  });
});

describe("a synth patch", () => {
  it("is reported without the record that it stands in", () => {
    // The three faults are an unknown key in a sample source, a cutoff under its minimum and an
    // unknown key at the top. They are reported with oscA before filter, although the input has
    // them the other way round. The full wording shows that they arrive as custom issues, since
    // issuesOf would print only a code for others.
    const synthPatch = { filter: { cutoffHz: 10 }, oscA: { source: { mode: "sample", waveform: "saw" } }, drive: 1 };
    expect(patch({ synthPatch })).toEqual([
      'operations.0.patch.oscA.source: Unrecognized key: "waveform"',
      "operations.0.patch.filter.cutoffHz: Too small: expected number to be >=20",
      'operations.0.patch: Unrecognized key: "drive"',
    ]);
  });

  it("can't be cleared and changed at once", () => {
    const mixed = "operations.0.patch: device apply_patch cannot mix synthPatch:null with synth patch fields";
    expect(patch({ synthPatch: null, filter: { q: 1 } })).toEqual([mixed]);
  });

  it("has routes that name both ends and say what to do", () => {
    const route = { source: "lfo1", target: "filterCutoff" };
    // Entries 1 and 2 are complete: a depth of 0 counts as given, and remove takes the place of a
    // depth. Entry 0 has neither. Entry 3 has "off" as its source and entry 5 has no target;
    // filterEnv in entry 4 isn't taken as a source and gets the same message.
    const modMatrix = [
      route,
      { ...route, depth: 0 },
      { ...route, remove: true },
      { ...route, source: "off", depth: 1 },
      { ...route, source: "filterEnv", depth: 1 },
      { source: "lfo1", depth: 1 },
    ];
    const noPair = 'modMatrix entries need a source and a target other than "off"';
    // Routes directly in the patch and routes inside synthPatch must give identical paths, without
    // synthPatch in them.
    for (const fields of [{ modMatrix }, { synthPatch: { modMatrix } }]) {
      expect(patch(fields)).toEqual([
        "operations.0.patch.modMatrix.0: modMatrix entries need a depth or remove: true",
        `operations.0.patch.modMatrix.3: ${noPair}`,
        `operations.0.patch.modMatrix.4: ${noPair}`,
        `operations.0.patch.modMatrix.5: ${noPair}`,
      ]);
    }
  });

  it("is tested as strictly where no schema came first", () => {
    // z.custom without a check accepts whatever it gets, so NaN and the array reach
    // validateDeviceApplyPatch, which has to refuse them by itself.
    const schema = z.custom<Record<string, unknown>>().superRefine((fields, context) => {
      validateDeviceApplyPatch(fields, context, ["patch"]);
    });
    expect(issuesOf(schema, { tone: Number.NaN, synthPatch: [], drive: 1 })).toEqual([
      'patch.tone: Patch macro "tone" requires a finite numeric value',
      "patch.synthPatch: patch.synthPatch must be an object or null",
      'patch.drive: Unsupported device patch key "drive"',
    ]);
  });
});

describe("the two forms of edit_device", () => {
  it("are told apart by the workflow, and never mixed", () => {
    const operations = [{ op: "clear_patch" }];
    // The input comes back unchanged beside its kind, so a caller can branch on kind alone.
    expect(parseAndClassifyEditDeviceInput({ workflow })).toEqual({ kind: "mutation-workflow", input: { workflow } });
    expect(parseAndClassifyEditDeviceInput({ trackId: "t1", operations }).kind).toBe("mutation");
    // With both forms present neither wins; the call throws.
    expect(() => parseAndClassifyEditDeviceInput({ workflow, trackId: "t1", operations })).toThrow(z.ZodError);
  });

  // One field of a valid workflow is spoiled at a time. The single issue must point at that field,
  // and not just say that the input fits neither form. A duration of 1000 is valid, so 999 misses
  // the minimum by one.
  it.each([
    [{ oscillator: "sub" }, "workflow.oscillator: invalid_value"],
    [{ request: { ...request, durationMs: 999 } }, "workflow.request.durationMs: too_small"],
    [{ request: { ...request, durationMs: 10001 } }, "workflow.request.durationMs: too_big"],
    [{ request: { ...request, version: 1 } }, "workflow.request: unrecognized_keys"],
  ])("name the field of a workflow that is wrong: %j", (fields, issue) => {
    expect(issuesOf(editDeviceInputSchema, { workflow: { ...workflow, ...fields } })).toEqual([issue]);
  });

  it("are both offered only with sound generation, and always accepted", () => {
    const offered = (soundGenerationEnabled: boolean) => {
      // Sound generation for audio tracks stays on in both cases, to show that it doesn't bring
      // the workflow back by itself.
      const features = { soundGenerationEnabled, audioTrackSoundGenerationEnabled: true } as const;
      return editDeviceTool.modelInputSchema({ ...features, chatAttachments: true, audioAttachments: true });
    };
    expect(offered(true).safeParse({ workflow }).success).toBe(true);
    expect(offered(false).safeParse({ workflow }).success).toBe(false);
    // inputSchema takes no features, so a workflow still parses there when the model was not
    // offered one.
    expect(editDeviceTool.inputSchema.safeParse({ workflow }).success).toBe(true);
    expect(editDeviceTool.description({ soundGenerationEnabled: true })).toContain("generate_one_shot");
    // With generation off the model's schema refuses a workflow, so the description must not
    // mention one.
    expect(editDeviceTool.description({ soundGenerationEnabled: false })).not.toMatch(/workflow|generat/);
  });

  it("say who can load a file into an instrument, where an edit that tries it is refused", () => {
    // The test asks only that there is some issue, and leaves its path and wording open.
    expect(patch({ oscA: { source: { mode: "sample", assetId: "glass" } } })).not.toEqual([]);
    expect(editDeviceTool.description({ soundGenerationEnabled: false })).toContain("Choose file…");
  });
});
