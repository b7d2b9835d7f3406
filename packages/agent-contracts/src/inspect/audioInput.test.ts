/*
 * Checks the two schemas that guard audio inspection by parsing sample calls and comparing the
 * faults that come back. A helper reduces a parse to pairs of dotted path and message, so an empty
 * list means the input was accepted. Fixed texts are compared word for word where the schema
 * writes them itself, and loosely where the wording comes from zod.
 */
import { expect, it } from "vitest";
import { inspectAudioInputSchema, inspectAudioProjectInputSchema } from "./audioInput.ts";

const mix = { kind: "mix" };
/**
 * The version and variant digits are both 0, which z.guid() accepts and the stricter z.uuid()
 * would refuse.
 */
const attachment = { kind: "attachment", attachmentId: "0b8ff7a2-1c1d-0e1f-0211-0b8ff7a20000" };

function faults(
  input: unknown,
  schema: typeof inspectAudioInputSchema | typeof inspectAudioProjectInputSchema = inspectAudioInputSchema,
) {
  const { error } = schema.safeParse(input);
  return (error?.issues ?? []).map(({ path, message }) => [path.join("."), message]);
}

it("trims the names of project targets", () => {
  const parsed = inspectAudioInputSchema.parse({ target: { kind: "clip", trackName: " Keys ", clipName: "Take " } });
  expect(parsed.target).toEqual({ kind: "clip", trackName: "Keys", clipName: "Take" });
  expect(faults({ target: { kind: "track", trackName: " " } })).toMatchObject([
    ["target.trackName", expect.any(String)],
  ]);
  // An unknown key is reported at the object that holds it, hence the path "target" and not
  // "target.trackName".
  expect(faults({ target: { ...mix, trackName: "Keys" } })).toMatchObject([["target", expect.any(String)]]);
});

it("takes an increasing beat range for project targets only", () => {
  const message = "range.endBeat must be greater than range.startBeat";
  expect(faults({ target: mix, range: { startBeat: 4, endBeat: 4.5 } })).toEqual([]);
  for (const schema of [inspectAudioInputSchema, inspectAudioProjectInputSchema]) {
    expect(faults({ target: mix, range: { startBeat: 4, endBeat: 4 } }, schema)).toEqual([["range", message]]);
  }
  // z.number() refuses infinity by itself, and that failure keeps the order check from running, so
  // one fault remains.
  expect(faults({ target: mix, range: { startBeat: 0, endBeat: Number.POSITIVE_INFINITY } })).toHaveLength(1);
});

it("takes seconds of the file for an attachment", () => {
  const order = ["target.endSeconds", "target.endSeconds must be greater than target.startSeconds"];
  expect(faults({ target: { ...attachment, startSeconds: 30 } })).toEqual([]);
  expect(faults({ target: { ...attachment, endSeconds: 10 } })).toEqual([]);
  // Both faults must arrive from a single parse, the misplaced range first.
  expect(
    faults({ target: { ...attachment, startSeconds: 30, endSeconds: 30 }, range: { startBeat: 0, endBeat: 4 } }),
  ).toEqual([
    [
      "range",
      "range {startBeat, endBeat} applies to project targets; pass startSeconds and endSeconds inside an attachment target",
    ],
    order,
  ]);
  expect(faults({ target: { ...attachment, attachmentId: "song" } })).toMatchObject([
    ["target.attachmentId", expect.any(String)],
  ]);
  // The project schema has no attachment variant, so the fault lies on the discriminator.
  expect(faults({ target: attachment }, inspectAudioProjectInputSchema)).toMatchObject([
    ["target.kind", expect.any(String)],
  ]);
});
