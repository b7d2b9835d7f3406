import * as fc from "fast-check";
import { describe, expect, it } from "vitest";
import { chatAttachmentDataSchema, chatAttachmentKindOfFileName } from "./chatAttachment.ts";
import { cleanDisplayText } from "./displayText.ts";
import { audioFileFormatOf, audioImportDurationWarning } from "./mediaFiles.ts";
import { midiAttachmentSummaryOf } from "./midiSummary.ts";
import { audioAttachment, midiAttachment, midiFile, start } from "./testing/attachments.ts";

const issuesOf = (data: unknown) =>
  chatAttachmentDataSchema.safeParse(data).error?.issues.map(({ path, message }) => `${path.join(".")}: ${message}`);

describe("attached files", () => {
  it.each([
    ["take.MID", "midi"],
    ["Loop.Aif", "audio"],
    ["a.b.ogg", "audio"],
    ["C:\\music\\song.wav", "audio"],
    ["dir/song.flac", "audio"],
    [".mid", undefined],
    ["noext", undefined],
    ["name.", undefined],
    ["song.m4a", undefined],
    ["dir.mid/readme", undefined],
  ])("%s is %s", (name, kind) => expect(chatAttachmentKindOfFileName(name)).toBe(kind));

  it("knows formats by their extensions only, and warns of long audio", () => {
    expect([audioFileFormatOf("aif"), audioFileFormatOf("WAV"), audioFileFormatOf("constructor")]).toEqual([
      "aiff",
      undefined,
      undefined,
    ]);
    expect(audioImportDurationWarning(120)).toBeUndefined();
    expect(audioImportDurationWarning(120.6)).toMatch(/^This file is 121s long\. /);
  });

  it("puts names on one line and cuts them between whole characters", async () => {
    expect(cleanDisplayText("\u202eLead\t\n\nSynth   1\u0000 ", 64)).toBe("Lead Synth 1");
    expect(cleanDisplayText("abc def", 4)).toBe("abc");
    expect(cleanDisplayText(`${"a".repeat(63)}🎹b`, 64)).toBe("a".repeat(63));
    await fc.assert(
      fc.property(fc.string({ unit: "binary" }), fc.nat(20), (text, maxChars) => {
        const cleaned = cleanDisplayText(text, maxChars);
        expect(cleaned.length).toBeLessThanOrEqual(maxChars);
        expect(cleaned.isWellFormed()).toBe(true);
        expect(cleanDisplayText(cleaned, maxChars)).toBe(cleaned);
      }),
    );
  });
});

describe("the attachment record", () => {
  it("limits a file's size by its kind", () => {
    const midi = { ...midiAttachment(), byteLength: 10 * 1024 * 1024 };
    expect(issuesOf(midi)).toBeUndefined();
    expect(issuesOf({ ...midi, byteLength: midi.byteLength + 1 })).toEqual([
      "byteLength: midi attachments are limited to 10485760 bytes",
    ]);
    expect(issuesOf({ ...audioAttachment(), byteLength: midi.byteLength + 1 })).toBeUndefined();
  });

  it("counts a name in code units and drops fields it doesn't know", () => {
    expect(issuesOf({ ...audioAttachment(), fileName: "🎹".repeat(127) })).toBeUndefined();
    expect(issuesOf({ ...audioAttachment(), fileName: "🎹".repeat(128) })).toHaveLength(1);
    expect(chatAttachmentDataSchema.parse({ ...audioAttachment(), more: 1 })).toEqual(audioAttachment());
  });

  it("reports every count that is lower than what is stored, beside a list that is too long", () => {
    const { summary, ...data } = midiAttachment();
    const parts = Array(257).fill({
      index: 1,
      name: "",
      instrument: "",
      percussion: true,
      channel: null,
      noteCount: 0,
    });
    const tempo = { bpm: 120, at: start };
    const wrong = { ...summary, parts, partCount: 3, tempos: [tempo, tempo], tempoChangeCount: 1 };
    expect(issuesOf({ ...data, summary: wrong })).toEqual([
      "summary.parts: Too big: expected array to have <=256 items",
      "summary.partCount: partCount cannot be less than the stored parts",
      "summary.tempoChangeCount: tempoChangeCount cannot be less than the stored tempos",
    ]);
  });

  it.each([
    [1, undefined],
    [65536, undefined],
    [6, ["summary.timeSignatures.0.denominator: Denominator must be a power of two"]],
    [2 ** 17, [expect.stringMatching(/^summary.timeSignatures.0.denominator: Too big/)]],
  ])("takes a denominator of %d or refuses it", (denominator, issues) => {
    const { summary, ...data } = midiAttachment();
    const timeSignatures = [{ numerator: 3, denominator, at: start }];
    expect(issuesOf({ ...data, summary: { ...summary, timeSignatures } })).toEqual(issues);
  });
});

describe("the summary of a MIDI file", () => {
  it("begins with the timing that holds at the file's start", () => {
    const later = { bar: 3, beat: 1, quarterNotes: 8 };
    const summary = midiAttachmentSummaryOf(
      midiFile({
        tempos: [{ bpm: 93.333333, at: later }],
        timeSignatures: [{ numerator: 3, denominator: 4, at: start }],
      }),
    );
    expect(summary.tempos).toEqual([
      { bpm: 120, at: start, implied: true },
      { bpm: 93.33, at: later },
    ]);
    expect(summary.tempoChangeCount).toBe(2);
    expect(summary.timeSignatures).toEqual([{ numerator: 3, denominator: 4, at: start }]);
  });

  it("counts only the changes of tempo and meter that change something", () => {
    const later = { bar: 3, beat: 1, quarterNotes: 8 };
    const [tempo, meter] = [{ bpm: 120 }, { numerator: 4, denominator: 4 }];
    const summary = midiAttachmentSummaryOf(
      midiFile({
        tempos: [start, later].map((at) => ({ ...tempo, at })),
        timeSignatures: [start, later].map((at) => ({ ...meter, at })),
      }),
    );
    expect(summary).toMatchObject({ tempoChangeCount: 1, timeSignatureChangeCount: 1, tempos: [{ bpm: 120 }] });
  });

  it("stores the first parts and changes with their full counts", () => {
    const [part] = midiFile().parts;
    const parts = Array(300).fill({ ...part, name: `  ${"n".repeat(70)}` });
    const tempos = Array.from({ length: 600 }, (_, index) => ({ bpm: 100 + (index % 2), at: start }));
    const attachment = midiAttachment({ parts, tempos, studioBarsDifferFromFile: true });
    expect(attachment.summary).toMatchObject({ partCount: 300, tempoChangeCount: 600, studioBarsDifferFromFile: true });
    const { summary } = attachment as { summary: ReturnType<typeof midiAttachmentSummaryOf> };
    expect([summary.parts.length, summary.tempos.length]).toEqual([256, 512]);
    expect(summary.parts[255]).toMatchObject({ index: 256, name: "n".repeat(64) });
    expect(midiAttachmentSummaryOf(midiFile())).not.toHaveProperty("partCount");
  });
});
