/*
 * Compares, tool by tool, the schema that parses a call with the schema offered to the model, and
 * checks which tools each description mentions. A table supplies the tool name, the expected
 * mentions, and inputs to accept and refuse. The offered schema is turned into JSON Schema and
 * back before use, so a rule that does not survive that form shows up as a difference. Separate
 * tests below cover normalised input, error texts and the audio attachment switch.
 */
import { describe, expect, it } from "vitest";
import { z } from "zod";
import { getToolDefinition } from "../toolDefinitions.ts";
import { TOOL_NAMES } from "../toolNames.ts";

/**
 * Both attachment flags are on, so schemas and descriptions that depend on them are tested in
 * their attachment form.
 */
const features = {
  soundGenerationEnabled: false,
  audioTrackSoundGenerationEnabled: false,
  chatAttachments: true,
  audioAttachments: true,
};

// For each tool: the tools that its description names, inputs that it takes, and inputs whose form alone is wrong.
const tools: [string, string[], object[], object[]][] = [
  ["inspect_project", ["edit_project"], [{}], [{ full: true }]],
  [
    "inspect_tracks",
    ["edit_tracks", "edit_device", "edit_effect_chain", "edit_automation"],
    [{}, { trackIds: ["a"] }],
    [{ trackIds: "a" }],
  ],
  [
    "inspect_clip",
    ["edit_arrangement", "edit_ravoscript", "transform_midi"],
    [{ trackName: " Keys ", clipName: "Take" }],
    [{ trackName: "Keys" }, { trackName: "", clipName: "Take" }, { trackName: "Keys", clipName: "  " }],
  ],
  ["inspect_device", ["edit_device"], [{ trackId: "" }], [{}]],
  [
    "inspect_effect_chain",
    ["inspect_effect_chain", "edit_effect_chain"],
    [{ trackId: "a" }],
    [{ includeParams: true }],
  ],
  ["inspect_automation", ["inspect_automation", "edit_automation"], [{ laneId: "a" }], [{ laneId: 1 }]],
  ["inspect_transport", [], [{}], [{ refresh: true }]],
  ["inspect_assets", [], [{ assetId: "a" }], [{ path: "a" }]],
  ["inspect_export_readiness", [], [{ rangeStartBeat: 8, rangeEndBeat: 4 }], [{ rangeStartBeat: "8" }]],
  [
    "inspect_audio",
    ["inspect_audio"],
    [{ target: { kind: "mix" } }],
    [{}, { target: { kind: "clip", clipName: "Take" } }],
  ],
  ["set_transport", ["inspect_transport", "edit_project"], [{ action: "stop" }], [{}, { action: "seek" }]],
  [
    "request_media_action",
    ["inspect_export_readiness", "edit_tracks", "transform_midi"],
    [{ action: "record_midi", trackName: "Keys", quantization: 0.5 }],
    [
      { action: "record_midi", trackName: "Keys", quantization: 0.75 },
      { action: "import_audio", trackName: " " },
    ],
  ],
];

// The lookup runs while tests are being collected, so a table name without a definition breaks the
// collection and not a single test.
describe.each(tools)("%s", (name, named, accepted, refused) => {
  const { inputSchema, modelInputSchema, description } = getToolDefinition(name)!;

  it("takes and refuses by its schema what the schema offered to the model does", () => {
    // A tool without a feature-dependent schema offers its input schema as it is.
    const offered = modelInputSchema?.(features) ?? inputSchema;
    // Custom refinements leave no trace in JSON Schema unless metadata describes them. A refused
    // input in the table therefore has to break a rule that the JSON form can express, such as a
    // missing field or a wrong type.
    const fromJson = z.fromJSONSchema(z.toJSONSchema(offered) as Parameters<typeof z.fromJSONSchema>[0]);
    for (const schema of [inputSchema, fromJson]) {
      // The data must equal the input, so " Keys " has to come back with its spaces. The beat
      // range from 8 to 4 is accepted too: the order of those two fields is not judged at this
      // stage.
      for (const input of accepted) expect(schema.safeParse(input)).toEqual({ success: true, data: input });
      for (const input of refused) expect(schema.safeParse(input).success, JSON.stringify(input)).toBe(false);
    }
  });

  it("points the model to the right tools", () => {
    const text = typeof description === "string" ? description : description(features);
    // The filter walks TOOL_NAMES, so the expected names must be listed in that order, and an
    // extra mention fails just as a missing one does. An underscore counts as a word character, so
    // the boundaries keep a name from matching inside a longer one.
    expect(TOOL_NAMES.filter((tool) => new RegExp(`\\b${tool}\\b`).test(text))).toEqual(named);
  });
});

it("reads every track for an empty list of ids", () => {
  // toStrictEqual tells a missing key from one set to undefined, so the empty list has to vanish
  // from the result altogether.
  expect(getToolDefinition("inspect_tracks")!.inputSchema.parse({ trackIds: [] })).toStrictEqual({});
});

it("names both blank names of a clip", () => {
  const { error } = getToolDefinition("inspect_clip")!.inputSchema.safeParse({ trackName: "   ", clipName: " " });
  expect(error?.issues.map(({ path, message }) => [path[0], message])).toEqual([
    ["trackName", "trackName is required"],
    ["clipName", "clipName is required"],
  ]);
});

it("speaks of attachments only where the chat can have audio ones", () => {
  const { description, modelInputSchema } = getToolDefinition("inspect_audio")!;
  const target = { kind: "attachment", attachmentId: "0b8ff7a2-1c1d-4e1f-a211-0b8ff7a20000" };
  // Only the audio flag changes here while chatAttachments stays true, which shows that the audio
  // flag alone switches both the text and the schema.
  for (const audioAttachments of [true, false]) {
    const offer = { ...features, audioAttachments };
    expect((description as (offer: object) => string)(offer).includes("attachment")).toBe(audioAttachments);
    expect(modelInputSchema!(offer).safeParse({ target }).success).toBe(audioAttachments);
  }
});
