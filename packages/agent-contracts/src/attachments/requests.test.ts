/*
 * Checks which inputs the schemas of the attachment tools accept, and which other tools their
 * descriptions name. Most cases go through two helpers that add a valid attachment id, so a
 * refusal comes from the field under test. The descriptions are tried with audio attachments
 * switched on and off.
 */
import { describe, expect, it } from "vitest";
import { TOOL_NAMES } from "../toolNames.ts";
import { importAttachmentDescription } from "../tools/import_attachment.ts";
import { readAttachmentDescription } from "../tools/read_attachment.ts";
import { midiAttachmentImportSchema } from "./midiImport.ts";
import {
  importAttachmentInputSchema,
  importAttachmentRequestSchema,
  readAttachmentInputSchema,
  readAttachmentRequestSchema,
} from "./requests.ts";
import { ATTACHMENT_ID } from "./testing/attachments.ts";

/**
 * The case's own fields are spread last, so a case can replace the valid attachment id with a bad
 * one.
 */
const read = (input: object) => readAttachmentInputSchema.safeParse({ attachmentId: ATTACHMENT_ID, ...input });
const importing = (input: object) => importAttachmentInputSchema.safeParse({ attachmentId: ATTACHMENT_ID, ...input });

describe("the input of the attachment tools", () => {
  it("wants bars in their order", () => {
    // The same issue is expected with and without an attachment id, because both schemas share the
    // bars field.
    const backwards = { bars: { start: 5, end: 4 } };
    const issue = { path: ["bars"], message: "bars.end must be ≥ bars.start" };
    expect(read(backwards).error?.issues).toMatchObject([issue]);
    expect(readAttachmentRequestSchema.safeParse(backwards).error?.issues).toMatchObject([issue]);
    // 256 is the highest part number allowed; the next list has 257 as the first one refused.
    expect(read({ part: 256, bars: { start: 5, end: 900 } }).success).toBe(true);
  });

  it.each([{ part: 0 }, { part: 257 }, { part: 1.5 }, { attachmentId: "1" }, { more: 1 }, { bars: { start: 1 } }])(
    "refuses to read %j",
    (input) => expect(read(input).success).toBe(false),
  );

  it("passes a track's name on trimmed", () => {
    // The raw name is 131 characters long and passes only because it is trimmed before its length
    // is checked against 128. Naming part 2 twice is accepted as well.
    const input = { trackName: `  ${"n".repeat(128)} `, startBeat: 100_000, parts: [2, 2], layout: "merge" };
    expect(importing(input).data).toMatchObject({ ...input, trackName: "n".repeat(128) });
  });

  // The name of two spaces fails since trimming leaves it empty. The start beat fails just above
  // its maximum and below zero, and the list of parts fails when empty, when one entry too long,
  // and when it names part 257.
  it.each([
    { trackName: "  " },
    { trackName: "n".repeat(129) },
    { startBeat: 100_000.5 },
    { startBeat: -1 },
    { parts: [] },
    { parts: Array(257).fill(1) },
    { parts: [257] },
    { layout: "both" },
  ])("refuses to import %j", (input) => expect(importing(input).success).toBe(false));

  it("wants to know whether parts are merged, and what a text belongs to", () => {
    // The request needs merge to be stated, while the tool input may leave layout out.
    expect(importAttachmentRequestSchema.safeParse({ parts: [1] }).success).toBe(false);
    const record = { layout: "merge", partCount: 1, tempo: 120, timeSignature: "4/4", ravoscript: "" };
    const part = { index: 1, name: "", noteCount: 0 };
    expect(midiAttachmentImportSchema.safeParse({ ...record, parts: [part] }).success).toBe(true);
    // In a merged import the ravoscript belongs to the record as a whole, so a part that carries
    // its own is refused.
    expect(midiAttachmentImportSchema.safeParse({ ...record, parts: [{ ...part, ravoscript: "" }] }).success).toBe(
      false,
    );
    expect(midiAttachmentImportSchema.safeParse({ ...record, parts: [], timeSignature: "1000/4" }).success).toBe(false);
  });
});

describe("the descriptions of the attachment tools", () => {
  it.each([
    [readAttachmentDescription, false, []],
    [readAttachmentDescription, true, ["inspect_audio"]],
    [importAttachmentDescription, false, ["edit_ravoscript"]],
    [importAttachmentDescription, true, ["edit_arrangement", "edit_ravoscript"]],
  ])("%o with audio %s send the model to %j", (describeTool, audioAttachments, tools) => {
    // These switches stay on in each row, so a difference between two rows of the same tool comes
    // from audioAttachments alone.
    const switches = { soundGenerationEnabled: true, audioTrackSoundGenerationEnabled: true, chatAttachments: true };
    const text = describeTool({ ...switches, audioAttachments });
    // Filtering TOOL_NAMES gives the matches in the order of that list, so the expected names must
    // be written in that order too, whatever their order in the text.
    expect(TOOL_NAMES.filter((name) => text.includes(name))).toEqual(tools);
    expect(/audio/i.test(text)).toBe(audioAttachments);
  });
});
