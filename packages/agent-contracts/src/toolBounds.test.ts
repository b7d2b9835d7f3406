/*
 * Checks the limits of single input fields through the registered tool definitions. Small builders
 * supply an otherwise valid input for each tool, and every row of the table places one value in
 * it, first the last allowed one and then one just outside. A row passes when the first input is
 * accepted and the second is refused for the named field alone.
 */
import { expect, test } from "vitest";
import { getToolDefinition } from "./toolDefinitions.ts";
import type { ToolName } from "./toolNames.ts";

const clip = { trackName: "Keys", clipName: "Verse" };
const attachmentId = "0b5a3c1e-6f0d-4e0b-9d5c-2f6f0e1a7b42";
/**
 * The given fields are spread last, so they can also override the defaults before them.
 */
const track = (fields: object) => ({
  operations: [{ op: "update", trackName: "Keys", expectedVersion: 1, ...fields }],
});
const arrange = (op: object) => ({ operations: [{ ...clip, expectedVersion: 1, ...op }] });
const notes = (op: object) => ({ ...clip, baseSnapshot: "token", operations: [{ target: { kind: "all" }, ...op }] });
/**
 * Both amounts sit at 0, which is allowed, so a row that overrides one of them can only fail
 * because of that one.
 */
const humanize = { op: "humanize", seed: 1, timingBeats: 0, velocityAmount: 0 };
const ask = (fields: object) => ({ questions: [{ id: "key", question: "Which key?", ...fields }] });
/**
 * Only the first label varies; the second choice stays valid throughout.
 */
const choices = (label: string) => [
  { id: "a", label },
  { id: "b", label: "B minor" },
];

// The last value that is allowed, and one beyond it: the project would take the wrong one as it is.
test.each<[ToolName, string, (value: never) => object, unknown, unknown]>([
  ["edit_tracks", "colorIndex", (colorIndex) => track({ colorIndex }), 0, -1],
  ["edit_tracks", "volume", (volume) => track({ volume }), 0, -0.1],
  ["edit_tracks", "pan", (pan) => track({ pan }), -1, -1.1],
  ["edit_tracks", "pan", (pan) => track({ pan }), 1, 1.1],
  ["edit_project", "quantization", (quantization) => ({ updates: { quantization } }), 0.01, 0],
  ["edit_arrangement", "startBeat", (startBeat) => arrange({ op: "move", startBeat }), 0, -0.5],
  [
    "edit_arrangement",
    "sourceStartSeconds",
    (sourceStartSeconds) => arrange({ op: "audio_slip", sourceStartSeconds }),
    0,
    -0.1,
  ],
  ["transform_midi", "strength", (strength) => notes({ op: "quantize", gridBeats: 1, strength }), 0, -0.1],
  ["transform_midi", "timingBeats", (timingBeats) => notes({ ...humanize, timingBeats }), 0, -0.1],
  ["transform_midi", "velocityAmount", (velocityAmount) => notes({ ...humanize, velocityAmount }), 0, -1],
  ["set_transport", "positionBeats", (positionBeats) => ({ action: "seek", positionBeats }), 0, -1],
  ["inspect_audio", "startBeat", (startBeat) => ({ target: { kind: "mix" }, range: { startBeat, endBeat: 4 } }), 0, -1],
  [
    "inspect_audio",
    "startSeconds",
    (startSeconds) => ({ target: { kind: "attachment", attachmentId, startSeconds } }),
    0,
    -1,
  ],
  ["read_attachment", "start", (start) => ({ attachmentId, bars: { start, end: 4 } }), 1, 0],
  ["ask_question", "question", (question) => ask({ question }), "x".repeat(240), "x".repeat(241)],
  ["ask_question", "question", (question) => ask({ question }), "x", " "],
  ["ask_question", "context", (context) => ask({ context }), "x".repeat(320), "x".repeat(321)],
  ["ask_question", "label", (label) => ask({ choices: choices(label) }), "x".repeat(80), "x".repeat(81)],
  ["ask_question", "label", (label) => ask({ choices: choices(label) }), "x", " "],
])("%s bounds %s", (tool, field, inputWith, allowed, refused) => {
  // Yields undefined for an accepted input, since there is no error to read. Otherwise it keeps
  // the last path segment of each issue, so a nested field such as questions.0.choices.0.label
  // compares as "label".
  const faults = (value: unknown) =>
    getToolDefinition(tool)!
      .inputSchema.safeParse(inputWith(value as never))
      .error?.issues.map(({ path }) => path.at(-1));
  // Expecting exactly one name also rules out side issues. In the rows with "x" and " " both
  // values have length 1, so it is blankness that is refused there, not length.
  expect([faults(allowed), faults(refused)]).toEqual([undefined, [field]]);
});
