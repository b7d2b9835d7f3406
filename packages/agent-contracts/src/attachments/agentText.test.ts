/*
 * Compares the text that an agent gets for a chat attachment with exact strings, so that a changed
 * word or separator shows. The fixtures give complete MIDI and audio records, and tests override
 * the fields they are about. Besides full descriptions, they cover shortened lists and names,
 * records that can't be read, and the size and duration texts that the descriptions contain.
 */
import { describe, expect, it } from "vitest";
import {
  attachmentSizeText,
  chatAttachmentAgentText,
  chatAttachmentPartAgentText,
  formatDurationText,
} from "./agentText.ts";
import { ASSET_ID, ATTACHMENT_ID, audioAttachment, midiAttachment, midiFile, start } from "./testing/attachments.ts";

const [part] = midiFile().parts;

describe("an attachment as the agent reads it", () => {
  it("describes a MIDI file", () => {
    // The text says "percussion" for this part and leaves out its instrument.
    const drums = { name: "", instrument: "Standard Kit", percussion: true, channel: 10, noteCount: 1 };
    // An empty instrument and a null channel are left out, and the quote and the backslash in the
    // name are escaped.
    const bare = { name: 'The "B\\side"', instrument: "", percussion: false, channel: null, noteCount: 3 };
    // The only tempo starts at bar 2, so the text has to add 120 BPM for bar 1 and say that it
    // isn't in the file. 93.456 is rounded to 93.46, but 59.99 seconds are cut to 0:59.
    const attachment = midiAttachment({
      parts: [part, drums, bare],
      tempos: [{ bpm: 93.456, at: { bar: 2, beat: 1, quarterNotes: 4 } }],
      timeSignatures: [
        { numerator: 4, denominator: 4, at: start },
        { numerator: 7, denominator: 8, at: { bar: 3, beat: 1, quarterNotes: 8 } },
        { numerator: 3, denominator: 4, at: { bar: 4, beat: 2.5, quarterNotes: 12 } },
      ],
      lengthBars: 1,
      lengthQuarterNotes: 4.5,
      durationSeconds: 59.99,
      studioBarsDifferFromFile: true,
    });
    // What is said about listening has no effect on a MIDI file: the header still reads "contents
    // not shown".
    expect(chatAttachmentAgentText(attachment, { listening: { sentSeconds: 1, totalSeconds: 9 } })).toBe(
      `[Attachment ${ATTACHMENT_ID} · MIDI · "Song.mid" · 2 KB · contents not shown]
Format 1, 3 parts, 12 notes, 1 bars (as a Studio clip counts them, not the file's own bars) (4.5 quarter notes, 0:59)
Parts: 1 "Bass" — "Fretless Bass", channel 2, 12 notes; 2 "" — percussion, channel 10, 1 notes; 3 "The \\"B\\\\side\\"" — 3 notes
Tempo: 120 BPM at bar 1 (not in file); 93.46 BPM at bar 2 beat 1
Time signature: 4/4 at bar 1; 7/8 at bar 3; 3/4 at bar 4 beat 2.5`,
    );
  });

  it("lists the first parts and changes and counts the rest", () => {
    // Neighbouring tempos differ, 100 and 101 in turn, so none repeats the one before it.
    const textOf = (partCount: number, tempoCount: number) =>
      chatAttachmentAgentText(
        midiAttachment({
          parts: Array(partCount).fill(part),
          tempos: Array.from({ length: tempoCount }, (_, index) => ({ bpm: 100 + (index % 2), at: start })),
        }),
      );
    // 16 parts and 32 tempo changes are listed, which leaves 300 - 16 = 284 and 40 - 32 = 8 to
    // count.
    const many = textOf(300, 40);
    expect(many).toContain("\nFormat 1, 300 parts, ");
    expect(many).toMatch(/; 16 "Bass" [^;]*; … and 284 more parts \(read_attachment lists them all\)\n/);
    expect(many).toContain("; … and 8 more tempo changes (read_attachment returns the full tempo map)\n");
    // One more than each limit, for the singular wording.
    expect(textOf(17, 33)).toMatch(/… and 1 more part \(.*\n.*… and 1 more tempo change \(/);
    expect(textOf(0, 1)).not.toContain("Parts:");
  });

  it("cuts a long name before it escapes it", () => {
    const header = (name: string) => chatAttachmentAgentText(midiAttachment({}, name)).split(" · ")[2];
    // 79 letters and the ellipsis make 80 characters.
    expect(header("a".repeat(100))).toBe(`"${"a".repeat(79)}…"`);
    // 80 quotes just fit and stay whole, though escaping makes them 160 characters. Cut after
    // escaping, they would lose half.
    expect(header('"'.repeat(80))).toBe(`"${'\\"'.repeat(80)}"`);
  });

  it("describes audio and how much of it can be heard", () => {
    const lines = (listening?: { sentSeconds: number; totalSeconds: number }) =>
      chatAttachmentAgentText(audioAttachment(), { listening }).split("\n");
    const summary = "WAV, 1:15.3, 48000 Hz, stereo";
    expect(lines()).toEqual([
      `[Attachment ${ATTACHMENT_ID} · audio · "Loop.wav" · 1.0 MB · contents not shown]`,
      summary,
    ]);
    expect(lines({ sentSeconds: 600, totalSeconds: 754 })).toEqual([
      `[Attachment ${ATTACHMENT_ID} · audio · "Loop.wav" · 1.0 MB · audio follows]`,
      summary,
      "You can hear the first 10:00 of 12:34; the rest is described by the summary only.",
    ]);
    // Less than a second is left out here, so there is no third line about it.
    expect(lines({ sentSeconds: 599.5, totalSeconds: 600.4 })).toHaveLength(2);
    expect(chatAttachmentAgentText(audioAttachment(1, 6))).toMatch(/Hz, 6 channels$/);
  });

  it("says so when a record can't be read", () => {
    const textOf = (data: unknown) => chatAttachmentPartAgentText({ type: "data-attachment", data });
    expect(textOf(audioAttachment())).toBe(chatAttachmentAgentText(audioAttachment()));
    // A record with missing details is still named by its attachment ID. If that ID is malformed
    // the text goes without it, and if the asset ID is malformed there is no text at all.
    expect(textOf({ assetId: ASSET_ID, attachmentId: ATTACHMENT_ID })).toBe(
      `[Attachment ${ATTACHMENT_ID} · details unavailable]`,
    );
    expect(textOf({ assetId: ASSET_ID, attachmentId: "x" })).toBe("[Attachment · details unavailable]");
    expect(textOf({ assetId: "x", attachmentId: ATTACHMENT_ID })).toBeUndefined();
    expect(chatAttachmentPartAgentText({ type: "text", data: audioAttachment() })).toBeUndefined();
  });

  it("writes sizes and durations", () => {
    // Tenths are cut, not rounded, so 75.36 gives 15.3 seconds, and an hour stays 60 minutes.
    expect([0, 75.36, 3600].map((seconds) => formatDurationText(seconds, true))).toEqual([
      "0:00.0",
      "1:15.3",
      "60:00.0",
    ]);
    // One byte less than a megabyte is still given in KB and rounds to 1024.
    expect([1023, 1024, 1024 ** 2 - 1, 1024 ** 2].map(attachmentSizeText)).toEqual([
      "1023 B",
      "1 KB",
      "1024 KB",
      "1.0 MB",
    ]);
  });
});
